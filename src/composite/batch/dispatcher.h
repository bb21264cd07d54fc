// The thread in the middle of a threaded batch. It sees every address when it comes in and after
// every answer:
//
//   take a row or an answer → keep the better answer → send the address on, or finish it
//
// Whom an address goes to next is decided as for a single request (best_answer.h). Both logs of the batch
// hear of it.
//
// Everything but the constructor runs on the dispatcher's thread and may throw a StatusError, which
// ends the batch with that code.
#ifndef COMPOSITE_BATCH_DISPATCHER_H_
#define COMPOSITE_BATCH_DISPATCHER_H_

#include <deque>
#include <map>
#include <memory>
#include <optional>

#include "composite/batch/row_info.h"

namespace Vrel {

namespace Geocoding {

class GeocodingBatch;

class CBatchGeocodingDispatcher {
 public:
  explicit CBatchGeocodingDispatcher(GeocodingBatch* batch) : batch_(batch) {}
  // Deals out the rows of the batch until all are finished or it is cancelled. Whatever happens,
  // all participants that were started then know that nothing more comes.
  HRESULT Run();

 private:
  struct Participant {
    size_t open_rows = 0;       // that may still be sent to it
    std::optional<size_t> run;  // that takes its rows
    bool has_ended = false;     // before it was told to: it takes no more rows
  };
  void Walk();
  void TakeNew(std::unique_ptr<CMemRowInfo> row);
  void TakeAnswer(size_t run, uint64_t key, const ConvertedMatch& found);
  void TakeEndOf(size_t run);
  void Start(size_t participant);
  void TellEnd(size_t participant);
  void TellEndIfDone(size_t participant);

  // Sends the row to the next participant that is wanted, or writes it with its best answer.
  void SendOn(CMemRowInfo* row);
  void SendTo(size_t participant, CMemRowInfo* row);
  void Take(CMemRowInfo* row, ConvertedMatch found);

  // Only a failure of the host's log ends the batch.
  void TellHost(const String& line, const char16_t* operation = u"_Run") const;
  void TellSending(const CMemRowInfo& row, const WL& participant) const;

  GeocodingBatch* const batch_;
  std::vector<Participant> participants_;
  bool input_has_ended_ = false;
  // Those that came in and are not finished, by their keys. A late answer finds none.
  std::map<uint64_t, std::unique_ptr<CMemRowInfo>> rows_;
  uint64_t last_key_ = 0;
  std::deque<std::pair<size_t, uint64_t>> unanswered_;  // by runs that have ended
  size_t dropped_ = 0;                                  // answers that nobody waited for
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // COMPOSITE_BATCH_DISPATCHER_H_
