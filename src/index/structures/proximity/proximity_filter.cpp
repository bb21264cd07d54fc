/*
 * Answers how far words lie from a location and whether they lie in an extent, judged by the
 * geohash cells of their records. Cell names sit in one string, five units for each id, so an id
 * leads to its name by multiplication. AddCell, Attach and SetSpatialReference come first, then a
 * setup that provides location, extent, rings and cover, which the questions here only read. The
 * questions share ids_, shape_ and the table of known distances as working memory, so a list from
 * GetCellsOf holds only until ids_ is filled again.
 */
#include "index/structures/proximity/proximity_filter.h"

#include <algorithm>

#include "platform/core/create.h"

namespace Vrel {

// ---- What the index has ------------------------------------------------------------------------

void ProximityFilter::AddCell(std::u16string_view text) {
  GeoBox box;
  if (text.size() == kCellLength && GeohashDecode(text, &box)) {
    cells_ += text;
  } else {
    // Zeros hold the place of a text that is no cell, so that later ids still match: if the text
    // of id 1 is refused, id 2 still starts at unit 10.
    cells_.append(kCellLength, u'\0');
  }
}

void ProximityFilter::Attach(CHndl<CFlatRelationship> cells_of_words,
                             CHndl<CFlatRelationship> words_of_cells,
                             CHndl<CGGShapeStorage> shapes) {
  cells_of_words_ = std::move(cells_of_words);
  words_of_cells_ = std::move(words_of_cells);
  shapes_ = std::move(shapes);
  enabled_ = true;
}

void ProximityFilter::SetSpatialReference(ISpatialReference* reference) {
  constexpr int32_t kWgs84Code = 4326;
  int32_t code = 0;
  reference_.Reset();
  // With no reference or code 4326, reference_ stays empty and GetRecordPoint takes coordinates as
  // they are. When the code can't be read, the points are projected.
  if (!reference || (Succeeded(reference->GetFactoryCode(&code)) && code == kWgs84Code)) return;
  reference_ = ComPtr<ISpatialReference>(reference);
  MakeSpatialReference(kWgs84Text, wgs84_.Out());
}

std::u16string_view ProximityFilter::GetCell(uint32_t id) const {
  const size_t start = size_t{id} * kCellLength;
  if (start >= cells_.size() || cells_[start] == 0) return {};
  return std::u16string_view(cells_).substr(start, kCellLength);
}

const std::vector<uint32_t>& ProximityFilter::GetCellsOf(uint32_t word) {
  ids_.clear();
  if (cells_of_words_) cells_of_words_->GetIds(word, &ids_);
  return ids_;
}

// Without a projection there is no point: coordinates of another system would be taken for degrees.
bool ProximityFilter::GetRecordPoint(uint32_t shape, GeoPoint* out) {
  if (!shapes_->GetShapeData(shape, &shape_) || shape_.is_null || shape_.points.size() != 1) {
    return false;
  }
  // x is the longitude and y the latitude, so they change places in the result.
  double x = shape_.points[0].x, y = shape_.points[0].y;
  if (reference_) {
    const auto point = CreateObject<IPoint>(kPointClass);
    if (!wgs84_ || !point || Failed(point->SetSpatialReference(reference_.Get())) ||
        Failed(point->SetXY(x, y)) || Failed(point->Project(wgs84_.Get())) ||
        Failed(point->GetXY(&x, &y))) {
      return false;
    }
  }
  *out = {y, x};
  return true;
}

// Thousands of words may begin with what is typed, and lie in a few hundred cells.
double ProximityFilter::GetDistanceTo(uint32_t cell) {
  // Each cell has one slot, its id modulo 4096: cells 5 and 4101 share slot 5 and displace each
  // other, which costs only a new calculation. SetLocation gives the table its size and empties
  // it, since the distances hold for one location; callers therefore check has_location_ first.
  KnownDistance& known = known_distances_[cell % kMostKnownDistances];
  if (known.cell != cell) known = {cell, GeohashDistanceToCell(location_, GetCell(cell))};
  return known.metres;
}

// ---- Questions ---------------------------------------------------------------------------------

bool ProximityFilter::IsInCoverCells(std::u16string_view cell) const {
  return cover_.empty() ||
         std::binary_search(cover_.begin(), cover_.end(), cell.substr(0, cover_length_));
}

bool ProximityFilter::IsInExtent(std::u16string_view cell) const {
  // A tight cover stands for the extent itself, so a cell in it passes even if it lies just
  // outside.
  return IsInCoverCells(cell) && (is_cover_tight_ || GeohashCellIntersectsBox(cell, extent_));
}

bool ProximityFilter::CollectNearbyIds(uint32_t first, uint32_t last,
                                       const CategoryFilter& categories,
                                       std::vector<NearbyWord>* words) {
  constexpr size_t kFewWords = 25;
  words->clear();
  if (!has_location_) return false;
  for (size_t stage = 0; stage < rings_.size(); ++stage) {
    // Stages 0 and 1 are searched in any case. After that, 25 distinct words still open the next
    // stage and 26 end the search.
    if (stage >= 2 && words->size() > kFewWords) break;
    for (uint32_t id : rings_[stage]) {
      const std::u16string_view cell = GetCell(id);
      if (has_extent_ && !IsInExtent(cell)) continue;
      if (!words_of_cells_) continue;
      words_of_cells_->GetIds(id, &ids_);
      // The search needs the ids of a cell in ascending order: the wanted words are then one run,
      // with both ends included.
      const auto begin = std::lower_bound(ids_.begin(), ids_.end(), first);
      const auto end = std::upper_bound(begin, ids_.end(), last);
      if (begin == end) continue;
      const double distance = GetDistanceTo(id);
      for (auto word = begin; word != end; ++word) {
        if (!categories.IsActive() || categories.Accepts(*word)) {
          words->push_back({*word, distance});
        }
      }
    }
    // Of each word the first one stays.
    std::stable_sort(words->begin(), words->end(),
                     [](const NearbyWord& a, const NearbyWord& b) { return a.id < b.id; });
    // The stable sort leaves earlier stages in front, so a word found in stages 0 and 3 keeps its
    // distance from stage 0. Merging after each stage also makes the count tested above one of
    // distinct words.
    words->erase(std::unique(words->begin(), words->end(),
                             [](const NearbyWord& a, const NearbyWord& b) { return a.id == b.id; }),
                 words->end());
  }
  return true;
}

bool ProximityFilter::FilterRecords(uint32_t word, double* distance) {
  *distance = kNoDistance;
  if (!has_extent_ || !has_location_) return false;
  bool is_inside = false;
  for (uint32_t id : GetCellsOf(word)) {
    const std::u16string_view cell = GetCell(id);
    if (cell.empty()) continue;
    is_inside = is_inside || IsInExtent(cell);
    // is_inside stays set once a cell lies in the extent, so later cells count even outside it:
    // 900 m outside, 3000 m inside, 1200 m outside gives 1200.
    if (is_inside) *distance = std::min(*distance, GetDistanceTo(id));
  }
  return is_inside;
}

bool ProximityFilter::MinDistanceOfRecords(uint32_t word, double* distance) {
  *distance = kNoDistance;
  if (!has_location_) return false;
  for (uint32_t id : GetCellsOf(word)) {
    if (!GetCell(id).empty()) *distance = std::min(*distance, GetDistanceTo(id));
  }
  return *distance != kNoDistance;
}

bool ProximityFilter::DistanceToRecord(uint32_t cell, double* distance) const {
  *distance = kNoDistance;
  const std::u16string_view text = GetCell(cell);
  if (!enabled_ || !has_location_ || text.empty() || !IsInCoverCells(text)) return false;
  *distance = GeohashDistanceToCell(location_, text);
  return true;
}

bool ProximityFilter::FindNearest(const std::vector<std::pair<uint32_t, uint32_t>>& records,
                                  uint32_t* id, NearestPoint* point, double* distance) {
  *id = kNoId;
  *point = {};
  *distance = kNoDistance;
  if (!enabled_ || !shapes_) return false;
  if (!has_location_) {
    // The first record is named even when its shape gives no point; then only `found` stays false.
    // An empty list also answers true, with kNoId.
    if (!records.empty()) {
      *id = records[0].first;
      point->found = GetRecordPoint(records[0].second, point);
    }
    return true;
  }
  for (const auto& [record, shape] : records) {
    GeoPoint place;
    if (!GetRecordPoint(shape, &place)) continue;
    const double here = GreatCircleDistance(place, location_);
    // Of two records equally far away the earlier one stays. If no shape is a point, the answer is
    // still true, with kNoId.
    if (here < *distance) {
      *distance = here;
      *id = record;
      *point = {place, true};
    }
  }
  return true;
}

CellSummary ProximityFilter::CollectCellCandidates(uint32_t word) {
  constexpr size_t kMostCells = 5;
  CellSummary summary;
  const auto widen = [&](std::u16string_view cell) {
    GeoBox box;
    GeohashDecode(cell, &box);
    summary.bounds.Include(box);
  };
  for (uint32_t id : GetCellsOf(word)) {
    const std::u16string_view cell = GetCell(id);
    if (cell.empty()) continue;
    summary.any = true;
    if (!summary.bounded) {
      // Comparing with the last cell is enough, because equal cells are neighbours when the ids
      // ascend.
      if (!summary.cells.empty() && summary.cells.back() == cell) continue;
      summary.cells.emplace_back(cell);
      if (summary.cells.size() <= kMostCells) continue;
      summary.bounded = true;
      // The sixth different cell switches to bounds. They start inside out, so the first cell
      // included sets all four sides, and the six cells collected so far go in before the list is
      // emptied.
      summary.bounds = {90, 180, -90, -180};
      for (const String& earlier : summary.cells) widen(earlier);
      summary.cells.clear();
    } else {
      widen(cell);
    }
  }
  return summary;
}

}  // namespace Vrel
