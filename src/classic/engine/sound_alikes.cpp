#include "classic/engine/sound_alikes.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace Vrel {

SoundAlikes::SoundAlikes(const ReferenceTable& table, std::span<const int64_t> ids) {
  std::unordered_map<String, uint32_t> known, regions;
  const auto add = [&](const String& text) {
    const auto [found, is_new] = known.try_emplace(text, static_cast<uint32_t>(texts_.size()));
    if (is_new) texts_.push_back(text);
    numbers_.push_back(found->second);
  };
  table.Read(ids, ReferenceTable::kTexts, [&](const ReferenceRow& row) {
    part_count_ = row.parts.size();
    stride_ = part_count_ + std::size(row.sides) * kSideTexts;
    ids_.push_back(row.id);
    reference_ids_.push_back(row.reference_id);
    for (const String& part : row.parts) add(part);
    for (const StreetSide& side : row.sides) {
      add(side.from);
      add(side.to);
      add(side.zone);
    }
    const auto [region, is_new] =
        regions.try_emplace(row.region, static_cast<uint32_t>(regions.size()));
    if (is_new) regions_.push_back(row.region);
    region_of_rows_.push_back(region->second);
    return true;
  });
}

AddressParts SoundAlikes::Parts(size_t row) const {
  AddressParts parts;
  for (size_t part = 0; part < part_count_; ++part) parts.push_back(Text(Number(row, part)));
  return parts;
}

// ---- Shapes ------------------------------------------------------------------------------------

std::vector<ComPtr<IGeometry>> SoundAlikes::ReadShapes(const ReferenceTable& table,
                                                       std::span<const size_t> rows) const {
  std::vector<ComPtr<IGeometry>> shapes(rows.size());
  std::vector<int64_t> ids;
  std::unordered_map<int64_t, size_t> places;
  for (const size_t row : rows) {
    places.emplace(ids_[row], ids.size());
    ids.push_back(ids_[row]);
  }
  table.Read(ids, ReferenceTable::kShapes, [&](const ReferenceRow& next) {
    shapes[places.at(next.id)] = table.GetShape(next);
    return true;
  });
  return shapes;
}

const std::vector<SoundAlikes::End>& SoundAlikes::GetEnds(const ReferenceTable& table) {
  if (ends_) return *ends_;
  constexpr size_t kRowsAtOnce = 1000;  // shapes may be large
  std::vector<End> ends;
  std::vector<size_t> rows;
  for (size_t begin = 0; begin < size(); begin += rows.size()) {
    rows.resize(std::min(size() - begin, kRowsAtOnce));
    std::iota(rows.begin(), rows.end(), begin);
    const std::vector<ComPtr<IGeometry>> shapes = ReadShapes(table, rows);
    for (size_t i = 0; i < rows.size(); ++i) {
      for (const Place& place : EndsOf(shapes[i].Get())) ends.push_back({rows[i], place});
    }
  }
  return ends_.emplace(std::move(ends));
}

size_t SoundAlikes::Memory() const {
  const size_t of_row = sizeof(ids_[0]) + sizeof(reference_ids_[0]) +
                        stride_ * sizeof(numbers_[0]) + 2 * sizeof(End) +
                        sizeof(region_of_rows_[0]);
  return sizeof(*this) + size() * of_row + texts_.size() * sizeof(texts_[0]);
}

// ---- SoundAlikesCache --------------------------------------------------------------------------

void SoundAlikesCache::Forget() {
  by_codes_.clear();
  memory_ = 0;
}

void SoundAlikesCache::BeginRequest() {
  if (std::exchange(is_passing_, false)) Forget();
}

std::shared_ptr<SoundAlikes> SoundAlikesCache::Find(StringArray codes) {
  const TableState state = table_.GetState();
  if (!state.IsEqual(state_)) {
    Forget();
    state_ = state;
  }
  std::ranges::sort(codes);
  codes.erase(std::unique(codes.begin(), codes.end()), codes.end());
  String all;
  for (const String& code : codes) all += code;
  if (const auto known = by_codes_.find(all); known != by_codes_.end()) return known->second;
  std::vector<int64_t> ids;
  for (const String& code : codes) {
    const std::vector<int64_t> found = index_->FindCode(code);
    ids.insert(ids.end(), found.begin(), found.end());
  }
  if (codes.size() > 1) std::ranges::sort(ids);
  const auto rows = std::make_shared<SoundAlikes>(table_, ids);
  const size_t memory = rows->Memory();
  if (memory > most_memory_) return rows;
  if (memory_ + memory > most_memory_) Forget();
  memory_ += memory;
  by_codes_.emplace(all, rows);
  if (!state.may_keep) is_passing_ = true;
  return rows;
}

}  // namespace Vrel
