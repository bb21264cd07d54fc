// A set of characters that tells in constant time whether it holds one: separators, digits, the
// letters of a grammar.
//
//   CCharSet separators;
//   separators.InitFromChars(u" ,;");
//   if (separators.Contains(unit)) …
//
// One bit for each code from the lowest to the highest, so a set of neighbours takes a few bytes.
#ifndef MODULE_VALUES_CHAR_SET_H_
#define MODULE_VALUES_CHAR_SET_H_

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

namespace Vrel {

class CCharSet {
 public:
  // The characters of the text, which replace the old ones. An empty text changes nothing.
  void InitFromChars(std::u16string_view text) {
    if (text.empty()) return;
    const auto [lowest, highest] = std::minmax_element(text.begin(), text.end());
    base_ = *lowest;
    bits_.assign((*highest - base_) / 8 + 1, 0);
    for (char16_t unit : text) bits_[(unit - base_) / 8] |= 1 << (unit - base_) % 8;
  }
  // An inverted set holds exactly the characters that it did not hold before.
  void SetInverted(bool inverted) { inverted_ = inverted; }

  bool Contains(char16_t unit) const {
    uint32_t place = unit - base_;  // beyond every set for a unit below the base
    bool found = place / 8 < bits_.size() && (bits_[place / 8] >> place % 8 & 1);
    return found != inverted_;
  }

 private:
  std::vector<uint8_t> bits_;
  uint32_t base_ = 0;
  bool inverted_ = false;
};

}  // namespace Vrel

#endif  // MODULE_VALUES_CHAR_SET_H_
