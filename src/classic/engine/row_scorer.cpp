#include "classic/engine/row_scorer.h"

#include <algorithm>
#include <cmath>

#include "platform/core/plain_text.h"

namespace Vrel {

namespace {

// Nobody knows whether a part fits that the reference data leave empty: it lies halfway between right and wrong.
constexpr double kMissing = 0.5;
// "US HWY 40" for "US 40", and "W Elm St" for "Elm St": a match, but one with the very name comes before it.
constexpr double kOtherName = 0.95;
// "Elm Ave" for "Elm St", and an Elm St in another zone: half the score is no match for anybody.
constexpr double kOtherStreet = 0.5;

// Points out of 100 for an address with all parts. The shipped style wants 85 of them, so a wrong type or direction
// leaves a match, and a number that the street does not have leaves none.
constexpr double kHouseWeight = 30, kZoneWeight = 10;
double WeightOf(size_t part) {
  switch (part) {
    case kHouse:
      return kHouseWeight;
    case kZone:
      return kZoneWeight;
    case kStreetType:
      return 8;
    case kPreDir:
    case kPreType:
    case kSufDir:
      return 4;
    default:
      return 40;
  }
}

AddressParts PlainParts(const AddressParts& request) {
  AddressParts plain;
  for (const String& part : request) plain.push_back(WithoutAccents(part));
  return plain;
}

}  // namespace

RowScorer::RowScorer(const EngineSettings& settings, const ReferenceTable& table,
                     const AddressParts& request, const SoundAlikes* rows, StreetIndex* index,
                     SpellingComparer* spelling)
    : settings_(settings),
      table_(table),
      request_(PlainParts(request)),
      rows_(rows),
      index_(index),
      spelling_(spelling),
      key_(table.key_part()),
      spellings_(SpellingsOf(request_)),
      has_number_(std::ranges::any_of(request[kStreetName], IsDigit)),
      is_town_(!StateBehind(request_[kStreetName]).empty()),
      similarities_(request.size()) {
  spelling->BeginRequest();
}

double RowScorer::Compare(size_t part, uint32_t text, bool estimates) {
  std::vector<double>& known = similarities_[part];
  if (known.empty()) known.resize(rows_->text_count(), -1);
  double& similarity = known[text];
  if (similarity >= 0) return similarity;
  const String& asked = request_[part];
  const String value = WithoutAccents(rows_->Text(text));
  if (asked == value) return similarity = 1;
  if (part == kZone) {
    const String& wanted = AskedZone().text;
    const String zone = PlainZone(value);
    if (zone == wanted) return similarity = 1;
    // Each further place of a code stands for a smaller area.
    if (IsPostalCode(zone) && IsPostalCode(wanted)) {
      const size_t same = std::ranges::mismatch(zone, wanted).in1 - zone.begin();
      return similarity = static_cast<double>(same) / std::max(zone.size(), wanted.size());
    }
    if (AskedZone().is_known) return similarity = 0;
    if (estimates) {
      ++guesses_;
      return 1;
    }
    return similarity = CompareTown(zone);
  }
  if (part == kStreetName) {
    if (std::ranges::find(spellings_, value) != spellings_.end()) {
      // "40" alone may be another road with the number, such as the old one.
      return similarity = IsDigit(value[0]) ? kOtherName * kOtherName : kOtherName;
    }
    if (is_town_ || (has_number_ && !HaveSameNumbers(asked, value))) return similarity = 0;
  }
  return similarity = spelling_->Compare(asked, value, {});
}

const HouseFit& RowScorer::FitHouse(uint32_t from, uint32_t to) {
  const auto [found, is_new] = house_fits_.try_emplace(uint64_t{from} << 32 | to);
  if (is_new) {
    HouseNumber house(request_[kHouse]), first(rows_->Text(from)), last(rows_->Text(to));
    found->second = houses_->Fit(&house, &first, &last);
    found->second.score = std::max(0.0, found->second.score);
  }
  return found->second;
}

double RowScorer::Sum(size_t row, bool estimates, EngineMatch* match) {
  if (match) {
    match->id = rows_->Id(row);
    match->reference_id = rows_->ReferenceId(row);
    match->parts = rows_->Parts(row);
  }
  double weight = WeightOf(key_), sum = weight * SpellingOf(row);
  for (size_t part = 0; part < request_.size(); ++part) {
    if (part == key_ || request_[part].empty()) continue;
    const uint32_t value = rows_->Number(row, part);
    const bool is_missing = rows_->Text(value).empty();
    // A part without a field of its own only counts when it was found in the street name.
    if (is_missing && !table_.HasField(part)) continue;
    const double similarity = part == kZone    ? CompareZone(row, value, estimates)
                              : is_missing     ? kMissing
                              : part == kHouse ? FitHouse(value, value).score
                                               : Compare(part, value, estimates);
    weight += WeightOf(part);
    sum += WeightOf(part) * similarity;
  }
  sum += SumSides(row, estimates, &weight, match);
  const double nearness = Nearness(row, estimates);
  if (match) match->is_in_zone = nearness == 1 && (AskedZone().is_known || FitRegion(row));
  return 100 * sum / weight * std::lerp(kOtherStreet, 1, nearness) * Likeliness(row, estimates);
}

RowScorer::Sibling RowScorer::SiblingOf(size_t row) {
  if (key_ != kStreetName || SpellingOf(row) != 1) return kNone;
  Sibling sibling = kNone;
  for (const size_t part : {kPreDir, kPreType, kStreetType, kSufDir}) {
    if (Compare(part, rows_->Number(row, part), false) == 1) continue;
    if (!request_[part].empty()) return kOther;
    sibling = kLonger;
  }
  return sibling;
}

double RowScorer::Likeliness(size_t row, bool estimates) {
  const Sibling sibling = SiblingOf(row);
  if (sibling == kNone) return 1;
  if (estimates && !has_full_name_) {
    ++guesses_;
    return 1;
  }
  if (!HasFullName()) return 1;
  return sibling == kLonger ? kOtherName : kOtherStreet;
}

bool RowScorer::HasFullName() {
  if (has_full_name_) return *has_full_name_;
  const bool has_zone = table_.HasZones() && !request_[kZone].empty();
  const auto is_in_zone = [&](size_t row) {
    const uint32_t zones[] = {rows_->Number(row, kZone), rows_->GetSide(row, 0).zone,
                              rows_->GetSide(row, 1).zone};
    return std::ranges::any_of(
        zones, [&](uint32_t zone) { return PlainZone(rows_->Text(zone)) == AskedZone().text; });
  };
  has_full_name_ = false;
  for (size_t row = 0; row < rows_->size() && !*has_full_name_; ++row) {
    has_full_name_ = SpellingOf(row) == 1 && SiblingOf(row) == kNone && FitRegion(row) != 0 &&
                     (!has_zone || FitRegion(row) == 1 || is_in_zone(row));
  }
  return *has_full_name_;
}

const RowScorer::Zone& RowScorer::AskedZone() {
  if (zone_) return *zone_;
  zone_ = Zone{};
  if (request_[kZone].empty()) return *zone_;
  Whereabouts asked = ReadWhereabouts(request_[kZone]);
  const auto known = std::ranges::find_if(asked.zones, [&](const Whereabouts::Zone& zone) {
    return table_.HasZones() && index_->HasZone(zone.name);
  });
  zone_->is_known = known != asked.zones.end();
  if (zone_->is_known) asked.zones = {Whereabouts::Zone(*known)};
  if (table_.HasZones()) zone_->text = asked.zones[0].name;
  zone_->ways = std::move(asked.zones);
  zone_->code = std::move(asked.code);
  return *zone_;
}

std::optional<double> RowScorer::FitRegion(size_t row) {
  const auto& [text, is_known, ways, code] = AskedZone();
  const bool may_tell =
      (!is_known && table_.Tells(ReferenceTable::kTowns)) ||
      (!ways.empty() && !ways.back().state.empty() && table_.Tells(ReferenceTable::kStates)) ||
      (!code.empty() && !(is_known && code == text) && table_.Tells(ReferenceTable::kCodes));
  if (ways.empty() || !may_tell) return {};
  if (region_fits_.empty()) FitRegions(rows_->regions());
  return region_fits_[rows_->RegionOf(row)];
}

void RowScorer::FitRegions(const StringArray& regions) {
  const auto fit = [&](const Whereabouts::Zone& way, bool may_differ) {
    region_fits_.clear();
    for (const String& region : regions) region_fits_.push_back(Fit(region, way, may_differ));
    return std::ranges::count(region_fits_, 1) > 0;
  };
  for (const Whereabouts::Zone& way : AskedZone().ways) {
    if (fit(way, false)) return;  // what is a town here is no misspelt other one
  }
  if (!AskedZone().is_known) fit(AskedZone().ways.back(), true);
}

std::optional<double> RowScorer::Fit(const String& region, const Whereabouts::Zone& way,
                                     bool may_differ) {
  const String& code = AskedZone().code;
  std::optional<double> town, state, area;  // the best of each, where the region has any
  for (size_t at = 0, end; at < region.size(); at = end + 1) {
    end = region.find(ReferenceTable::kRegionEnd, at);
    const char16_t mark = region[at++];
    const std::u16string_view word(region.data() + at, end - at);
    if (word == code) return 1;
    if (mark == ReferenceTable::kRegionMarks[ReferenceTable::kCodes]) {
      area = std::max<double>(area.value_or(0), word.starts_with(code.substr(0, 2)));
    } else if (mark == ReferenceTable::kRegionMarks[ReferenceTable::kStates]) {
      state = std::max<double>(state.value_or(0), word == way.state);
    } else {
      const double similarity = word == way.name ? 1 : may_differ ? CompareTown(word) : 0;
      town = std::max(town.value_or(0), similarity);
    }
  }
  if (way.state.empty()) state.reset();
  if (state ? *state == 0 : !code.empty() && area == 0) return 0;
  if (AskedZone().is_known) return {};
  if (code.empty()) return way.name.empty() ? state : town;
  if (town > 0) return town;
  // Another code, or another town. Where the zones are codes, their digits tell how near it is.
  const bool is_other = area || (town && !way.name.empty());
  return is_other && !table_.HasZones() ? std::optional(0.0) : std::nullopt;
}

double RowScorer::CompareTown(std::u16string_view town) {
  const double similarity = spelling_->Compare(AskedZone().ways.back().name, town, {});
  return similarity * 100 >= settings_.spelling_sensitivity ? similarity : 0;
}

double RowScorer::CompareZone(size_t row, uint32_t text, bool estimates) {
  if (!AskedZone().is_known) {
    if (const std::optional<double> fit = FitRegion(row)) return *fit;
  }
  return rows_->Text(text).empty() ? kMissing : Compare(kZone, text, estimates);
}

double RowScorer::Nearness(size_t row, bool estimates) {
  if (request_[kZone].empty() || key_ == kZone) return 1;
  const std::optional<double> fit = FitRegion(row);
  if (fit && (*fit == 0 || !AskedZone().is_known)) return *fit;
  if (!table_.HasZones()) return 1;
  double best = -1;
  for (const uint32_t zone :
       {rows_->Number(row, kZone), rows_->GetSide(row, 0).zone, rows_->GetSide(row, 1).zone}) {
    if (!rows_->Text(zone).empty()) best = std::max(best, Compare(kZone, zone, estimates));
  }
  const bool is_missing = best < 0;
  if (best == 1) return 1;
  if (!AskedZone().is_known) return !is_missing ? best : index_->HasZones() ? kMissing : 1;
  // Three of five digits. No street beside a zone has a code that differs more, and to look for one takes a fifth of
  // the time of a request.
  constexpr double kSameArea = 0.6;
  if (!is_missing && best < kSameArea) return 0;
  if (!estimates) return index_->IsBesideZone(rows_->Id(row), AskedZone().text) ? 1 : 0;
  ++guesses_;
  return 1;
}

// Scores the better side of the street, the left one when both are equal.
double RowScorer::SumSides(size_t row, bool estimates, double* weight, EngineMatch* match) {
  const bool has_house = table_.HasRanges() && !request_[kHouse].empty();
  const bool has_zone = table_.HasSideZones() && !request_[kZone].empty();
  const SoundAlikes::Side sides[] = {rows_->GetSide(row, 0), rows_->GetSide(row, 1)};
  const auto is_given = [&](uint32_t text) { return !rows_->Text(text).empty(); };
  const auto has_range = [&](const SoundAlikes::Side& side) {
    return is_given(side.from) || is_given(side.to);
  };
  const bool has_any_range = has_range(sides[0]) || has_range(sides[1]);
  double best = -1;
  for (const SoundAlikes::Side& side : sides) {
    if (has_house && has_any_range && !has_range(side)) continue;
    static const HouseFit kUnknown{kMissing, 0.5, {}};  // in the middle of the street
    const HouseFit& house = has_house && has_range(side)
                                ? FitHouse(is_given(side.from) ? side.from : side.to,
                                           is_given(side.to) ? side.to : side.from)
                                : kUnknown;
    const double zone = has_zone ? CompareZone(row, side.zone, estimates) : kMissing;
    const double sum =
        (has_house ? kHouseWeight * house.score : 0) + (has_zone ? kZoneWeight * zone : 0);
    if (sum <= best) continue;
    best = sum;
    if (!match) continue;
    match->percent = 100 * house.position;
    match->side = !has_house ? 0 : &side == sides ? u'L' : u'R';
    if (has_house) match->parts[kHouse] = house.house;
    if (table_.HasSideZones()) match->parts[kZone] = rows_->Text(side.zone);
  }
  if (has_house) *weight += kHouseWeight;
  if (has_zone) *weight += kZoneWeight;
  return std::max(best, 0.0);
}

}  // namespace Vrel
