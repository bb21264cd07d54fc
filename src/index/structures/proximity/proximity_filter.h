// Where the words of a suggestions index lie: near a location, within an extent, how far away. A
// word's place is known by the geohash cells of its records.
//
//   ProximityFilter filter;                                       // once for an opened index
//   for (…) filter.AddCell(text);                                 // all cells, by id
//   filter.Attach(cells_of_words, words_of_cells, shapes);
//   filter.SetSpatialReference(reference_of_the_shapes);
//
//   if (filter.Setup(&extent, &location, 10000)) …                // for each request
//   std::vector<NearbyWord> words;
//   filter.CollectNearbyIds(first, last, categories, &words);
//
// Setup puts the cells around the location into rings that widen from stage to stage, up to the
// distance, and finds the few larger cells that cover the extent: a cell lies there when its name
// begins with one of theirs, and meets the extent itself unless they fit tightly.
//
// Distances are metres from the location to the centre of a cell, kNoDistance where there is none.
// Records without a place are never near and in no extent. For one thread at a time.
#ifndef INDEX_STRUCTURES_PROXIMITY_PROXIMITY_FILTER_H_
#define INDEX_STRUCTURES_PROXIMITY_PROXIMITY_FILTER_H_

#include <cstdint>
#include <utility>
#include <vector>

#include "index/structures/proximity/geohash.h"
#include "index/structures/proximity/record_filters.h"
#include "index/structures/relationship/flat_relationship.h"
#include "index/structures/shape/shape_storage.h"
#include "interfaces/index/structures/gg_search_result.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

struct NearbyWord {
  uint32_t id = 0;
  double distance = kNoDistance;
};

struct NearestPoint : GeoPoint {
  bool found = false;
};

// The cells of a word's records, or only their bounds when there are many.
struct CellSummary {
  bool any = false;
  bool bounded = false;
  GeoBox bounds;              // of bounded ones
  std::vector<String> cells;  // else: at most five, ascending
};

struct ProximityFilter {
  // ---- What the index has ----------------------------------------------------------------------

  // The words of the cell dictionary, one after the other.
  void AddCell(std::u16string_view text);
  // From words to the ids of their cells, and back; the shapes are those of the records and may
  // be missing. The filter is enabled from then on.
  void Attach(CHndl<CFlatRelationship> cells_of_words, CHndl<CFlatRelationship> words_of_cells,
              CHndl<CGGShapeStorage> shapes);
  // Of the shapes. Null: their coordinates are degrees on WGS 1984.
  void SetSpatialReference(ISpatialReference* reference);

  // ---- What the request wants ------------------------------------------------------------------

  // Either may be null. The distance is kept between 2 and 50 km; an extent alone is searched
  // around its centre. A location far from the extent moves to its border. False when no location
  // came out of it: the filter then holds neither. The same request again costs nothing.
  bool Setup(const GeoBox* extent, const GeoPoint* location, double distance);

  bool HasLocation() const { return has_location_; }
  const GeoPoint* GetLocation() const { return has_location_ ? &location_ : nullptr; }
  double GetDistance() const { return distance_; }  // as it was kept
  const GeoBox* GetExtent() const { return has_extent_ ? &extent_ : nullptr; }
  bool IsExtentSmall() const { return is_extent_small_; }  // both sides below 50 km
  // The ids of the cells around the location, stage by stage outwards, ascending in each.
  const std::vector<std::vector<uint32_t>>& GetRings() const { return rings_; }

  // ---- Questions -------------------------------------------------------------------------------

  // The words from `first` to `last` that lie in the rings and the extent, ascending, with the
  // distance of the first cell that had them. Beyond the second stage only while there are few.
  // False without a location.
  bool CollectNearbyIds(uint32_t first, uint32_t last, const CategoryFilter& categories,
                        std::vector<NearbyWord>* words);
  // Does the word lie in the extent? The distance is the smallest one from the first of its cells
  // that does.
  bool FilterRecords(uint32_t word, double* distance);
  // These answer whether there is a distance.
  bool MinDistanceOfRecords(uint32_t word, double* distance);
  bool DistanceToRecord(uint32_t cell, double* distance) const;
  // Finds the nearest of these pairs of a record and its shape, which must be a point; without a
  // location the first one. False without shapes.
  bool FindNearest(const std::vector<std::pair<uint32_t, uint32_t>>& records, uint32_t* id,
                   NearestPoint* point, double* distance);
  CellSummary CollectCellCandidates(uint32_t word);

 private:
  static constexpr size_t kCellLength = 5;
  static constexpr size_t kMostKnownDistances = 4096;

  // Setting up, step by step.
  void Reset();
  bool SetLocation(const GeoPoint& location, double distance);  // false outside the world
  void SetExtent(const GeoBox& extent);
  void CoverExtent();                                 // with the smallest cells that are still few
  void BuildRings(bool is_cover);                     // `is_cover`: the rings also become the cover
  std::vector<uint32_t> CountRings() const;           // of each stage
  void CoverRings(const std::vector<String>& cells);  // with the common beginning of their names
  uint32_t FindCell(std::u16string_view text) const;  // kNoId when no record lies there

  std::u16string_view GetCell(uint32_t id) const;  // empty when there is none
  bool IsInCoverCells(std::u16string_view cell) const;
  bool IsInExtent(std::u16string_view cell) const;
  double GetDistanceTo(uint32_t cell);  // from the location to the cell's centre
  const std::vector<uint32_t>& GetCellsOf(uint32_t word);
  bool GetRecordPoint(uint32_t shape, GeoPoint* out);

  String cells_;  // kCellLength units for each id, zeros for what is no cell; ascending
  CHndl<CFlatRelationship> cells_of_words_;
  CHndl<CFlatRelationship> words_of_cells_;
  CHndl<CGGShapeStorage> shapes_;
  bool enabled_ = false;
  ComPtr<ISpatialReference> reference_;  // of the shapes, when their points must be projected
  ComPtr<ISpatialReference> wgs84_;

  struct KnownDistance {
    uint32_t cell = kNoId;
    double metres = 0;
  };
  bool has_location_ = false;
  GeoPoint location_;
  std::vector<KnownDistance> known_distances_;  // by the last digits of the cell's id
  double distance_ = 0;
  std::vector<std::vector<uint32_t>> rings_;
  bool has_extent_ = false;
  GeoBox extent_;
  bool is_extent_small_ = false;
  std::vector<String> cover_;  // beginnings of cells, ascending; empty: everything
  size_t cover_length_ = 1;
  bool is_cover_tight_ = false;

  std::vector<uint32_t> ids_;  // of the last question: these two keep their memory
  SShapeData shape_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_PROXIMITY_PROXIMITY_FILTER_H_
