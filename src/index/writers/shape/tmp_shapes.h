// The shapes of a build in integer coordinates, on the way from the data source to their storage.
//
//   CTmpShapes shapes(scratch, has_zm);
//   for (…) shapes.Add(shape, {});
//   shapes.Finish();
//
//   CTmpShapeReader reader(shapes);
//   for (uint32_t i = 0; i < shapes.GetCount(); ++i) … reader.Read(i).xy …
//
// They lie in a scratch stream as plain words, so that each is read by itself: few sources have the
// order in which neighbours are stored. Measured on lines in no order: as coded chunks, which take
// a third of the room, storing them takes four times as long.
//
//   for each 100 shapes
//     shapes                       a null one takes no word
//       uint32 number of parts, uint32 points in each
//       int32 x and y of each point; with z or m then z and m of each
//     uint32 where each ends       in words, from the first one's start
#ifndef INDEX_WRITERS_SHAPE_TMP_SHAPES_H_
#define INDEX_WRITERS_SHAPE_TMP_SHAPES_H_

#include <cstdint>
#include <utility>
#include <vector>

#include "index/structures/shape/shape_file.h"

namespace Vrel {

class CTmpShapes {
 public:
  static constexpr uint32_t kInChunk = 100;

  CTmpShapes(CHndl<CCompFileStream> stream, bool has_zm)
      : stream_(std::move(stream)), has_zm_(has_zm) {}

  // `zm` has z and m for x and y; it counts only with z or m. Throws CNotSupportedException when
  // the points are not those of the parts.
  void Add(const SPolyShape& xy, const SPolyShape& zm);
  // Turns the stream into a reader. The rest of the members is for afterwards.
  void Finish();

  uint32_t GetCount() const { return count_; }
  uint32_t GetChunkCount() const { return static_cast<uint32_t>(offsets_.size()); }
  bool HasZM() const { return has_zm_; }
  const ShapeBox& GetBox() const { return box_; }  // of all shapes; empty when all are null

 private:
  friend class CTmpShapeReader;

  template <class T>
  void Write(const std::vector<T>& words);
  void EndChunk();

  CHndl<CCompFileStream> stream_;
  bool has_zm_;
  uint32_t count_ = 0;
  ShapeBox box_;
  uint64_t words_ = 0;             // in the chunk that is filled
  std::vector<uint32_t> ends_;     // of its shapes
  std::vector<uint64_t> offsets_;  // of each chunk's ends, in bytes
};

// Keeps the last shape. Several can take turns.
class CTmpShapeReader {
 public:
  struct Shape {
    const SPolyShape& xy;
    const SPolyShape& zm;  // without points when there is no z and m
    bool operator==(const Shape& other) const;
  };

  explicit CTmpShapeReader(const CTmpShapes& shapes) : shapes_(shapes) {}
  // Stays valid until the next call.
  Shape Read(uint32_t index);

 private:
  void ReadWords(uint64_t offset, uint64_t count, std::vector<uint32_t>& words) const;
  void Decode();

  const CTmpShapes& shapes_;
  uint64_t index_ = UINT64_MAX;
  uint64_t chunk_ = UINT64_MAX;  // that ends_ belongs to
  std::vector<uint32_t> ends_, words_;
  SPolyShape xy_, zm_;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_SHAPE_TMP_SHAPES_H_
