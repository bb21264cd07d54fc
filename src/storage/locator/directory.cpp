#include "storage/locator/directory.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "platform/com/com_object.h"
#include "storage/locator/check_sum.h"

namespace Vrel {

namespace LE {
namespace {

constexpr uint64_t kLeastItem = 21;  // bytes of a record with an empty name
constexpr uint64_t kSegment = 16;
constexpr uint32_t kSums = 0x534D5553;  // "SUMS"

[[noreturn]] void Damaged() { throw StatusError{E_FAIL}; }

// ---- Numbers and texts, one after the other without gaps ----

template <class T>
void AppendNumber(std::string* image, T value) {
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
    const std::string_view name = left_.substr(0, left_.substr(0, longest + 1).find('\0'));
    if (name.size() > longest || name.size() == left_.size()) Damaged();
    left_.remove_prefix(name.size() + 1);
    return name;
  }

 private:
  std::string_view left_;
};

}  // namespace

void Directory::Load(std::string_view image) {
  ImageReader in(image);
  reserved = in.ReadNumber<uint32_t>();
  segment_size = in.ReadNumber<int32_t>();
  const int32_t item_count = in.ReadNumber<int32_t>();
  const int32_t segment_count = segmented ? in.ReadNumber<int32_t>() : 0;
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
    item.name = names.emplace_back(in.ReadName(kLongestName));
    in.ReadNumber<uint32_t>();
    if (item.length < 0 || item.length == std::numeric_limits<int64_t>::max()) Damaged();
  }
  if (!segmented) return;

  first_free = in.ReadNumber<int32_t>();
  if (segment_count * kSegment > in.Left()) Damaged();
  segments.resize(segment_count);
  for (Segment& segment : segments) {
    segment.next = in.ReadNumber<int32_t>();
    segment.offset = in.ReadNumber<int64_t>();
    segment.length = in.ReadNumber<uint32_t>();
  }
  LoadSums(image, image.size() - in.Left());

  std::vector<bool> taken(segment_count);
  const auto take = [&](int32_t segment) {
    if (segment >= segment_count || taken[segment]) Damaged();
    taken[segment] = true;
    return segments[segment];
  };
  for (int32_t i = 0; i < item_count; ++i) {
    int64_t held = 0;
    for (int32_t at = ends[i].first; at >= 0; at = segments[at].next) {
      const uint32_t length = take(at).length;
      held += length;
      const uint32_t full = segment_size;
      if (length > full || (length < full && segments[at].next >= 0)) Damaged();
      items[i].segments.push_back(at);
    }
    if (!items[i].segments.empty() && items[i].segments.back() != ends[i].second) Damaged();
    if (items[i].length > held) Damaged();
  }
  for (int32_t at = first_free; at >= 0;) at = take(at).next;
}

void Directory::LoadSums(std::string_view image, size_t place) {
  ImageReader in(image.substr(place));
  if (in.Left() < sizeof(kSums) || in.ReadNumber<uint32_t>() != kSums) return;
  for (Segment& segment : segments) segment.sum = in.ReadNumber<uint64_t>();
  const uint64_t sum = CheckSum(image.data(), image.size() - in.Left());
  if (in.ReadNumber<uint64_t>() != sum) Damaged();
}

void Directory::SaveSums(std::string* image) const {
  if (std::ranges::all_of(segments, [](const Segment& each) { return each.sum == 0; })) return;
  AppendNumber(image, kSums);
  for (const Segment& segment : segments) AppendNumber(image, segment.sum);
  AppendNumber(image, CheckSum(image->data(), image->size()));
}

std::string Directory::Save() const {
  std::string image;
  AppendNumber(&image, reserved);
  AppendNumber(&image, segment_size);
  AppendNumber(&image, static_cast<int32_t>(items.size()));
  if (segmented) AppendNumber(&image, static_cast<int32_t>(segments.size()));
  for (const Item& item : items) {
    AppendNumber(&image, item.length);
    AppendNumber(&image, item.segments.empty() ? -1 : item.segments.front());
    AppendNumber(&image, item.segments.empty() ? -1 : item.segments.back());
    image.append(item.name).push_back('\0');
    AppendNumber(&image, uint32_t{0});
  }
  if (!segmented) return image;
  AppendNumber(&image, first_free);
  for (const Segment& segment : segments) {
    AppendNumber(&image, segment.next);
    AppendNumber(&image, segment.offset);
    AppendNumber(&image, segment.length);
  }
  SaveSums(&image);
  return image;
}

}  // namespace LE

}  // namespace Vrel
