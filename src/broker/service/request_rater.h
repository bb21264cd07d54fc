// Tells which locators of a broker a request concerns, and how strongly: for the broker itself, and for those in
// other processes. The latter have their data from these properties:
//
//   BrokerDataFolder = Recognition        the recognition data, relative to DefaultPath
//   DefaultPath = /data/locators          required, too
//   RankedLocatorsLimit = 5               from 1 to 32
//   separator_list = " ,"                 what ends a word; this is the default
#ifndef BROKER_SERVICE_REQUEST_RATER_H_
#define BROKER_SERVICE_REQUEST_RATER_H_

#include "broker/service/locator_matcher.h"
#include "broker/service/ranking_server.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

struct RatingRequest {
  uint32_t kind = SharedRequestRow::kRank;
  String text = {};
  // For a rank, in any coordinates; null: anywhere.
  ComPtr<IEnvelope> search_extent = {};
  std::array<double, 2> point = {};  // in the locators' coordinates, as the distance
  double distance = 0;
};

class RequestRater {
 public:
  RequestRater() = default;
  RequestRater(ComPtr<CLocatorMatcherI> matcher, String separators, int32_t ranked_limit)
      : matcher_(std::move(matcher)),
        separators_(std::move(separators)),
        ranked_limit_(ranked_limit) {}
  // Fails with the first of the properties that is missing or cannot be used.
  HRESULT Load(IPropertySet* properties, const std::vector<MatcherParticipant>& participants);
  // `details` may be null. They tell of the words.
  HRESULT Rate(const RatingRequest& request, LocatorRatingList* ratings,
               RatingDetailList* details) const;
  HRESULT Rate(const SharedRequestRow& row, RankingServer::Answer* answer) const;

 private:
  ComPtr<CLocatorMatcherI> matcher_;
  String separators_;
  int32_t ranked_limit_ = 0;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_REQUEST_RATER_H_
