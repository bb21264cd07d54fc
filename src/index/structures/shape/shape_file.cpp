#include "index/structures/shape/shape_file.h"

#include <bit>
#include <cmath>
#include <utility>
#include <vector>

#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

namespace {

constexpr uint32_t kVersion = 0x00010000;
constexpr uint32_t kPolygon = 1, kHasZ = 2, kHasM = 4;  // flags
constexpr uint32_t kBoxSize = 16;
constexpr uint32_t kGridBlock = 200;  // values

int32_t Negated(int32_t value) { return static_cast<int32_t>(0 - static_cast<uint32_t>(value)); }

// Checks that an offset fits in the 32 bits that it has in the file.
uint32_t Offset(uint64_t position) {
  if (position > UINT32_MAX) throw CNotSupportedException();
  return static_cast<uint32_t>(position);
}

void WriteDouble(double value, CCompFileStream& out) {
  out.Write(std::bit_cast<uint64_t>(value), 64);
}

}  // namespace

// ---- Axes and grid -----------------------------------------------------------------------------

ShapeAxes MakeShapeAxes(const ShapeExtent& extent) {
  constexpr double kSteps = 80000000;
  const auto axis = [](double min, double max, double span) {
    const double centre = (min + max) * 0.5;
    // Sources without a z or m say not-a-number.
    if (!std::isfinite(span) || !std::isfinite(centre)) return ShapeAxis();
    return ShapeAxis{span > 0 ? span / kSteps : 1.0, centre};
  };
  const double span = std::max(extent.x_max - extent.x_min, extent.y_max - extent.y_min);
  return {axis(extent.x_min, extent.x_max, span), axis(extent.y_min, extent.y_max, span),
          axis(extent.z_min, extent.z_max, extent.z_max - extent.z_min),
          axis(extent.m_min, extent.m_max, extent.m_max - extent.m_min)};
}

ShapeGrid::ShapeGrid(uint32_t x_span, uint32_t y_span, uint32_t cells) {
  const double aspect = x_span && y_span ? static_cast<double>(y_span) / x_span : 1.0;
  columns = static_cast<uint32_t>(std::sqrt(cells / aspect));
  rows = std::max(static_cast<uint32_t>(columns * aspect), 1u);
  columns = std::max(columns, 1u);
  // Shapes at both ends of all 32 bits leave no room for one more.
  cell_width = std::min(x_span / columns, UINT32_MAX - 1) + 1;
  cell_height = std::min(y_span / rows, UINT32_MAX - 1) + 1;
}

// ---- The header --------------------------------------------------------------------------------

SShapeHeader SShapeHeader::Read(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  in.Seek(0);
  SShapeHeader header;
  header.offset = in.Read<uint32_t>();
  if (header.offset < 4) throw CArchiveException();  // 0 until the file is complete
  in.Seek(header.offset);
  in.Read<uint32_t>();  // version
  const uint32_t flags = in.Read<uint32_t>();
  in.Read<uint64_t>();  // reserved
  header.directory_offset = in.Read<uint32_t>();
  header.boxes_offset = in.Read<uint32_t>();
  header.grid_offset = in.Read<uint32_t>();
  header.field_number = in.Read<uint32_t>();
  SCoordref& coordref = header.coordref;
  coordref.text = in.ReadText(in.Read<uint32_t>());
  for (double* value : {&coordref.x_origin, &coordref.y_origin, &coordref.xy_units,
                        &coordref.z_origin, &coordref.z_units}) {
    *value = in.Read<double>();
  }
  coordref.first_flag = in.Read<uint32_t>() != 0;
  coordref.has_z = flags & kHasZ;
  coordref.has_m = flags & kHasM;
  coordref.is_polygon = flags & kPolygon;
  header.block_capacity = in.Read<uint32_t>();
  header.block_bytes = in.Read<uint32_t>();
  header.shape_count = in.Read<uint32_t>();
  header.max_parts = in.Read<uint32_t>();
  header.max_points = in.Read<uint32_t>();
  if (stream->IsMapped()) {
    header.xy_records_offset = in.Read<uint32_t>();
    header.zm_records_offset = in.Read<uint32_t>();
  }
  ShapeAxes& axes = header.axes;
  axes.y.scale = axes.x.scale = in.Read<double>();
  axes.x.centre = in.Read<double>();
  axes.y.centre = in.Read<double>();
  if (header.HasZM()) {
    for (ShapeAxis* axis : {&axes.z, &axes.m}) {
      axis->scale = in.Read<double>();
      axis->centre = in.Read<double>();
    }
  }
  // The axis of a z or m that the source did not have may be not-a-number, as its values then are.
  for (const ShapeAxis& axis : {axes.x, axes.y}) {
    if (!(axis.scale > 0) || !std::isfinite(axis.scale) || !std::isfinite(axis.centre)) {
      throw CArchiveException();
    }
  }
  header.low.x = Negated(in.Read<int32_t>());
  header.low.y = Negated(in.Read<int32_t>());
  header.x_span = in.Read<uint32_t>();
  header.y_span = in.Read<uint32_t>();
  header.block_count = in.Read<uint32_t>();
  return header;
}

