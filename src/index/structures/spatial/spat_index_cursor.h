// The records that meet the conditions of a query near a point.
//
// They come key by key of the first condition, and for each key by the cells of its grid in rings
// round the point. So they are nearly, not exactly, in the order of their distance: whoever wants
// the nearest record measures the first one, and then all within that distance.
//
//   ids->Next(&id);
//   double distance = …;
//   const XYExtent near{x - distance, y - distance, x + distance, y + distance};
//   ids->Reset(&near);
//   while (ids->Next(&id)) …
//
// An extent comes in the coordinates of the index's shapes, like the point of a query. It only
// counts from the eleventh record on, and then by whole cells.
#ifndef INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_CURSOR_H_
#define INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_CURSOR_H_

#include <vector>

#include "index/structures/spatial/spat_index.h"
#include "interfaces/index/structures/gg_search_result.h"

namespace Vrel {

// The record has one of these keys in the field of this index.
struct SpatialCondition {
  Geocoding::CRefHandle<SpatIndex> index;
  std::vector<uint32_t> keys;
};

// The records that meet every condition, of which there is at least one; by the grid of the first.
// The point comes in the coordinates of the index's shapes. Empty when it lies nowhere on the globe;
// throws what cannot be read.
CHndl<CGGSearchResultI> SearchNear(std::vector<SpatialCondition> conditions, double x, double y);

class SpatIndexCursor final : public EngineObject<CGGSearchResultI> {
 public:
  // At least one condition; the point in degrees of WGS 1984.
  SpatIndexCursor(std::vector<SpatialCondition> conditions, double x, double y);

  // Throws StatusError for an extent that cannot be projected.
  void Reset(const XYExtent* extent) override;
  bool NextItem(CGGSDHit*) override { return false; }
  bool Next(uint32_t* id) override;
  uint32_t GetCount() override { return 1; }
  bool IsSpatial() override { return true; }

 private:
  static constexpr uint32_t kUnrestricted = 10;  // records that come whatever the extent is

  void FindPlaces();
  void StartKey();
  bool FindCell();
  void KeepCommon(const XYExtent& place, const SpatialCondition& condition);

  const std::vector<SpatialCondition> conditions_;
  const uint32_t column_, row_;  // of the point in the first grid
  CellIterator cells_;
  std::optional<std::vector<uint32_t>> places_;  // the only cells with something to find, if known
  size_t key_ = 0;                               // of the first condition
  std::span<const uint32_t> cells_of_key_;
  uint64_t patience_ = 0;  // cells to visit before those of the key are sorted
  uint32_t delivered_ = 0;
  std::vector<uint32_t> found_;  // in the last cell
  size_t next_ = 0;              // among them
  std::vector<uint32_t> common_, others_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_CURSOR_H_
