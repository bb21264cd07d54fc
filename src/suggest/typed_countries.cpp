/*
 * Decides whether a country code among the searched words came from a typed name, and whether a
 * label belongs to that country. Find picks such codes by comparing the words with those the user
 * typed, GetOnlyOne narrows this to an input of one mapped word, and Fit tests a label against the
 * codes. IsNameTyped is shared, so a display label counts only with a name that was itself typed.
 */
#include "suggest/typed_countries.h"

#include <algorithm>
#include <iterator>

namespace Vrel {

StringArray TypedCountries::Find(const StringArray& words) const {
  StringArray codes;
  const auto& names = generator_.tables().country_code_names;
  if (names.empty()) return codes;
  const StringArray& typed = input_.input_words;
  std::copy_if(words.begin(), words.end(), std::back_inserter(codes), [&](const String& word) {
    const auto [first, behind] = names.equal_range(word);
    // A code that the user typed as such is left out: for the input DE, the word DE is in `typed`
    // and does not stand for a name.
    return std::find(typed.begin(), typed.end(), word) == typed.end() &&
           std::any_of(first, behind, [&](const auto& name) { return IsNameTyped(name.second); });
  });
  return codes;
}

String TypedCountries::GetOnlyOne() const {
  if (!index_.uses_ranks || input_.mapped_words.size() != 1) return {};
  const StringArray codes = Find(input_.mapped_words);
  return codes.empty() ? String() : codes[0];
}

bool TypedCountries::Fit(const StringArray& codes, uint32_t id, const String& label) const {
  if (codes.empty()) return true;
  size_t end = label.size();  // a postal code may follow the country
  while (end > 0 && (IsDigit(label[end - 1]) || label[end - 1] == u' ')) --end;
  const std::u16string_view last = std::u16string_view(label).substr(0, end);
  return std::all_of(codes.begin(), codes.end(), [&](const String& code) {
    // BERLIN DE 10115 has been cut to BERLIN DE and fits the code DE. The blank keeps a last word
    // like ABDE from fitting.
    return last == code || last.ends_with(u' ' + code) || IsNameShown(code, id);
  });
}

// In an index of places the beginning of the name is enough. Among streets it is not, since many
// words look like codes: ST is a street, and the code of an island.
bool TypedCountries::IsNameTyped(const String& name) const {
  const String input = u' ' + input_.input_text + u' ';
  return input.find(u' ' + name + u' ') != String::npos ||
         (index_.uses_ranks && name.starts_with(input_.input_words.back()));
}

bool TypedCountries::IsNameShown(const String& code, uint32_t id) const {
  const auto [first, behind] = generator_.tables().country_code_names.equal_range(code);
  std::vector<SLabelItem> items;
  if (!index_.labels->GetItems(id, &items)) return false;
  String text;
  return std::any_of(items.begin(), items.end(), [&](const SLabelItem& item) {
    if (!index_.labels->GetLabelText(item.text_index, &text)) return false;
    text = u' ' + generator_.Normalized(text);
    return std::any_of(first, behind, [&](const auto& name) {
      return IsNameTyped(name.second) && text.find(u' ' + name.second) != String::npos;
    });
  });
}

}  // namespace Vrel
