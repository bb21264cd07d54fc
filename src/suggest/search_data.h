// The first stage of a search for suggestions: it brings the input into all forms in which the
// other stages look it up.
//
//   const SearchData input = MakeSearchData(scope);        // "12 north main road"
//   input.house_number                                     // "12"
//   input.words                                            // NORTH, MAIN, ROAD
//   input.mapped_words                                     // N, MAIN, RD
#ifndef SUGGEST_SEARCH_DATA_H_
#define SUGGEST_SEARCH_DATA_H_

#include "suggest/search_scope.h"

namespace Vrel {

// Longer inputs are cut, since the score of a label counts no more words either.
inline constexpr size_t kMostSearchWords = 16;
inline constexpr std::u16string_view kWordSeparators = u" ,";

// A text that may be meant by the last `words` words of the input.
struct AliasCandidate {
  String text;
  uint32_t words;
};
using AliasCandidates = std::vector<AliasCandidate>;

struct SearchData {
  StringArray words;            // without the house number
  StringArray mapped_words;     // as reference data write them; empty when that changes nothing
  StringArray split_words;      // with street types as words of their own; empty likewise
  StringArray split_last_word;  // with the beginning of a street type split off at the end
  StringArray house_words;      // of the house number; empty when the other lists are full
  StringArray cjk_tail;         // without the first character, of Chinese and Japanese inputs
  AliasCandidates input_aliases, last_word_aliases;

  bool ends_with_separator = false;  // so the last word is complete
  bool has_cjk = false;
  bool ends_with_number = false;        // which stands behind other words and may go on
  bool is_short_number_nearby = false;  // the input is up to three digits, typed near a location
  String house_number;                  // the first one of `house_tokens`
  StringArray house_tokens, postal_tokens;
  StringArray upper_words, input_words;  // of the whole input: in upper case, and normalized
  String input_text;                     // `input_words` in one text

  // A search may complete only a last word that stands as it was typed.
  bool HasSameLastWord(const StringArray& list) const {
    return !list.empty() && list.back() == words.back();
  }
  // The list that comes closest to reference data: split, else mapped, else as typed.
  const StringArray& ChooseSearchWords(bool with_same_last_word) const;
};

SearchData MakeSearchData(const SearchScope& scope);

// Returns the parts of a text that look like one of the formats.
StringArray FindPostalCodes(std::u16string_view text, const StringArray& formats);

// Replaces a code such as VT by the names of its state. There is one list for each name of the last
// such word, and none without a code; the last word of all is left as it is, since it may go on.
std::vector<StringArray> ReplaceStateCode(const SuggestionWords& definition,
                                          const StringArray& words);

}  // namespace Vrel

#endif  // SUGGEST_SEARCH_DATA_H_
