#include "composite/batch/dispatcher.h"

#include <algorithm>

#include "composite/batch/geocoding_batch.h"
#include "module/diag/locator_log.h"
#include "module/values/variants.h"

namespace Vrel {

namespace Geocoding {

// ---- The walk ----------------------------------------------------------------------------------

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
    if (!participants_[i].is_started || participants_[i].is_told_end) continue;
    if (const HRESULT told = batch->SendEnd(i); Succeeded(hr)) hr = told;
  }
  if (dropped_ > 0) {
    LocatorLog("Batch: %u answers belonged to no open address and were dropped.\n", dropped_);
  }
  return Failed(hr) ? hr : Guard([&] { OnEvent(kEnded); });
}

void CBatchGeocodingDispatcherBase::Walk() {
  constexpr uint32_t kWaitMs = 50;
  ITrackCancel* const stop = batch_->stop_.Get();
  while (!input_has_ended_ || in_flight_ > 0) {
    GeocodingBatch::Item item;
    HRESULT hr = S_OK;
    if (!unanswered_.empty()) {
      item.kind = GeocodingBatch::Item::kAnswer;
      std::tie(item.participant, item.key) = unanswered_.front();
      unanswered_.pop_front();
    } else {
      if (batch_->writer_.WaitForRoom(stop)) hr = batch_->queue_->Pop(kWaitMs, &item);
      Check(hr);
    }
    // What ended because of a cancel says nothing about its rows.
    if (batch_->IsStopped()) return OnEvent(kCancelled);
    OnEvent(hr == S_OK ? kTaken : kNothingCame);
    if (hr == S_FALSE) continue;
    switch (item.kind) {
      case GeocodingBatch::Item::kRow:
        TakeNew(static_cast<CMemRowInfo*>(batch_->registry_.Find(item.key)));
        break;
      case GeocodingBatch::Item::kAnswer:
        TakeAnswer(item.participant, item.key, std::move(item.answer));
        break;
      case GeocodingBatch::Item::kJobEnd:
        TakeEndOf(item.participant);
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

void CBatchGeocodingDispatcherBase::TakeAnswer(size_t participant, uint64_t key, ResultRow answer) {
  auto* const row = static_cast<CMemRowInfo*>(batch_->registry_.Find(key));
  if (row) {
    const auto holder = std::ranges::find(row->holders, participant);
    if (holder != row->holders.end()) {
      row->holders.erase(holder);
      return Route(row, std::move(answer));
    }
  }
  ++dropped_;
}

void CBatchGeocodingDispatcherBase::TakeEndOf(size_t participant) {
  participants_[participant].has_ended = true;
  for (CMemoryRegistryItemI* item : batch_->registry_.Items()) {
    auto* const row = static_cast<CMemRowInfo*>(item);
    const auto held = std::ranges::count(row->holders, participant);
    unanswered_.insert(unanswered_.end(), held, {participant, row->key});
  }
}

void CBatchGeocodingDispatcherBase::Start(size_t participant) {
  if (std::exchange(participants_[participant].is_started, true)) return;
  Check(batch_->StartJob(participant));
}

// It may hold back answers until it has seen its last row, so it hears of the end as soon as no
// open row can come to it any more.
void CBatchGeocodingDispatcherBase::TellEndIfDone(size_t participant) {
  Participant& it = participants_[participant];
  if (!input_has_ended_ || it.open_rows > 0 || !it.is_started || it.is_told_end) return;
  it.is_told_end = true;
  Check(batch_->SendEnd(participant));
}

void CBatchGeocodingDispatcherBase::SendToNext(CMemRowInfo* row, CMemRowInfo::Tier tier) {
  CMemRowInfo::Services& services = row->services[tier];
  const size_t participant = services.participants.at(services.next++);
  Participant& it = participants_[participant];
  --it.open_rows;
  row->holders.push_back(participant);
  if (it.has_ended) {
    unanswered_.emplace_back(participant, row->key);
    return;
  }
  Start(participant);
  Check(batch_->SendRow(participant, row));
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
  Check(batch_->writer_.Add({std::move(row->output), std::move(row->best)}));
  --in_flight_;
  batch_->brake_->OnItemConsumed();
}

// ---- What an answer is worth -------------------------------------------------------------------

namespace {

bool IsMatchedStatus(const ResultRow& answer, int32_t status) {
  return status >= 0 && !answer.empty() && answer[status].Kind() == VT_BSTR &&
         !ViewOfText(answer[status].Get().bstrVal).starts_with(u'U');
}

}  // namespace

String CBatchGeocodingDispatcherBase::TextOf(const ResultRow& answer, int32_t field) const {
  return field < 0 || answer.empty() ? String() : VariantToText(answer[field]);
}

bool CBatchGeocodingDispatcherBase::IsAccepted(const CMemRowInfo& row, ResultRow* answer,
                                               bool* is_country_only) {
  if (is_country_only) *is_country_only = false;
  if (answer->empty()) return false;
  const BatchResultFields& fields = batch_->fields();
  const bool is_matched = IsMatchedStatus(*answer, fields.status);
  const String type = TextOf(*answer, fields.type);
  if (type == u"Country") {
    if (!is_matched || !row.has_country_code || batch_->CountTexts(row.input.Get()) < 2) {
      return is_matched;
    }
    if (is_country_only) *is_country_only = true;
    constexpr double kFullScore = 100;
    if (GetResultScoreValue(*answer) >= kFullScore) (*answer)[fields.score] = 0.0;
    (*answer)[fields.status] = u"U";
    return false;
  }
  const CAllowedAddressTypesCollection* allowed = batch_->setup().allowed_types;
  const bool has_type = fields.type >= 0 && (*answer)[fields.type].Kind() == VT_BSTR;
  if (has_type && allowed && !allowed->IsAllowed(type)) {
    if (fields.status >= 0) (*answer)[fields.status] = u"U";
    return false;
  }
  return is_matched;
}

double CBatchGeocodingDispatcherBase::GetResultScoreValue(const ResultRow& answer) const {
  const int32_t score = batch_->fields().score;
  return score < 0 || answer.empty() ? 0 : ToKind(answer[score], VT_R8).dblVal;
}

bool CBatchGeocodingDispatcherBase::IsAddressLevelResult(const CMemRowInfo& row,
                                                         ResultRow* answer) {
  return IsAccepted(row, answer) && IsAddressLevelAddrType(TextOf(*answer, batch_->fields().type));
}

double CBatchGeocodingDispatcherBase::GetResultScore(const CMemRowInfo& row, ResultRow* answer) {
  return IsAccepted(row, answer) ? GetResultScoreValue(*answer) : 0;
}

int CBatchGeocodingDispatcherBase::IsBetterResult(const CMemRowInfo& row, ResultRow* a,
                                                  ResultRow* b) {
  const auto compare = [](auto first, auto second) { return (first > second) - (first < second); };
  const int accepted = compare(IsAccepted(row, a), IsAccepted(row, b));
  if (accepted != 0 || !IsAccepted(row, a)) return accepted;
  const auto is_part_of_country = [&](const ResultRow& answer) {
    return CompareNoCase(TextOf(answer, batch_->fields().type), u"Country") != 0;
  };
  if (const int result = compare(is_part_of_country(*a), is_part_of_country(*b))) return result;
  if (const int result = compare(IsAddressLevelResult(row, a), IsAddressLevelResult(row, b))) {
    return result;
  }
  return compare(GetResultScore(row, a), GetResultScore(row, b));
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
  // Also the last answer is judged: one of a type that is not allowed becomes "U".
  const bool is_accepted = IsAccepted(*row, &row->best);
  if (is_accepted || row->services[CMemRowInfo::kCountry].AreAsked()) return Finish(row);
  SendToNext(row, CMemRowInfo::kCountry);
}

}  // namespace Geocoding

}  // namespace Vrel
