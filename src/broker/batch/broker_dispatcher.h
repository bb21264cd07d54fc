// Deals out the addresses of a broker's batch, tier after tier:
//
//   coordinates → names of countries → country services → gazetteers
//
// An address stops at its first acceptable match, but goes on through the country services for an
// answer with a place on a street, and through all gazetteers once it has come to them. The best
// answer of all is written. A participant starts with the first address that it gets.
#ifndef BROKER_BATCH_BROKER_DISPATCHER_H_
#define BROKER_BATCH_BROKER_DISPATCHER_H_

#include "composite/batch/dispatcher.h"
#include "interfaces/module/diag/locator_logger.h"
#include "module/diag/logger.h"

namespace Vrel {

namespace Geocoding {

class CBatchGeocodingDispatcherBroker : public CBatchGeocodingDispatcherBase {
 public:
  // Both logs may be missing. Only a failure of the host's log ends the batch.
  CBatchGeocodingDispatcherBroker(CRefHandle<CLoggerI> broker_log, ILocatorLogger* host_log)
      : broker_log_(std::move(broker_log)), host_log_(host_log) {}

 protected:
  bool StartsAllAtOnce() const override { return false; }
  void OnEvent(Event event) override;
  void Route(CMemRowInfo* row, ResultRow answer) override;

  // Keeps the better answer of the row. True when that is the new one.
  bool KeepBetter(CMemRowInfo* row, ResultRow answer);
  void Send(CMemRowInfo* row, CMemRowInfo::Tier tier);  // SendToNext, with a line in both logs
  template <class... Values>
  void LogToBroker(int32_t level, std::u16string_view format, const Values&... values) const {
    LogLine(broker_log_, level, format, values...);
  }
  void LogToHost(const String& line, const char16_t* operation = u"_Run");
  // The row's text in quotes and what happens to it.
  void LogStep(const CMemRowInfo& row, const char16_t* step);

 private:
  const CRefHandle<CLoggerI> broker_log_;
  const ComPtr<ILocatorLogger> host_log_;
};

// The same for recognition data that tell what kind of text an address is. Texts of no kind go to
// the country services and then to the gazetteers, all others to gazetteers only when no country
// service had a match. With parallel sending, texts of no kind go to all of them at once.
//
// Of equally good answers that of the country service counts that is asked first.
class CBrokerDispatcher250 final : public CBatchGeocodingDispatcherBroker {
 public:
  CBrokerDispatcher250(CRefHandle<CLoggerI> broker_log, bool sends_in_parallel)
      : CBatchGeocodingDispatcherBroker(std::move(broker_log), nullptr),
        sends_in_parallel_(sends_in_parallel) {}

 protected:
  void OnEvent(Event event) override;
  void Route(CMemRowInfo* row, ResultRow answer) override;
  int IsBetterResult(const CMemRowInfo& row, ResultRow* a, ResultRow* b) override;

 private:
  void Return(CMemRowInfo* row);
  size_t PlaceOf(const CMemRowInfo& row, const ResultRow& answer) const;

  const bool sends_in_parallel_;
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // BROKER_BATCH_BROKER_DISPATCHER_H_
