// Answers the requests that clients in other processes put into a shared table.
//
//   RankingServer server;
//   HRESULT hr = server.Open(names);
//   …
//   server.Serve([&](const SharedRequestRow& request, RankingServer::Answer* answer) {
//     return Rate(request, answer);                                   // on a thread of its own
//   });
//   …
//   server.Stop();                                                    // from any other thread
//
// What happens to a client harms nobody else: one that has died, or has given up, gets no answer,
// and its rows are freed when a table is full. Requests that were written while nobody served are
// answered first. A request that cannot be answered fails for its client at once.
#ifndef BROKER_SERVICE_RANKING_SERVER_H_
#define BROKER_SERVICE_RANKING_SERVER_H_

#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "broker/service/ranking_tables.h"

namespace Vrel {

class RankingServer {
 public:
  // Makes the tables, or goes on with those that clients still hold. E_INVALIDARG for a name that
  // cannot be used.
  HRESULT Open(const RankingTableNames& names, RankingLog log = {});

  struct Answer {
    LocatorRatingList ratings;
    std::optional<RatingDetailList> details;  // for kRateWithWords
  };
  using Work = std::function<HRESULT(const SharedRequestRow& request, Answer* answer)>;
  // Returns after Stop, when the requests that it has taken are answered.
  void Serve(const Work& work);
  void Stop();

 private:
  struct Request {
    GUID client;
    SharedRequestRow row;
  };

  bool TakeRequests(std::vector<Request>* out);
  void AnswerRequest(const Request& request, const Work& work);
  bool Write(const GUID& client, const Answer& answer);
  // Waits for a table's mutex. False when the server was stopped meanwhile: a frozen client may
  // hold it for ever.
  bool Lock(HmMutex& mutex);

  struct Objects {
    Objects(const RankingTableNames& names, const RankingLog& log);
    ~Objects();

    const RankingLog log;
    std::optional<RankingInput> input;
    std::optional<RankingOutput> output;
    HmEvent started;
  };
  RankingLog log_;
  std::unique_ptr<Objects> objects_;
  std::atomic<bool> is_stopped_ = false;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_RANKING_SERVER_H_
