// The address at a place.
//
//   1. The locator's settings say how far from the place an address may lie, and how far the street
//      of such an address.
//   2. The parser finds what is nearest, perhaps several records: one address in many languages.
//   3. The best of them, by language and then by rank, is written with the fields of the method.
#include <algorithm>
#include <cmath>
#include <tuple>

#include "locators/file/language_ranking.h"
#include "locators/file/match_context.h"
#include "module/values/units.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"

namespace Vrel {

MatchContext::ReverseDistances MatchContext::GetReverseDistances() const {
  constexpr double kLargestTolerance = 15000, kSmallest = 2;  // meters
  const LE::LocatorSettings& settings = Settings();
  MapUnit unit;
  Check(GetSpatialReferenceInfo(locator_->reference.Get(), &unit));
  const auto convert = [&](double distance, const String& name) {
    DistanceUnit from;
    UnitsFromName(name, &from);
    return DistanceToMapUnits(distance, from, unit);
  };
  const auto of_meters = [&](double meters) {
    return DistanceToMapUnits(meters, DistanceUnit::kMeters, unit);
  };
  const double tolerance =
      std::clamp(convert(settings.search_distance.Get(), settings.search_distance_units.Get()), 0.0,
                 of_meters(kLargestTolerance));
  // An address stands beside its street, on whichever side, and the street is what the search finds.
  const double search =
      std::abs(convert(settings.side_offset.Get(), settings.side_offset_units.Get())) + tolerance;
  if (search == 0) return {of_meters(kSmallest), of_meters(kSmallest)};
  return {search, tolerance};
}

HRESULT MatchContext::ReverseGeocode(const double (&place)[2], const String& method,
                                     std::u16string_view language, IPropertySet** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (timer_) timer_->Restart();
  return Guard([&] {
    const LE::LocatorSettings& settings = Settings();
    const ReverseDistances distances = GetReverseDistances();
    LE::Configuration::ReverseMethod* const reverse =
        locator_->definition->FindReverseMethod(method);
    if (!reverse) {
      return FailWith(E_FAIL, u"The definition of this locator has no reverse_geocoding_method %s.",
                      method);
    }
    const HRESULT searched =
        parser_->ReverseGeocode(method.c_str(), place, distances.search, distances.tolerance);
    Check(searched);

    struct Found {
      ComPtr<ICandidate> candidate;
      int language;
      bool has_rank;
      double rank;  // the smallest comes first
    };
    const LanguageRanking languages(language, settings.transliterated_language_code.Get(),
                                    settings.default_language.Get());
    std::vector<Found> all;
    HRESULT hr = S_OK;
    while ((hr = query_->NextRecord()) == S_OK) {
      Variant value;
      Check(query_->GetValue(IQuery::kCandidate, value.Out()));
      const ComPtr<ICandidate> candidate = ObjectOf<ICandidate>(value);
      if (!candidate) continue;
      BString code;
      double rank = 0;
      candidate->GetAuxText(code.Out());
      const bool has_rank = Succeeded(candidate->GetRank(&rank)) && !std::isnan(rank);
      all.push_back({candidate, languages.Rank(code), has_rank, has_rank ? rank : 0});
    }
    Check(hr);
    if (all.empty()) return kNothingNear;
    const auto best = std::ranges::min_element(all, [](const Found& a, const Found& b) {
      return std::tuple(-a.language, !a.has_rank, a.rank) <
             std::tuple(-b.language, !b.has_rank, b.rank);
    });

    ComPtr<IPropertySet> answer = NewPropertySet();
    Check(reverse->outputs.WriteCandidateValues(best->candidate.Get(), /*for_candidates=*/true,
                                                answer.Get()));
    Check(answer->RemoveProperty(u"Score"));
    WriteElapsedTime(answer.Get());
    *out = answer.Detach();
    return S_OK;
  });
}

}  // namespace Vrel
