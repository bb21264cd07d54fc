#include "composite/batch/dispatcher.h"

#include <algorithm>

#include "composite/batch/geocoding_batch.h"
#include "module/diag/locator_log.h"
#include "module/diag/logger.h"
#include "module/values/properties.h"

namespace Vrel {

namespace Geocoding {

// ---- Logs --------------------------------------------------------------------------------------

void CBatchGeocodingDispatcher::TellHost(const String& line, const char16_t* operation) const {
  const ComPtr<ILocatorLogger>& log = batch_->setup().host_log;
  if (!log) return;
  constexpr int32_t kLevel = 100, kCode = 70047;
  const String source = u"Vrel::Geocoding::CBatchGeocodingDispatcherBroker::" + String(operation);
  Check(log->LogMessage(kLevel, kCode, source.c_str(), line.c_str()));
}

void CBatchGeocodingDispatcher::TellSending(const CMemRowInfo& row, const WL& participant) const {
  const BatchSetup& setup = batch_->setup();
  if (!setup.host_log && !WritesTo(setup.log, kLogLow)) return;
  const ParticipantFlags& flags = participant.flags;
  const char16_t* const operation = flags.gazetteer        ? u"_SendToGazetteerService"
                                    : flags.geo_coordinate ? u"_SendToGeoCoordinateService"
                                    : flags.geo_name       ? u"_SendToGeoNameService"
                                                           : u"_SendToCountryService";
  const String line = Format(u"\"%s\" : %s. LocID:%u Name:%s", row.best.text(), operation,
                             uint64_t{participant.index}, participant.name);
  LogLine(setup.log, kLogLow, u"%s", line);
  TellHost(line, operation);
}

// ---- Routing -----------------------------------------------------------------------------------

HRESULT CBatchGeocodingDispatcher::Run() {
  HRESULT hr = Guard([&] {
    participants_.assign(batch_->setup().participants.size(), {});
    LogLine(batch_->setup().log, kLogLow, u"Dispatcher 210 function starting.");
    TellHost(u"Batch Dispatcher function starting.");
    Walk();
  });
  for (size_t i = 0; i < participants_.size(); ++i) {
    const HRESULT told = Guard([&] { TellEnd(i); });
    if (Succeeded(hr)) hr = told;
  }
  if (dropped_ > 0) {
    LocatorLog("Batch: %u answers belonged to no open address and were dropped.\n", dropped_);
  }
  return Failed(hr) ? hr : Guard([&] {
    LogLine(batch_->setup().log, kLogLow, u"Dispatcher 210 function complete.");
  });
}

void CBatchGeocodingDispatcher::Walk() {
  constexpr uint32_t kWaitMs = 50;
  constexpr int kPatience = 20;  // waits
  int idle_waits = 0;
  const CRefHandle<CLoggerI>& log = batch_->setup().log;
  while (!input_has_ended_ || !rows_.empty()) {
    GeocodingBatch::Item item;
    HRESULT hr = S_OK;
    if (!unanswered_.empty()) {
      item.kind = GeocodingBatch::Item::kAnswer;
      std::tie(item.run, item.key) = unanswered_.front();
      unanswered_.pop_front();
    } else {
      hr = batch_->queue_->Pop(kWaitMs, &item, /*gathers=*/true);
      Check(hr);
      if (item.kind == GeocodingBatch::Item::kRunEnd) batch_->HearParticipants();
    }
    // What ended because of a cancel says nothing about its rows.
    if (batch_->IsStopped()) {
      LogLine(log, kLogHigh, u"Dispatcher 210 is breaked by cancel event.");
      return TellHost(u"Dispatcher is broken by cancel event.");
    }
    LogLine(log, kLogDump, u"bReceived = %d nRowCount = %u", hr == S_OK ? 1 : 0,
            uint64_t{rows_.size()});
    if (hr == S_FALSE) {
      // Participants may answer only when they have seen their last row, or not at all. While such
      // rows hold back new ones, or each of two participants has a row that the other one may still
      // get, neither would ever see its last row.
      if ((input_has_ended_ || batch_->brake_.HoldsBack()) && !rows_.empty() &&
          ++idle_waits == kPatience) {
        for (size_t i = 0; i < participants_.size(); ++i) TellEnd(i);
        idle_waits = 0;
      }
      continue;
    }
    idle_waits = 0;
    switch (item.kind) {
      case GeocodingBatch::Item::kRow:
        TakeNew(std::move(item.row));
        break;
      case GeocodingBatch::Item::kAnswer:
        TakeAnswer(item.run, item.key, item.found);
        break;
      case GeocodingBatch::Item::kRunEnd:
        TakeEndOf(item.run);
        break;
      case GeocodingBatch::Item::kInputEnd:
        input_has_ended_ = true;
        LogLine(log, kLogLow, u"Dispatcher 210 read all rows.");
        TellHost(u"Dispatcher read all rows.");
        for (size_t i = 0; i < participants_.size(); ++i) TellEndIfDone(i);
        break;
    }
  }
}

void CBatchGeocodingDispatcher::TakeNew(std::unique_ptr<CMemRowInfo> row) {
  row->key = ++last_key_;
  for (const ChosenParticipant& each : row->participants) {
    ++participants_[each.participant->index].open_rows;
  }
  SendOn(rows_.emplace_hint(rows_.end(), last_key_, std::move(row))->second.get());
}

void CBatchGeocodingDispatcher::TakeAnswer(size_t run, uint64_t key, const ConvertedMatch& found) {
  const auto at = rows_.find(key);
  if (at == rows_.end() || at->second->holder != run) {
    ++dropped_;
    return;
  }
  CMemRowInfo* const row = at->second.get();
  row->holder.reset();
  Take(row, found);
  SendOn(row);
}

void CBatchGeocodingDispatcher::TakeEndOf(size_t run) {
  Participant& it = participants_[batch_->ParticipantOf(run)];
  if (it.run == run) {
    it.run.reset();
    it.has_ended = true;
  }
  for (const auto& [key, row] : rows_) {
    if (row->holder == run) unanswered_.emplace_back(run, key);
  }
}

void CBatchGeocodingDispatcher::Start(size_t participant) {
  Participant& it = participants_[participant];
  if (it.run) return;
  size_t run = 0;
  Check(batch_->StartRun(participant, &run));
  it.run = run;
}

void CBatchGeocodingDispatcher::TellEnd(size_t participant) {
  if (const auto run = std::exchange(participants_[participant].run, {})) {
    Check(batch_->SendEnd(*run));
  }
}

// A participant may hold back answers until it has seen its last row, so it is told of the end as
// soon as no open row can come to it any more.
void CBatchGeocodingDispatcher::TellEndIfDone(size_t participant) {
  if (input_has_ended_ && participants_[participant].open_rows == 0) TellEnd(participant);
}

void CBatchGeocodingDispatcher::SendOn(CMemRowInfo* row) {
  while (row->next < row->participants.size()) {
    const ChosenParticipant& each = row->participants[row->next++];
    const size_t participant = each.participant->index;
    --participants_[participant].open_rows;
    if (row->best.Wants(each)) {
      TellSending(*row, *each.participant);
      return SendTo(participant, row);
    }
    TellEndIfDone(participant);
  }
  batch_->Finish(row);
  rows_.erase(rows_.find(row->key));
}

void CBatchGeocodingDispatcher::SendTo(size_t participant, CMemRowInfo* row) {
  Participant& it = participants_[participant];
  if (it.has_ended) {
    constexpr size_t kNoRun = SIZE_MAX;
    row->holder = kNoRun;
    unanswered_.emplace_back(kNoRun, row->key);
    return;
  }
  Start(participant);
  row->holder = it.run;
  Check(batch_->SendRow(*it.run, row));
  TellEndIfDone(participant);
}

void CBatchGeocodingDispatcher::Take(CMemRowInfo* row, ConvertedMatch found) {
  String type;
  if (found.match && row->refuses_countries) {
    GetPropertyAsString(found.match.Get(), u"Addr_type", &type);
  }
  if (type == u"Country") {
    Check(found.match->SetProperty(u"Score", Variant(0.0)));
    Check(found.match->SetProperty(u"Status", Variant(u"U")));
    found.has_place = false;
  }
  const int32_t tier = row->participants[row->next - 1].tier;
  if (!KeepBetter(found, tier, &row->best, &row->match) || !batch_->setup().host_log) return;
  String address;
  GetPropertyAsString(row->match.Get(), u"Match_addr", &address);
  TellHost(u"New match for \"" + row->best.text() + u"\" found : \"" + address + u'"');
}

}  // namespace Geocoding

}  // namespace Vrel
