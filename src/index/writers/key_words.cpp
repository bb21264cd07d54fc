#include "index/writers/key_words.h"

#include <algorithm>

namespace Vrel {

void SplitKeyIntoWords(std::u16string_view text, const KeyForms& forms,
                       std::u16string_view separators, std::vector<String>* words) {
  // One half of a character is no separator.
  const auto is_separator = [&](char16_t unit) {
    return (unit & 0xF800) != 0xD800 && separators.find(unit) != separators.npos;
  };
  const auto skip_separators = [&](std::u16string_view rest) {
    return rest.substr(std::find_if_not(rest.begin(), rest.end(), is_separator) - rest.begin());
  };

  std::vector<String> variants;
  const String trimmed(TrimRight(skip_separators(text)));
  if (forms) forms(trimmed, &variants);
  variants.push_back(trimmed);

  words->clear();
  for (std::u16string_view rest : variants) {
    // Only another form can begin with a separator: before it is the empty word.
    while (!rest.empty()) {
      const auto end = std::find_if(rest.begin(), rest.end(), is_separator);
      words->emplace_back(rest.begin(), end);
      rest = skip_separators({end, rest.end()});
    }
  }
  std::sort(words->begin(), words->end());
  words->erase(std::unique(words->begin(), words->end()), words->end());
}

}  // namespace Vrel
