// House numbers as reference data and users write them: "12", "12A", "N50-1", "12 1/2".
//
//   HouseNumber house(u"n50 - 1 ½");
//   if (!house.Parse()) …                              // "12--3", "12#", "1.2.3"
//   house.group_count();                               // 4: "N", "50 ", "- ", "1 "
//   house.Value(1);                                    // 50
//
// A house number is a row of groups: runs of digits, single letters, and the separators between
// them. A fraction may follow, and one letter behind it. A dash in front counts as a 0.
#ifndef ENGINE_PLUGINS_HOUSE_NUMBER_H_
#define ENGINE_PLUGINS_HOUSE_NUMBER_H_

#include <optional>
#include <vector>

#include "platform/core/text.h"

namespace Vrel {

// Which numbers of a range its street side has. The default is what the two ends say.
enum class ParityMode { kDefault = 0, kOdd = 1, kEven = 2, kBoth = 3 };

bool IsWideAlpha(char16_t unit);  // "_" counts as a letter
bool IsWideDigit(char16_t unit);  // 0 to 9, narrow and full-width

class HouseNumber {
 public:
  enum Kind : uint8_t { kSeparator, kLetter, kDigits };

  explicit HouseNumber(std::u16string_view text);  // its first 63 units
  bool Parse();

  // The text; after parsing trimmed and, as far as the groups go, in upper case.
  std::u16string_view text() const { return {text_ + start_, size_t{end_} - start_}; }

  size_t group_count() const { return group_count_; }
  Kind kind(size_t group) const { return groups_[group].kind; }
  std::u16string_view Group(size_t group) const;  // with the blanks behind it
  // The number of a run of digits, 2147483647 for all larger ones. Of a letter its code; 0 beyond
  // the last group.
  int32_t Value(size_t group) const;
  bool HasSameGroup(const HouseNumber& other, size_t group) const {
    return Group(group) == other.Group(group);
  }
  // One letter more than the other number, at the end.
  bool HasLetterMoreThan(const HouseNumber& other) const {
    return group_count_ == other.group_count_ + 1 && kind(group_count_ - 1) == kLetter;
  }

  bool HasFraction() const { return numerator_ != 0 || denominator_ != 0; }
  int32_t numerator() const { return numerator_; }
  int32_t denominator() const { return denominator_; }
  char16_t letter() const { return letter_; }  // behind the fraction; 0 for none

  // A fraction alone is the number in front of its line, or the middle of two far numbers: "1/2" is
  // 1, "1/24" is 12.
  void TakeFractionAsNumber();

 private:
  static constexpr size_t kMostUnits = 63, kMostGroups = 19;
  struct GroupStart {
    uint8_t start;
    Kind kind;
  };
  bool ParseTail(uint8_t place);
  int32_t ReadNumber(uint8_t* place) const;

  char16_t text_[kMostUnits];
  uint8_t start_ = 0, end_ = 0;
  uint8_t group_count_ = 0, groups_end_ = 0;
  GroupStart groups_[kMostGroups];
  int32_t numerator_ = 0, denominator_ = 0;
  char16_t letter_ = 0;
};

// Both ends are 0, or have no number at all: the range says nothing.
bool IsNullRange(const HouseNumber& from, const HouseNumber& to);

// How much alike the ends of a range are.
struct RangeEnds {
  bool alike = false;  // the groups of both ends correspond
  size_t count = 0;    // of the groups that correspond, counted from the last one
  double factor = 1;   // what a score in the range is worth
};
// `strict` accepts only ends that differ in one place. Otherwise each difference lowers the factor,
// and so does `penalty` for each group that one end has more; -1: by the ratio of the counts.
RangeEnds CompareRangeEnds(const HouseNumber& from, const HouseNumber& to, ParityMode parity,
                           bool strict, double penalty = -1);

// All numbers of a range whose ends differ in two or more groups, in their order: 1-2 to 3-5 has
// 1-2 … 1-99, 2-0 … 2-99, 3-0 … 3-5. The numbers are computed, not stored, so a long range takes no
// more memory.
class HouseRange {
 public:
  // None when fewer groups differ or the ends have different kinds of groups.
  static std::optional<HouseRange> Enumerate(const HouseNumber& from, const HouseNumber& to,
                                             ParityMode parity);

  bool IsTooLong() const { return size_ > kMostNumbers; }       // then nothing below may be called
  int32_t size() const { return static_cast<int32_t>(size_); }  // 0: the separators differ
  std::optional<int32_t> Find(const HouseNumber& house) const;
  String At(int32_t index) const;

 private:
  static constexpr int64_t kMostNumbers = 2147483647;
  // Whether the groups before are those of the range's first number, of its last one, of both while
  // only one number is left, or of none.
  enum Place { kOnly, kFirst, kLast, kMiddle, kPlaces };
  struct Level {
    String text;  // of a group that does not vary
    HouseNumber::Kind kind = HouseNumber::kDigits;
    bool varies = false;
    int64_t from = 0, to = 0;   // the values at both ends
    int64_t low = 0, high = 0;  // those that stand between
    int64_t step = 1;
    int64_t below[kPlaces] = {};  // numbers that the groups behind this one make
    int64_t First(Place place) const { return place == kOnly || place == kFirst ? from : low; }
    int64_t Last(Place place) const { return place == kOnly || place == kLast ? to : high; }
    int64_t Count(Place place) const;
  };
  static Place PlaceOf(Place parent, int64_t child, int64_t count);

  std::vector<Level> levels_;
  bool falls_ = false;
  int64_t size_ = 0;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_HOUSE_NUMBER_H_
