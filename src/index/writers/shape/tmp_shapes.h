// The shapes of a build in integer coordinates, on the way from the data source to their storage.
//
//   CTmpShapes shapes(scratch, has_zm);
//   for (…) shapes.Add(std::move(shape));
//   shapes.Finish();
//
//   CTmpShapeReader reader(shapes);
//   for (uint32_t i = 0; i < shapes.GetCount(); ++i) … reader.Read(i).xy …
//
// They lie in a scratch stream, in chunks of 100 that are coded like the blocks of a storage.
#ifndef INDEX_WRITERS_SHAPE_TMP_SHAPES_H_
#define INDEX_WRITERS_SHAPE_TMP_SHAPES_H_

#include <cstdint>
#include <utility>
#include <vector>

#include "index/structures/shape/shape_file.h"

// Shapes that are coded together.
struct ShapeChunk {
  std::vector<SPolyShape> xy;
  std::vector<SPolyShape> zm;  // the same shapes with z and m for x and y; none without them
};

class CTmpShapes {
 public:
  static constexpr uint32_t kInChunk = 100;

  CTmpShapes(CHndl<CCompFileStream> stream, bool has_zm)
      : stream_(std::move(stream)), has_zm_(has_zm) {}

  // `zm` counts only with z or m.
  void Add(SPolyShape xy, SPolyShape zm);
  // Turns the stream into a reader. The rest of the members is for afterwards.
  void Finish();

  uint32_t GetCount() const { return count_; }
  uint32_t GetChunkCount() const { return static_cast<uint32_t>(offsets_.size()); }
  bool HasZM() const { return has_zm_; }
  const ShapeBox& GetBox() const { return box_; }  // of all shapes; empty when all are null

 private:
  friend class CTmpShapeReader;

  void WriteChunk();

  CHndl<CCompFileStream> stream_;
  bool has_zm_;
  uint32_t count_ = 0;
  uint32_t max_parts_ = 0;  // of one shape
  uint32_t max_points_ = 0;
  ShapeBox box_;
  ShapeChunk chunk_;
  std::vector<std::pair<uint64_t, uint64_t>> offsets_;  // of each chunk's x and y, and z and m
};

// Keeps one chunk decoded: cheap for shapes in about their order. Several can take turns.
class CTmpShapeReader {
 public:
  struct Shape {
    const SPolyShape& xy;
    const SPolyShape& zm;  // null without z and m
    bool operator==(const Shape& other) const;
  };

  explicit CTmpShapeReader(const CTmpShapes& shapes) : shapes_(shapes) {}
  // Stays valid until the next call.
  Shape Read(uint32_t index);

 private:
  void Decode(uint64_t place, uint32_t count, std::vector<SPolyShape>& out) const;

  const CTmpShapes& shapes_;
  size_t chunk_ = SIZE_MAX;
  ShapeChunk decoded_;
};

#endif  // INDEX_WRITERS_SHAPE_TMP_SHAPES_H_
