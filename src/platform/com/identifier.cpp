// Identifiers of classes and interfaces: new ones, and their texts.
#include <sys/random.h>

#include <cerrno>
#include <string_view>

#include "platform/com/com.h"

namespace Vrel {

namespace {

// Where the digits of each byte stand in the text, in the order of writing.
constexpr char kPattern[] = "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}";
constexpr uint32_t kLength = sizeof(kPattern) - 1;

// The 16 bytes in the order in which the text shows them.
struct ShownBytes {
  uint8_t bytes[16];
};

ShownBytes Show(const GUID& id) {
  ShownBytes shown;
  for (int i = 0; i < 4; ++i) shown.bytes[i] = static_cast<uint8_t>(id.data1 >> (24 - 8 * i));
  for (int i = 0; i < 2; ++i) {
    shown.bytes[4 + i] = static_cast<uint8_t>(id.data2 >> (8 - 8 * i));
    shown.bytes[6 + i] = static_cast<uint8_t>(id.data3 >> (8 - 8 * i));
  }
  for (int i = 0; i < 8; ++i) shown.bytes[8 + i] = id.data4[i];
  return shown;
}

GUID Hide(const ShownBytes& shown) {
  GUID id;
  for (int i = 0; i < 4; ++i) id.data1 = id.data1 << 8 | shown.bytes[i];
  id.data2 = static_cast<uint16_t>(shown.bytes[4] << 8 | shown.bytes[5]);
  id.data3 = static_cast<uint16_t>(shown.bytes[6] << 8 | shown.bytes[7]);
  for (int i = 0; i < 8; ++i) id.data4[i] = shown.bytes[8 + i];
  return id;
}

int HexValue(char16_t unit) {
  if (unit >= u'0' && unit <= u'9') return unit - u'0';
  if (unit >= u'A' && unit <= u'F') return unit - u'A' + 10;
  if (unit >= u'a' && unit <= u'f') return unit - u'a' + 10;
  return -1;
}

}  // namespace

HRESULT CLSIDFromString(const char16_t* text, GUID* out) {
  if (!out) return E_POINTER;
  *out = GUID{};
  if (!text || std::u16string_view(text).size() != kLength) return CO_E_CLASSSTRING;
  ShownBytes shown = {};
  int digit = 0;
  for (uint32_t i = 0; i < kLength; ++i) {
    if (kPattern[i] != 'X') {
      if (text[i] != static_cast<char16_t>(kPattern[i])) return CO_E_CLASSSTRING;
      continue;
    }
    int value = HexValue(text[i]);
    if (value < 0) return CO_E_CLASSSTRING;
    uint8_t& byte = shown.bytes[digit++ / 2];
    byte = static_cast<uint8_t>(byte << 4 | value);
  }
  *out = Hide(shown);
  return S_OK;
}

BSTR StringFromGUID2(const GUID& id) {
  BSTR text = SysAllocStringLen(nullptr, kLength);
  if (!text) return nullptr;
  const ShownBytes shown = Show(id);
  int digit = 0;
  for (uint32_t i = 0; i < kLength; ++i) {
    if (kPattern[i] != 'X') {
      text[i] = static_cast<char16_t>(kPattern[i]);
      continue;
    }
    int byte = shown.bytes[digit / 2];
    text[i] = u"0123456789ABCDEF"[digit++ % 2 == 0 ? byte >> 4 : byte & 15];
  }
  return text;
}

HRESULT CoCreateGuid(GUID* out) {
  if (!out) return E_POINTER;
  *out = GUID{};
  // The system makes the bytes: fork() would copy the state of a generator in this process.
  ShownBytes shown;
  ssize_t got;
  do {
    got = getrandom(shown.bytes, sizeof(shown.bytes), 0);
  } while (got < 0 && errno == EINTR);
  if (got != sizeof(shown.bytes)) return E_FAIL;
  shown.bytes[6] = (shown.bytes[6] & 0x0F) | 0x40;  // version 4: random
  shown.bytes[8] = (shown.bytes[8] & 0x3F) | 0x80;
  *out = Hide(shown);
  return S_OK;
}

}  // namespace Vrel
