/*
 * Keeps the items of a storage in one file, as segments of one size and a directory cut into
 * linked pages. Create leaves room for page 0, PutSegment then fills the file from there, and
 * WriteDirectory puts further pages behind the last segment and closes the file. Open goes the
 * other way: it follows the links from offset 0, joins the pages, loads the directory and has
 * CheckPlaces reject overlaps. ReadAt then maps an item's offsets to segments, and CheckSegment
 * compares a segment with its sum.
 */
#include "storage/locator/file_storage.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <utility>

#include "platform/system/privacy.h"
#include "storage/locator/check_sum.h"

namespace Vrel {

namespace LE {
namespace {

constexpr uint32_t kPage = 4096;
constexpr uint32_t kPageAndLink = kPage + 8;

}  // namespace

HRESULT FileStorage::Open(const char16_t* path) {
  return Guard([&] {
    if (!file_.Open(path, FileMode::kRead)) return HResultFromSystemError(LastError());
    AsPrivateAs::Add(NativePath(path));
    std::string image;
    std::vector<int64_t> pages;
    // A link below 0 ends the chain. The image is a whole number of pages, so padding may follow
    // the directory's own bytes.
    for (int64_t next = 0; next >= 0;) {
      // Each page lies behind the one before, so a damaged link cannot lead back.
      if (!pages.empty() && next <= pages.back()) return E_FAIL;
      char page[kPageAndLink];
      if (file_.ReadAt(next, page, sizeof(page)) != sizeof(page)) return E_FAIL;
      image.append(page, kPage);
      pages.push_back(next);
      std::memcpy(&next, page + kPage, sizeof(next));
    }
    directory_.Load(image, segmented_);
    CheckPlaces(pages);
    return S_OK;
  });
}

HRESULT FileStorage::Create(const char16_t* path, int32_t segment_size) {
  if (!Directory::IsSegmentSize(segment_size)) return E_INVALIDARG;
  return Guard([&] {
    if (!file_.Open(path, FileMode::kCreate)) return HResultFromSystemError(LastError());
    directory_.segment_size = segment_size;
    end_ = kPageAndLink;
    is_new_ = true;
    return S_OK;
  });
}

// ---- The bytes of the items --------------------------------------------------------------------

HRESULT FileStorage::ReadAt(int32_t id, int64_t offset, uint32_t count, void* buffer) {
  return Guard([&] {
    Directory::Item& item = directory_.items[id];
    const uint32_t size = directory_.segment_size;
    // Each round reads from one segment. With segments of 262144 bytes, 10 bytes from offset
    // 262140 are the last 4 of segment 0 and then the first 6 of segment 1.
    for (uint32_t done = 0; done < count;) {
      const int64_t place = offset + done;
      const uint32_t within = place % size;
      if (place < 0 || static_cast<size_t>(place / size) >= item.segments.size()) return E_FAIL;
      const Directory::Segment& segment = item.segments[place / size];
      // The last segment may be shorter; past its end the subtraction below would wrap around.
      if (within >= segment.length) return E_FAIL;
      CheckSegment(&item, place / size);
      const uint32_t length = std::min(segment.length - within, count - done);
      if (file_.ReadAt(segment.offset + within, static_cast<uint8_t*>(buffer) + done, length) !=
          length) {
        return E_FAIL;
      }
      done += length;
    }
    return S_OK;
  });
}

// Only what belongs to the item: behind its end are zeros.
void FileStorage::CheckSegment(Directory::Item* item, size_t index) {
  Directory::Segment& segment = item->segments[index];
  const std::atomic_ref<uint64_t> expected(segment.sum);  // several threads may read
  const uint64_t sum = expected.load(std::memory_order_relaxed);
  // A new storage keeps its sums, since Commit still has to save them.
  if (is_new_ || sum == 0) return;
  const int64_t start = static_cast<int64_t>(index) * directory_.segment_size;
  if (start >= item->length) return;
  // With segments of 262144 bytes and an item of 300000, segment 1 starts at 262144 and 37856
  // bytes of it count.
  const auto used = static_cast<uint32_t>(std::min<int64_t>(item->length - start, segment.length));
  if (segment.offset + used > static_cast<int64_t>(file_.GetLength())) throw StatusError{E_FAIL};
  const auto bytes = std::make_unique_for_overwrite<uint8_t[]>(used);
  if (file_.ReadAt(segment.offset, bytes.get(), used) != used ||
      CheckSum(bytes.get(), used) != sum) {
    throw StatusError{E_FAIL};
  }
  // Zero lets later reads skip the check. Two threads may both get here, but they store the same
  // value.
  expected.store(0, std::memory_order_relaxed);
}

void FileStorage::PutSegment(int32_t id, int64_t index, const void* bytes) {
  std::vector<Directory::Segment>& segments = directory_.items[id].segments;
  const uint32_t size = directory_.segment_size;
  // The index is at most the number of segments: an equal one appends, a smaller one overwrites in
  // place and leaves end_ alone.
  if (static_cast<size_t>(index) == segments.size()) {
    segments.push_back({end_, size, 0});
    end_ += size;
  }
  Directory::Segment& segment = segments[index];
  WriteAt(segment.offset, bytes, size);
  segment.sum = CheckSum(bytes, size);
}

void FileStorage::WriteAt(int64_t offset, const void* bytes, uint32_t count) {
  file_.Seek(offset);
  file_.Write(bytes, count);
}

// ---- The directory -----------------------------------------------------------------------------

// Page 0 comes last: without it the file is no storage.
void FileStorage::WriteDirectory(std::string_view image) {
  const size_t count = (image.size() + kPage - 1) / kPage;
  const auto place_of = [&](size_t i) {
    return i == 0 ? 0 : end_ + static_cast<int64_t>((i - 1) * kPageAndLink);
  };
  // Page 1 lies at end_, page 2 at end_ + 4104. An image of 5000 bytes takes 2 pages: the second
  // goes to end_ with the link -1, then page 0 with the link end_.
  for (size_t i = count; i-- > 0;) {
    char page[kPageAndLink] = {};
    image.copy(page, kPage, i * kPage);
    const int64_t next = i + 1 < count ? place_of(i + 1) : -1;
    std::memcpy(page + kPage, &next, sizeof(next));
    WriteAt(place_of(i), page, sizeof(page));
  }
  file_.Flush();
  file_.Close();  // from now on others may read it
}

// A damaged offset mixes up the items: no two things may lie in one place.
void FileStorage::CheckPlaces(const std::vector<int64_t>& pages) const {
  std::vector<std::pair<int64_t, int64_t>> places;  // begin and end
  for (const int64_t page : pages) places.emplace_back(page, page + kPageAndLink);
  for (const Directory::Item& item : directory_.items) {
    for (const Directory::Segment& segment : item.segments) {
      int64_t end;
      if (segment.offset < 0 || __builtin_add_overflow(segment.offset, segment.length, &end)) {
        throw StatusError{E_FAIL};
      }
      if (segment.length > 0) places.emplace_back(segment.offset, end);
    }
  }
  // Sorted by begin, an overlap shows between neighbours. Page 0 ends at 4104, so a segment at
  // 4104 passes and one at 4100 does not.
  std::sort(places.begin(), places.end());
  for (size_t i = 1; i < places.size(); ++i) {
    if (places[i].first < places[i - 1].second) throw StatusError{E_FAIL};
  }
}

}  // namespace LE

}  // namespace Vrel
