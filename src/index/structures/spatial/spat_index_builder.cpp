/*
 * Turns the shapes of records into places on the globe, and these places with a field's stored
 * values into the three files that SpatIndex reads. ReadShapeInfo must run first: it fills places_
 * and the bounds that BuildFieldIndex uses. For a field, each place becomes an entry of cell, key
 * and record; once these are sorted, WriteIndex needs a single pass. MakeGrid widens the shared
 * bounds, so the order of the fields can change their grids.
 */
#include "index/structures/spatial/spat_index_builder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <tuple>
#include <utility>

#include "index/structures/spatial/spat_index.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "storage/sort/external_sort.h"
#include "storage/streams/comp_file_stream.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

SpatIndexBuilder::SpatIndexBuilder(CHndl<CSimpleFileFactoryI> files, CHndl<CGGShapeStorage> shapes,
                                   CHndl<CGGReverseRelationship> records, String folder,
                                   BuildTracker tracker)
    : files_(std::move(files)),
      shapes_(std::move(shapes)),
      records_(std::move(records)),
      folder_(std::move(folder)),
      tracker_(std::move(tracker)) {}

// ---- Where the records lie ---------------------------------------------------------------------

// Shapes are stored by neighbourhood, and each can only be decoded after those before it. Where
// they do not all fit in memory, reading them in the order of records that are sorted otherwise, by
// name say, takes 34 us each. So they are read in their own order, and the places sorted back: 0.3
// us.
void SpatIndexBuilder::ReadShapeInfo() {
  SpatialProjection projection;
  Check(projection.Init(shapes_->GetCoordref()));
  tracker_.Show(1188);

  const uint32_t count = records_->GetRecordCount(), quarter = count / 4;
  const uint32_t field = records_->FindField(shapes_->GetShapeFieldNumber());
  CTmpFileArray<UIntPair> records_by_shape;
  records_by_shape.Create(JoinPath(folder_, u"shape.tmp"));
  CProgressStepper progress(tracker_, quarter, count);
  for (uint32_t record = 0; record < count; ++record) {
    uint32_t shape;
    if (!records_->GetUInt32(record, field, &shape)) throw CNotSupportedException();
    records_by_shape.Append({shape, record});
    progress.Tick();
  }
  ExternalSort(records_by_shape, CompareUIntPairLess(), tracker_, quarter);
  places_.Create(JoinPath(folder_, u"shape.bin"));
  // The four parts add up to the record count whatever the remainder: 10 records give 2 + 2 + 4 +
  // 2.
  FindPlaces(projection, records_by_shape, count - 3 * quarter);
  ExternalSort(
      places_, [](const Place& a, const Place& b) { return a.record < b.record; }, tracker_,
      quarter);
}

void SpatIndexBuilder::FindPlaces(const SpatialProjection& projection,
                                  CTmpFileArray<UIntPair>& records_by_shape, uint32_t units) {
  CProgressStepper progress(tracker_, units, records_by_shape.GetCount());
  SShapeData shape;
  bool has_place = false;
  double x = 0, y = 0;
  uint32_t last = 0;
  for (uint64_t i = 0; i < records_by_shape.GetCount(); ++i) {
    const auto [id, record] = records_by_shape.At(i);
    // Records of one shape follow each other and reuse its place. The first round needs its own
    // test, since an id of 0 would pass for one already read.
    if (i == 0 || id != last) {
      if (!shapes_->GetShapeData(id, &shape)) throw CNotSupportedException();
      has_place = !shape.points.empty();
      // The first point stands for the whole shape. Project works on x and y in place. NaN fails
      // the two comparisons as well and so cannot reach the bounds.
      if (has_place) {
        x = shape.points[0].x;
        y = shape.points[0].y;
        // Numbers beyond any degree belong to a local system, which has no place on the globe.
        has_place = projection.Project(&x, &y) && std::abs(x) <= SpatialGrid::kFarthest &&
                    std::abs(y) <= SpatialGrid::kFarthest;
      }
      last = id;
    }
    if (has_place) {
      places_.Append({x, y, record});
      x_min_ = std::min(x_min_, x);
      y_min_ = std::min(y_min_, y);
      x_max_ = std::max(x_max_, x);
      y_max_ = std::max(y_max_, y);
    }
    progress.Tick();
  }
}

// ---- One field ---------------------------------------------------------------------------------

