#include "classic/engine/sound_alikes.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "storage/locator/image.h"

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

// ---- What an index remembers -------------------------------------------------------------------

namespace {

constexpr char kBetweenTexts = '\x1f';

}  // namespace

RememberedRows SoundAlikes::Remember() const {
  RememberedRows rows;
  for (const String& text : texts_) rows.texts += ToUtf8(text) + kBetweenTexts;
  for (size_t row = 0; row < size(); ++row) {
    LE::AppendNumber(&rows.numbers, static_cast<uint32_t>(ids_[row]));
    for (size_t i = 0; i < stride_; ++i) LE::AppendNumber(&rows.numbers, Numbers(row)[i]);
  }
  return rows;
}

SoundAlikes::SoundAlikes(const ReferenceTable& table, const RememberedRows& rows)
    : part_count_(table.part_count()), stride_(part_count_ + 2 * kSideTexts), is_remembered_(true) {
  for (size_t at = 0; at < rows.texts.size();) {
    const size_t end = std::min(rows.texts.find(kBetweenTexts, at), rows.texts.size());
    texts_.push_back(ToWide(std::string_view(rows.texts).substr(at, end - at)));
    at = end + 1;
  }
  const size_t count = rows.numbers.size() / ((1 + stride_) * sizeof(uint32_t));
  reference_ids_.resize(count);
  ids_.reserve(count);
  numbers_.reserve(count * stride_);
  LE::ImageReader numbers(rows.numbers);
  for (size_t row = 0; row < count; ++row) {
    ids_.push_back(numbers.ReadNumber<int32_t>());
    for (size_t i = 0; i < stride_; ++i) {
      numbers_.push_back(numbers.ReadNumber<uint32_t>());
      if (numbers_.back() >= texts_.size()) {
        ids_.clear();
        return;
      }
    }
  }
}

bool SoundAlikes::IsAsRemembered(size_t row, const ReferenceRow& now) const {
  for (size_t part = 0; part < part_count_; ++part) {
    if (Text(Number(row, part)) != now.parts[part]) return false;
  }
  for (size_t i = 0; i < std::size(now.sides); ++i) {
    const Side side = GetSide(row, i);
    if (Text(side.from) != now.sides[i].from || Text(side.to) != now.sides[i].to ||
        Text(side.zone) != now.sides[i].zone) {
      return false;
    }
  }
  return !regions_ || regions_->texts[regions_->of_rows[row]] == now.region;
}

const SoundAlikes::Regions& SoundAlikes::GetRegions(const ReferenceTable& table) {
  if (regions_) return *regions_;
  // Where an identifier stands for several rows, each of them has the regions of all.
  std::unordered_map<int64_t, String> of_ids;
  table.Read(ids_, ReferenceTable::kRegions, [&](const ReferenceRow& row) {
    String& region = of_ids[row.id];
    if (region != row.region) region += row.region;
    return true;
  });
  Regions regions;
  std::unordered_map<String, uint32_t> known;
  for (const int64_t id : ids_) {
    const String& text = of_ids[id];
    const auto [found, is_new] = known.try_emplace(text, static_cast<uint32_t>(known.size()));
    if (is_new) regions.texts.push_back(text);
    regions.of_rows.push_back(found->second);
  }
  return regions_.emplace(std::move(regions));
}

// ---- Shapes ------------------------------------------------------------------------------------

