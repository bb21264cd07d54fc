// The bytes of a rules file: little-endian numbers without gaps between them.
//
//   RulesBytes bytes;
//   bytes.Count(inputs.size());
//   for (const Input& input : inputs) bytes.Text(input.name);
//
// Records often begin with flags that say which fields follow:
//
//   FlaggedRecord record;
//   record.Flag(0, is_exact);
//   record.Number(3, score);                    // sets the flag and adds the field, or neither
//   record.WriteTo<uint16_t>(&bytes);
#ifndef STYLES_COMPILER_RULES_BYTES_H_
#define STYLES_COMPILER_RULES_BYTES_H_

#include <bit>
#include <cstdint>
#include <optional>
#include <string>

#include "platform/com/com_object.h"
#include "platform/core/text.h"

namespace Vrel {

// The size of a list or text, or a place, does not fit into two bytes.
inline constexpr HRESULT kTooLargeForRules = static_cast<HRESULT>(0x8002000A);

class RulesBytes {
 public:
  static constexpr size_t kMostItems = 65535;

  void U8(uint8_t value) { Put(value); }
  void U16(uint16_t value) { Put(value); }
  void U32(uint32_t value) { Put(value); }
  void U64(uint64_t value) { Put(value); }
  void F32(double value) { Put(std::bit_cast<uint32_t>(static_cast<float>(value))); }
  // Of items or bytes, or a place among them. Throws kTooLargeForRules.
  void Count(size_t count) {
    if (count > kMostItems) throw StatusError{kTooLargeForRules};
    Put(static_cast<uint16_t>(count));
  }
  // Its length in bytes and its UTF-8.
  void Text(std::u16string_view text) {
    const std::string utf8 = ToUtf8(text);
    Count(utf8.size());
    bytes_ += utf8;
  }
  void Append(const RulesBytes& other) { bytes_ += other.bytes_; }

  size_t size() const { return bytes_.size(); }
  std::string Take() { return std::move(bytes_); }

 private:
  template <class T>
  void Put(T value) {
    for (size_t i = 0; i < sizeof(T); ++i) bytes_ += static_cast<char>(value >> (8 * i));
  }

  std::string bytes_;
};

class FlaggedRecord {
 public:
  void Bits(int first, uint16_t value) { flags_ |= static_cast<uint16_t>(value << first); }
  void Flag(int bit, bool is_set) { Bits(bit, is_set ? 1 : 0); }
  // A place in a list; 0 is none.
  void Place(int bit, size_t place) {
    Flag(bit, place != 0);
    if (place != 0) fields_.Count(place);
  }
  void Text(int bit, std::u16string_view text) {
    Flag(bit, !text.empty());
    if (!text.empty()) fields_.Text(text);
  }
  void Number(int bit, std::optional<double> number) {
    Flag(bit, number.has_value());
    if (number) fields_.F32(*number);
  }
  RulesBytes& fields() { return fields_; }  // for fields without a flag, or of another form

  template <class Flags>
  void WriteTo(RulesBytes* out) const {
    sizeof(Flags) == 1 ? out->U8(static_cast<uint8_t>(flags_)) : out->U16(flags_);
    out->Append(fields_);
  }

 private:
  uint16_t flags_ = 0;
  RulesBytes fields_;
};

}  // namespace Vrel

#endif  // STYLES_COMPILER_RULES_BYTES_H_
