// The shapes of a build in integer coordinates, on the way from the data source to their storage.
//
//   CTmpShapes shapes(path, has_zm);
//   for (…) shapes.Add(shape, {});
//   for (uint32_t i = 0; i < shapes.GetCount(); ++i) … shapes.Read(i).xy …
//
// They lie in a scratch file as plain words, so that each is read by itself: few sources have the
// order in which neighbours are stored. Measured on lines in no order: as coded chunks, which take
// a third of the room, storing them takes four times as long.
//
//   uint32 number of parts, uint32 points in each              a null shape has no word
//   int32 x and y of each point; with z or m then z and m of each
#ifndef INDEX_WRITERS_SHAPE_TMP_SHAPES_H_
#define INDEX_WRITERS_SHAPE_TMP_SHAPES_H_

#include "index/structures/shape/shape_file.h"
#include "index/writers/file_string_storage.h"

namespace Vrel {

class CTmpShapes {
 public:
  CTmpShapes(std::u16string_view path, bool has_zm) : has_zm_(has_zm) { words_.Create(path); }

  // `zm` has z and m for x and y; it counts only with z or m. Throws CNotSupportedException when
  // the points are not those of the parts.
  void Add(const SPolyShape& xy, const SPolyShape& zm);

  uint32_t GetCount() const { return static_cast<uint32_t>(words_.GetCount()); }
  bool HasZM() const { return has_zm_; }
  const ShapeBox& GetBox() const { return box_; }  // of all shapes; empty when all are null

  struct Shape {
    SPolyShape xy;
    SPolyShape zm;  // without points when there is no z and m
    bool operator==(const Shape& other) const;
  };
  // Stays valid until the next call.
  const Shape& Read(uint32_t index);

 private:
  CFileStringStorage words_;  // two units each
  bool has_zm_;
  ShapeBox box_;
  std::vector<uint32_t> shape_words_;
  Shape shape_;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_SHAPE_TMP_SHAPES_H_
