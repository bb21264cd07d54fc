/*
 * Writes the progress of a batch into the broker's log and the host's log, and changes no row
 * while doing so. The start, the end of reading, a cancellation, the sending of a row and a better
 * answer go to the host; the count of rows and the completion stay in the broker's log. Lines for
 * the host pass through LogToHost, which drops them when there is no such log.
 */
#include "broker/batch/broker_dispatcher.h"

#include "composite/batch/geocoding_batch.h"
#include "module/values/properties.h"

namespace Vrel {

namespace Geocoding {

void CBatchGeocodingDispatcherBroker::LogToHost(const String& line, const char16_t* operation) {
  if (!host_log_) return;
  constexpr int32_t kLevel = 100, kCode = 70047;
  const String source = u"Vrel::Geocoding::CBatchGeocodingDispatcherBroker::" + String(operation);
  // Check throws when the host's log refuses the line, so the failure leaves the handler that
  // wanted to log.
  Check(host_log_->LogMessage(kLevel, kCode, source.c_str(), line.c_str()));
}

void CBatchGeocodingDispatcherBroker::OnEvent(Event event) {
  switch (event) {
    case kStarted:
      LogToBroker(kLogLow, u"Dispatcher 210 function starting.");
      return LogToHost(u"Batch Dispatcher function starting.");
    case kTaken:
    case kNothingCame:
      return LogToBroker(kLogDump, u"bReceived = %d nRowCount = %u", event == kTaken ? 1 : 0,
                         static_cast<uint64_t>(RowsInFlight()));
    case kAllRead:
      LogToBroker(kLogLow, u"Dispatcher 210 read all rows.");
      return LogToHost(u"Dispatcher read all rows.");
    case kCancelled:
      LogToBroker(kLogHigh, u"Dispatcher 210 is breaked by cancel event.");
      return LogToHost(u"Dispatcher is broken by cancel event.");
    case kEnded:
      return LogToBroker(kLogLow, u"Dispatcher 210 function complete.");
  }
}

void CBatchGeocodingDispatcherBroker::OnSend(const CMemRowInfo& row, const WL& participant) {
  // Spares formatting a line for each row when neither log would take it.
  if (!host_log_ && !WritesTo(broker_log_, kLogLow)) return;
  // The first flag that is set decides, in the same order as in KindOf: a participant that is both
  // gazetteer and geo_name is logged as a gazetteer. Without any of them it counts as a country
  // service.
  const char16_t* const operation = participant.flags.gazetteer ? u"_SendToGazetteerService"
                                    : participant.flags.geo_coordinate
                                        ? u"_SendToGeoCoordinateService"
                                    : participant.flags.geo_name ? u"_SendToGeoNameService"
                                                                 : u"_SendToCountryService";
  const String line = Format(u"\"%s\" : %s. LocID:%u Name:%s", row.best.text(), operation,
                             static_cast<uint64_t>(participant.index), participant.name);
  LogToBroker(kLogLow, u"%s", line);
  LogToHost(line, operation);
}

void CBatchGeocodingDispatcherBroker::OnBetterAnswer(const CMemRowInfo& row) {
  if (!host_log_) return;
  String address;
  GetPropertyAsString(row.match.Get(), u"Match_addr", &address);
  LogToHost(u"New match for \"" + row.best.text() + u"\" found : \"" + address + u'"');
}

}  // namespace Geocoding

}  // namespace Vrel