bool SoundAlikes::ReadShapes(const ReferenceTable& table, std::span<const size_t> rows,
                             std::vector<ComPtr<IGeometry>>* shapes) {
  shapes->clear();
  if (HoldsShapes()) {
    for (const size_t row : rows) shapes->push_back(shapes_[row]);
    return true;
  }
  std::vector<int64_t> ids;
  std::unordered_map<int64_t, size_t> places;
  for (const size_t row : rows) {
    places.emplace(ids_[row], ids.size());
    ids.push_back(ids_[row]);
  }
  shapes->resize(rows.size());
  size_t found = 0;
  const auto columns = is_remembered_ ? ReferenceTable::kAll : ReferenceTable::kShapes;
  table.Read(ids, columns, [&](const ReferenceRow& next) {
    const size_t place = places.at(next.id), row = rows[place];
    if (is_remembered_) {
      if (!IsAsRemembered(row, next)) return false;
      reference_ids_[row] = next.reference_id;
    }
    (*shapes)[place] = table.GetShape(next);
    ++found;
    return true;
  });
  return !is_remembered_ || found == rows.size();
}

const std::vector<SoundAlikes::End>& SoundAlikes::GetEnds(const ReferenceTable& table) {
  if (ends_) return *ends_;
  constexpr size_t kRowsAtOnce = 1000;  // shapes may be large
  std::vector<End> ends;
  std::vector<size_t> rows;
  std::vector<ComPtr<IGeometry>> shapes;
  for (size_t begin = 0; begin < size(); begin += rows.size()) {
    rows.resize(std::min(size() - begin, kRowsAtOnce));
    std::iota(rows.begin(), rows.end(), begin);
    ReadShapes(table, rows, &shapes);
    for (size_t i = 0; i < rows.size(); ++i) {
      for (const Place& place : EndsOf(shapes[i].Get())) ends.push_back({rows[i], place});
    }
  }
  return ends_.emplace(std::move(ends));
}

size_t SoundAlikes::Memory() const {
  const size_t of_row = sizeof(ids_[0]) + sizeof(reference_ids_[0]) +
                        stride_ * sizeof(numbers_[0]) + 2 * sizeof(End) +
                        sizeof(regions_->of_rows[0]);
  return sizeof(*this) + size() * of_row + texts_.size() * sizeof(texts_[0]);
}

// ---- SoundAlikesCache --------------------------------------------------------------------------

void SoundAlikesCache::Kept::Add(const String& codes, const std::shared_ptr<SoundAlikes>& rows,
                                 size_t most_memory) {
  const size_t more = rows->Memory();
  if (more > most_memory) return;
  if (memory + more > most_memory) *this = {};
  memory += more;
  by_codes.emplace(codes, rows);
}

void SoundAlikesCache::BeginRequest() {
  if (std::exchange(is_passing_, false)) read_ = {};
}

std::shared_ptr<SoundAlikes> SoundAlikesCache::Find(StringArray codes, Source source) {
  const TableState state = table_.GetState();
  if (!state.IsEqual(state_)) {
    read_ = {};
    state_ = state;
  }
  std::ranges::sort(codes);
  codes.erase(std::unique(codes.begin(), codes.end()), codes.end());
  String all;
  for (const String& code : codes) all += code;
  const auto find = [&](const Kept& kept) {
    const auto known = kept.by_codes.find(all);
    return known == kept.by_codes.end() ? nullptr : known->second;
  };
  if (const auto known = find(read_)) return known;
  if (source == kTableOrIndex && codes.size() == 1) {
    if (const auto known = find(remembered_)) return known;
    if (const std::optional<RememberedRows> common = index_->FindCommonName(codes[0])) {
      const auto rows = std::make_shared<SoundAlikes>(table_, *common);
      remembered_.Add(all, rows, most_memory_ / 2);
      return rows;
    }
  }
  std::vector<int64_t> ids;
  for (const String& code : codes) {
    const std::vector<int64_t> found = index_->FindCode(code);
    ids.insert(ids.end(), found.begin(), found.end());
  }
  if (codes.size() > 1) std::ranges::sort(ids);
  const auto rows = std::make_shared<SoundAlikes>(table_, ids);
  if (!rows->HoldsShapes()) {
    read_.Add(all, rows, most_memory_ / 2);
    if (!state.may_keep) is_passing_ = true;
  }
  return rows;
}

}  // namespace Vrel
