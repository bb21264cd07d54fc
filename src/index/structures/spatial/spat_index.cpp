/*
 * Opens the three files of a field's index, builds lookup tables from them and answers which
 * values, records and cells belong together. Open reads the header of the cell file and finds
 * where the lists lie; LoadLists does the rest once, and the lookups need it. A search goes from a
 * cell to its values, from a key among them to a range of records, and then to the record numbers.
 * GetCells goes the other way, from a key to its cells.
 */
#include "index/structures/spatial/spat_index.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <utility>

#include "index/structures/component.h"
#include "interfaces/index/structures/gg_search_result.h"
#include "platform/com/com_object.h"

namespace Vrel {

String SpatialIndexFileName(std::u16string_view part, uint32_t field, bool is_mapped) {
  return Format(u"spandex_%s_%u%s", part, field, is_mapped ? u".ubin" : u".bin");
}

bool SpatIndex::Exists(CSimpleFileFactoryI& files, uint32_t field) {
  return files.Exists(SpatialIndexFileName(u"cell", field, files.IsMapped()).c_str());
}

// ---- Opening -----------------------------------------------------------------------------------

void SpatIndex::Open(const CHndl<CSimpleFileFactoryI>& files, uint32_t field,
                     const SCoordref& coordref) {
  if (!files) throw StatusError{E_POINTER};
  coordref_ = coordref;
  const bool is_mapped = files->IsMapped();
  const auto open = [&](const char16_t* part) {
    return CreateIndexComponentStream(SpatialIndexFileName(part, field, is_mapped),
                                      CCompFileStream::kComponentWords, files.Get());
  };
  const auto open_list = [&](const char16_t* part, uint64_t size) {
    const CHndl<IStreamAdapter> stream = open(part);
    // Without a header the file's size gives the count and must divide evenly: 24 bytes of `val`
    // are 3 values, 20 are refused. In a mapped file the stored count replaces this one.
    uint64_t count = stream->GetSize() / size;
    if (is_mapped) {
      stream->ReadBytes(sizeof(count), &count);
    } else if (stream->GetSize() % size != 0) {
      throw CArchiveException();
    }
    const uint64_t offset = stream->Tell();
    if (count > std::min<uint64_t>((stream->GetSize() - offset) / size, kNoId)) {
      throw CArchiveException();
    }
    return Source{stream, count, offset};
  };
  OpenCells(open(u"cell"));
  values_source_ = open_list(u"val", sizeof(Value));
  const Source records = open_list(u"rec", sizeof(uint32_t));
  records_ = MakeEngineObject<SpatialRecords>(records.stream, records.count, records.offset);
}

void SpatIndex::LoadLists() {
  std::call_once(loaded_, [this] {
    if (!records_) throw CNotSupportedException();
    values_.Attach(values_source_.stream, values_source_.count, values_source_.offset);
    Check(projection_.Init(coordref_));
    ReadCells();
    CheckValues();
    ListCellsOfKeys();
    // Last, because after a throw call_once lets the next caller run all of this again, and that
    // run needs the sources.
    cells_source_ = values_source_ = {};  // closes them
  });
}

void SpatIndex::OpenCells(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  const auto read_count = [&] {
    const uint64_t count = stream->IsMapped() ? in.Read<uint64_t>() : in.Read<uint32_t>();
    if (count > SpatialGrid::kMostCells) throw CArchiveException();
    return static_cast<uint32_t>(count);
  };
  SpatialGrid grid;
  grid.x_min = in.Read<double>();
  grid.y_min = in.Read<double>();
  if (stream->IsMapped()) {
    in.Read<double>();  // the other corner
    in.Read<double>();
  }
  grid.cell_width = in.Read<double>();
  grid.cell_height = in.Read<double>();
  // In an unmapped file the sign tells two layouts apart: after a negative width the counts
  // follow, while a width and height of 0.5 mean 360 / 0.5 = 720 columns and 180 / 0.5 = 360 rows.
  if (stream->IsMapped() || grid.cell_width < 0) {
    grid.columns = read_count();
    grid.rows = read_count();
    if (!stream->IsMapped()) {
      grid.cell_width = -grid.cell_width;
      grid.cell_height = -grid.cell_height;
    }
  } else {
    constexpr double kSmallest = 1e-6;  // with cells far smaller there were too many
    // Negated so that NaN fails, too. The limit keeps both quotients within 32 bits: 360 / 1e-6 is
    // 360 million.
    if (!(grid.cell_width > kSmallest && grid.cell_height > kSmallest)) throw CArchiveException();
    grid.columns = static_cast<uint32_t>(360 / grid.cell_width);
    grid.rows = static_cast<uint32_t>(180 / grid.cell_height);
  }
  if (stream->IsMapped()) in.Read<uint64_t>();  // the number of cells, as columns and rows tell it
  if (!grid.IsSound()) throw CArchiveException();
  cells_source_ = {stream, grid.GetCellCount(), in.Tell()};
  if (cells_source_.count > (stream->GetSize() - cells_source_.offset) / sizeof(uint32_t)) {
    throw CArchiveException();
  }
  grid_ = grid;
}

// From the last cell to the first, since a cell may say that it begins where the next one does.
void SpatIndex::ReadCells() {
  constexpr uint32_t kAtOnce = 256 * kPage;
  pages_.assign((cells_source_.count + kPage - 1) / kPage, 0);
  // Page 0 is all zeros and stands for every page without values: begin and end are equal, so its
  // cells are empty. The extra entry is the end of a page's last cell.
  cells_.assign(kPage + 1, 0);
  ComponentReader in(cells_source_.stream);
  std::vector<uint32_t> begins;
  auto end = static_cast<uint32_t>(values_.GetCount());
  for (uint64_t left = cells_source_.count; left > 0;) {
    const uint64_t first = (left - 1) / kAtOnce * kAtOnce;
    in.Seek(cells_source_.offset + first * sizeof(uint32_t));
    in.ReadList(left - first, &begins);
    // Fills up the last page and adds the end of the block: 3616 begins grow to 57 * 64 + 1 =
    // 3649. The fill repeats `end`, so places past the last cell of the grid come out empty.
    begins.resize((begins.size() + kPage - 1) / kPage * kPage + 1, end);
    for (size_t i = begins.size(); i-- > 0;) {
      if (begins[i] == kNoId) begins[i] = end;
      // Going down, begins may not rise. So no cell begins after its end, and no end exceeds the
      // number of values.
      if (begins[i] > end) throw CArchiveException();
      end = begins[i];
    }
    for (auto page = begins.begin(); page + 1 != begins.end(); page += kPage) {
      // Begins ascend, so equal ones at both ends mean 64 empty cells; pages_ keeps its 0.
      if (page[0] == page[kPage]) continue;
      pages_[(first + (page - begins.begin())) / kPage] =
          static_cast<uint32_t>(cells_.size() / (kPage + 1));
      cells_.insert(cells_.end(), page, page + kPage + 1);
    }
    left = first;
  }
}

// Searches then need not doubt what they read. Of a mapped index this brings in the pages, too.
void SpatIndex::CheckValues() const {
  uint32_t last = 0;
  for (uint64_t value = 0; value < values_.GetCount(); ++value) {
    const uint32_t first = values_[value].first;
    if (first < last || first > records_->GetCount()) throw CArchiveException();
    last = first;
  }
}

// Keys are numbered from 0, and each has a record. There can be higher ones than records only where
// many records have no place; those are left out, and looked for in all cells.
void SpatIndex::ListCellsOfKeys() {
  const auto for_keys = [&](auto&& body) {
    for (uint32_t cell = grid_.GetCellCount(); cell-- > 0;) {
      if (pages_[cell / kPage] == 0) {
        // The loop's own decrement then steps to the last cell of the page before.
        cell = cell / kPage * kPage;
        continue;
      }
      const Range values = FindValues(cell);
      for (uint32_t value = values.begin; value < values.end; ++value) {
        if (const uint32_t key = values_[value].key; key < records_->GetCount()) body(key, cell);
      }
    }
  };
  uint32_t key_count = 0;
  for_keys([&](uint32_t key, uint32_t) { key_count = std::max(key_count, key + 1); });
  // A counting sort: the sums turn counts into ends, and the last pass moves each end down to its
  // begin while it fills. With key 0 in cells 5 and 9 and key 1 in cell 5, the counts 2, 1, 0
  // become 2, 3, 3 and finally 0, 2, 3; the cells are 5, 9, 5. They ascend for each key because
  // for_keys goes from the last cell down.
  starts_.assign(key_count + 1, 0);
  for_keys([&](uint32_t key, uint32_t) { ++starts_[key]; });
  std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
  cells_of_keys_.resize(starts_.back());
  for_keys([&](uint32_t key, uint32_t cell) { cells_of_keys_[--starts_[key]] = cell; });
}

// ---- Reading -----------------------------------------------------------------------------------

SpatIndex::Range SpatIndex::FindValues(uint32_t cell) const {
  if (cell / kPage >= pages_.size()) return {};
  const uint32_t* begin = &cells_[size_t{pages_[cell / kPage]} * (kPage + 1) + cell % kPage];
  return {begin[0], begin[1]};
}

SpatIndex::Range SpatIndex::FindRecords(Range values, uint32_t key) const {
  // Without a branch for each comparison: most cells do not have the key.
  uint32_t place = values.begin;
  // If the key is there, it stays among the `left` values from `place` on. In keys 2, 5, 9, 12 the
  // search for 9 moves to place 2, then stays, as 12 is greater. The range must not be empty, for
  // the value at `place` is read in any case.
  for (uint32_t left = values.GetCount(); left > 1;) {
    const uint32_t half = left / 2;
    place += values_[place + half].key <= key ? half : 0;
    left -= half;
  }
  if (values_[place].key != key) return {};
  const uint32_t first = values_[place].first;
  const uint64_t next = uint64_t{place} + 1;
  const uint32_t last =
      next < values_.GetCount() ? values_[next].first : static_cast<uint32_t>(records_->GetCount());
  return {first, std::max(first, last)};
}

void SpatIndex::ReadRecords(Range records, std::vector<uint32_t>* out) const {
  out->resize(records.GetCount());
  records_->Read(records.begin, records.GetCount(), out->data());
}

bool SpatIndex::GetCells(uint32_t key, std::span<const uint32_t>* out) const {
  *out = {};
  // ListCellsOfKeys left such keys out, so an empty list would say too much. A lower key past the
  // end of starts_ occurs in no cell, which gives true and an empty span.
  if (key >= records_->GetCount()) return false;
  if (uint64_t{key} + 1 < starts_.size()) {
    *out = std::span(cells_of_keys_).subspan(starts_[key], starts_[key + 1] - starts_[key]);
  }
  return true;
}

}  // namespace Vrel
