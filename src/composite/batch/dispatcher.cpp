#include "composite/batch/dispatcher.h"

#include <algorithm>

#include "composite/batch/geocoding_batch.h"
#include "module/diag/locator_log.h"
#include "module/values/variants.h"

namespace Vrel {

namespace Geocoding {

// ---- Routing -----------------------------------------------------------------------------------

HRESULT CBatchGeocodingDispatcherBase::Run(GeocodingBatch* batch) {
  batch_ = batch;
  HRESULT hr = Guard([&] {
    participants_.assign(batch->setup().participants.size(), {});
    OnEvent(kStarted);
    for (size_t i = 0; i < participants_.size() && StartsAllAtOnce(); ++i) {
      if (batch->TakesPart(i)) Start(i);
    }
    Walk();
  });
  for (size_t i = 0; i < participants_.size(); ++i) {
    const HRESULT told = Guard([&] { TellEnd(i); });
    if (Succeeded(hr)) hr = told;
  }
  if (dropped_ > 0) {
    LocatorLog("Batch: %u answers belonged to no open address and were dropped.\n", dropped_);
  }
  return Failed(hr) ? hr : Guard([&] { OnEvent(kEnded); });
}

void CBatchGeocodingDispatcherBase::Walk() {
  constexpr uint32_t kWaitMs = 50;
  constexpr int kPatience = 20;  // waits
  int idle_waits = 0;
  ITrackCancel* const stop = batch_->stop_.Get();
  while (!input_has_ended_ || in_flight_ > 0) {
    GeocodingBatch::Item item;
    HRESULT hr = S_OK;
    if (!unanswered_.empty()) {
      item.kind = GeocodingBatch::Item::kAnswer;
      std::tie(item.run, item.key) = unanswered_.front();
      unanswered_.pop_front();
    } else {
      const bool has_room = batch_->writer_.WaitForRoom(stop);
      if (has_room) hr = batch_->queue_->Pop(kWaitMs, &item);
      Check(hr);
      if (!has_room || item.kind == GeocodingBatch::Item::kRunEnd) batch_->HearParticipants();
    }
    // What ended because of a cancel says nothing about its rows.
    if (batch_->IsStopped()) return OnEvent(kCancelled);
    OnEvent(hr == S_OK ? kTaken : kNothingCame);
    if (hr == S_FALSE) {
      // Participants may answer only when they have seen their last row, or not at all. While such
      // rows hold back new ones, or each of two participants has a row that the other one may still
      // get, neither would ever see its last row.
      if ((input_has_ended_ || batch_->brake_->HoldsBack()) && ++idle_waits == kPatience) {
        for (size_t i = 0; i < participants_.size(); ++i) TellEnd(i);
        idle_waits = 0;
      }
      continue;
    }
    idle_waits = 0;
    switch (item.kind) {
      case GeocodingBatch::Item::kRow:
        TakeNew(static_cast<CMemRowInfo*>(batch_->registry_.Find(item.key)));
        break;
      case GeocodingBatch::Item::kAnswer:
        TakeAnswer(item.run, item.key, std::move(item.answer));
        break;
      case GeocodingBatch::Item::kRunEnd:
        TakeEndOf(item.run);
        break;
      case GeocodingBatch::Item::kInputEnd:
        input_has_ended_ = true;
        OnEvent(kAllRead);
        for (size_t i = 0; i < participants_.size(); ++i) TellEndIfDone(i);
        break;
    }
  }
}

void CBatchGeocodingDispatcherBase::TakeNew(CMemRowInfo* row) {
  ++in_flight_;
  for (const CMemRowInfo::Services& services : row->services) {
    for (const size_t participant : services.participants) ++participants_[participant].open_rows;
  }
  Route(row, batch_->unmatched());
}

void CBatchGeocodingDispatcherBase::TakeAnswer(size_t run, uint64_t key, ResultRow answer) {
  auto* const row = static_cast<CMemRowInfo*>(batch_->registry_.Find(key));
  if (row) {
    const auto holder = std::ranges::find(row->holders, run);
    if (holder != row->holders.end()) {
      row->holders.erase(holder);
      return Route(row, std::move(answer));
    }
  }
  ++dropped_;
}

void CBatchGeocodingDispatcherBase::TakeEndOf(size_t run) {
  Participant& it = participants_[batch_->ParticipantOf(run)];
  if (it.run == run) {
    it.run.reset();
    it.has_ended = true;
  }
  for (CMemoryRegistryItemI* item : batch_->registry_.Items()) {
    auto* const row = static_cast<CMemRowInfo*>(item);
    const auto held = std::ranges::count(row->holders, run);
    unanswered_.insert(unanswered_.end(), held, {run, row->key});
  }
}

void CBatchGeocodingDispatcherBase::Start(size_t participant) {
  Participant& it = participants_[participant];
  if (it.run) return;
  size_t run = 0;
  Check(batch_->StartRun(participant, &run));
  it.run = run;
}

void CBatchGeocodingDispatcherBase::TellEnd(size_t participant) {
  if (const auto run = std::exchange(participants_[participant].run, {})) {
    Check(batch_->SendEnd(*run));
  }
}

// A participant may hold back answers until it has seen its last row, so it is told of the end as
// soon as no open row can come to it any more.
void CBatchGeocodingDispatcherBase::TellEndIfDone(size_t participant) {
  if (input_has_ended_ && participants_[participant].open_rows == 0) TellEnd(participant);
}

void CBatchGeocodingDispatcherBase::SendToNext(CMemRowInfo* row, CMemRowInfo::Tier tier) {
  CMemRowInfo::Services& services = row->services[tier];
  const size_t participant = services.participants.at(services.next++);
  Participant& it = participants_[participant];
  --it.open_rows;
  if (it.has_ended) {
    constexpr size_t kNoRun = SIZE_MAX;
    row->holders.push_back(kNoRun);
    unanswered_.emplace_back(kNoRun, row->key);
    return;
  }
  Start(participant);
  row->holders.push_back(*it.run);
  Check(batch_->SendRow(*it.run, row));
  TellEndIfDone(participant);
}

void CBatchGeocodingDispatcherBase::Finish(CMemRowInfo* row) {
  const std::unique_ptr<CMemRowInfo> finished(row);
  for (const CMemRowInfo::Services& services : row->services) {
    for (size_t i = services.next; i < services.participants.size(); ++i) {
      --participants_[services.participants[i]].open_rows;
      TellEndIfDone(services.participants[i]);
    }
  }
  Check(batch_->writer_.Add({std::move(row->output), std::move(row->best), row->address_expected}));
  --in_flight_;
  batch_->brake_->OnItemConsumed();
}

// ---- What an answer is worth -------------------------------------------------------------------

bool IsMatched(const ResultRow& answer, const BatchResultFields& fields) {
  return fields.status >= 0 && !answer.empty() && answer[fields.status].Kind() == VT_BSTR &&
         !ViewOfText(answer[fields.status].Get().bstrVal).starts_with(u'U');
}

String CBatchGeocodingDispatcherBase::TextOf(const ResultRow& answer, int32_t field) const {
  return field < 0 || answer.empty() ? String() : VariantToText(answer[field]);
}

bool CBatchGeocodingDispatcherBase::IsAccepted(const CMemRowInfo& row, ResultRow* answer,
                                               bool* is_country_only) {
  if (is_country_only) *is_country_only = false;
  if (answer->empty()) return false;
  const BatchResultFields& fields = batch_->fields();
  const bool is_matched = IsMatched(*answer, fields);
  const String type = TextOf(*answer, fields.type);
  if (type == u"Country") {
    if (!is_matched || !row.has_country_code || batch_->CountTexts(row.input.Get()) < 2) {
      return is_matched;
    }
    if (is_country_only) *is_country_only = true;
    constexpr double kFullScore = 100;
    if (ScoreOf(*answer) >= kFullScore) (*answer)[fields.score] = 0.0;
    (*answer)[fields.status] = u"U";
    return false;
  }
  const CAllowedAddressTypesCollection* allowed = batch_->setup().allowed_types;
  const bool has_type = fields.type >= 0 && (*answer)[fields.type].Kind() == VT_BSTR;
  if (has_type && allowed && !allowed->IsAllowed(type)) {
    *answer = batch_->unmatched();
    return false;
  }
  return is_matched;
}

double CBatchGeocodingDispatcherBase::ScoreOf(const ResultRow& answer) const {
  const int32_t score = batch_->fields().score;
  return score < 0 || answer.empty() ? 0 : ToKind(answer[score], VT_R8).dblVal;
}

CBatchGeocodingDispatcherBase::Worth CBatchGeocodingDispatcherBase::WorthOf(const CMemRowInfo& row,
                                                                            ResultRow* answer) {
  if (!IsAccepted(row, answer)) return {};
  const String type = TextOf(*answer, batch_->fields().type);
  return {true, CompareNoCase(type, u"Country") != 0, IsAddressLevelAddrType(type),
          ScoreOf(*answer)};
}

bool CBatchGeocodingDispatcherBase::IsAddressLevelResult(const CMemRowInfo& row,
                                                         ResultRow* answer) {
  return WorthOf(row, answer).is_address;
}

int CBatchGeocodingDispatcherBase::IsBetterResult(const CMemRowInfo& row, ResultRow* a,
                                                  ResultRow* b) {
  const Worth worth = WorthOf(row, a), other = WorthOf(row, b);
  return (worth > other) - (worth < other);
}

bool IsAddressLevelAddrType(std::u16string_view type) {
  constexpr std::u16string_view kTypes[] = {u"PointAddress", u"StreetAddress", u"AddrPoint",
                                            u"StreetName",   u"StreetInt",     u"BuildingName",
                                            u"RoadKM"};
  return std::ranges::any_of(
      kTypes, [&](std::u16string_view each) { return CompareNoCase(each, type) == 0; });
}

// ---- The composite's ---------------------------------------------------------------------------

void CBatchGeocodingDispatcherComposite::Route(CMemRowInfo* row, ResultRow answer) {
  if (!answer.empty()) row->best = std::move(answer);
  // Also the last answer is judged: one of a type that is not allowed is none.
  const bool is_accepted = IsAccepted(*row, &row->best);
  if (is_accepted || row->services[CMemRowInfo::kCountry].AreAsked()) return Finish(row);
  SendToNext(row, CMemRowInfo::kCountry);
}

}  // namespace Geocoding

}  // namespace Vrel
