// With which letters the elements of a grammar can begin, so that a parse passes over those that
// cannot match: half of all that it would try.
//
//   LookAhead ahead;
//   ahead.Build(grammar);                                  // whose dictionaries are filled
//   std::vector<UnitSet> places;
//   ahead.Read(u"12 Main St", &places);
//   if (!ahead.MayMatch(item, places[3])) …                // "Main St" is not read so
#ifndef ENGINE_PARSER_LOOK_AHEAD_H_
#define ENGINE_PARSER_LOOK_AHEAD_H_

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

namespace Vrel {

class Grammar;

// A set of ASCII letters. All units beyond them are one member, and so is the end of a text.
class UnitSet {
 public:
  static constexpr char16_t kTextEnd = 0, kBeyondAscii = 1;

  static UnitSet All() {
    UnitSet all;
    all.low_ = all.high_ = ~uint64_t{0};
    return all;
  }
  static char16_t MemberOf(char16_t unit) {
    return unit > kBeyondAscii && unit < 128 ? unit : kBeyondAscii;
  }
  void Add(char16_t member) { (member < 64 ? low_ : high_) |= uint64_t{1} << member % 64; }
  void Add(const UnitSet& others) {
    low_ |= others.low_;
    high_ |= others.high_;
  }
  bool Has(char16_t member) const { return (member < 64 ? low_ : high_) >> member % 64 & 1; }
  bool Meets(const UnitSet& other) const { return (low_ & other.low_) | (high_ & other.high_); }
  bool operator==(const UnitSet&) const = default;

 private:
  uint64_t low_ = 0, high_ = 0;
};

class LookAhead {
 public:
  void Build(const Grammar& grammar);

  // For each place of a text, and for its end: with what an element there may begin, which may first
  // pass over separators.
  void Read(std::u16string_view text, std::vector<UnitSet>* places) const;
  // Whether an item of the grammar, with all that follows it in its alternative, can match there.
  // Items that were added since may.
  bool MayMatch(uint32_t item, const UnitSet& place) const {
    return item >= rests_.size() || rests_[item].Meets(place);
  }
  // The first alternative in [from, end) that can match there; `end` when there is none.
  uint32_t FindAlternative(uint32_t from, uint32_t end, const UnitSet& place) const {
    const auto known = std::min(end, static_cast<uint32_t>(alternatives_.size()));
    while (from < known && !alternatives_[from].Meets(place)) ++from;
    return from;
  }

 private:
  std::vector<UnitSet> rests_;         // by Grammar::items
  std::vector<UnitSet> alternatives_;  // by Grammar::alternatives: those of their first items
  UnitSet separators_;                 // in any of the grammar's sets
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_LOOK_AHEAD_H_
