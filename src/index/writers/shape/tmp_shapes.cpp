/*
 * Packs each shape into a row of 32-bit words, stored as a string of 16-bit units, and unpacks it
 * again by its number. The number of a shape is its place in the order of the Add calls. Add and
 * Read share one word buffer, and Read fills the same shape_ every time, so a result has to be
 * copied if it is to outlive the next Read.
 */
#include "index/writers/shape/tmp_shapes.h"

#include <numeric>

namespace Vrel {

void CTmpShapes::Add(const SPolyShape& xy, const SPolyShape& zm) {
  // GetCount returns 32 bits, so one more shape would make it wrap to 0.
  if (GetCount() == UINT32_MAX) throw CNotSupportedException();
  std::vector<uint32_t>& words = shape_words_;
  words.clear();
  if (!xy.is_null) {
    // Summed in 64 bits, so that large parts cannot wrap to a matching count. Parts of 3 and 4
    // need exactly 7 points.
    const uint64_t points = std::accumulate(xy.parts.begin(), xy.parts.end(), uint64_t{0});
    if (points == 0 || points != xy.points.size() || (has_zm_ && points != zm.points.size())) {
      throw CNotSupportedException();
    }
    const auto add = [&](const SIntPoint& point) {
      words.push_back(static_cast<uint32_t>(point.x));
      words.push_back(static_cast<uint32_t>(point.y));
    };
    words.push_back(static_cast<uint32_t>(xy.parts.size()));
    words.insert(words.end(), xy.parts.begin(), xy.parts.end());
    for (const SIntPoint& point : xy.points) {
      add(point);
      box_.Add(point);
    }
    // All z and m follow after all x and y, where Read looks for them.
    if (has_zm_) std::for_each(zm.points.begin(), zm.points.end(), add);
  }
  words_.Append({reinterpret_cast<const char16_t*>(words.data()), 2 * words.size()});
}

const CTmpShapes::Shape& CTmpShapes::Read(uint32_t index) {
  const String& stored = words_.Get(index);
  // shape_ still holds the last result. Without z and m nothing refills zm, and ShapeSignature
  // relies on its being empty.
  for (SPolyShape* shape : {&shape_.xy, &shape_.zm}) {
    shape->is_null = stored.empty();
    shape->parts.clear();
    shape->points.clear();
  }
  if (stored.empty()) return shape_;
  std::vector<uint32_t>& words = shape_words_;
  words.resize(stored.size() / 2);
  std::memcpy(words.data(), stored.data(), words.size() * 4);
  const uint32_t *const parts = &words[1], *const points = parts + words[0];
  // One part of two points without z and m takes 6 words: 1, 2 and four coordinates. The points
  // begin at word 2, which leaves 4 / 2 = 2 points.
  const size_t count = (words.data() + words.size() - points) / (has_zm_ ? 4 : 2);
  const auto fill = [&](SPolyShape& shape, const uint32_t* from) {
    shape.parts.assign(parts, points);
    shape.points.resize(count);
    for (SIntPoint& point : shape.points) {
      point.x = static_cast<int32_t>(*from++);
      point.y = static_cast<int32_t>(*from++);
    }
  };
  fill(shape_.xy, points);
  if (has_zm_) fill(shape_.zm, points + 2 * count);
  return shape_;
}

// The parts of zm are not compared, as Read fills them from the same words as those of xy.
bool CTmpShapes::Shape::operator==(const Shape& other) const {
  return xy.is_null == other.xy.is_null && xy.parts == other.xy.parts &&
         xy.points == other.xy.points && zm.points == other.zm.points;
}

}  // namespace Vrel