SpatialGrid SpatIndexBuilder::MakeGrid(uint64_t column_divisions, uint64_t row_divisions) {
  CheckDone(column_divisions > 0 && row_divisions > 0);
  SpatialGrid grid;
  grid.x_min = x_min_;
  grid.y_min = y_min_;
  grid.cell_width = 360.0 / static_cast<double>(column_divisions);
  grid.cell_height = 180.0 / static_cast<double>(row_divisions);
  const auto count = [](double span, double size) {
    // Cut down to a whole number: a span of 2.5 cells gives 3.5 and so 3. A span of 0 gives just
    // under 1, is cut to 0 and raised to 1. The check comes before the cast, which is undefined
    // for numbers too large.
    const double cells = span / size + 1.0 - std::numeric_limits<double>::epsilon();
    CheckDone(cells <= SpatialGrid::kMostCells);
    return std::max(static_cast<uint32_t>(cells), 1u);
  };
  grid.columns = count(x_max_ - x_min_, grid.cell_width);
  grid.rows = count(y_max_ - y_min_, grid.cell_height);
  CheckDone(grid.IsSound());
  // Later grids start from these wider bounds. With places from 0 to 10 and cells of 1 degree
  // there are 11 columns, and x_max_ becomes 11; a next field with cells of 0.5 then gets 11 / 0.5
  // + 1 = 23 columns, not 21.
  x_max_ = std::max(x_max_, grid.columns * grid.cell_width + x_min_);
  y_max_ = std::max(y_max_, grid.rows * grid.cell_height + y_min_);
  return grid;
}

void SpatIndexBuilder::BuildFieldIndex(uint32_t field, const String& name,
                                       uint64_t column_divisions, uint64_t row_divisions) {
  const uint32_t units = records_->GetRecordCount();
  // As many steps as the full way takes: units for the loop, units / 2 for the sort and the rest
  // for WriteIndex.
  if (places_.GetCount() == 0) return tracker_.Step(int64_t{2} * units);
  const SpatialGrid grid = MakeGrid(column_divisions, row_divisions);
  const uint32_t stored_field = records_->FindField(field);
  tracker_.Show(1186, name);
  CTmpFileArray<CellEntry> entries;
  entries.Create(JoinPath(folder_, u"spandex.tmp"));
  CProgressStepper progress(tracker_, units, places_.GetCount());
  for (uint64_t i = 0; i < places_.GetCount(); ++i) {
    const Place place = places_.At(i);
    const uint32_t record = static_cast<uint32_t>(place.record);
    uint32_t key;
    if (!records_->GetUInt32(record, stored_field, &key)) throw CNotSupportedException();
    entries.Append({grid.GetRow(place.y) * grid.columns + grid.GetColumn(place.x), key, record});
    progress.Tick();
  }
  // WriteIndex needs equal cells and keys side by side, and the keys of a cell must ascend because
  // SpatIndex::FindRecords searches them by halves.
  ExternalSort(
      entries,
      [](const CellEntry& a, const CellEntry& b) {
        return std::tie(a.cell, a.key, a.record) < std::tie(b.cell, b.key, b.record);
      },
      tracker_, units / 2);
  tracker_.Show(1187, name);
  WriteIndex(field, grid, entries, units - units / 2);
}

void SpatIndexBuilder::WriteIndex(uint32_t field, const SpatialGrid& grid,
                                  CTmpFileArray<CellEntry>& entries, uint32_t units) const {
  const auto create = [&](const char16_t* part) {
    auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
    stream->Open(SpatialIndexFileName(part, field, false), CCompFileStream::kComponentWords,
                 files_.Get());
    return stream;
  };
  const auto cells = create(u"cell"), values = create(u"val"), records = create(u"rec");
  for (double number : {grid.x_min, grid.y_min, -grid.cell_width, -grid.cell_height}) {
    cells->Write(std::bit_cast<uint64_t>(number), 64);
  }
  cells->WriteUInt32(grid.columns);
  cells->WriteUInt32(grid.rows);

  // In a grid of 6 cells the entries (2, 7, 4), (2, 7, 6), (2, 9, 4), (4, 7, 1) give the cells 0,
  // 0, 0, 2, 2, 3, the values (7, 0), (9, 2), (7, 3) and the records 4, 6, 4, 1.
  uint32_t value_count = 0, cell = 0;
  // An empty cell begins where the next one does.
  const auto write_cells_before = [&](uint32_t end) {
    for (; cell < end; ++cell) cells->WriteUInt32(value_count);
  };
  CProgressStepper progress(tracker_, units, entries.GetCount());
  CellEntry last{};
  for (uint64_t i = 0; i < entries.GetCount(); ++i) {
    const CellEntry entry = entries.At(i);
    // A first entry of cell 0 and key 0 equals the zeroed `last`, hence the test of i.
    if (i == 0 || entry.cell != last.cell || entry.key != last.key) {
      // Must come before the count goes up, so that this cell and the empty ones before it begin
      // at the new value. For a second key in the same cell it writes nothing.
      write_cells_before(entry.cell + 1);
      values->WriteUInt32(entry.key);
      values->WriteUInt32(static_cast<uint32_t>(i));
      ++value_count;
    }
    records->WriteUInt32(entry.record);
    last = entry;
    progress.Tick();
  }
  // Cells after the last entry begin at the number of values, where the last cell ends, and so are
  // empty.
  write_cells_before(grid.GetCellCount());
  for (const auto& stream : {cells, values, records}) stream->Close();
}

}  // namespace Vrel
