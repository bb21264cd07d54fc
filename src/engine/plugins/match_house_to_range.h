// Does a house lie in the range of numbers that a street side has, and where?
//
//   MatchHouseToRange       (house, from, to [, parity])  -> score; "Pct_along", "House"
//   MatchHouseToRange_QRN   the same for ranges whose ends differ in two or more groups, too
//   MatchHouseToUSPSRange   (house, from, to [, parity])  -> 100 or 0; "USPSRangeStatus" says why
//   MatchZipPlus4ToRange    (number, from, to)            -> score; "ZIP4"
//   MatchToFloatRange       (value, from, to)             -> 1 or 0; "Pct_along", 0 to 1
//
// A house number is compared with both ends group by group. The first group in which the ends
// differ decides: inside the range the house scores 1, on the wrong side of the street 0.5, and
// stands where its number lies between the ends. Outside it is worth what
// HouseDistanceScoringMethod says and stands at the nearer end. "Pct_along" counts from the `from`
// end, in percent but for MatchToFloatRange. No match is a score, never a failure.
#ifndef ENGINE_PLUGINS_MATCH_HOUSE_TO_RANGE_H_
#define ENGINE_PLUGINS_MATCH_HOUSE_TO_RANGE_H_

#include "engine/plugins/base_plugin.h"
#include "engine/plugins/house_distance_scoring.h"
#include "engine/plugins/house_number.h"

namespace Vrel {

// What a definition says of ranges.
struct HouseRangeSettings {
  // Throws E_FAIL for what is out of bounds; the defaults then count.
  void Read(IPropertySet* parameters);
  // The mode that a text of the data means. Without a text the ends of the range decide.
  bool ClassifyParity(std::u16string_view text, ParityMode* out) const;

  String even = u"E", odd = u"O", both = u"B", undecided = u"D";
  HouseDistanceScoringMethod scoring;
  double groups_mismatch_penalty = -1;
  bool knows_other_forms = false;  // "3752" is also 37-52, and "22" is not quite 22W365
};

// What a range of numbers is worth for a house.
struct HouseFit {
  double score = 0;         // at most 1
  double position = 0;      // from 0, at the first number, to 1
  String house;             // the number of the range that it stands for; empty for one that is far
  bool is_nearest = false;  // a neighbour of it
};

class MatchHouseToRange : public BasePlugin<IBoundedPluginMethod, INumberScoring> {
 public:
  // Reads the numbers in as far as it needs them.
  HouseFit Fit(HouseNumber* house, HouseNumber* from, HouseNumber* to,
               std::u16string_view parity = {});

  // Scores records whose parity follows from the ends of the range.
  HRESULT ScoreNumbers(const char16_t* house, const int32_t* from, const int32_t* to, size_t count,
                       double* out) override;

 protected:
  struct Match {
    double position = 0.5;  // from 0 to 1
    double score = 0;
    String house;
    double factor = 1;  // what any score is worth between ends that are not alike
  };

  void ReadParameters(IPropertySet* parameters) override { settings_.Read(parameters); }
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

  // All numbers of the range, for methods that look the house up in a list of them.
  virtual std::optional<HouseRange> Enumerate(const HouseNumber&, const HouseNumber&, ParityMode) {
    return {};
  }

 private:
  void MatchText(HouseNumber* house, HouseNumber* from, HouseNumber* to, std::u16string_view parity,
                 Match* out);
  // Whether the house lies in the range. `count` groups of both ends correspond.
  bool MatchGroups(const HouseNumber& house, const HouseNumber& from, const HouseNumber& to,
                   ParityMode parity, size_t count, Match* out) const;
  bool MatchGroup(const HouseNumber& house, const HouseNumber& from, const HouseNumber& to,
                  ParityMode parity, size_t group, Match* out) const;
  bool MatchFraction(const HouseNumber& house, const HouseNumber& from, const HouseNumber& to,
                     Match* out) const;

  // The score of a plain number in a range of plain numbers.
  double ScorePlainNumber(int32_t house, int32_t from, int32_t to);

  HouseRangeSettings settings_;
};

class MatchHouseToRange_QRN : public MatchHouseToRange {
 protected:
  std::optional<HouseRange> Enumerate(const HouseNumber& from, const HouseNumber& to,
                                      ParityMode parity) override {
    return HouseRange::Enumerate(from, to, parity);
  }
};

class MatchHouseToUSPSRange : public BasePlugin<> {
 protected:
  void ReadParameters(IPropertySet* parameters) override { settings_.Read(parameters); }
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  HouseRangeSettings settings_;
};

class MatchZipPlus4ToRange : public BasePlugin<> {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

class MatchToFloatRange : public BasePlugin<> {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

// The text under the short key, else under the long one.
String ReadTextParameter(IPropertySet* set, const char16_t* key, const char16_t* long_key,
                         const char16_t* absent);

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_MATCH_HOUSE_TO_RANGE_H_
