// The spelling rules of the sound-alike search while they are put together.
//
//   StrategyParams rules;
//   rules.AddCharSubstitutes(u"Cc", u"Kk");          // for a c of the input words may have a k
//   rules.AddWordSubstitutes(u"saint", u"st ste");
//   rules.SetErrorTable(u"0,1,1,1,2");               // the first letter must be right
#ifndef INDEX_SEARCH_STRATEGY_PARAMS_H_
#define INDEX_SEARCH_STRATEGY_PARAMS_H_

#include <cstdint>
#include <map>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/core/text.h"

namespace Vrel {

// Puts the units in ascending order and drops repeated ones.
void SortUnits(String* units);

// Lists of words and of numbers are separated by blanks and commas.
struct StrategyParams {
  struct CharEntry {
    String substitutes;
    bool noise = false;  // may be missing in a word
  };

  void AddCharSubstitutes(std::u16string_view units, std::u16string_view substitutes);
  // Every one of the words may be written as every one of the alternatives.
  void AddWordSubstitutes(std::u16string_view words, std::u16string_view alternatives);
  void SetNoiseChars(std::u16string_view units);
  void SetDoubleChars(std::u16string_view units);
  void SetEndChars(std::u16string_view units);
  // Entry i: errors that a word of i units may have.
  void SetErrorTable(std::u16string_view numbers);
  // The rules without a locator definition: letters that sound alike in European languages. They
  // allow no error, only other letters and missing vowels.
  void SetDefaults();

  std::unordered_map<char16_t, CharEntry> chars;
  std::map<String, StringArray> words;  // a word in capitals with its alternatives
  String double_chars;                  // ascending, as the next
  String end_chars;
  std::vector<uint32_t> errors_by_length;
};

}  // namespace Vrel

#endif  // INDEX_SEARCH_STRATEGY_PARAMS_H_
