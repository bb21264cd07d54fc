/*
 * Parses a text file line by line into a map from names to numbers, which the lookups then read,
 * with one number kept apart for names the map lacks.
 */
#include "suggest/priority_table.h"

#include "build/search_text.h"
#include "platform/system/files.h"

namespace Vrel {

bool CPriorityTable::Load(const String& path) {
  // Only the default starts afresh. Entries of an earlier call stay in the map, and emplace lets
  // them win over new ones of the same name.
  default_ = 1.0;
  std::string bytes;
  if (!ReadWholeFile(path, &bytes, kLargestDocument)) return false;
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.erase(0, 3);
  const String text = ToWide(bytes);
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find(u'\n', start), text.size());
    std::u16string_view line = std::u16string_view(text).substr(start, end - start);
    start = end + 1;
    if (line.ends_with(u'\r')) line.remove_suffix(1);
    if (line.starts_with(u';')) continue;
    StringArray words = SplitWords(line, u" =");
    if (words.size() != 2) return false;
    const double priority = ToNumber<double>(words[1]);
    if (priority == 0.0) return false;
    if (words[0] == u"DefaultPriority") {
      default_ = priority;
    } else {
      priorities_.emplace(std::move(words[0]), priority);
    }
  }
  return true;
}

double CPriorityTable::GetPriority(std::u16string_view name) const {
  const auto found = priorities_.find(name);
  return found == priorities_.end() ? default_ : found->second;
}

}  // namespace Vrel
