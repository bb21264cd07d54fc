#include "storage/locator/storage_files.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "platform/core/values.h"

namespace Vrel {

namespace LE {
namespace {

constexpr uint64_t kMost32Bits = std::numeric_limits<uint32_t>::max();

// Reading ahead: from the page cache, single reads of 16 KiB bring 7 GB/s and reads of 128 KiB that
// serve eight such steps 13 GB/s; a read of 4 KiB costs 1 µs and one of 128 KiB 11 µs.
constexpr uint32_t kLeastAhead = 4096;
constexpr uint32_t kMostAhead = 131072;
constexpr uint32_t kLargestRead = 1 << 30;

// Where a seek leads: false for a place outside the file and for another origin than 0, 1 and 2.
// From the end the offset counts back.
bool FindPlace(int64_t position, int64_t size, int64_t offset, int32_t origin, int64_t* place) {
  bool overflow = false;
  switch (origin) {
    case 0:
      *place = offset;
      break;
    case 1:
      overflow = __builtin_add_overflow(position, offset, place);
      break;
    case 2:
      overflow = __builtin_sub_overflow(size, offset, place);
      break;
    default:
      return false;
  }
  return !overflow && *place >= 0 && *place <= size;
}

}  // namespace

// ---- A file of the system ----------------------------------------------------------------------

HRESULT PlainFile::Open(const char16_t* path, const char* mode) {
  if (!path || !mode || (*mode != 'r' && *mode != 'w')) return E_FAIL;
  return Guard([&] {
    const FileMode kind = *mode == 'w'     ? FileMode::kCreate
                          : mode[1] == '+' ? FileMode::kUpdate
                                           : FileMode::kRead;
    return file_.Open(path, kind) ? S_OK : HResultFromSystemError(LastError());
  });
}

HRESULT PlainFile::Read(void* buffer, uint32_t size, uint32_t count) {
  if (!file_.IsOpen()) return E_FAIL;
  if (!buffer) return E_POINTER;
  const uint64_t wanted = uint64_t{size} * count;
  if (wanted > kMost32Bits) return E_INVALIDARG;
  return Guard(
      [&] { return file_.Read(buffer, static_cast<uint32_t>(wanted)) == wanted ? S_OK : E_FAIL; });
}

HRESULT PlainFile::Write(const void* bytes, uint32_t size, uint32_t count) {
  if (!file_.IsOpen()) return E_FAIL;
  const uint64_t wanted = uint64_t{size} * count;
  if (!bytes || wanted > kMost32Bits) return E_INVALIDARG;
  return Guard([&] { file_.Write(bytes, static_cast<uint32_t>(wanted)); });
}

HRESULT PlainFile::GetSize(uint64_t* bytes) {
  if (!bytes) return E_POINTER;
  *bytes = 0;
  return Guard([&] { *bytes = file_.GetLength(); });
}

HRESULT PlainFile::GetBufferSize(uint32_t* bytes) { return HandOut(0u, bytes); }

HRESULT PlainFile::Tell(uint64_t* position) {
  if (!position) return E_POINTER;
  *position = 0;
  return Guard([&] { *position = file_.GetPosition(); });
}

HRESULT PlainFile::Close() {
  return Guard([&] { file_.Close(); });
}

HRESULT PlainFile::Seek(int64_t offset, int32_t origin) {
  return Guard([&] { file_.Seek(offset, static_cast<uint32_t>(origin)); });
}

// ---- A file in memory --------------------------------------------------------------------------

HRESULT MemFile::Read(void* buffer, uint32_t size, uint32_t count) {
  if (!buffer) return E_POINTER;
  const uint64_t wanted = uint64_t{size} * count;
  if (wanted > bytes_.size() - position_) return E_FAIL;
  if (wanted > 0) std::memcpy(buffer, bytes_.data() + position_, wanted);
  position_ += wanted;
  return S_OK;
}

HRESULT MemFile::Write(const void* bytes, uint32_t size, uint32_t count) {
  if (!bytes) return E_POINTER;
  const uint64_t wanted = uint64_t{size} * count;
  if (wanted == 0) return S_OK;
  if (wanted > std::numeric_limits<int32_t>::max() - position_) return E_OUTOFMEMORY;
  return Guard([&] {
    bytes_.resize(std::max<size_t>(bytes_.size(), position_ + wanted));
    std::memcpy(bytes_.data() + position_, bytes, wanted);
    position_ += wanted;
  });
}

HRESULT MemFile::GetSize(uint64_t* bytes) { return HandOut(bytes_.size(), bytes); }

HRESULT MemFile::GetBufferSize(uint32_t* bytes) {
  return HandOut(static_cast<uint32_t>(bytes_.capacity()), bytes);
}

HRESULT MemFile::Tell(uint64_t* position) { return HandOut(position_, position); }

HRESULT MemFile::Close() {
  bytes_ = {};
  position_ = 0;
  return S_OK;
}

HRESULT MemFile::Seek(int64_t offset, int32_t origin) {
  int64_t place;
  if (origin != 1 && origin != 2) origin = 0;
  if (!FindPlace(position_, bytes_.size(), offset, origin, &place)) return E_FAIL;
  position_ = place;
  return S_OK;
}

HRESULT MemFile::GetBuffer(const uint8_t** bytes, uint32_t* size) {
  if (!bytes || !size) return E_POINTER;
  *bytes = bytes_.data();
  *size = static_cast<uint32_t>(bytes_.size());
  return S_OK;
}

HRESULT MemFile::Reserve(uint32_t size) {
  return Guard([&] { bytes_.reserve(size); });
}

// ---- An item of a storage ----------------------------------------------------------------------

HRESULT ItemFile::GetSize(uint64_t* bytes) { return HandOut<uint64_t>(length_, bytes); }

HRESULT ItemFile::Tell(uint64_t* position) { return HandOut<uint64_t>(position_, position); }

HRESULT ItemFile::Seek(int64_t offset, int32_t origin) {
  int64_t place;
  if (!FindPlace(position_, length_, offset, origin, &place)) return E_FAIL;
  position_ = place;
  return S_OK;
}

HRESULT ItemFile::Attach(IUnknown* storage, int32_t id) {
  storage_ = QueryFor<IStorageImpl>(storage);
  id_ = id;
  return S_OK;
}

HRESULT ItemFile::AttachOwner(IUnknown* storage, int32_t id) {
  owner_ = QueryFor<IStorageImpl>(storage);
  owner_id_ = id;
  return S_OK;
}

HRESULT ItemFile::CloseItem() {
  if (!std::exchange(is_open_, false)) return S_OK;
  length_ = position_ = 0;
  const ComPtr<IStorageImpl> storage = std::move(storage_), owner = std::move(owner_);
  return owner ? owner->CloseItem(owner_id_) : storage->CloseItem(id_);
}

// ---- Reading and writing by segments -----------------------------------------------------------

SubFile::~SubFile() {
  // After a reported failure a release gives up: half an item must not pass for a whole one.
  if (is_open_ && !has_failed_) Flush();
  CloseItem();
}

HRESULT SubFile::Open(const char16_t*, const char* mode) {
  if (!storage_ || !mode) return E_FAIL;
  const std::string_view kind = mode;
  if (kind != "rb" && kind != "wb" && kind != "a+b") return E_FAIL;
  int64_t length = 0;
  HRESULT hr = storage_->GetSegmentSize(id_, &segment_size_);
  if (Succeeded(hr) && kind != "wb") hr = storage_->GetItemLength(id_, &length);
  if (Failed(hr)) return hr;
  if (segment_size_ == 0) return E_FAIL;
  read_only_ = kind == "rb";
  // Taken now, a first write cannot fail for want of it and leave an empty item.
  if (!read_only_) hr = Guard([&] { buffer_.reserve(segment_size_); });
  if (Failed(hr)) return hr;
  length_ = length;
  position_ = kind == "a+b" ? length : 0;
  is_open_ = true;
  return S_OK;
}

HRESULT SubFile::Read(void* buffer, uint32_t size, uint32_t count) {
  if (!buffer) return E_POINTER;
  if (!is_open_) return E_FAIL;
  auto* to = static_cast<uint8_t*>(buffer);
  uint64_t left = std::min<uint64_t>(uint64_t{size} * count, length_ - position_);
  while (left > 0) {
    const uint32_t within = position_ % segment_size_;
    if (HRESULT hr = LoadSegment(position_ / segment_size_, true); Failed(hr)) return hr;
    const uint32_t done = std::min<uint64_t>(left, segment_size_ - within);
    std::memcpy(to, buffer_.data() + within, done);
    to += done;
    left -= done;
    position_ += done;
  }
  return S_OK;
}

HRESULT SubFile::Write(const void* bytes, uint32_t size, uint32_t count) {
  if (!bytes) return E_POINTER;
  if (!is_open_ || read_only_) return E_FAIL;
  const auto* from = static_cast<const uint8_t*>(bytes);
  uint64_t left = uint64_t{size} * count;
  while (left > 0) {
    const uint32_t within = position_ % segment_size_;
    const uint32_t done = std::min<uint64_t>(left, segment_size_ - within);
    // What is overwritten whole need not be read.
    const bool keep_old = within > 0 || (done < segment_size_ && position_ + done < length_);
    if (HRESULT hr = LoadSegment(position_ / segment_size_, keep_old); Failed(hr)) return hr;
    std::memcpy(buffer_.data() + within, from, done);
    has_changes_ = true;
    from += done;
    left -= done;
    position_ += done;
    length_ = std::max(length_, position_);
    if (within + done < segment_size_) continue;
    if (HRESULT hr = Flush(); Failed(hr)) return hr;
  }
  return S_OK;
}

HRESULT SubFile::LoadSegment(int64_t index, bool keep_old) {
  if (segment_ == index) return S_OK;
  if (HRESULT hr = Flush(); Failed(hr)) return hr;
  return Guard([&] {
    segment_ = -1;
    const int64_t there = std::min<int64_t>(segment_size_, length_ - index * segment_size_);
    buffer_.resize(read_only_ ? there : segment_size_);
    int32_t loaded = 0;
    if (keep_old && there > 0) {
      Check(storage_->ReadAt(id_, index * segment_size_, static_cast<int32_t>(there), &loaded,
                             buffer_.data()));
    }
    std::fill(buffer_.begin() + loaded, buffer_.end(), 0);
    segment_ = index;
  });
}

// Always a whole segment: the storage knows how much of the last one counts.
HRESULT SubFile::Flush() {
  if (!has_changes_) return S_OK;
  if (segment_ >= std::numeric_limits<int32_t>::max()) return E_FAIL;
  HRESULT hr = storage_->SeekSegment(id_, static_cast<int32_t>(segment_));
  if (Succeeded(hr)) hr = storage_->WriteSegment(id_, buffer_.data(), segment_size_);
  if (Succeeded(hr)) hr = storage_->SetItemLength(id_, length_);
  has_failed_ = Failed(hr);
  has_changes_ = has_failed_;
  return hr;
}

HRESULT SubFile::GetBufferSize(uint32_t* bytes) {
  return HandOut(static_cast<uint32_t>(buffer_.size()), bytes);
}

HRESULT SubFile::Close() {
  if (!is_open_) return S_OK;
  if (HRESULT hr = Flush(); Failed(hr)) return hr;
  buffer_ = {};
  segment_ = -1;
  return CloseItem();
}

// ---- Reading a storage file --------------------------------------------------------------------

HRESULT ROSubFile::Open(const char16_t*, const char* mode) {
  if (!storage_ || !mode || std::string_view(mode) != "rb") return E_FAIL;
  if (HRESULT hr = storage_->GetItemLength(id_, &length_); Failed(hr)) return hr;
  position_ = fetched_to_ = 0;
  ahead_ = kLeastAhead;
  is_open_ = true;
  return S_OK;
}

HRESULT ROSubFile::Read(void* buffer, uint32_t size, uint32_t count) {
  if (!buffer) return E_POINTER;
  if (!is_open_) return E_FAIL;
  const uint64_t wanted = uint64_t{size} * count;
  uint64_t left = std::min<uint64_t>(wanted, length_ - position_);
  const HRESULT result = left == wanted ? S_OK : E_FAIL;
  auto* to = static_cast<uint8_t*>(buffer);
  while (left > 0) {
    uint32_t done;
    const uint64_t within = position_ - cache_start_;  // wraps to a huge number before the cache
    if (within < cache_.size()) {
      done = std::min<uint64_t>(left, cache_.size() - within);
      std::memcpy(to, cache_.data() + within, done);
    } else {
      ahead_ = position_ == fetched_to_ ? std::min(ahead_ * 2, kMostAhead) : kLeastAhead;
      if (left < ahead_) {
        const uint32_t fetched = std::min<int64_t>(ahead_, length_ - position_);
        HRESULT hr = Guard([&] {
          cache_.resize(fetched);
          cache_start_ = position_;
          return Fetch(position_, fetched, cache_.data());
        });
        if (Succeeded(hr)) continue;
        cache_.clear();
        return hr;
      }
      done = std::min<uint64_t>(left, kLargestRead);
      if (HRESULT hr = Fetch(position_, done, to); Failed(hr)) return hr;
    }
    to += done;
    left -= done;
    position_ += done;
  }
  return result;
}

HRESULT ROSubFile::Fetch(int64_t offset, uint32_t count, uint8_t* buffer) {
  fetched_to_ = offset + count;
  return ReadAt(offset, count, buffer);
}

HRESULT ROSubFile::ReadAt(int64_t offset, uint32_t count, void* buffer) {
  int32_t read = 0;
  const HRESULT hr = storage_->ReadAt(id_, offset, static_cast<int32_t>(count), &read, buffer);
  return Failed(hr) || static_cast<uint32_t>(read) == count ? hr : E_FAIL;
}

HRESULT ROSubFile::GetBufferSize(uint32_t* bytes) {
  if (!bytes) return E_POINTER;
  *bytes = 0;
  return E_FAIL;
}

HRESULT ROSubFile::Close() {
  cache_ = {};
  return CloseItem();
}

}  // namespace LE

}  // namespace Vrel
