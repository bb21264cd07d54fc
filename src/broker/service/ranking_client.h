// Asks another process how well each locator of a broker fits a request.
//
//   RankingClient client;
//   HRESULT hr = client.SetTables(properties);
//   SharedRequestRow request{.kind = SharedRequestRow::kRank};
//   request.SetText(u"12 Main St, Guelph");
//   LocatorRatingList ratings;
//   if (client.Ask(request, &ratings) != RankingClient::kAnswered) …
//
// Names of locators come cut to their first 16 units. A client outlives the serving process: the
// next one answers it, too. Any number of threads may ask; one is served after the other.
//
// Without a serving process only the first request waits for one. Later ones fail at once until
// there is one.
#ifndef BROKER_SERVICE_RANKING_CLIENT_H_
#define BROKER_SERVICE_RANKING_CLIENT_H_

#include <atomic>
#include <memory>
#include <optional>

#include "broker/service/ranking_tables.h"
#include "platform/core/lock.h"

namespace Vrel {

class RankingClient {
 public:
  struct Waits {  // milliseconds
    uint32_t for_service = 300'000;
    uint32_t for_table = 60'000;
    uint32_t for_answer = 60'000;
  };
  RankingClient() = default;
  explicit RankingClient(const Waits& waits) : waits_(waits) {}

  // Reads the names of the tables from the properties, and writes missing ones into them. Does not
  // wait for the serving process: the first request does, and `log` says so.
  HRESULT SetTables(IPropertySet* properties, RankingLog log = {});

  enum Outcome {
    kAnswered,
    kNoService,
    kOtherService,   // none with these tables
    kCannotConnect,  // the names of the tables belong to something else, or there is no room
    kNoIdentity,     // the system gives no event to wait for
    kInputIsLocked,  // by another process, for too long
    kTableIsFull,    // too many requests wait already
    kCannotWake,     // the serving process
    kNoAnswerInTime,
    kOutputIsLocked,
    kNoAnswer,  // the serving process could not answer this request
  };
  // `details` is for kRateWithWords, else null; empty when there was no room for them.
  Outcome Ask(const SharedRequestRow& request, LocatorRatingList* ratings,
              RatingDetailList* details = nullptr);
  // S_OK for kAnswered, E_INVALIDARG for kNoAnswer, else E_FAIL. A failure leaves a sentence.
  static HRESULT StatusOf(Outcome outcome);

 private:
  HRESULT Connect(uint32_t patience, Outcome* failure);
  uint32_t Patience() const { return has_waited_ ? 0 : waits_.for_service; }
  RankingLog GetLog();
  bool Open();  // false while no process has made the tables
  bool HasTables() const { return objects_ && wanted_->IsSame(names_); }
  bool RenewIdentity();

  const Waits waits_;
  std::atomic<bool> has_waited_ = false;  // the last wait for the process has failed
  HmCriticalSection lock_;
  RankingLog log_;
  std::optional<RankingTableNames> wanted_;
  RankingTableNames names_;  // of the objects
  struct Objects {
    RankingInput input;
    RankingOutput output;
  };
  std::unique_ptr<Objects> objects_;  // null until connected
  // Its text names the event that signals an answer. The event exists before the request does, and
  // as long as an answer can come.
  GUID identity_ = {};
  uint32_t fork_ = 0;  // a forked process asks under an identity of its own
  std::unique_ptr<HmEvent> answered_;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_RANKING_CLIENT_H_
