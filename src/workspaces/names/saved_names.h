// What the names of locators and workspaces have in common when they are saved: a version in front,
// texts, and one object.
#ifndef WORKSPACES_NAMES_SAVED_NAMES_H_
#define WORKSPACES_NAMES_SAVED_NAMES_H_

#include <string_view>

#include "platform/com/com.h"

namespace Vrel::SavedNames {

// 16 bits, little-endian.
inline HRESULT WriteVersion(IStream* stream, int16_t version) {
  const uint8_t bytes[] = {static_cast<uint8_t>(version), static_cast<uint8_t>(version >> 8)};
  return stream->Write(bytes, sizeof(bytes), nullptr);
}
// E_FAIL for the end of the stream and for a version that is newer than the last one known.
inline HRESULT ReadVersion(IStream* stream, int16_t newest, int16_t* out) {
  uint8_t bytes[2];
  uint32_t read = 0;
  if (HRESULT hr = stream->Read(bytes, sizeof(bytes), &read); Failed(hr)) return hr;
  *out = static_cast<int16_t>(bytes[0] | bytes[1] << 8);
  return read == sizeof(bytes) && *out <= newest ? S_OK : E_FAIL;
}

constexpr uint64_t kVersionSize = 2;
constexpr uint64_t SizeOf(std::u16string_view text) { return 4 + 2 * text.size(); }
// Null takes 16 bytes too. E_FAIL for an object that cannot be saved.
inline HRESULT SizeOf(IUnknown* object, uint64_t* out) {
  *out = 0;
  uint64_t size = 0;
  if (object) {
    const ComPtr<IPersistStream> saved = QueryFor<IPersistStream>(object);
    if (!saved) return E_FAIL;
    if (HRESULT hr = saved->GetSizeMax(&size); Failed(hr)) return hr;
  }
  *out = 16 + size;
  return S_OK;
}

}  // namespace Vrel::SavedNames

#endif  // WORKSPACES_NAMES_SAVED_NAMES_H_
