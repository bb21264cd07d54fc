#include "classic/engine/sound_alikes.h"

#include <algorithm>
#include <numeric>

namespace Vrel {

SoundAlikes::SoundAlikes(const ReferenceTable& table, std::span<const int64_t> ids) {
  std::unordered_map<String, uint32_t> known;
  const auto add = [&](const String& text) {
    const auto [found, is_new] = known.try_emplace(text, static_cast<uint32_t>(texts_.size()));
    if (is_new) texts_.push_back(text);
    numbers_.push_back(found->second);
  };
  const bool reads_shapes = !table.HasIdentifier();
  const auto columns = reads_shapes ? ReferenceTable::kAll : ReferenceTable::kTexts;
  table.Read(ids, columns, [&](const ReferenceRow& row) {
    part_count_ = row.parts.size();
    stride_ = part_count_ + std::size(row.sides) * kSideTexts;
    ids_.push_back(row.id);
    reference_ids_.push_back(row.reference_id);
    if (reads_shapes) shapes_.push_back(table.GetShape(row));
    for (const String& part : row.parts) add(part);
    for (const StreetSide& side : row.sides) {
      add(side.from);
      add(side.to);
      add(side.zone);
    }
    return true;
  });
}

AddressParts SoundAlikes::Parts(size_t row) const {
  AddressParts parts;
  for (size_t part = 0; part < part_count_; ++part) parts.push_back(Text(Number(row, part)));
  return parts;
}

std::vector<ComPtr<IGeometry>> SoundAlikes::ReadShapes(const ReferenceTable& table,
                                                       std::span<const size_t> rows) const {
  std::vector<ComPtr<IGeometry>> shapes;
  if (HoldsShapes()) {
    for (const size_t row : rows) shapes.push_back(shapes_[row]);
    return shapes;
  }
  std::vector<int64_t> ids;
  for (const size_t row : rows) ids.push_back(ids_[row]);
  std::unordered_map<int64_t, ComPtr<IGeometry>> by_id;
  table.Read(ids, ReferenceTable::kShapes, [&](const ReferenceRow& row) {
    by_id[row.id] = table.GetShape(row);
    return true;
  });
  for (const int64_t id : ids) shapes.push_back(by_id[id]);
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
  const size_t of_row =
      sizeof(ids_[0]) + sizeof(reference_ids_[0]) + stride_ * sizeof(numbers_[0]) + 2 * sizeof(End);
  return sizeof(*this) + size() * of_row + texts_.size() * sizeof(texts_[0]);
}

void SoundAlikesCache::Clear() {
  by_codes_.clear();
  memory_ = 0;
}

std::shared_ptr<SoundAlikes> SoundAlikesCache::Find(StringArray codes) {
  std::ranges::sort(codes);
  codes.erase(std::unique(codes.begin(), codes.end()), codes.end());
  String all;
  for (const String& code : codes) all += code;
  const TableState state = table_.GetState();
  if (!state.IsEqual(state_)) {
    Clear();
    state_ = state;
  }
  if (const auto known = by_codes_.find(all); known != by_codes_.end()) return known->second;
  std::vector<int64_t> ids;
  for (const String& code : codes) {
    const std::vector<int64_t> found = index_->FindCode(code);
    ids.insert(ids.end(), found.begin(), found.end());
  }
  if (codes.size() > 1) std::ranges::sort(ids);
  auto rows = std::make_shared<SoundAlikes>(table_, ids);
  const size_t memory = rows->Memory();
  if (!state.may_keep || rows->HoldsShapes() || memory > kMostMemory) return rows;
  if (memory_ + memory > kMostMemory) Clear();
  memory_ += memory;
  by_codes_.emplace(std::move(all), rows);
  return rows;
}

}  // namespace Vrel
