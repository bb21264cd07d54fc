#include "storage/locator/file_storage.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "storage/locator/check_sum.h"

namespace Vrel {

namespace LE {
namespace {

constexpr uint32_t kPage = 4096;
constexpr uint32_t kLink = 8;  // bytes of the offset behind a page

}  // namespace

FileStorage::~FileStorage() {
  if (!file_.IsOpen()) return;
  if (writable_ && is_abandoned_) {
    CutAt(kept_end_);
    writable_ = false;
  }
  Commit();
}

HRESULT FileStorage::Open(const char16_t* path, const char* mode, int32_t segment_size) {
  if (!path || !mode) return E_INVALIDARG;
  const std::string_view kind = mode;
  const bool creates = kind == "wb", reads = kind == "rb";
  if (!creates && !reads && kind != "r+b") return E_FAIL;
  if (file_.IsOpen()) return E_UNEXPECTED;
  // Checked before the old file is emptied.
  if (creates && !Directory::IsSegmentSize(segment_size)) return E_INVALIDARG;
  return Guard([&] {
    if (!file_.Open(path, creates ? FileMode::kCreate
                          : reads ? FileMode::kRead
                                  : FileMode::kUpdate)) {
      return HResultFromSystemError(LastError());
    }
    if (creates) {
      directory_.segment_size = segment_size;
      pages_ = {0};
      end_ = kept_end_ = kPage + kLink;
      // Page 0 is no directory before Commit: an empty one would pass for a locator without
      // records.
      uint8_t page[kPage + kLink] = {};
      std::memset(page + kPage, 0xFF, kLink);
      WriteAt(0, page, sizeof(page));
      writable_ = true;
      return S_OK;
    }
    LoadSound();
    if (!reads && !Directory::IsSegmentSize(directory_.segment_size)) return E_FAIL;
    if (!reads) {
      if (second_page_) {  // what is written now covers the place where the link was found
        WriteAt(kPage, &*second_page_, kLink);
        file_.Flush();
      }
      CutAt(end_);  // what follows was never committed
      end_ = std::max<int64_t>(end_, file_.GetLength());
      kept_.resize(directory_.segments.size());
      for (const Directory::Item& item : directory_.items) {
        for (const int32_t segment : item.segments) kept_[segment] = true;
      }
    }
    if (reads) is_sound_ = std::vector<std::atomic<bool>>(directory_.segments.size());
    kept_end_ = end_;
    is_update_ = writable_ = !reads;  // only now: a directory that cannot be read is never written
    return S_OK;
  });
}

HRESULT FileStorage::Commit() {
  if (!writable_) {
    file_.Abort();
    return S_OK;
  }
  if (std::ranges::any_of(directory_.items, &Directory::Item::has_writer)) return E_UNEXPECTED;
  for (const int32_t segment : std::exchange(replaced_, {})) {
    directory_.segments[segment].next = std::exchange(directory_.first_free, segment);
  }
  // An incomplete storage never replaces the old one, and gives back the disk space that it took.
  const bool is_whole = std::ranges::all_of(directory_.items, &Directory::Item::IsWhole);
  if (!is_whole) CutAt(kept_end_);
  const HRESULT saved = is_whole ? SaveDirectory() : E_FAIL;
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

HRESULT FileStorage::ReadAt(int32_t id, int64_t offset, uint32_t count, void* buffer) {
  return Guard([&] {
    const Directory::Item& item = ItemAt(id);
    for (uint32_t done = 0; done < count;) {
      const Stretch stretch = Locate(item, offset + done);
      const uint32_t length = std::min(stretch.length, count - done);
      if (length == 0) return E_FAIL;
      CheckSegment(item, (offset + done) / directory_.segment_size);
      if (file_.ReadAt(stretch.offset, static_cast<uint8_t*>(buffer) + done, length) != length) {
        return E_FAIL;
      }
      done += length;
    }
    return S_OK;
  });
}

// Only what belongs to the item: behind its end are zeros.
void FileStorage::CheckSegment(const Directory::Item& item, size_t index) {
  const int32_t number = item.segments[index];
  const Directory::Segment& segment = directory_.segments[number];
  if (is_sound_.empty() || segment.sum == 0 || is_sound_[number].load(std::memory_order_relaxed)) {
    return;
  }
  const int64_t start = static_cast<int64_t>(index) * directory_.segment_size;
  if (start >= item.length) return;
  const auto used = static_cast<uint32_t>(std::min<int64_t>(item.length - start, segment.length));
  if (segment.offset + used > static_cast<int64_t>(file_.GetLength())) throw StatusError{E_FAIL};
  const auto bytes = std::make_unique_for_overwrite<uint8_t[]>(used);
  if (file_.ReadAt(segment.offset, bytes.get(), used) != used ||
      CheckSum(bytes.get(), used) != segment.sum) {
    throw StatusError{E_FAIL};
  }
  is_sound_[number].store(true, std::memory_order_relaxed);
}

void FileStorage::PutSegment(int32_t id, int64_t index, const void* bytes) {
  if (!file_.IsOpen()) throw StatusError{E_UNEXPECTED};
  Directory::Item& item = ItemAt(id);
  const auto place = static_cast<size_t>(index);
  if (place > item.segments.size()) throw StatusError{E_FAIL};
  if (place == item.segments.size() || IsKept(item.segments[place])) MoveSegment(&item, place);
  Directory::Segment& segment = directory_.segments[item.segments[place]];
  segment.sum = 0;
  WriteAt(segment.offset, bytes, segment.length);
  segment.sum = CheckSum(bytes, segment.length);
}

// Whether the directory in the file still leads to the segment, as it does until Commit.
bool FileStorage::IsKept(int32_t segment) const {
  return static_cast<size_t>(segment) < kept_.size() && kept_[segment];
}

// Puts another segment in the place of the item's `index`-th one, or behind the last.
void FileStorage::MoveSegment(Directory::Item* item, size_t index) {
  const int32_t added = TakeSegment();
  std::vector<Directory::Segment>& segments = directory_.segments;
  std::vector<int32_t>& chain = item->segments;
  if (index == chain.size()) {
    chain.push_back(added);
  } else {
    replaced_.push_back(chain[index]);
    segments[added].next = segments[chain[index]].next;
    chain[index] = added;
  }
  if (index > 0) segments[chain[index - 1]].next = added;
}

// A free segment, cut to size, or a new one at the end of the file. Free ones that are too short to
// be filled stay free.
int32_t FileStorage::TakeSegment() {
  std::vector<Directory::Segment>& segments = directory_.segments;
  const uint32_t size = directory_.segment_size;
  int32_t* link = &directory_.first_free;
  while (*link >= 0 && segments[*link].length < size) link = &segments[*link].next;
  const int32_t taken = *link;
  if (taken < 0) {
    segments.push_back({-1, end_, size});
    end_ += size;
    return static_cast<int32_t>(segments.size() - 1);
  }
  Directory::Segment& free = segments[taken];
  *link = free.next;
  free.next = -1;
  free.sum = 0;
  if (free.length > size) {
    const Directory::Segment rest{directory_.first_free, free.offset + size, free.length - size};
    free.length = size;
    directory_.first_free = static_cast<int32_t>(segments.size());
    segments.push_back(rest);
  }
  return taken;
}

// ---- The directory -----------------------------------------------------------------------------

// When a process ends while it writes page 0, the page may have the link of the other directory,
// old or new. Both links were written to the end of the file before, so each of them is tried.
void FileStorage::LoadSound() {
  const auto load = [&] {
    return Guard([&] {
      LoadDirectory();
      CheckPlaces();
    });
  };
  const HRESULT loaded = load();
  if (Succeeded(loaded)) return;
  int64_t links[2];
  const uint64_t size = file_.GetLength();
  if (size >= sizeof(links) &&
      file_.ReadAt(size - sizeof(links), links, sizeof(links)) == sizeof(links)) {
    for (const int64_t link : links) {
      second_page_ = link;
      if (Succeeded(load())) return;
    }
  }
  throw StatusError{loaded};
}

std::string FileStorage::ReadDirectory() {
  std::string image;
  uint64_t left = file_.GetLength() / (kPage + kLink);  // a damaged link may lead back
  std::vector<int64_t> pages;
  for (int64_t next = 0; next >= 0;) {
    char page[kPage + kLink];
    if (left-- == 0 || file_.ReadAt(next, page, sizeof(page)) != sizeof(page)) {
      throw StatusError{E_FAIL};
    }
    image.append(page, kPage);
    pages.push_back(next);
    std::memcpy(&next, page + kPage, kLink);
    if (pages.size() == 1 && second_page_) next = *second_page_;
  }
  pages_ = std::move(pages);
  return image;
}

// Page 0 is written last, when all that it leads to is on the disk. Until then the pages of the old
// directory are left alone, so pages that have changed get new places.
void FileStorage::WriteDirectory(std::string_view image) {
  if (!file_.IsOpen()) throw StatusError{E_UNEXPECTED};
  const size_t count = (image.size() + kPage - 1) / kPage;
  std::vector<int64_t> pages = pages_;
  pages.resize(count, -1);
  const auto link_of = [](const std::vector<int64_t>& pages, size_t i) {
    return i + 1 < pages.size() ? pages[i + 1] : -1;
  };
  uint8_t page[kPage + kLink], old[kPage + kLink];
  const auto make_page = [&](size_t i) {
    const size_t used = image.copy(reinterpret_cast<char*>(page), kPage, i * kPage);
    std::memset(page + used, 0, kPage - used);
    const int64_t next = link_of(pages, i);
    std::memcpy(page + kPage, &next, kLink);
  };
  // Each page names the place of the next, so it moves when that one does.
  size_t moved = count - 1;  // the last page that does; 0 for none
  for (; moved > 0 && pages[moved] >= 0; --moved) {
    make_page(moved);
    if (file_.ReadAt(pages[moved], old, sizeof(old)) != sizeof(old)) break;
    if (std::memcmp(old, page, sizeof(old)) != 0) break;
  }
  // The first new page lies 8 bytes behind the end, the others follow it closely.
  if (moved > 0) end_ += kLink;
  for (size_t i = 1; i <= moved; ++i, end_ += kPage + kLink) pages[i] = end_;
  const int64_t links[] = {link_of(pages_, 0), link_of(pages, 0)};
  if (is_update_ && links[0] != links[1]) {
    WriteAt(end_, links, sizeof(links));
    end_ += sizeof(links);
  }
  for (size_t i = moved + 1; i-- > 0;) {
    make_page(i);
    if (i == 0) file_.Flush();
    WriteAt(pages[i], page, sizeof(page));
  }
  file_.Flush();
  pages_ = std::move(pages);
}

void FileStorage::WriteAt(int64_t offset, const void* bytes, uint32_t count) {
  file_.Seek(offset);
  file_.Write(bytes, count);
}

// A failure does no harm: the file is then only longer than it needs to be.
void FileStorage::CutAt(int64_t end) {
  Guard([&] {
    if (static_cast<int64_t>(file_.GetLength()) <= end) return;
    file_.Seek(end);
    file_.SetEndOfFile();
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
  end_ = places.back().second;
}

}  // namespace LE

}  // namespace Vrel
