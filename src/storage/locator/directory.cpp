/*
 * Turns a Directory into its byte image and back: a header, a record per item and, when segmented,
 * a table of segments with check sums. Save numbers the segments of all items in one row and
 * chains them by index; Load follows each chain from its first segment to rebuild the lists. Load
 * fills the members while it still checks, so they count only once it has returned.
 */
#include "storage/locator/directory.h"

#include <cstring>
#include <limits>
#include <utility>

#include "platform/com/com_object.h"
#include "storage/locator/check_sum.h"

namespace Vrel {

namespace LE {
namespace {

// 8 for the length, 4 + 4 for the first and last segment, 1 for the zero of the name and 4 behind
// it.
constexpr uint64_t kLeastItem = 21;  // bytes of a record with an empty name
constexpr uint64_t kSegment = 16;
constexpr uint32_t kSums = 0x534D5553;  // "SUMS"

[[noreturn]] void Damaged() { throw StatusError{E_FAIL}; }

// ---- Numbers and texts, one after the other without gaps ----

template <class T>
void AppendNumber(std::string* image, T value) {
  // The type of the argument decides how many bytes are written, so it has to match what Load
  // reads there.
  image->append(reinterpret_cast<const char*>(&value), sizeof(value));
}

// An image that ends too early is damaged.
class ImageReader {
 public:
  explicit ImageReader(std::string_view image) : left_(image) {}
  size_t Left() const { return left_.size(); }

  template <class T>
  T ReadNumber() {
    if (left_.size() < sizeof(T)) Damaged();
    T value;
    std::memcpy(&value, left_.data(), sizeof(T));
    left_.remove_prefix(sizeof(T));
    return value;
  }
  // A text of at most `longest` bytes and its zero.
  std::string_view ReadName(size_t longest) {
    // Without a zero in the first `longest` + 1 bytes, find gives npos and the name becomes all
    // that is left, which the next line refuses.
    const std::string_view name = left_.substr(0, left_.substr(0, longest + 1).find('\0'));
    if (name.size() > longest || name.size() == left_.size()) Damaged();
    left_.remove_prefix(name.size() + 1);
    return name;
  }

 private:
  std::string_view left_;
};

}  // namespace

void Directory::Load(std::string_view image, bool segmented) {
  ImageReader in(image);
  in.ReadNumber<uint32_t>();
  segment_size = in.ReadNumber<int32_t>();
  const int32_t item_count = in.ReadNumber<int32_t>();
  const int32_t segment_count = segmented ? in.ReadNumber<int32_t>() : 0;
  // Checked before anything is allocated: 3 items and 2 segments need at least 3 * 21 + 2 * 16 =
  // 95 bytes.
  if (segment_size < 1 || item_count < 0 || segment_count < 0 ||
      item_count * kLeastItem + segment_count * kSegment > in.Left()) {
    Damaged();
  }

  std::vector<std::pair<int32_t, int32_t>> ends(item_count);  // first and last segment
  items.assign(item_count, {});
  for (int32_t i = 0; i < item_count; ++i) {
    Item& item = items[i];
    item.length = in.ReadNumber<int64_t>();
    ends[i].first = in.ReadNumber<int32_t>();
    ends[i].second = in.ReadNumber<int32_t>();
    item.name = in.ReadName(kLongestName);
    in.ReadNumber<uint32_t>();
    if (item.length < 0 || item.length == std::numeric_limits<int64_t>::max()) Damaged();
  }
  if (!segmented) return;

  in.ReadNumber<int32_t>();
  // Names have taken more than the least by now, so the room is checked again.
  if (segment_count * kSegment > in.Left()) Damaged();
  std::vector<int32_t> next(segment_count);
  std::vector<Segment> segments(segment_count);
  for (int32_t i = 0; i < segment_count; ++i) {
    next[i] = in.ReadNumber<int32_t>();
    segments[i].offset = in.ReadNumber<int64_t>();
    segments[i].length = in.ReadNumber<uint32_t>();
  }
  if (in.Left() >= sizeof(kSums) && in.ReadNumber<uint32_t>() == kSums) {
    for (Segment& segment : segments) segment.sum = in.ReadNumber<uint64_t>();
    // Taken before the stored sum is read, so it covers all bytes in front of that, as in Save.
    const uint64_t sum = CheckSum(image.data(), image.size() - in.Left());
    if (in.ReadNumber<uint64_t>() != sum) Damaged();
  }

  // A segment met twice is damage. This also ends chains that run in a circle, such as 0, 1, 0.
  std::vector<bool> taken(segment_count);
  for (int32_t i = 0; i < item_count; ++i) {
    int64_t held = 0;
    int32_t last = -1;
    for (int32_t at = ends[i].first; at >= 0; at = next[at]) {
      if (at >= segment_count || taken[at]) Damaged();
      taken[at] = true;
      const uint32_t length = segments[at].length, full = segment_size;
      // Only the last segment of an item may be short: with a size of 4096, 10000 bytes lie in
      // 4096, 4096 and 1808.
      if (length > full || (length < full && next[at] >= 0)) Damaged();
      held += length;
      items[i].segments.push_back(segments[at]);
      last = at;
    }
    // An item without segments passes only with length 0, as nothing is held.
    if ((last >= 0 && last != ends[i].second) || items[i].length > held) Damaged();
  }
}

std::string Directory::Save(bool segmented) const {
  int32_t segment_count = 0;
  for (const Item& item : items) segment_count += static_cast<int32_t>(item.segments.size());

  std::string image;
  AppendNumber(&image, 0xFFFFFFFF);
  AppendNumber(&image, segment_size);
  AppendNumber(&image, static_cast<int32_t>(items.size()));
  if (segmented) AppendNumber(&image, segment_count);
  // Items with 2, 0 and 1 segments get the ends 0 and 1, -1 and -1, 2 and 2.
  int32_t first = 0;
  for (const Item& item : items) {
    const int32_t end = first + static_cast<int32_t>(item.segments.size());
    AppendNumber(&image, item.length);
    AppendNumber(&image, first < end ? first : -1);
    AppendNumber(&image, first < end ? end - 1 : -1);
    image.append(item.name).push_back('\0');
    AppendNumber(&image, uint32_t{0});
    first = end;
  }
  if (!segmented) return image;

  AppendNumber(&image, int32_t{-1});
  int32_t next = 0;
  for (const Item& item : items) {
    for (const Segment& segment : item.segments) {
      // Counts on at the end of a chain too, so it stays the index of the following segment in the
      // table.
      ++next;
      AppendNumber(&image, &segment == &item.segments.back() ? -1 : next);
      AppendNumber(&image, segment.offset);
      AppendNumber(&image, segment.length);
    }
  }
  AppendNumber(&image, kSums);
  for (const Item& item : items) {
    for (const Segment& segment : item.segments) AppendNumber(&image, segment.sum);
  }
  AppendNumber(&image, CheckSum(image.data(), image.size()));
  return image;
}

}  // namespace LE

}  // namespace Vrel
