// Shape storages of given shapes, in both forms.
//
//   ShapeFixture fixture{.block_size = 3};
//   fixture.Add({{{10, 50}, {11, 51}}});                       // a line of one part
//   fixture.Add({});                                           // a null shape
//   for (const auto& shapes : fixture.Load()) … shapes->GetShapeData(0, …)
#ifndef TESTS_INDEX_STRUCTURES_SHAPE_SHAPE_FIXTURE_H_
#define TESTS_INDEX_STRUCTURES_SHAPE_SHAPE_FIXTURE_H_

#include <algorithm>
#include <limits>
#include <string>
#include <vector>

#include "index/structures/component_fixture.h"
#include "index/structures/shape/shape_storage.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// Add gathers shapes, and Load turns them into bytes anew at each call. Both forms have the same
// steps, blocks and boxes, as the mapped one is made from the compressed one.
struct ShapeFixture {
  using Parts = std::vector<std::vector<SShapePoint>>;

  // Parts become their numbers of points, and the points one row: parts of 2 and 3 points give {2,
  // 3} and five points. No parts at all make a null shape, which still takes an id.
  void Add(const Parts& parts) {
    SShpSourceShape shape;
    shape.is_null = parts.empty();
    for (const auto& part : parts) {
      shape.parts.push_back(static_cast<uint32_t>(part.size()));
      shape.points.insert(shape.points.end(), part.begin(), part.end());
    }
    shapes.push_back(std::move(shape));
  }

  using Storages = std::vector<CHndl<CGGShapeStorage>>;
  Storages Load() const {
    return {Load(CompressedComponent(CompressedBytes())), Load(MappedComponent(MappedBytes()))};
  }
  static CHndl<CGGShapeStorage> Load(const CHndl<IStreamAdapter>& stream) {
    auto storage = MakeEngineObject<CGGShapeStorage>();
    storage->Load(stream);
    return storage;
  }

  std::string CompressedBytes() const;
  std::string MappedBytes() const;  // no program writes this form

  // Shapes to a block; it must be above zero, since CompressedBytes advances by it.
  uint32_t block_size = 1000;
  SCoordref coordref{.text = kWgs84Text, .x_origin = -400, .y_origin = -400, .xy_units = 1e9};
  std::vector<SShpSourceShape> shapes = {};
};

inline std::string ShapeFixture::CompressedBytes() const {
  constexpr double kMost = std::numeric_limits<double>::max();
  // The limits are swapped, so that the first point sets them all.
  ShapeExtent extent{{kMost, kMost, -kMost, -kMost}, kMost, -kMost, kMost, -kMost};
  for (const SShpSourceShape& shape : shapes) {
    for (const auto& [x, y, z, m] : shape.points) {
      extent = {{std::min(extent.x_min, x), std::min(extent.y_min, y), std::max(extent.x_max, x),
                 std::max(extent.y_max, y)},
                std::min(extent.z_min, z),
                std::max(extent.z_max, z),
                std::min(extent.m_min, m),
                std::max(extent.m_max, m)};
    }
  }
  SShapeHeader header{.field_number = 7, .coordref = coordref, .block_capacity = block_size};
  // They are still swapped if there was no point at all, and then a default extent is used.
  header.axes = MakeShapeAxes(extent.x_min > extent.x_max ? ShapeExtent() : extent);

  return ComponentBytes(CompressedComponent([&](CCompFileStream& out) {
    // Room for the offset of the header, which puts the first block at byte 4.
    out.WriteUInt32(0);
    std::vector<SShapeBlock> blocks;
    for (size_t begin = 0; begin < shapes.size(); begin += block_size) {
      std::vector<SPolyShape> xy, zm;
      for (size_t i = begin; i < std::min<size_t>(begin + block_size, shapes.size()); ++i) {
        xy.push_back({.is_null = shapes[i].is_null, .parts = shapes[i].parts, .points = {}});
        // Copied before xy gets its points: z and m have the same parts but points of their own.
        zm.push_back(xy.back());
        for (const SShapePoint& point : shapes[i].points) {
          xy.back().points.push_back(
              {header.axes.x.ToSteps(point.x), header.axes.y.ToSteps(point.y)});
          zm.back().points.push_back(
              {header.axes.z.ToSteps(point.z), header.axes.m.ToSteps(point.m)});
        }
      }
      if (!header.HasZM()) zm.clear();
      blocks.push_back(WriteShapeBlock(xy, zm, out));
    }
    // Asks for two cells to a block.
    WriteShapeTables(header, blocks, 2 * static_cast<uint32_t>(blocks.size()), true, out);
  }));
}

