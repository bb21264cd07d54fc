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
    if (folder.empty() || !NormalizePath(&folder, base_folder)) return E_INVALIDARG;
    uint32_t level = 0;
    Check(CLocatorMatcher::Create(participants, folder.c_str(), nullptr,
                                  static_cast<uint32_t>(ranked_limit_), &level, matcher_.Out()));
    GetPropertyAsString(properties, u"separator_list", &separators_, u" ,");
    return S_OK;
  });
}

std::vector<uint32_t> RequestRater::FlagByExtent(const SharedExtent& extent) const {
  std::vector<uint32_t> flags;
  if (!extent.IsThere()) return flags;
  const auto envelope = CreateObject<IEnvelope>(kEnvelopeClass);
  if (!envelope) throw std::bad_alloc();
  Check(envelope->SetBounds(extent.x_min, extent.y_min, extent.x_max, extent.y_max));
  Check(matcher_->FlagByExtent(envelope.Get(), &flags));
  return flags;
}

HRESULT RequestRater::Rate(const SharedRequestRow& request, RankingServer::Answer* answer) const {
  return Guard([&] {
    if (request.distance > 0 || request.kind == SharedRequestRow::kPoint) {
      const double point[] = {request.x, request.y};
      return matcher_->RateByPoint(point, request.distance, &answer->ratings);
    }
    const String text = request.GetText();
    const char16_t* const separators = separators_.c_str();
    switch (request.kind) {
      case SharedRequestRow::kRate:
        return matcher_->RateWords(text.c_str(), separators, &answer->ratings, nullptr);
      case SharedRequestRow::kRateByWords:
        return matcher_->RateSingleWords(text.c_str(), separators, &answer->ratings);
      case SharedRequestRow::kRateWithWords:
        return matcher_->RateWords(text.c_str(), separators, &answer->ratings,
                                   &answer->details.emplace());
      case SharedRequestRow::kRank: {
        LocatorRatingList ratings;
        Check(matcher_->RateWords(text.c_str(), separators, &ratings, nullptr));
        return RankLocatorsByRatings(ranked_limit_, ratings, FlagByExtent(request.search_extent),
                                     FlagByExtent(request.location_extent), &answer->ratings);
      }
      default:
        return E_INVALIDARG;
    }
  });
}

}  // namespace Vrel
