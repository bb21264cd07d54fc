// Identifiers of classes and interfaces: new ones, and their texts.
#include <sys/random.h>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

namespace {

// An X stands for one hex digit, any other character for itself. These 38 characters are the only
// length that CLSIDFromString takes.
constexpr std::u16string_view kPattern = u"{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}";

int HexValue(char16_t unit) {
  if (unit >= u'0' && unit <= u'9') return unit - u'0';
  if (unit >= u'A' && unit <= u'F') return unit - u'A' + 10;
  if (unit >= u'a' && unit <= u'f') return unit - u'a' + 10;
  return -1;
}

}  // namespace

// Takes digits of either case. The answer is filled in only after the whole text has matched, so a
// refused text leaves a GUID of zeros.
HRESULT CLSIDFromString(const char16_t* text, GUID* out) {
  if (!out) return E_POINTER;
  *out = GUID{};
  if (!text || std::u16string_view(text).size() != kPattern.size()) return CO_E_CLASSSTRING;
  uint64_t halves[2] = {};
  for (int i = 0, digit = 0; const char16_t expected : kPattern) {
    const char16_t unit = text[i++];
    const int value = expected == u'X' ? HexValue(unit) : unit == expected ? 0 : -1;
    if (value < 0) return CO_E_CLASSSTRING;
    if (expected != u'X') continue;
    // The first 16 digits go to halves[0], the last 16 to halves[1], highest digit first. For
    // {00000000-0000-0000-C000-000000000046} halves[1] is 0xC000000000000046, so data4 begins with
    // 0xC0 and ends with 0x46.
    uint64_t& half = halves[digit++ / 16];
    half = half << 4 | static_cast<uint64_t>(value);
  }
  out->data1 = static_cast<uint32_t>(halves[0] >> 32);
  out->data2 = static_cast<uint16_t>(halves[0] >> 16);
  out->data3 = static_cast<uint16_t>(halves[0]);
  for (int i = 0; i < 8; ++i) out->data4[i] = static_cast<uint8_t>(halves[1] >> (56 - 8 * i));
  return S_OK;
}

BSTR StringFromGUID2(const GUID& id) {
  uint64_t node = 0;
  // The last six bytes become one 48-bit number, to be printed as a single group of twelve digits.
  for (int i = 2; i < 8; ++i) node = node << 8 | id.data4[i];
  return SysAllocString(Format(u"{%08X-%04X-%04X-%02X%02X-%012X}", id.data1, id.data2, id.data3,
                               id.data4[0], id.data4[1], node)
                            .c_str());
}

HRESULT CoCreateGuid(GUID* out) {
  if (!out) return E_POINTER;
  // The system makes the bytes: fork() would copy the state of a generator in this process.
  if (getentropy(out, sizeof(*out)) != 0) {
    *out = GUID{};
    return E_FAIL;
  }
  out->data3 = (out->data3 & 0x0FFF) | 0x4000;  // version 4: random
  // The top two bits become 10, the variant of RFC 4122: 0xFF turns into 0xBF.
  out->data4[0] = (out->data4[0] & 0x3F) | 0x80;
  return S_OK;
}

}  // namespace Vrel
