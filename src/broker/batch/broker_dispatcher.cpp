#include "broker/batch/broker_dispatcher.h"

#include <algorithm>

#include "composite/batch/geocoding_batch.h"

namespace Vrel {

namespace Geocoding {

// ---- Logs --------------------------------------------------------------------------------------

void CBatchGeocodingDispatcherBroker::LogToHost(const String& line, const char16_t* operation) {
  if (!host_log_) return;
  constexpr int32_t kLevel = 100, kCode = 70047;
  const String source = u"Vrel::Geocoding::CBatchGeocodingDispatcherBroker::" + String(operation);
  Check(host_log_->LogMessage(kLevel, kCode, source.c_str(), line.c_str()));
}

void CBatchGeocodingDispatcherBroker::LogStep(const CMemRowInfo& row, const char16_t* step) {
  if (host_log_) LogToHost(u'"' + row.text + u"\" : " + step);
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

// ---- The tiers ---------------------------------------------------------------------------------

bool CBatchGeocodingDispatcherBroker::KeepBetter(CMemRowInfo* row, ResultRow answer) {
  if (answer.empty()) return false;
  if (!row->best.empty() && IsBetterResult(*row, &answer, &row->best) <= 0) return false;
  row->best = std::move(answer);
  return true;
}

void CBatchGeocodingDispatcherBroker::Send(CMemRowInfo* row, CMemRowInfo::Tier tier) {
  static constexpr const char16_t* kOperations[] = {
      u"_SendToCountryService", u"_SendToGazetteerService", u"_SendToGeoCoordinateService",
      u"_SendToGeoNameService"};
  // The host's log gets the line if there is a broker's log, whatever the level of that.
  if (host_log_ ? bool(broker_log_) : WritesTo(broker_log_, kLogLow)) {
    const CMemRowInfo::Services& services = row->services[tier];
    const size_t index = services.participants.at(services.next);
    const String& name = Batch().setup().participants[index].participant->name;
    const String line = Format(u"\"%s\" : %s. LocID:%u Name:%s", row->text, kOperations[tier],
                               static_cast<uint64_t>(index), name);
    LogToBroker(kLogLow, u"%s", line);
    LogToHost(line, kOperations[tier]);
  }
  SendToNext(row, tier);
}

void CBatchGeocodingDispatcherBroker::Route(CMemRowInfo* row, ResultRow answer) {
  const bool is_new = row->best.empty();
  if (KeepBetter(row, std::move(answer)) && !is_new && host_log_) {
    LogToHost(u"New match for \"" + row->text + u"\" found : \"" +
              TextOf(row->best, Batch().fields().address) + u'"');
  }
  const bool is_accepted = IsAccepted(*row, &row->best);
  const CMemRowInfo::Services& country = row->services[CMemRowInfo::kCountry];
  const CMemRowInfo::Services& gazetteers = row->services[CMemRowInfo::kGazetteer];
  const auto finish = [&](const char16_t* why) {
    LogStep(*row, why);
    Finish(row);
  };

  if (is_accepted && country.next == 0) {
    return finish(u"acceptable match found, no Country Service requests. Search stopped");
  }
  if (!is_accepted) {
    if (!row->services[CMemRowInfo::kGeoCoordinate].AreAsked()) {
      return Send(row, CMemRowInfo::kGeoCoordinate);
    }
    const CMemRowInfo::Services& names = row->services[CMemRowInfo::kGeoName];
    if (!names.AreAsked()) {
      if (names.next == 0) LogStep(*row, u"No GeoCoordinate match. Trying GeoName");
      return Send(row, CMemRowInfo::kGeoName);
    }
  }
  if (row->explicit_country && country.next == 0 && !country.AreAsked()) {
    LogStep(*row, u"No GeoName match. Trying Country Services");
    return Send(row, CMemRowInfo::kCountry);
  }
  if (!country.AreAsked() && row->ratings.at(country.next) >= 1) {
    if (is_accepted) {
      if (IsAddressLevelResult(*row, &row->best)) {
        return finish(u"match at Address Level found. Search stopped");
      }
      if (!row->address_expected) return finish(u"match found, no need Address Level");
    }
    if (country.next == 0) LogStep(*row, u"No Country Service match. Trying Country Services");
    return Send(row, CMemRowInfo::kCountry);
  }

  if (gazetteers.next == 0) {
    if (gazetteers.AreAsked()) return finish(u"No Gazetteer Services present. Search stopped");
    if (row->address_expected) {
      return finish(u"address expected, no Gazetteer Service requests. Search stopped");
    }
    if (is_accepted) {
      return finish(u"acceptable match found, no Gazetteer Service requests. Search stopped");
    }
    LogStep(*row, u"No Country Service match. Trying Gazetteer Services");
  }
  if (gazetteers.AreAsked()) return finish(u"Gazetteer Services processed source. Search stopped");
  Send(row, CMemRowInfo::kGazetteer);
}

// ---- By the kind of text -----------------------------------------------------------------------

void CBrokerDispatcher250::OnEvent(Event event) {
  switch (event) {
    case kStarted:
      return LogToBroker(kLogLow, u"Semi-sequental (250) dispatcher starting");
    case kTaken:
    case kNothingCame:
      return;
    case kAllRead:
      return LogToBroker(kLogLow, u"Dispatcher read all rows.");
    case kCancelled:
      return LogToBroker(kLogHigh, u"Dispatcher is breaked by cancel event.");
    case kEnded:
      return LogToBroker(kLogLow, u"SS-dispatcher (250) function complete");
  }
}

void CBrokerDispatcher250::Return(CMemRowInfo* row) {
  LogToBroker(kLogLow, u"Return result for: %s", row->text);
  Finish(row);
}

// The answer's place among the row's country services; their number if it is of none.
size_t CBrokerDispatcher250::PlaceOf(const CMemRowInfo& row, const ResultRow& answer) const {
  const String locator = TextOf(answer, Batch().fields().locator_name);
  const std::u16string_view name = std::u16string_view(locator).substr(0, locator.find(u'.'));
  const std::vector<size_t>& services = row.services[CMemRowInfo::kCountry].participants;
  return std::ranges::find_if(services,
                              [&](size_t each) {
                                return Batch().setup().participants[each].participant->name == name;
                              }) -
         services.begin();
}

int CBrokerDispatcher250::IsBetterResult(const CMemRowInfo& row, ResultRow* a, ResultRow* b) {
  if (const int result = CBatchGeocodingDispatcherBroker::IsBetterResult(row, a, b)) return result;
  const size_t place = PlaceOf(row, *a), other = PlaceOf(row, *b);
  return (place < other) - (place > other);
}

void CBrokerDispatcher250::Route(CMemRowInfo* row, ResultRow answer) {
  if (!row->estimate) throw StatusError{E_INVALIDARG};
  if (row->best.empty()) LogToBroker(kLogDump, u"Start batch for: %s", row->text);
  KeepBetter(row, std::move(answer));
  if (!row->holders.empty()) return;  // others still have it

  const CMemRowInfo::Services& country = row->services[CMemRowInfo::kCountry];
  const CMemRowInfo::Services& gazetteers = row->services[CMemRowInfo::kGazetteer];
  const bool is_accepted = IsAccepted(*row, &row->best);
  if (is_accepted) {
    if (country.next == 0 || IsAddressLevelResult(*row, &row->best)) return Return(row);
  } else {
    for (const auto tier : {CMemRowInfo::kGeoCoordinate, CMemRowInfo::kGeoName}) {
      if (!row->services[tier].AreAsked()) return Send(row, tier);
    }
  }
  if (country.AreAsked() && gazetteers.AreAsked()) return Return(row);

  int32_t kind = 0;
  Check(row->estimate->GetKind(&kind));
  if (kind == 0 && sends_in_parallel_) {
    while (!country.AreAsked()) Send(row, CMemRowInfo::kCountry);
    while (!gazetteers.AreAsked()) Send(row, CMemRowInfo::kGazetteer);
    return;
  }
  if (kind != 0 && is_accepted && (country.AreAsked() || gazetteers.AreAsked())) return Return(row);
  Send(row, country.AreAsked() ? CMemRowInfo::kGazetteer : CMemRowInfo::kCountry);
}

}  // namespace Geocoding

}  // namespace Vrel
