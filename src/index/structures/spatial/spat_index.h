// The spatial index of one field: which records have the key K, nearest to a point first?
//
//   auto index = MakeCounted<SpatIndex>();
//   index->Open(files, 3, *coordref);
//   const CHndl<CGGSearchResultI> ids = SearchNear({{index, {key}}}, x, y);   // spat_index_cursor.h
//   for (uint32_t id; ids->Next(&id);) …
//
// Records lie in the cells of a grid over longitude and latitude; each cell lists the keys that
// occur in it, and their records. There are three files, spandex_cell_3.bin, spandex_val_3.bin and
// spandex_rec_3.bin, written by SpatIndexBuilder:
//
//   cell   double x and y of the grid's lower left corner
//          double cell width and height, in degrees, with the other sign
//          uint32 columns, rows
//          uint32 per cell: its first value. The next cell's is its end, the number of values that
//                 of the last cell. 0xFFFFFFFF stands for what the next cell says
//   val    uint32 key, uint32 its first record      by cells, then by keys
//   rec    uint32 record                            by values, then ascending
//
// With a positive width the grid spans the globe, and there are no columns and rows in the file.
//
// Cells and values are read, and the projection is made, when somebody first asks for records: an
// index is opened more often than searched near a place, and they would take nearly all of the
// time. Of the records only those are read that somebody asks for (spatial_records.h).
//
// In a mapped container the files end in ".ubin" and begin with
//
//   cell   double x and y of the lower left and of the upper right corner, cell width, cell height
//          uint64 columns, rows, cells
//   val    uint64 values
//   rec    uint64 records
#ifndef INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_H_
#define INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_H_

#include <mutex>
#include <span>
#include <vector>

#include "index/structures/spatial/cell_iterator.h"
#include "index/structures/spatial/spatial_projection.h"
#include "index/structures/spatial/spatial_records.h"
#include "interfaces/storage/streams/stream_adapter.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

// "spandex_cell_3.bin" for u"cell" and 3; in a mapped container "spandex_cell_3.ubin".
String SpatialIndexFileName(std::u16string_view part, uint32_t field, bool is_mapped);

class SpatIndex final : public Geocoding::CReferenceCountedBase {
 public:
  // Does the field have one?
  static bool Exists(CSimpleFileFactoryI& files, uint32_t field);
  // Once, before anything else. Damage in the lists shows in the queries, which then fail.
  void Open(const CHndl<CSimpleFileFactoryI>& files, uint32_t field, const SCoordref& coordref);
  const CHndl<SpatialRecords>& GetRecords() const { return records_; }

  const SpatialGrid& GetGrid() const { return grid_; }

  // Before what follows. Several threads may call it; throws CException for damaged lists.
  void LoadLists();

  // Positions in a list; the end does not belong to it.
  struct Range {
    uint32_t begin = 0;
    uint32_t end = 0;
    uint32_t GetCount() const { return end - begin; }
  };
  Range FindValues(uint32_t cell) const;
  Range FindRecords(Range values, uint32_t key) const;
  void ReadRecords(Range records, std::vector<uint32_t>* out) const;
  // Where the key occurs. False when that is not known.
  bool GetCells(uint32_t key, std::span<const uint32_t>* out) const;
  const SpatialProjection& GetProjection() const { return projection_; }

 private:
  struct Value {
    uint32_t key, first;
  };
  // Where a list lies until it is read.
  struct Source {
    CHndl<IStreamAdapter> stream;
    uint64_t count = 0;
    uint64_t offset = 0;
  };
  void OpenCells(const CHndl<IStreamAdapter>& stream);
  void ReadCells();
  void CheckValues() const;
  void ListCellsOfKeys();

  SpatialGrid grid_;
  SCoordref coordref_;  // of the shapes
  CHndl<SpatialRecords> records_;
  Source cells_source_, values_source_;

  std::once_flag loaded_;
  SpatialProjection projection_;
  // The first value of each cell and the end of the last one, in pages. Nearly all cells of a large
  // grid are empty, and all empty pages are the first one: an index of the world's places so takes
  // 34 MB in place of 354.
  static constexpr uint32_t kPage = 64;  // cells
  std::vector<uint32_t> pages_;
  std::vector<uint32_t> cells_;
  StreamArray<Value> values_;
  // The cells where each key occurs, key by key, and for each key where its cells begin.
  std::vector<uint32_t> cells_of_keys_, starts_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_H_
