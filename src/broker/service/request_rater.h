// Answers one request of another process: which locators of a broker it concerns, and how strongly.
//
//   BrokerDataFolder = Recognition        the recognition data, relative to DefaultPath
//   DefaultPath = /data/locators          required, too
//   RankedLocatorsLimit = 5               from 1 to 32
//   separator_list = " ,"                 what ends a word; this is the default
#ifndef BROKER_SERVICE_REQUEST_RATER_H_
#define BROKER_SERVICE_REQUEST_RATER_H_

#include "broker/service/locator_matcher.h"
#include "broker/service/ranking_server.h"

namespace Vrel {

class RequestRater {
 public:
  // Fails with the first of the properties that is missing or cannot be used.
  HRESULT Load(IPropertySet* properties, const std::vector<MatcherParticipant>& participants);
  HRESULT Rate(const SharedRequestRow& request, RankingServer::Answer* answer) const;

 private:
  std::vector<uint32_t> FlagByExtent(const SharedExtent& extent) const;  // empty without an extent

  ComPtr<CLocatorMatcherI> matcher_;
  String separators_;
  int32_t ranked_limit_ = 0;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_REQUEST_RATER_H_
