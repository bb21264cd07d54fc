// The 64-bit hash under which the index keeps texts that it only has to recognise, such as search
// keys.
//
//   uint64_t key = HashText(text);
//
// It is FNV-1 with the numbers of its 32-bit form but 64-bit arithmetic. Stored indexes hold its
// values.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_STD_HASH_CALCULATOR_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_STD_HASH_CALCULATOR_H_

#include <cstdint>
#include <string_view>

#include "interfaces/index/structures/dictionary/gg_hash_calculator.h"

namespace Vrel {

template <class Unit, class Text>
uint64_t HashUnits(Text text) {
  uint64_t hash = 0x811C9DC5;
  for (auto unit : text) hash = hash * 0x01000193 ^ static_cast<uint64_t>(static_cast<Unit>(unit));
  return hash;
}
inline uint64_t HashText(std::u16string_view text) { return HashUnits<char16_t>(text); }
// For ASCII the same hash as of the UTF-16 text; bytes from 0x80 on count as negative numbers.
inline uint64_t HashText(std::string_view bytes) { return HashUnits<int8_t>(bytes); }

// The same hash as an object.
class CGGStdHashCalculator final : public EngineObject<CGGHashCalculatorI> {
 public:
  uint64_t HashWide(const char16_t* text, uint64_t length) override {
    return HashText(std::u16string_view(text, length));
  }
  uint64_t HashBytes(const char* bytes, uint64_t count) override {
    return HashText(std::string_view(bytes, count));
  }
  CHndl<CGGHashCalculatorI> Clone() override { return MakeEngineObject<CGGStdHashCalculator>(); }
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_STD_HASH_CALCULATOR_H_
