// Streams of bytes in memory and in files.
#include <algorithm>
#include <cstring>
#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

// Where a Seek leads; false for a place before the beginning or an unknown origin.
bool FindTarget(uint64_t position, int64_t offset, uint32_t origin, uint64_t* target) {
  if (origin != IStream::kBegin && origin != IStream::kCurrent) return false;
  int64_t sum;
  int64_t base = origin == IStream::kCurrent ? static_cast<int64_t>(position) : 0;
  // Writes nothing to the target on failure, so a caller may pass its own position as the target.
  // From position 10, an offset of -4 leads to 6, and one of -11 is refused.
  if (__builtin_add_overflow(base, offset, &sum) || sum < 0) return false;
  *target = static_cast<uint64_t>(sum);
  return true;
}

class CMemoryStream final : public ComObject<IStream> {
 public:
  HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
    if (read) *read = 0;
    if (!buffer && count != 0) return E_POINTER;
    // Seek may have left the position beyond the end, where the difference would wrap around.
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
    // Writing inside the existing bytes replaces them and never shortens the stream; only an end
    // beyond the size makes it grow.
    uint64_t end = position_ + count;
    if (end > bytes_.size()) {
      // A gap that a Seek beyond the end has left reads as zeros.
      if (HRESULT hr = Guard([&] { bytes_.resize(end); }); Failed(hr)) return hr;
    }
    std::memcpy(bytes_.data() + position_, bytes, count);
    position_ = end;
    if (written) *written = count;
    return S_OK;
  }

  HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
    // On a refused seek the caller gets the position that still holds.
    if (position) *position = position_;
    if (!FindTarget(position_, offset, origin, &position_)) return E_INVALIDARG;
    if (position) *position = position_;
    return S_OK;
  }

  HRESULT GetSize(uint64_t* out) override { return HandOut<uint64_t>(bytes_.size(), out); }

 private:
  std::vector<uint8_t> bytes_;
  uint64_t position_ = 0;
};

// Collects writes until the buffer is full, the position moves or somebody reads. The first failure
// stays: the file then lacks bytes that a caller has handed over, so nothing later may succeed.
class CFileStream final : public ComObject<IFileStream, IStream> {
 public:
  ~CFileStream() override {
    // Run skips this for a stream that was never opened, and after a failure, when the buffered
    // bytes are not tried again.
    Run([this] {
      WriteOut();
      file_.Close();
    });
  }

  HRESULT Open(const char16_t* path, uint32_t mode) override {
    if (!path) return E_POINTER;
    if (mode != kCreate) return E_INVALIDARG;
    if (file_.IsOpen()) return E_UNEXPECTED;
    // Not through Run, which refuses as long as no file is open. A failed attempt therefore does
    // not stay in failure_.
    return Guard([&] {
      // The room for a full buffer is taken once; Write never lets the buffer outgrow it.
      buffer_.reserve(kBufferSize);
      return file_.Open(path, FileMode::kCreate) ? S_OK : HResultFromSystemError(LastError());
    });
  }

  HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
    if (read) *read = 0;
    if (!buffer && count != 0) return E_POINTER;
    return Run([&] {
      // The buffered bytes go first, so that the read can see them and start_ becomes the stream's
      // position.
      WriteOut();
      file_.Seek(start_);
      uint32_t got = file_.Read(buffer, count);
      start_ += got;
      if (read) *read = got;
    });
  }

  HRESULT Write(const void* bytes, uint32_t count, uint32_t* written) override {
    if (written) *written = 0;
    if (!bytes && count != 0) return E_POINTER;
    HRESULT hr = Run([&] {
      // With 60000 bytes buffered, another 10000 would exceed 65536: the 60000 are written out and
      // the 10000 begin a new buffer.
      if (buffer_.size() + count > kBufferSize) WriteOut();
      const auto* first = static_cast<const uint8_t*>(bytes);
      if (count <= kBufferSize) {
        buffer_.insert(buffer_.end(), first, first + count);
      } else {
        // More than a whole buffer goes straight to the file. The condition above has then been
        // true as well, so the buffer is empty and the order of the bytes is kept.
        WriteAtStart(first, count);
      }
    });
    if (written && Succeeded(hr)) *written = count;
    return hr;
  }

  HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
    uint64_t target = Position();
    if (position) *position = target;
    if (!FindTarget(target, offset, origin, &target)) return E_INVALIDARG;
    HRESULT hr = Run([&] {
      // A seek to the current place, as for asking the position, keeps the buffer and costs no
      // write.
      if (target == Position()) return;
      WriteOut();
      start_ = target;
    });
    if (position) *position = Position();
    return hr;
  }

  HRESULT GetSize(uint64_t* out) override {
    if (!out) return E_POINTER;
    *out = 0;
    return Run([&] {
      *out = file_.GetLength();
      // Buffered bytes may reach beyond the file's end. With 1000 bytes in the file, start_ at 990
      // and 30 bytes buffered, the size is 1020; where they only replace earlier bytes, the file's
      // length stands.
      if (!buffer_.empty()) *out = std::max(*out, Position());
    });
  }

 private:
  static constexpr size_t kBufferSize = 64 * 1024;

  // The way to the file for the methods after Open. Guard turns what the body throws into a code,
  // and failure_ keeps it, so later calls return that code without running their bodies. Refused
  // arguments are returned before Run and do not stick.
  template <class Body>
  HRESULT Run(Body&& body) {
    if (!file_.IsOpen()) return E_UNEXPECTED;
    if (Failed(failure_)) return failure_;
    return failure_ = Guard(body);
  }

  // The place the caller sees, buffered bytes included. WriteOut does not change it: 100 + 20
  // buffered becomes 120 + 0.
  uint64_t Position() const { return start_ + buffer_.size(); }
  void WriteOut() {
    if (buffer_.empty()) return;
    WriteAtStart(buffer_.data(), static_cast<uint32_t>(buffer_.size()));
    buffer_.clear();
  }
  void WriteAtStart(const uint8_t* bytes, uint32_t count) {
    // Seeks each time, because start_ alone says where bytes belong; the file's own position is
    // not relied on.
    file_.Seek(start_);
    file_.Write(bytes, count);
    start_ += count;
  }

  CFile file_;
  std::vector<uint8_t> buffer_;
  uint64_t start_ = 0;  // where the buffer's first byte belongs
  HRESULT failure_ = S_OK;
};

}  // namespace

ComPtr<IStream> NewMemoryStream() {
  ComPtr<IStream> stream;
  // The code from Guard is dropped: a caller learns of a failure from the empty pointer.
  Guard([&] { stream = MakeObject<CMemoryStream>(); });
  return stream;
}

static const ClassRows class_rows = {{kFileStreamClass, CreateComponent<CFileStream>}};

}  // namespace Vrel