uint64_t SShapeHeader::GetSize() const {
  return 8 * 4 + 4 + coordref.text.size() * 2 + 5 * 8 + 6 * 4 + (HasZM() ? 7 : 3) * 8 + 5 * 4;
}

void SShapeHeader::Write(CCompFileStream& out) const {
  const uint32_t flags = (coordref.is_polygon ? kPolygon : 0) | (coordref.has_z ? kHasZ : 0) |
                         (coordref.has_m ? kHasM : 0);
  for (uint32_t value : {kVersion, flags, 0u, 0u, directory_offset, boxes_offset, grid_offset,
                         field_number, Offset(coordref.text.size())}) {
    out.WriteUInt32(value);
  }
  out.WriteBits(coordref.text.data(), coordref.text.size() * 16);
  for (double value : {coordref.x_origin, coordref.y_origin, coordref.xy_units, coordref.z_origin,
                       coordref.z_units}) {
    WriteDouble(value, out);
  }
  for (uint32_t value : {uint32_t{coordref.first_flag}, block_capacity, block_bytes, shape_count,
                         max_parts, max_points}) {
    out.WriteUInt32(value);
  }
  for (double value : {axes.x.scale, axes.x.centre, axes.y.centre}) WriteDouble(value, out);
  if (HasZM()) {
    for (double value : {axes.z.scale, axes.z.centre, axes.m.scale, axes.m.centre}) {
      WriteDouble(value, out);
    }
  }
  for (int32_t value : {low.x, low.y}) out.WriteUInt32(static_cast<uint32_t>(Negated(value)));
  for (uint32_t value : {x_span, y_span, block_count}) out.WriteUInt32(value);
}

// ---- Blocks -----------------------------------------------------------------------------------

namespace {

uint64_t WriteShapes(std::span<const SPolyShape> shapes, CCompFileStream& out) {
  const uint64_t offset = out.AlignToWord();
  CShpPolyCompDispatcher2 coder(out);
  coder.BeginScan();
  for (const SPolyShape& shape : shapes) coder.Scan(shape);
  coder.EndScan();
  coder.BeginCompress();
  for (const SPolyShape& shape : shapes) coder.Compress(shape);
  coder.EndCompress();
  out.AlignToWord();
  return offset;
}

}  // namespace

SShapeBlock WriteShapeBlock(std::span<const SPolyShape> xy, std::span<const SPolyShape> zm,
                            CCompFileStream& out) {
  SShapeBlock block{.shape_count = static_cast<uint32_t>(xy.size())};
  for (const SPolyShape& shape : xy) {
    const uint32_t parts = shape.is_null ? 0 : static_cast<uint32_t>(shape.parts.size());
    const uint32_t points = shape.is_null ? 0 : static_cast<uint32_t>(shape.points.size());
    block.max_parts = std::max(block.max_parts, parts);
    block.max_points = std::max(block.max_points, points);
    block.bytes += 36 + uint64_t{4} * std::max(parts, 1u) + uint64_t{8} * points;
    for (uint32_t i = 0; i < points; ++i) block.box.Add(shape.points[i]);
  }
  block.xy_offset = WriteShapes(xy, out);
  if (!zm.empty()) block.zm_offset = WriteShapes(zm, out);
  return block;
}

// ---- The tables --------------------------------------------------------------------------------

