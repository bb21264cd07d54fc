#include "index/structures/spatial/spat_index_cursor.h"

#include <algorithm>
#include <span>
#include <utility>

#include "platform/com/com_object.h"

namespace Vrel {

CHndl<CGGSearchResultI> SearchNear(std::vector<SpatialCondition> conditions, double x, double y) {
  for (const SpatialCondition& condition : conditions) condition.index->LoadLists();
  const SpatialProjection& projection = conditions.at(0).index->GetProjection();
  if (!projection.IsReadable()) throw CArchiveException();
  if (!projection.Project(&x, &y)) return {};
  return MakeEngineObject<SpatIndexCursor>(std::move(conditions), x, y);
}

SpatIndexCursor::SpatIndexCursor(std::vector<SpatialCondition> conditions, double x, double y)
    : conditions_(std::move(conditions)),
      column_(conditions_.at(0).index->GetGrid().GetColumn(x)),
      row_(conditions_[0].index->GetGrid().GetRow(y)),
      cells_(conditions_[0].index->GetGrid()) {
  if (conditions_.size() > 1) FindPlaces();
  Reset(nullptr);
}

// Finds the cells of the first grid where the rarest condition may be met, unless that is the first
// one. A search for a street in a state then visits only the cells of the street: 0.2 ms, not 2.7.
void SpatIndexCursor::FindPlaces() {
  const SpatialCondition* rarest = nullptr;
  uint64_t fewest = UINT64_MAX;
  std::span<const uint32_t> cells;
  for (const SpatialCondition& condition : conditions_) {
    uint64_t count = 0;
    for (uint32_t key : condition.keys) {
      count += condition.index->GetCells(key, &cells) ? cells.size() : kNoId;
    }
    if (count < fewest) {
      fewest = count;
      rarest = &condition;
    }
  }
  if (rarest == &conditions_[0] || fewest >= kNoId) return;
  std::vector<uint32_t>& places = places_.emplace();
  for (uint32_t key : rarest->keys) {
    rarest->index->GetCells(key, &cells);
    for (uint32_t cell : cells) {
      conditions_[0].index->GetGrid().ForCells(rarest->index->GetGrid().GetPlace(cell),
                                               [&](uint32_t place) { places.push_back(place); });
    }
  }
  std::sort(places.begin(), places.end());
  places.erase(std::unique(places.begin(), places.end()), places.end());
}

void SpatIndexCursor::Reset(const XYExtent* extent) {
  std::optional<std::vector<CellRange>> ranges;
  if (extent) {
    XYExtent projected = *extent;
    const SpatIndex& index = *conditions_[0].index;
    if (!index.GetProjection().Project(&projected)) throw StatusError{E_FAIL};
    ranges = index.GetGrid().FindCells(projected);
  }
  cells_.Start(column_, row_, std::move(ranges));
  found_.clear();
  next_ = delivered_ = 0;
  key_ = 0;
  StartKey();
}

void SpatIndexCursor::StartKey() {
  const auto& [index, keys] = conditions_[0];
  cells_.Restart();
  if (key_ == keys.size()) return;
  const bool is_known = index->GetCells(keys[key_], &cells_of_key_);
  patience_ = is_known ? cells_of_key_.size() : UINT64_MAX;
  if (places_ && places_->size() < patience_) {
    cells_of_key_ = *places_;
    patience_ = places_->size();
  }
}

bool SpatIndexCursor::Next(uint32_t* id) {
  while (next_ == found_.size()) {
    if (!FindCell()) return false;
  }
  *id = found_[next_++];
  ++delivered_;
  return true;
}

// Finds the next cell where the key occurs. A walk through all cells soon meets a common key, but a
// rare one perhaps never. So after as many cells as the key has, which costs about as much as
// sorting those, it goes on over them alone. All addresses of a street then take 6 us in place of
// 900.
bool SpatIndexCursor::FindCell() {
  const auto& [index, keys] = conditions_[0];
  for (; key_ < keys.size(); ++key_, StartKey()) {
    for (uint32_t cell;;) {
      if (patience_-- == 0) cells_.KeepOnly(cells_of_key_);
      if (!cells_.Next(delivered_ < kUnrestricted, &cell)) break;
      const SpatIndex::Range values = index->FindValues(cell);
      if (values.GetCount() == 0) continue;
      const SpatIndex::Range records = index->FindRecords(values, keys[key_]);
      if (records.GetCount() == 0) continue;
      index->ReadRecords(records, &found_);
      next_ = 0;
      for (size_t i = 1; i < conditions_.size() && !found_.empty(); ++i) {
        KeepCommon(index->GetGrid().GetPlace(cell), conditions_[i]);
      }
      return true;
    }
  }
  return false;
}

// Of the records found, those that meet this condition, too.
void SpatIndexCursor::KeepCommon(const XYExtent& place, const SpatialCondition& condition) {
  const SpatIndex& index = *condition.index;
  common_.clear();
  index.GetGrid().ForCells(place, [&](uint32_t cell) {
    const SpatIndex::Range values = index.FindValues(cell);
    if (values.GetCount() == 0) return;
    for (uint32_t key : condition.keys) {
      index.ReadRecords(index.FindRecords(values, key), &others_);
      std::span<const uint32_t> few = found_, many = others_;
      if (few.size() > many.size()) std::swap(few, many);
      auto next = many.begin();
      for (uint32_t id : few) {
        next = std::lower_bound(next, many.end(), id);
        if (next == many.end()) break;
        if (*next == id) common_.push_back(id);
      }
    }
  });
  std::sort(common_.begin(), common_.end());
  common_.erase(std::unique(common_.begin(), common_.end()), common_.end());
  found_.swap(common_);
}

}  // namespace Vrel
