/*
 * Keeps bytes in a growing array with one position that reading, writing and seeking share, so
 * whoever wants to read what was just written has to seek back first. A seek may go beyond the end
 * and leaves the size alone; only a write there makes the array longer. The stream is handed out
 * as an interface pointer.
 */
#include <algorithm>
#include <cstring>
#include <vector>

#include "platform/com/com_object.h"

namespace {

class CMemoryStream final : public ComObject<IStream> {
 public:
  HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
    if (read) *read = 0;
    if (!buffer && count != 0) return E_POINTER;
    // A position beyond the end leaves nothing to read; the bare subtraction would wrap around.
    // With 10 bytes, position 8 and a count of 5, two bytes are read and the answer is still S_OK.
    uint64_t left = position_ < bytes_.size() ? bytes_.size() - position_ : 0;
    auto got = static_cast<uint32_t>(std::min<uint64_t>(count, left));
    if (got != 0) std::memcpy(buffer, bytes_.data() + position_, got);
    position_ += got;
    if (read) *read = got;
    return S_OK;
  }

  HRESULT Write(const void* bytes, uint32_t count, uint32_t* written) override {
    if (written) *written = 0;
    if (count == 0) return S_OK;
    if (!bytes) return E_POINTER;
    uint64_t end = position_ + count;
    if (end > bytes_.size()) {
      // A gap that a Seek beyond the end has left reads as zeros.
      if (HRESULT hr = Guard([&] { bytes_.resize(end); }); Failed(hr)) return hr;
    }
    std::memcpy(bytes_.data() + position_, bytes, count);
    // Moved only now, so a failed resize leaves the position where it was.
    position_ = end;
    if (written) *written = count;
    return S_OK;
  }

  HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
    if (position) *position = position_;
    if (origin != kBegin && origin != kCurrent) return E_INVALIDARG;
    int64_t target;
    int64_t base = origin == kCurrent ? static_cast<int64_t>(position_) : 0;
    if (__builtin_add_overflow(base, offset, &target) || target < 0) return E_INVALIDARG;
    position_ = static_cast<uint64_t>(target);
    if (position) *position = position_;
    return S_OK;
  }

  HRESULT GetSize(uint64_t* out) override {
    if (!out) return E_POINTER;
    *out = bytes_.size();
    return S_OK;
  }

 private:
  std::vector<uint8_t> bytes_;
  uint64_t position_ = 0;
};

}  // namespace

ComPtr<IStream> NewMemoryStream() {
  ComPtr<IStream> stream;
  Guard([&] { stream = MakeObject<CMemoryStream>(); });
  return stream;
}
