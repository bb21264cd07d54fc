#include "engine/plugins/house_number.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <string>
#include <utility>

namespace Vrel {

namespace {

constexpr int32_t kMostNumber = std::numeric_limits<int32_t>::max();

struct VulgarFraction {
  char16_t unit;
  uint8_t numerator, denominator;
};
constexpr VulgarFraction kVulgarFractions[] = {
    {0x00BC, 1, 4}, {0x00BD, 1, 2}, {0x00BE, 3, 4}, {0x2153, 1, 3}, {0x2154, 2, 3},
    {0x2155, 1, 5}, {0x2156, 2, 5}, {0x2157, 3, 5}, {0x2158, 4, 5}, {0x2159, 1, 6},
    {0x215A, 5, 6}, {0x215B, 1, 8}, {0x215C, 3, 8}, {0x215D, 5, 8}, {0x215E, 7, 8},
};

bool IsOdd(int64_t number) { return number % 2 != 0; }

// Looks at the last character only: one that is not a digit counts as even.
bool EndsOdd(std::u16string_view digits) { return IsWideDigit(digits.back()) && digits.back() & 1; }

}  // namespace

bool IsWideAlpha(char16_t unit) { return unit == u'_' || IsAlpha(unit); }
bool IsWideDigit(char16_t unit) { return IsDigit(unit) || (unit >= 0xFF10 && unit <= 0xFF19); }

// ---- HouseNumber -------------------------------------------------------------------------------

HouseNumber::HouseNumber(std::u16string_view text) {
  end_ = static_cast<uint8_t>(text.copy(text_, kMostUnits));
}

bool HouseNumber::Parse() {
  group_count_ = 0;
  numerator_ = denominator_ = 0;
  letter_ = 0;
  while (start_ < end_ && IsSpace(text_[start_])) ++start_;
  while (start_ < end_ && IsSpace(text_[end_ - 1])) --end_;

  bool dot_seen = false, dash_seen = false;
  for (uint8_t i = start_; i < end_; ++i) {
    if (text_[i] == u' ') {
      while (IsSpace(text_[i])) ++i;  // ends, since the text has no trailing space
      if (IsWideDigit(text_[i]) && group_count_ > 0) return ParseTail(i);
    }
    const char16_t unit = text_[i] = ToUpper(text_[i]);
    Kind kind = kSeparator;
    if (IsWideAlpha(unit)) {
      kind = kLetter;
    } else if (IsWideDigit(unit)) {
      kind = kDigits;
    } else if (unit == u'/') {
      if (i == start_ + 1) {
        group_count_ = 0;
        return ParseTail(start_);
      }
    } else if (unit == u'-') {
      if (std::exchange(dash_seen, true)) return false;
      if (i == start_) {
        text_[i] = u'0';
        kind = kDigits;
      }
    } else if (unit == u'.') {
      if (std::exchange(dot_seen, true)) return false;
    } else {
      return ParseTail(i);
    }
    if (group_count_ > 0 && kind != kLetter && groups_[group_count_ - 1].kind == kind) continue;
    if (group_count_ == kMostGroups) return false;
    groups_[group_count_++] = {i, kind};
  }
  groups_end_ = end_;
  return true;
}

// The fraction, and perhaps a letter.
bool HouseNumber::ParseTail(uint8_t place) {
  groups_end_ = place;
  while (place < end_ && IsSpace(text_[place])) ++place;
  if (place == end_) return false;
  const auto* vulgar = std::find_if(std::begin(kVulgarFractions), std::end(kVulgarFractions),
                                    [&](const auto& each) { return each.unit == text_[place]; });
  if (vulgar != std::end(kVulgarFractions)) {
    numerator_ = vulgar->numerator;
    denominator_ = vulgar->denominator;
    ++place;
  } else {
    if (!IsWideDigit(text_[place])) return false;
    numerator_ = ReadNumber(&place);
    if (place == end_ || text_[place] != u'/') return false;
    ++place;
    denominator_ = ReadNumber(&place);
  }
  if (place == end_) return true;
  if (place + 1 != end_ || !IsWideAlpha(text_[place])) return false;
  letter_ = ToUpper(text_[place]);
  return true;
}

int32_t HouseNumber::ReadNumber(uint8_t* place) const {
  int64_t number = 0;
  for (; *place < end_ && IsWideDigit(text_[*place]); ++*place) {
    number = std::min<int64_t>(number * 10 + (text_[*place] & 15), kMostNumber);
  }
  return static_cast<int32_t>(number);
}

std::u16string_view HouseNumber::Group(size_t group) const {
  const uint8_t start = groups_[group].start;
  const uint8_t end = group + 1 < group_count_ ? groups_[group + 1].start : groups_end_;
  return {text_ + start, size_t{end} - start};
}

int32_t HouseNumber::Value(size_t group) const {
  if (group >= group_count_) return 0;
  uint8_t place = groups_[group].start;
  return kind(group) == kDigits ? ReadNumber(&place) : text_[place];
}

void HouseNumber::TakeFractionAsNumber() {
  if (group_count_ > 0 || numerator_ == 0 || letter_ != 0) return;
  const int64_t middle = (int64_t{numerator_} + denominator_) / 2;
  const bool far = int64_t{denominator_} - numerator_ > 4;
  const std::string digits = std::to_string(far ? middle : numerator_);
  start_ = 0;
  end_ = groups_end_ = static_cast<uint8_t>(digits.size());
  std::copy(digits.begin(), digits.end(), text_);
  groups_[0] = {0, kDigits};
  group_count_ = 1;
  numerator_ = denominator_ = 0;
}

// ---- The ends of a range -----------------------------------------------------------------------

bool IsNullRange(const HouseNumber& from, const HouseNumber& to) {
  if (from.group_count() == 0 && to.group_count() == 0) return true;
  auto is_zero = [](const HouseNumber& end) {
    return end.group_count() == 1 && end.kind(0) == HouseNumber::kDigits && end.Value(0) == 0;
  };
  return is_zero(from) && is_zero(to);
}

RangeEnds CompareRangeEnds(const HouseNumber& from, const HouseNumber& to, ParityMode parity,
                           bool strict, double penalty) {
  const bool both = parity == ParityMode::kBoth;
  const bool fractions_differ =
      from.numerator() != to.numerator() || from.denominator() != to.denominator();
  const bool letters_differ = from.letter() != to.letter();
  RangeEnds ends;
  bool no_more = false;  // no further difference is allowed
  size_t count = from.group_count();
  if (strict) {
    if (count != to.group_count() || (fractions_differ && letters_differ)) return ends;
    no_more = fractions_differ || letters_differ;
    if (no_more && !both) return ends;
  } else {
    const auto [smaller, larger] = std::minmax({count, to.group_count()});
    if (smaller != larger) {
      const double ratio = static_cast<double>(smaller) / static_cast<double>(larger);
      const double more = static_cast<double>(larger - smaller);
      ends.factor *= penalty == -1 ? ratio : std::max(0.0, 1 - more * penalty);
    }
    count = smaller;
    if (fractions_differ != letters_differ &&
        (parity == ParityMode::kOdd || parity == ParityMode::kEven)) {
      ends.factor *= static_cast<double>(count) / static_cast<double>(count + 1);
    }
  }

  // From the last group to the first, until two do not go together.
  bool letter_passed = false;
  std::optional<size_t> difference;
  auto goes_together = [&](size_t i) {
    const HouseNumber::Kind kind = from.kind(i);
    if (kind != to.kind(i)) return false;
    if (from.HasSameGroup(to, i)) return true;
    if (kind == HouseNumber::kSeparator || no_more) return false;
    if (difference) {
      // The house and the flat of one range, as in 1-1 to 3-20.
      if (!both || kind != HouseNumber::kDigits || *difference != i + 2 ||
          from.kind(i + 2) != HouseNumber::kDigits || from.kind(i + 1) != HouseNumber::kSeparator) {
        return false;
      }
      no_more = true;
    } else if (kind == HouseNumber::kLetter) {
      if (letter_passed || !(both || (!strict && parity == ParityMode::kDefault))) return false;
      no_more = true;
    } else {
      const int odd = EndsOdd(from.Group(i)) + EndsOdd(to.Group(i));
      if (parity == ParityMode::kEven && odd != 0) return false;
      if (parity == ParityMode::kOdd && odd != 2) return false;
    }
    difference = i;
    return true;
  };
  for (size_t i = count; i-- > 0 && goes_together(i); ++ends.count) {
    if (from.kind(i) == HouseNumber::kLetter) letter_passed = true;
  }
  ends.factor *= static_cast<double>(ends.count + 5) / static_cast<double>(count + 5);
  ends.alike = ends.count == count;
  return ends;
}

// ---- HouseRange --------------------------------------------------------------------------------

int64_t HouseRange::Level::Count(Place place) const {
  const int64_t first = First(place), last = Last(place);
  return last < first ? 0 : (last - first) / step + 1;
}

HouseRange::Place HouseRange::PlaceOf(Place parent, int64_t child, int64_t count) {
  const bool first = child == 0 && (parent == kOnly || parent == kFirst);
  const bool last = child == count - 1 && (parent == kOnly || parent == kLast);
  return first && last ? kOnly : first ? kFirst : last ? kLast : kMiddle;
}

std::optional<HouseRange> HouseRange::Enumerate(const HouseNumber& from, const HouseNumber& to,
                                                ParityMode parity) {
  const size_t count = from.group_count();
  if (count != to.group_count()) return {};
  size_t varying = 0, last = 0;
  bool separators_differ = false;
  for (size_t i = 0; i < count; ++i) {
    if (from.kind(i) != to.kind(i)) return {};
    if (from.HasSameGroup(to, i)) continue;
    if (from.kind(i) == HouseNumber::kSeparator) {
      separators_differ = true;
    } else {
      ++varying;
      last = i;
    }
  }
  if (varying < 2) return {};
  HouseRange range;
  if (separators_differ) return range;

  for (size_t i = 0; i < count; ++i) {
    Level level;
    level.text = from.Group(i);
    level.kind = from.kind(i);
    level.varies = !from.HasSameGroup(to, i);
    level.from = from.Value(i);
    level.to = to.Value(i);
    if (level.varies) {
      // The first group whose numbers differ says which way the range runs.
      const bool is_first = std::all_of(range.levels_.begin(), range.levels_.end(),
                                        [](const Level& each) { return each.from == each.to; });
      if (is_first) range.falls_ = level.from > level.to;
      if (range.falls_) std::swap(level.from, level.to);
      const bool same_parity = IsOdd(level.from) == IsOdd(level.to);
      const ParityMode mode = parity != ParityMode::kDefault ? parity
                              : !same_parity                 ? ParityMode::kBoth
                              : IsOdd(level.from)            ? ParityMode::kOdd
                                                             : ParityMode::kEven;
      const bool is_letter = level.kind == HouseNumber::kLetter;
      level.low = is_letter ? u'A' + (mode == ParityMode::kEven) : mode == ParityMode::kOdd;
      level.high = is_letter ? u'Z' - (mode == ParityMode::kOdd) : 99 - (mode == ParityMode::kEven);
      level.step = i == last && mode != ParityMode::kBoth ? 2 : 1;
    }
    range.levels_.push_back(std::move(level));
  }

  // From the last group to the first: counts the numbers that each place leaves open.
  int64_t below[kPlaces] = {1, 1, 1, 1};
  for (auto level = range.levels_.rbegin(); level != range.levels_.rend(); ++level) {
    std::copy(std::begin(below), std::end(below), level->below);
    if (!level->varies) continue;
    for (Place place : {kOnly, kFirst, kLast, kMiddle}) {
      const int64_t children = level->Count(place);
      int64_t sum = 0;
      if (children > 0) sum = level->below[PlaceOf(place, 0, children)];
      if (children > 1) sum += level->below[PlaceOf(place, children - 1, children)];
      if (children > 2) sum += (children - 2) * level->below[kMiddle];
      below[place] = std::min(sum, kMostNumbers + 1);
    }
  }
  range.size_ = below[kOnly];
  return range;
}

std::optional<int32_t> HouseRange::Find(const HouseNumber& house) const {
  if (size_ == 0 || house.group_count() != levels_.size()) return {};
  int64_t index = 0;
  Place place = kOnly;
  for (size_t i = 0; i < levels_.size(); ++i) {
    const Level& level = levels_[i];
    const int64_t value = house.Value(i);
    if (house.kind(i) != level.kind) return {};
    if (!level.varies) {
      const bool same = level.kind == HouseNumber::kSeparator ? house.Group(i) == level.text
                                                              : value == level.from;
      if (!same) return {};
      continue;
    }
    const int64_t first = level.First(place), count = level.Count(place);
    if (value < first || value > level.Last(place) || (value - first) % level.step != 0) return {};
    const int64_t child = (value - first) / level.step;
    if (child > 0) index += level.below[PlaceOf(place, 0, count)];
    if (child > 1) index += (child - 1) * level.below[kMiddle];
    place = PlaceOf(place, child, count);
  }
  return static_cast<int32_t>(falls_ ? size_ - 1 - index : index);
}

String HouseRange::At(int32_t index) const {
  int64_t rest = falls_ ? size_ - 1 - index : index;
  Place place = kOnly;
  String text;
  for (const Level& level : levels_) {
    if (!level.varies) {
      text += level.text;
      continue;
    }
    const int64_t count = level.Count(place);
    const int64_t in_first = level.below[PlaceOf(place, 0, count)];
    int64_t child = 0;
    if (rest >= in_first) {
      rest -= in_first;
      child = 1 + std::min(rest / level.below[kMiddle], count - 2);
      rest -= (child - 1) * level.below[kMiddle];
    }
    const int64_t value = level.First(place) + child * level.step;
    if (level.kind == HouseNumber::kLetter) {
      text += static_cast<char16_t>(value);
    } else {
      text += ToWide(std::to_string(value));
    }
    place = PlaceOf(place, child, count);
  }
  return text;
}

}  // namespace Vrel
