// The first stage of a search for suggestions: it brings the input into all forms in which the
// other stages look it up.
//
//   const SearchData input = MakeSearchData(scope, u"12 north main road");
//   input.house_number                                     // "12"
//   input.words                                            // NORTH, MAIN, ROAD
//   input.mapped_words                                     // N, MAIN, RD
//   input.begun_words                                      // N, MAIN, ROAD
#ifndef SUGGEST_SEARCH_DATA_H_
#define SUGGEST_SEARCH_DATA_H_

#include "suggest/search_scope.h"

namespace Vrel {

// Longer inputs are cut, since the score of a label counts no more words either.
inline constexpr size_t kMostSearchWords = 16;
inline constexpr size_t kMostWordsWithAlias = 7;  // each alias costs a search over all words
inline constexpr std::u16string_view kWordSeparators = u" ,";

// A text that may be meant by the last `words` words of the input.
struct AliasCandidate {
  String text;
  uint32_t words;
};
using AliasCandidates = std::vector<AliasCandidate>;

struct SearchData {
  // ---- Lists of words, each searched by itself; one that would repeat another list is empty ----
  StringArray words;            // the input as typed, without the house number
  StringArray mapped_words;     // the same as reference data write it: N MAIN RD
  StringArray begun_words;      // the same with the last word as typed: "brook" may be Brookline
  StringArray split_words;      // the same with endings such as WEG as words of their own
  StringArray split_last_word;  // the same with a begun street type split off at the end
  StringArray cjk_tail;         // a Chinese or Japanese input without its first character
  StringArray house_words;      // the house number, for names that begin with it
  AliasCandidates input_aliases, last_word_aliases;

  bool ends_with_separator = false;  // the last word is complete
  bool has_cjk = false;
  bool ends_with_number = false;        // other words precede the number, and it may be incomplete
  bool is_short_number_nearby = false;  // the whole input is one to three digits, near a location
  String house_number;                  // the first one of `house_tokens`
  StringArray house_tokens, postal_tokens;  // numbers that may be the house or its postal code
  StringArray upper_words, input_words;     // the whole input in upper case, and normalized
  String input_text;                        // `input_words` in one text

  // Whether a list ends with the last word as it was typed. A search may complete only that word.
  bool HasSameLastWord(const StringArray& list) const {
    return !list.empty() && list.back() == words.back();
  }
  // Returns the list that is closest to reference data: split, mapped, or the words as typed.
  const StringArray& ChooseSearchWords(bool with_same_last_word) const;
  // Returns the words with their last ones replaced, one list for each of `last_word_aliases`.
  std::vector<StringArray> ReplaceLastWords(const StringArray& words) const;
};

SearchData MakeSearchData(const SearchScope& scope, const String& text);

// Returns texts that may be meant by an input that no label fits. The blank behind its house number is
// where it belongs, or one of its words is completed or has lost its typing error, and stands in a label
// together with the others.
StringArray GuessTexts(const SearchScope& scope, const SearchData& input);

// Returns the typed number that is the house, or null. In "100 VT Route 100" the other one belongs to
// the name of the street, and `code` to the postal code.
const String* FindHouseToken(const StringArray& tokens, std::u16string_view label,
                             const String* code = nullptr);

// Returns the parts of a text that look like one of the formats.
StringArray FindPostalCodes(std::u16string_view text, const StringArray& formats);

// Replaces the last code of a state, such as VT, by the name of the state. Returns one list for
// each name that the state has, and none when there is no code. The last word of the input is not
// replaced, since it may be incomplete.
std::vector<StringArray> ReplaceStateCode(const SuggestionWords& definition,
                                          const StringArray& words);

}  // namespace Vrel

#endif  // SUGGEST_SEARCH_DATA_H_
