// Deals out the addresses of a broker's batch, and tells two logs what becomes of them.
#ifndef BROKER_BATCH_BROKER_DISPATCHER_H_
#define BROKER_BATCH_BROKER_DISPATCHER_H_

#include "composite/batch/dispatcher.h"
#include "interfaces/module/diag/locator_logger.h"
#include "module/diag/logger.h"

namespace Vrel {

namespace Geocoding {

class CBatchGeocodingDispatcherBroker final : public CBatchGeocodingDispatcher {
 public:
  // Both logs may be missing. Only a failure of the host's log ends the batch.
  CBatchGeocodingDispatcherBroker(CRefHandle<CLoggerI> broker_log, ILocatorLogger* host_log)
      : broker_log_(std::move(broker_log)), host_log_(host_log) {}

 protected:
  void OnEvent(Event event) override;
  void OnSend(const CMemRowInfo& row, const WL& participant) override;
  void OnBetterAnswer(const CMemRowInfo& row) override;

 private:
  template <class... Values>
  void LogToBroker(int32_t level, std::u16string_view format, const Values&... values) const {
    LogLine(broker_log_, level, format, values...);
  }
  void LogToHost(const String& line, const char16_t* operation = u"_Run");

  const CRefHandle<CLoggerI> broker_log_;
  const ComPtr<ILocatorLogger> host_log_;
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // BROKER_BATCH_BROKER_DISPATCHER_H_