namespace {

// The box of a block as it is stored.
struct Shifted {
  uint32_t x_min = 0, x_max = 0, y_min = 0, y_max = 0;
};

// The values of the grid.
std::vector<uint32_t> ListBlocks(std::span<const Shifted> boxes, const ShapeGrid& grid) {
  const uint32_t cells = Offset(grid.GetCellCount());
  std::vector<uint32_t> values{grid.columns, grid.rows, grid.cell_width, grid.cell_height, cells};
  values.resize(uint64_t{5} + cells);
  // Calls use(value of the cell, block) for every cell that a block touches.
  const auto for_each = [&](auto&& use) {
    for (uint32_t block = 0; block < boxes.size(); ++block) {
      const Shifted& box = boxes[block];
      if (box.x_max == 0) continue;  // null shapes only
      for (uint32_t row = grid.Row(box.y_min); row <= grid.Row(box.y_max); ++row) {
        for (uint32_t column = grid.Column(box.x_min); column <= grid.Column(box.x_max); ++column) {
          use(values[5 + uint64_t{row} * grid.columns + column], block);
        }
      }
    }
  };
  for_each([](uint32_t& count, uint32_t) { ++count; });
  uint64_t end = values.size();
  for (uint32_t cell = 0; cell < cells; ++cell) {
    end += 1 + std::exchange(values[5 + cell], Offset(end));
  }
  values.resize(end);
  for_each([&](uint32_t list, uint32_t block) { values[list + ++values[list]] = block; });
  return values;
}

}  // namespace

void WriteShapeTables(SShapeHeader header, std::span<const SShapeBlock> blocks, uint32_t cells,
                      bool wide, CCompFileStream& out) {
  ShapeBox all;
  uint64_t shapes = 0, bytes = 0;
  for (const SShapeBlock& block : blocks) {
    all.Add(block.box);
    shapes += block.shape_count;
    bytes = std::max(bytes, block.bytes);
    header.max_parts = std::max(header.max_parts, block.max_parts);
    header.max_points = std::max(header.max_points, block.max_points);
  }
  if (all.IsEmpty()) all = {0, 0, 0, 0};
  header.shape_count = Offset(shapes);
  header.block_bytes = static_cast<uint32_t>(std::min<uint64_t>(bytes, UINT32_MAX));
  const auto span = [](int64_t from, int64_t to) {
    return static_cast<uint32_t>(std::min<int64_t>(to - from, UINT32_MAX));
  };
  header.low = {static_cast<int32_t>(all.x_min), static_cast<int32_t>(all.y_min)};
  header.x_span = span(all.x_min, all.x_max);
  header.y_span = span(all.y_min, all.y_max);
  header.block_count = Offset(blocks.size());

  header.offset = Offset(out.AlignToWord());
  const uint64_t directory = (header.offset + header.GetSize() + 3) / 4 * 4;
  const uint64_t boxes_offset = directory + blocks.size() * header.GetDirectoryEntrySize() * 4;
  header.directory_offset = Offset(directory);
  header.boxes_offset = Offset(boxes_offset);
  header.grid_offset = Offset(boxes_offset + blocks.size() * kBoxSize);
  header.Write(out);
  out.AlignToWord();

  uint32_t end = 0;
  for (const SShapeBlock& block : blocks) {
    out.WriteUInt32(end += block.shape_count);
    out.WriteUInt32(Offset(block.xy_offset));
    if (header.HasZM()) out.WriteUInt32(Offset(block.zm_offset));
  }
  std::vector<Shifted> boxes;
  for (const SShapeBlock& block : blocks) {
    const ShapeBox& box = block.box;
    boxes.push_back(box.IsEmpty()
                        ? Shifted()
                        : Shifted{span(all.x_min, box.x_min), span(all.x_min, box.x_max),
                                  span(all.y_min, box.y_min), span(all.y_min, box.y_max)});
    for (uint32_t value :
         {boxes.back().x_min, boxes.back().x_max, boxes.back().y_min, boxes.back().y_max}) {
      out.WriteUInt32(value);
    }
  }
  StoreValues<uint32_t>(ListBlocks(boxes, ShapeGrid(header.x_span, header.y_span, cells)), out,
                        kGridBlock, wide);
  out.Seek(0);
  out.WriteUInt32(header.offset);
}

}  // namespace Vrel
