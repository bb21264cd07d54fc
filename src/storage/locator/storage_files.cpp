#include "storage/locator/storage_files.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace Vrel {

namespace LE {
namespace {

// Reading ahead: from the page cache, single reads of 16 KiB bring 7 GB/s and reads of 128 KiB that
// serve eight such steps 13 GB/s; a read of 4 KiB costs 1 µs and one of 128 KiB 11 µs.
constexpr uint32_t kLeastAhead = 4096;
constexpr uint32_t kMostAhead = 131072;

}  // namespace

// ---- A file of the system ----------------------------------------------------------------------

HRESULT PlainFile::Open(const char16_t* path, const char* mode) {
  return Guard([&] {
    const FileMode kind = *mode == 'w' ? FileMode::kCreate : FileMode::kRead;
    return file_.Open(path, kind) ? S_OK : HResultFromSystemError(LastError());
  });
}

// ---- An item of a storage ----------------------------------------------------------------------

HRESULT ItemFile::Seek(uint64_t position) {
  if (position > static_cast<uint64_t>(length_)) return E_FAIL;
  position_ = static_cast<int64_t>(position);
  return S_OK;
}

// ---- Writing by segments -----------------------------------------------------------------------

// Memory that is taken now cannot be missing for a first write, which would leave an empty item.
ItemWriter::ItemWriter(ComPtr<FTblStorage> storage, int32_t id, uint32_t segment_size)
    : ItemFile(std::move(storage), id, 0), segment_size_(segment_size) {
  buffer_.reserve(segment_size);
}

HRESULT ItemWriter::Write(const void* bytes, uint32_t count) {
  if (!bytes) return E_POINTER;
  if (!storage_) return E_FAIL;
  const auto* from = static_cast<const uint8_t*>(bytes);
  for (uint32_t left = count; left > 0;) {
    const uint32_t within = position_ % segment_size_;
    const uint32_t done = std::min(left, segment_size_ - within);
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

HRESULT ItemWriter::LoadSegment(int64_t index, bool keep_old) {
  if (segment_ == index) return S_OK;
  if (HRESULT hr = Flush(); Failed(hr)) return hr;
  return failure_ = Guard([&] {
           segment_ = -1;
           const int64_t start = index * segment_size_;
           const int64_t old =
               keep_old ? std::clamp<int64_t>(length_ - start, 0, segment_size_) : 0;
           buffer_.assign(segment_size_, 0);
           if (old > 0)
             Check(storage_->ReadAt(id_, start, static_cast<uint32_t>(old), buffer_.data()));
           segment_ = index;
         });
}

// Always a whole segment: the storage knows how much of the last one counts.
HRESULT ItemWriter::Flush() {
  if (std::exchange(has_changes_, false) && Succeeded(failure_)) {
    failure_ = Guard([&] { storage_->PutSegment(id_, segment_, buffer_.data()); });
  }
  return failure_;
}

HRESULT ItemWriter::Close() {
  if (!storage_) return S_OK;
  if (HRESULT hr = Flush(); Failed(hr)) return hr;
  buffer_ = {};
  storage_->FinishItem(id_, length_);
  storage_.Reset();
  return S_OK;
}

// ---- Reading -----------------------------------------------------------------------------------

HRESULT ItemReader::Read(void* buffer, uint32_t count) {
  if (!buffer) return E_POINTER;
  if (!storage_) return E_FAIL;
  uint64_t left = std::min<uint64_t>(count, length_ - position_);
  const HRESULT result = left == count ? S_OK : E_FAIL;
  auto* to = static_cast<uint8_t*>(buffer);
  while (left > 0) {
    uint32_t done;
    const uint64_t within = position_ - cache_start_;  // wraps to a huge number before the cache
    if (within < cache_.size()) {
      done = std::min<uint64_t>(left, cache_.size() - within);
      std::memcpy(to, cache_.data() + within, done);
    } else {
      ahead_ = row_size_ > 0              ? row_size_
               : position_ == fetched_to_ ? std::clamp(ahead_ * 2, 2 * kLeastAhead, kMostAhead)
                                          : kLeastAhead;
      if (row_size_ > 0 || left < ahead_) {
        const int64_t start = row_size_ > 0 ? position_ - position_ % row_size_ : position_;
        const auto fetched = static_cast<uint32_t>(std::min<int64_t>(ahead_, length_ - start));
        HRESULT hr = Guard([&] {
          cache_.resize(fetched);
          cache_start_ = start;
          return Fetch(start, fetched, cache_.data());
        });
        if (Succeeded(hr)) continue;
        cache_.clear();
        return hr;
      }
      done = static_cast<uint32_t>(left);
      if (HRESULT hr = Fetch(position_, done, to); Failed(hr)) return hr;
    }
    to += done;
    left -= done;
    position_ += done;
  }
  return result;
}

HRESULT ItemReader::Fetch(int64_t offset, uint32_t count, uint8_t* buffer) {
  fetched_to_ = offset + count;
  return storage_->ReadAt(id_, offset, count, buffer);
}

HRESULT ItemReader::ReadAt(uint64_t offset, uint32_t count, void* buffer) {
  if (row_size_ > 0) return E_NOTIMPL;
  return storage_ ? storage_->ReadAt(id_, static_cast<int64_t>(offset), count, buffer) : E_FAIL;
}

HRESULT ItemReader::Close() {
  cache_ = {};
  storage_.Reset();
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
