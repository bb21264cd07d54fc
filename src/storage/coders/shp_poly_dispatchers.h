// Blocks of shapes of integer coordinates: lines, polygons and points. Each point is stored as its
// difference from the one before, from shape to shape too, so neighbours cost little.
//
//   CShpPolyCompDispatcher2 out(stream);
//   out.BeginScan();
//   for (const SPolyShape& shape : shapes) out.Scan(shape);
//   out.EndScan();
//   out.BeginCompress();
//   for (const SPolyShape& shape : shapes) out.Compress(shape);
//   out.EndCompress();
//
//   CShpPolyDecompDispatcher2 in(stream);
//   in.BeginDecode(most_parts, most_points);
//   SPolyShape shape;                              // one record for all calls saves memory
//   while (…) in.DecodeShape(shape);
//
//   header    1 bit: some are null; if so 1 bit: all are, and nothing else follows but their bits
//             10, then 1 bit: all have one part; 64 bits 0
//             all points and the most of a shape, G5 each; all parts and the most of a shape, G5
//             each, left out when all have one
//   heads     of three sequences in the second layout (num_len.h): differences, numbers of parts
//             (left out when all have one), numbers of points
//   shapes    with null ones 1 bit: this is one, which ends it
//             its number of parts, unless all have one; the number of points of each part
//             1 bit: the first point is the last one before and not stored
//             the difference of each point from the one before, x and y, modulo 2^32
//
// Several readers can take turns in one stream, each going on at its own place.
#ifndef STORAGE_CODERS_SHP_POLY_DISPATCHERS_H_
#define STORAGE_CODERS_SHP_POLY_DISPATCHERS_H_

#include <cstdint>
#include <span>
#include <vector>

#include "storage/coders/num_len.h"

namespace Vrel {

struct SIntPoint {
  int32_t x = 0;
  int32_t y = 0;
  bool operator==(const SIntPoint&) const = default;
};

struct SPolyShape {
  bool is_null = false;           // no geometry; else there is at least one point
  std::vector<uint32_t> parts;    // number of points of each part
  std::vector<SIntPoint> points;  // parts one after the other
};

// What the block says of all its shapes.
struct SShpBlockHeader {
  bool any_null = false;
  bool all_null = true;  // the rest then says nothing
  bool all_single_part = true;
  uint32_t total_points = 0;
  uint32_t max_points = 1;   // of one shape
  uint32_t total_parts = 0;  // 0 for a reader when all have one
  uint32_t max_parts = 1;

  bool HasOnlyPoints() const { return !any_null && all_single_part && max_points == 1; }
  void Write(CCompStream& stream) const;
  void Read(CCompStream& stream);
};

class CShpPolyCompDispatcher2 {
 public:
  explicit CShpPolyCompDispatcher2(CCompStream& stream);
  void BeginScan();
  void Scan(const SPolyShape& shape);
  void EndScan();
  void BeginCompress();
  // The same shapes in the same order.
  void Compress(const SPolyShape& shape);
  void EndCompress();

 private:
  template <bool kScan>
  void Pass(const SPolyShape& shape);

  CCompStream& stream_;
  SShpBlockHeader header_;
  SIntPoint previous_;
  CNumLenCompDispatcher2 ways_, part_counts_, point_counts_;
};

class CShpPolyDecompDispatcher2 {
 public:
  explicit CShpPolyDecompDispatcher2(CCompStream& stream);

  // A block whose shapes may be larger than the storage says is damaged: CArchiveException.
  void BeginDecode(uint32_t most_parts, uint32_t most_points);
  const SShpBlockHeader& GetHeader() const { return header_; }
  void DecodeShape(SPolyShape& shape);
  void SkipShape() { DecodeShape(skipped_); }
  // The next shapes of a block that HasOnlyPoints, in a third of the instructions.
  void DecodePoints(std::span<SIntPoint> points);

 private:
  CCompStream& stream_;
  SShpBlockHeader header_;
  SIntPoint previous_;
  CNumLenDecompDispatcher2 ways_, part_counts_, point_counts_;
  SPolyShape skipped_;
};

}  // namespace Vrel

#endif  // STORAGE_CODERS_SHP_POLY_DISPATCHERS_H_
