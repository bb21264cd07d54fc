// The thread in the middle of a threaded batch. It sees every address when it comes in and after
// every answer, and says who gets it next:
//
//   take a row or an answer → keep the better answer → send the address on, or finish it
//
// A derived class says only how answers are kept and where an address goes (Route):
//
//   class MyDispatcher final : public CBatchGeocodingDispatcherBase {
//     void Route(CMemRowInfo* row, ResultRow answer) override {
//       if (!answer.empty()) row->best = std::move(answer);
//       if (IsAccepted(row->best) || row->services[0].AreAsked()) return Finish(row);
//       SendToNext(row, CMemRowInfo::kCountry);
//     }
//   };
//
// Everything but the constructor runs on the dispatcher's thread and may throw a StatusError, which
// ends the batch with that code.
#ifndef COMPOSITE_BATCH_DISPATCHER_H_
#define COMPOSITE_BATCH_DISPATCHER_H_

#include <deque>
#include <optional>

#include "composite/batch/result_writer.h"

namespace Vrel {

namespace Geocoding {

class GeocodingBatch;

class CBatchGeocodingDispatcherBase {
 public:
  CBatchGeocodingDispatcherBase() = default;
  virtual ~CBatchGeocodingDispatcherBase() = default;
  CBatchGeocodingDispatcherBase(const CBatchGeocodingDispatcherBase&) = delete;
  CBatchGeocodingDispatcherBase& operator=(const CBatchGeocodingDispatcherBase&) = delete;

  // Deals out the rows of the batch until all are finished or it is cancelled. Whatever happens,
  // all participants that were started then know that nothing more comes.
  HRESULT Run(GeocodingBatch* batch);

 protected:
  // Whether participants start with the batch. Else each starts with its first row.
  virtual bool StartsAllAtOnce() const { return true; }
  // The address goes on with SendToNext, once or several times, or ends with Finish. With neither
  // it waits for answers that are still to come. `answer` is empty for a participant that has ended
  // without one. A new address comes with GeocodingBatch::unmatched().
  virtual void Route(CMemRowInfo* row, ResultRow answer) = 0;

  enum Event { kStarted, kTaken, kNothingCame, kAllRead, kCancelled, kEnded };
  virtual void OnEvent(Event) {}  // for logs
  size_t RowsInFlight() const { return in_flight_; }

  // The participant that gets the row now is the next one of the tier.
  void SendToNext(CMemRowInfo* row, CMemRowInfo::Tier tier);
  // The row is written with its best answer, and gone.
  void Finish(CMemRowInfo* row);

  // ---- What an answer is worth -----------------------------------------------------------------

  // Whether the answer is a match of an allowed type; an answer of another type becomes that of a row
  // without a match. A whole country for an address that says more than its country code gets "U":
  // `is_country_only`.
  bool IsAccepted(const CMemRowInfo& row, ResultRow* answer, bool* is_country_only = nullptr);
  // 1 when the first one is better, -1 for the second one, 0 for neither. Accepted beats not
  // accepted, a place within a country beats the country, an address beats a place; then the score
  // decides.
  virtual int IsBetterResult(const CMemRowInfo& row, ResultRow* a, ResultRow* b);
  // Whether an accepted answer is an address and no larger place.
  bool IsAddressLevelResult(const CMemRowInfo& row, ResultRow* answer);
  String TextOf(const ResultRow& answer, int32_t field) const;

  GeocodingBatch& Batch() const { return *batch_; }

 private:
  struct Participant {
    size_t open_rows = 0;       // that may still be sent to it
    std::optional<size_t> run;  // that takes its rows
    bool has_ended = false;     // before it was told to: it takes no more rows
  };
  // The criteria by which answers are compared, the most important first.
  struct Worth {
    bool is_accepted = false, is_within_country = false, is_address = false;
    double score = 0;
    auto operator<=>(const Worth&) const = default;
  };
  Worth WorthOf(const CMemRowInfo& row, ResultRow* answer);
  double ScoreOf(const ResultRow& answer) const;
  void Walk();
  void TakeNew(CMemRowInfo* row);
  void TakeAnswer(size_t run, uint64_t key, ResultRow answer);
  void TakeEndOf(size_t run);
  void Start(size_t participant);
  void TellEnd(size_t participant);
  void TellEndIfDone(size_t participant);

  GeocodingBatch* batch_ = nullptr;
  std::vector<Participant> participants_;
  bool input_has_ended_ = false;
  size_t in_flight_ = 0;                                // rows that came in and are not finished
  std::deque<std::pair<size_t, uint64_t>> unanswered_;  // by runs that have ended
  size_t dropped_ = 0;                                  // answers that nobody waited for
};

// Asks the participants of a row in their order until one has a match. Without any, the last answer
// counts.
class CBatchGeocodingDispatcherComposite final : public CBatchGeocodingDispatcherBase {
 protected:
  void Route(CMemRowInfo* row, ResultRow answer) override;
};

bool IsMatched(const ResultRow& answer, const BatchResultFields& fields);

// "PointAddress" and its like, in any letter case: an answer with a place on a street.
bool IsAddressLevelAddrType(std::u16string_view type);

}  // namespace Geocoding

}  // namespace Vrel

#endif  // COMPOSITE_BATCH_DISPATCHER_H_
