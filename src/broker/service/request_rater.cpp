/*
 * Turns a rating request into calls of one locator matcher. A request comes either as a
 * RatingRequest or as a row of the shared table, which is translated into the former and then
 * takes the same path. A default-constructed rater has no matcher, so Load must succeed before the
 * first Rate. Guard wraps each entry, so thrown failures reach the caller as an HRESULT.
 */
#include "broker/service/request_rater.h"

#include "broker/locator_ranking.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "platform/core/create.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

HRESULT RequestRater::Load(IPropertySet* properties,
                           const std::vector<MatcherParticipant>& participants) {
  return Guard([&] {
    String folder = RequiredText(properties, u"BrokerDataFolder");
    const String base_folder = RequiredText(properties, u"DefaultPath");
    Check(GetPropertyAsLong(properties, u"RankedLocatorsLimit", &ranked_limit_));
    // A relative folder is resolved against DefaultPath: "Recognition" under "/data/locators"
    // becomes "/data/locators/Recognition". An empty one is refused, as it would otherwise stand
    // for DefaultPath itself.
    if (folder.empty() || !NormalizePath(&folder, base_folder)) return E_INVALIDARG;
    uint32_t level = 0;
    Check(CLocatorMatcher::Create(folder.c_str(), nullptr, static_cast<uint32_t>(ranked_limit_),
                                  &level, matcher_.Out()));
    matcher_->SetParticipants(participants);
    GetPropertyAsString(properties, u"separator_list", &separators_, u" ,");
    return S_OK;
  });
}

// The kind alone chooses the matcher's method, and a number that is no known kind gives
// E_INVALIDARG. Details are filled only for kRate and kRateWithWords, which differ here in nothing
// else; the other kinds leave them untouched.
HRESULT RequestRater::Rate(const RatingRequest& request, LocatorRatingList* ratings,
                           RatingDetailList* details) const {
  return Guard([&] {
    const char16_t* const text = request.text.c_str();
    const char16_t* const separators = separators_.c_str();
    switch (request.kind) {
      case SharedRequestRow::kPoint:
        return matcher_->RateByPoint(request.point.data(), request.distance, ratings);
      case SharedRequestRow::kRate:
      case SharedRequestRow::kRateWithWords:
        return matcher_->RateWords(text, separators, ratings, details);
      case SharedRequestRow::kRateByWords:
        return matcher_->RateSingleWords(text, separators, ratings);
      case SharedRequestRow::kRank: {
        LocatorRatingList rated;
        std::vector<uint32_t> in_extent;  // empty without one
        // A rank has two steps: the words are rated into a local list, and only
        // RankLocatorsByRatings writes the caller's list, with at most the configured limit in
        // mind.
        Check(matcher_->RateWords(text, separators, &rated, nullptr));
        if (IEnvelope* const extent = request.search_extent.Get()) {
          Check(matcher_->FlagByExtent(extent, &in_extent));
        }
        return RankLocatorsByRatings(ranked_limit_, rated, in_extent, ratings);
      }
      default:
        return E_INVALIDARG;
    }
  });
}

HRESULT RequestRater::Rate(const SharedRequestRow& row, RankingServer::Answer* answer) const {
  return Guard([&] {
    // A distance above 0 overrides the kind in the row: kind 3 with distance 50 is rated as a
    // point, not ranked.
    RatingRequest request{.kind = row.distance > 0 ? SharedRequestRow::kPoint : row.kind,
                          .text = row.GetText(),
                          .point = {row.x, row.y},
                          .distance = row.distance};
    if (const SharedExtent& box = row.search_extent; box.IsThere()) {
      // The shared record lists the maxima first, MakeEnvelope takes the minima first.
      request.search_extent = MakeEnvelope(box.x_min, box.y_min, box.x_max, box.y_max);
    }
    const bool has_details = request.kind == SharedRequestRow::kRateWithWords;
    // The details come into being only for kRateWithWords, so their presence in the answer shows
    // that words were asked for.
    return Rate(request, &answer->ratings, has_details ? &answer->details.emplace() : nullptr);
  });
}

}  // namespace Vrel