inline std::string ShapeFixture::MappedBytes() const {
  const std::string compressed = CompressedBytes();
  const auto stream = CompressedComponent(compressed);
  const SShapeHeader header = SShapeHeader::Read(stream);
  const ShapeDirectory directory(stream, header);
  const auto grid = OpenComponentValues<uint32_t>(stream, header.grid_offset);
  ValueCaches caches;
  const auto reader = MakeShapeReader(stream, header, directory, &caches);
  // If so, a record is a bare point without counts or parts.
  const bool single = header.max_points < 2;

  std::string out(4, '\0');
  // Returns the offset at which the values begin. It takes strings too, whose elements are one
  // byte, and an empty list gets an offset but no bytes.
  const auto append = [&](const auto& values) {
    const uint32_t begin = static_cast<uint32_t>(out.size());
    out.append(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(values[0]));
    return begin;
  };
  std::vector<uint32_t> offsets[2];  // of the shapes' x and y, and of their z and m
  for (int zm = 0; zm < 1 + header.HasZM(); ++zm) {
    ShapeKeeper keeper;
    for (uint32_t id = 0; id < header.shape_count; ++id) {
      const StoredShape shape = reader->ReadShape(id, &keeper);
      std::vector<SIntPoint> points(shape.points.GetCount());
      (zm ? shape.zm : shape.points).CopyTo(points.data(), 0, points.size());
      std::vector<uint32_t> parts(shape.parts.GetCount());
      shape.parts.CopyTo(parts.data(), 0, parts.size());
      // A record with counts has at least one part: a shape with neither parts nor points is
      // written as 1, 0, 0.
      if (parts.empty()) parts.push_back(static_cast<uint32_t>(points.size()));
      // Bare points have to be equally many as shapes, so a null shape gets one that stands for
      // none.
      if (single && points.empty()) points.push_back({INT32_MIN, INT32_MIN});
      offsets[zm].push_back(static_cast<uint32_t>(out.size()));
      if (!single) {
        out +=
            NumberBytes(static_cast<uint32_t>(parts.size()), static_cast<uint32_t>(points.size()));
        append(parts);
      }
      append(points);
    }
  }
  const uint32_t xy_records = append(offsets[0]), zm_records = append(offsets[1]);
  const uint32_t directory_offset = static_cast<uint32_t>(out.size());
  // A row has the id behind the block's last shape and the offset of its first record, then a
  // second offset if there are z and m.
  for (uint32_t block = 0; block < header.block_count; ++block) {
    out += NumberBytes(directory.GetEnd(block), offsets[0][directory.GetBegin(block)]);
    if (header.HasZM()) out += NumberBytes(offsets[1][directory.GetBegin(block)]);
  }
  // Boxes hold steps and no offsets, so they are copied unchanged. The product is made in 64 bits,
  // where it cannot overflow.
  const uint32_t boxes_offset =
      append(compressed.substr(header.boxes_offset, uint64_t{16} * header.block_count));
  std::vector<uint32_t> values(grid->GetCount());
  grid->GetRange(0, values.size(), values.data());
  const uint32_t grid_offset = append(values);

  std::string head = compressed.substr(header.offset, header.GetSize());
  // Bytes 16 to 27 are the three offsets of the tables, which lie elsewhere in this form.
  head.replace(16, 12, NumberBytes(directory_offset, boxes_offset, grid_offset));
  // The two numbers go behind 36 bytes, the text at 2 bytes a unit, five doubles and six numbers:
  // 36 + 40 + 24 = 100.
  head.insert(100 + 2 * header.coordref.text.size(), NumberBytes(xy_records, zm_records));
  // The head is appended first, and its offset then fills the four bytes kept free at the start.
  out.replace(0, 4, NumberBytes(append(head)));
  return out;
}

}  // namespace Vrel

#endif  // TESTS_INDEX_STRUCTURES_SHAPE_SHAPE_FIXTURE_H_
