#include "storage/locator/file_storage.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>

#include "storage/locator/storage_files.h"

namespace LE {
namespace {

constexpr uint32_t kPage = 4096;
constexpr uint32_t kLink = 8;  // bytes of the offset behind a page

}  // namespace

HRESULT FileStorage::Open(IUnknown*, IUnknown* parent, IUnknown* file, const char16_t* path,
                          const char* mode, int32_t segment_size) {
  if (parent || file || !path || !mode) return E_INVALIDARG;
  const std::string_view kind = mode;
  const bool creates = kind == "wb", reads = kind == "rb";
  if (!creates && !reads && kind != "r+b") return E_FAIL;
  if (file_.IsOpen()) return E_UNEXPECTED;
  if (creates && segment_size < 1) return E_INVALIDARG;  // before the old file is emptied
  return Guard([&] {
    if (!file_.Open(path, creates ? FileMode::kCreate
                          : reads ? FileMode::kRead
                                  : FileMode::kUpdate)) {
      return HResultFromSystemError(LastError());
    }
    if (creates) {
      directory_.segment_size = segment_size;
      pages_ = {0};
      end_ = kPage + kLink;
      writable_ = true;
      return SaveDirectory();
    }
    Check(LoadDirectory());
    CheckPlaces();
    writable_ = !reads;  // only now: a directory that cannot be read is never written
    return S_OK;
  });
}

HRESULT FileStorage::Commit() {
  if (!writable_) {
    file_.Abort();
    return S_OK;
  }
  const HRESULT saved = SaveDirectory();
  const HRESULT closed = Guard([&] { file_.Close(); });
  return Failed(saved) ? saved : closed;
}

// ---- The bytes of the items --------------------------------------------------------------------

FileStorage::Stretch FileStorage::Locate(const Directory::Item& item, int64_t place) const {
  const uint64_t index = place / directory_.segment_size;
  const uint32_t within = place % directory_.segment_size;
  if (place < 0 || index >= item.segments.size()) return {};
  const Directory::Segment& segment = directory_.segments[item.segments[index]];
  if (within >= segment.length) return {};
  return {segment.offset + within, segment.length - within};
}

HRESULT FileStorage::ReadAt(int32_t id, int64_t offset, int32_t length, int32_t* read,
                            void* buffer) {
  if (!read || !buffer) return E_POINTER;
  *read = 0;
  return Guard([&] {
    const Directory::Item& item = ItemAt(id);
    if (length < 0) return E_FAIL;
    while (*read < length) {
      const Stretch stretch = Locate(item, offset + *read);
      const uint32_t count = std::min<uint32_t>(stretch.length, length - *read);
      auto* to = static_cast<uint8_t*>(buffer) + *read;
      if (count == 0 || file_.ReadAt(stretch.offset, to, count) != count) return E_FAIL;
      *read += count;
    }
    return S_OK;
  });
}

HRESULT FileStorage::WriteSegment(int32_t id, const void* bytes, uint32_t length) {
  if (!bytes) return E_POINTER;
  if (!writable_ || !file_.IsOpen()) return E_UNEXPECTED;
  return Guard([&] {
    Directory::Item& item = ItemAt(id);
    const int64_t behind = int64_t{directory_.segment_size} * item.segments.size();
    if (item.cursor == behind) AddSegment(&item);
    const Stretch stretch = Locate(item, item.cursor);
    if (length > stretch.length) return E_FAIL;
    file_.Seek(stretch.offset, CFile::kBegin);
    file_.Write(bytes, length);
    item.cursor += length;
    return S_OK;
  });
}

// A free segment, cut to size, or a new one at the end of the file. This class frees none; those
// that it finds in a file are used first, but for those too short to be filled.
void FileStorage::AddSegment(Directory::Item* item) {
  std::vector<Directory::Segment>& segments = directory_.segments;
  const uint32_t size = directory_.segment_size;
  int32_t* link = &directory_.first_free;
  while (*link >= 0 && segments[*link].length < size) link = &segments[*link].next;
  int32_t added = *link;
  if (added < 0) {
    added = static_cast<int32_t>(segments.size());
    segments.push_back({-1, end_, size});
    end_ += size;
  } else {
    Directory::Segment& free = segments[added];
    *link = free.next;
    free.next = -1;
    if (free.length > size) {
      const Directory::Segment rest{directory_.first_free, free.offset + size, free.length - size};
      free.length = size;
      directory_.first_free = static_cast<int32_t>(segments.size());
      segments.push_back(rest);
    }
  }
  if (!item->segments.empty()) segments[item->segments.back()].next = added;
  item->segments.push_back(added);
}

// ---- The directory -----------------------------------------------------------------------------

HRESULT FileStorage::ReadDirectory(IMemFile** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    const auto image = MakeObject<MemFile>();
    std::unordered_set<int64_t> seen;  // a damaged link may lead back
    std::vector<int64_t> pages;
    for (int64_t next = 0; next >= 0;) {
      uint8_t page[kPage + kLink];
      if (!seen.insert(next).second) return E_FAIL;
      if (file_.ReadAt(next, page, sizeof(page)) != sizeof(page)) return E_FAIL;
      Check(image->Write(page, 1, kPage));
      pages.push_back(next);
      std::memcpy(&next, page + kPage, kLink);
    }
    pages_ = std::move(pages);
    *out = ComPtr<IMemFile>(image).Detach();
    return S_OK;
  });
}

// Page 0 comes last and finds all on the disk that it leads to: until then the file has its old
// directory, or none of the new items when it is new.
HRESULT FileStorage::WriteDirectory(const void* image, uint32_t length) {
  if (!image) return E_POINTER;
  if (!writable_ || !file_.IsOpen()) return E_UNEXPECTED;
  if (length == 0) return S_OK;
  return Guard([&] {
    const size_t count = (uint64_t{length} + kPage - 1) / kPage;
    // The first new page lies 8 bytes behind the end, the others follow it closely.
    if (pages_.size() < count) end_ += kLink;
    for (; pages_.size() < count; end_ += kPage + kLink) pages_.push_back(end_);
    for (size_t i = count; i-- > 0;) {
      uint8_t page[kPage + kLink] = {};
      const size_t start = i * kPage;
      std::memcpy(page, static_cast<const uint8_t*>(image) + start,
                  std::min<size_t>(kPage, length - start));
      const int64_t next = i + 1 < count ? pages_[i + 1] : -1;
      std::memcpy(page + kPage, &next, kLink);
      if (i == 0) file_.Flush();
      file_.Seek(pages_[i], CFile::kBegin);
      file_.Write(page, sizeof(page));
    }
    file_.Flush();
  });
}

// A damaged offset mixes up the items: no two things may lie in one place.
void FileStorage::CheckPlaces() {
  std::vector<std::pair<int64_t, int64_t>> places;  // begin and end
  for (const int64_t page : pages_) places.emplace_back(page, page + kPage + kLink);
  for (const Directory::Segment& segment : directory_.segments) {
    int64_t end;
    if (segment.offset < 0 || __builtin_add_overflow(segment.offset, segment.length, &end)) {
      throw StatusError{E_FAIL};
    }
    if (segment.length > 0) places.emplace_back(segment.offset, end);
  }
  std::sort(places.begin(), places.end());
  for (size_t i = 1; i < places.size(); ++i) {
    if (places[i].first < places[i - 1].second) throw StatusError{E_FAIL};
  }
  end_ = std::max<int64_t>(file_.GetLength(), places.back().second);
}

}  // namespace LE
