// What the rows of a name are worth for one address.
//
//   RowScorer scorer(settings, table, request, rows, index, &spelling);
//   if (scorer.IsAlike(row)) … scorer.Score(row, nullptr) …
//
// A score is the weighted mean over the parts that the address gives. A street of the same name in
// another zone is another street: it is worth half of that. But along a border people take the code
// of the other side, and zones that no row has may be misspelt.
//
// Equal texts are compared once. Since many streets of one name lie in as many towns, and comparing
// their letters would take most of the time, Estimate leaves that out.
#ifndef CLASSIC_ENGINE_ROW_SCORER_H_
#define CLASSIC_ENGINE_ROW_SCORER_H_

#include "classic/engine/engine_fields.h"
#include "classic/engine/sound_alikes.h"
#include "engine/plugins/match_house_to_range.h"
#include "engine/plugins/spelling_comparer.h"

namespace Vrel {

class RowScorer {
 public:
  // All of them stay with the caller.
  RowScorer(const EngineSettings& settings, const ReferenceTable& table,
            const AddressParts& request, const SoundAlikes* rows, StreetIndex* index,
            SpellingComparer* spelling);

  // Whether the name is spelled like that of the address. The following need it.
  bool IsAlike(size_t row) { return SpellingOf(row) * 100 >= settings_.spelling_sensitivity; }
  // From 0 to 100. `match`, which may be null, gets the row with the house and side that fit best,
  // but no place.
  double Score(size_t row, EngineMatch* match) { return Sum(row, false, match); }
  // The score with equal zones, where it is not known yet how alike they are: no row is worth more
  // than that. `is_exact` tells whether it is the score.
  double Estimate(size_t row, bool* is_exact) {
    guesses_ = 0;
    const double most = Sum(row, true, nullptr);
    *is_exact = guesses_ == 0;
    return most;
  }

 private:
  double SpellingOf(size_t row) { return Compare(key_, rows_->Number(row, key_), false); }
  double Sum(size_t row, bool estimates, EngineMatch* match);
  double SumSides(size_t row, bool estimates, double* weight, EngineMatch* match);
  // How alike a part of the address is to a text of the rows.
  double Compare(size_t part, uint32_t text, bool estimates);
  // The zone of the address.
  struct Zone {
    String text;  // as PlainZone writes it; empty without one, or when the table has no zones
    bool is_known = false;                // some row has it
    std::vector<Whereabouts::Zone> ways;  // to read it, likeliest first; the known one alone
    String code;
  };
  const Zone& AskedZone();
  // How well the row's towns, states and codes fit the address, as its columns without a role tell them. In
  // another state it is 0, unless the code is right, and without a state where the code is far off. Nothing
  // when they cannot tell.
  std::optional<double> FitRegion(size_t row);
  void FitRegions(const StringArray& regions);
  std::optional<double> Fit(const String& region, const Whereabouts::Zone& way, bool may_differ);
  double CompareTown(std::u16string_view town);  // which may be misspelt in the address
  // That of the zone, or of the other columns where no row has such a zone.
  double CompareZone(size_t row, uint32_t text, bool estimates);
  // 1 for a row in the zone of the address, down to 0 for others. A row without a zone has that of the rows
  // beside it. But when the address names a zone that no row has, nobody knows whether such a row lies there
  // (kMissing); and when no row has a zone at all, each counts as lying there.
  double Nearness(size_t row, bool estimates);
  // A street that is called like that of the address, but for its type or direction. "W Elm St" may be
  // what people call "Elm St".
  enum Sibling { kNone, kLonger, kOther };
  Sibling SiblingOf(size_t row);
  // Whether the zone has a street of the very name.
  bool HasFullName();
  // 1, or less for the siblings of such a street.
  double Likeliness(size_t row, bool estimates);
  const HouseFit& FitHouse(uint32_t from, uint32_t to);

  const EngineSettings& settings_;
  const ReferenceTable& table_;
  const AddressParts request_;  // without accents
  const SoundAlikes* const rows_;
  StreetIndex* const index_;
  SpellingComparer* const spelling_;
  const ComPtr<MatchHouseToRange> houses_ = MakeObject<MatchHouseToRange>();
  const size_t key_;
  const StringArray spellings_;                     // of the name
  const bool has_number_;                           // in the name
  const bool is_town_;                              // the name has a state behind it
  std::optional<Zone> zone_;                        // none until needed
  std::optional<bool> has_full_name_;               // likewise
  std::vector<std::vector<double>> similarities_;   // by part and text; below 0: not compared yet
  std::vector<std::optional<double>> region_fits_;  // by region; empty until needed
  std::unordered_map<uint64_t, HouseFit> house_fits_;  // by the texts of both ends
  int guesses_ = 0;                                    // of the last estimate
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_ROW_SCORER_H_
