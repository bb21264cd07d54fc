/*
 * Takes one request through a broker in stages: a picked suggestion, a ready answer, a test of the
 * choice, the chosen participants, and last the participants for country names. A stage that
 * reports kDone ends the run. Rounds of asking go through AskChosen, which hands the answers to
 * Take; there they are merged into result_ and weighed in best_, while marks_ and times_ record
 * who answered and how long it took. Finish then ranks candidates and writes that record into the
 * answers. Run does not clear result_ or times_, so an object serves a single request.
 */
#include "broker/request_road.h"

#include <algorithm>
#include <utility>

#include "locators/base/category_support.h"
#include "locators/base/magic_key.h"
#include "module/diag/logger.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"

namespace Vrel {

HRESULT RequestRoad::Run(IPropertySet* values) {
  request_ = broker_.PrepareRequest(values);
  const bool has_category = !request_.categories.empty();
  // With neither text nor category the result stays empty, and the participants need not be
  // initialized for it.
  if (request_.text.empty() && !has_category) return S_OK;

  // The lines below read broker_.Current(), so this must come before them.
  Check(broker_.EnsureInitialized());
  broker_.ReadText(values, &request_.is_single_line);
  request_.place = ReadWantedPlace(values, broker_.Current().reference.Get());
  // One mark for each participant, addressed by its index.
  marks_.assign(broker_.Current().participants.size(), false);

  HRESULT hr = S_OK;
  // Done means the named participant was asked, not that it succeeded: hr may hold its failure.
  if (MatchByMagicKey(&hr) == Step::kDone) return hr;
  // A key that gets here named no participant of this broker. It is removed from the property set
  // passed to Run and kept for FollowPickedKey, which tries it if the usual round finds no match.
  GetPropertyAsString(values, u"magicKey", &picked_key_);
  values->RemoveProperty(u"magicKey");
  if (!has_category && MatchByHotFix() == Step::kDone) return S_OK;

  step_ = Clock::now();
  // The choice must be made before the test, which reports on it, and before AskChosen, which uses
  // it.
  broker_.ChooseForRequest(&request_, kind_.for_table);
  if (TryBrokeringTest() == Step::kDone) return S_OK;
  if (!request_.has_explicit_country) times_[2] = MsSince(step_);
  best_ = BestAnswer(request_.text, request_.wants_address,
                     ReadWantedArea(values, broker_.Current().reference.Get()),
                     broker_.CompareWords(request_));
  hr = AskChosen();
  if (Succeeded(hr)) hr = FollowPickedKey();
  // Finish also runs after a failure. It comes before the country names are tried, so answers from
  // that last round are neither ranked nor given usage values.
  Finish();
  if (Succeeded(hr) && !has_category && !HasResult()) MatchByGeoNames();
  return hr;
}

// Also candidates with a low score are a result, and a match that has a score but no place.
bool RequestRoad::HasResult() const {
  // Take passes a new candidate to best_ from a score of 80 up, so one with 60 may be visible here
  // just through the count.
  double score = 0;
  if (result_.match) GetPropertyAsDouble(result_.match.Get(), u"Score", &score);
  return best_.HasMatch() || score > 0 || CountOf(result_.candidates.Get()) > 0;
}

void RequestRoad::Tell(const char16_t* operation, const char16_t* text) const {
  // Asked first, so that the operation name is not put together when nothing will be logged.
  if (!broker_.WillLog(broker_.kLogTrace)) return;
  broker_.Tell((u"BrokerCompositeLocator::" + String(operation)).c_str(), text);
}

// ---- The participants and their answers --------------------------------------------------------

HRESULT RequestRoad::AskChosen() {
  // Take measures from this moment to the first answer. Results are not cleared here, so a second
  // round adds to the first.
  step_ = Clock::now();
  return broker_.AskParticipants(
      kind_, request_, best_,
      [&](const ChosenParticipant& from, const ParticipantAnswer& answer) { Take(from, answer); });
}

void RequestRoad::Take(const ChosenParticipant& from, const ParticipantAnswer& answer) {
  const bool is_first_tier = from.tier == request_.participants[0].tier;
  // Slot 1 is for requests with an explicit country; otherwise slot 3 is for the first tier and
  // slot 4 for later ones. If a first-tier answer comes after 120 ms and one of the next tier 30
  // ms later, slot 3 grows by 120 and slot 4 by 30. Restarting step_ keeps an interval from being
  // counted twice.
  times_[request_.has_explicit_country ? 1 : is_first_tier ? 3 : 4] += MsSince(step_);
  step_ = Clock::now();
  marks_[from.participant->index] = true;
  // The count and the match are noted before MergeAnswer, which can change both. Comparing
  // afterwards shows what this answer brought.
  const int32_t known = CountOf(result_.candidates.Get());
  const IPropertySet* const best = result_.match.Get();
  broker_.MergeAnswer(kind_, from, answer, &best_, &result_);
  if (kind_.for_table) TellOfRow(*from.participant, result_.match.Get() != best);
  // Locators also have candidates for what they do not know: those with a low score do not count.
  constexpr double kNoGuess = 80;
  // Relies on new candidates being appended: with 3 known and 5 after the merge, entries 3 and 4
  // are weighed.
  for (int32_t i = known, count = CountOf(result_.candidates.Get()); i < count; ++i) {
    ComPtr<IUnknown> item;
    Check(result_.candidates->Element(i, item.Out()));
    const AnswerWorth worth = WorthOf(item.As<IPropertySet>().Get());
    if (worth.score >= kNoGuess) best_.Take(worth, from.tier);
  }
}

// Both logs tell who was asked for a row of a table.
void RequestRoad::TellOfRow(const WL& participant, bool has_better) const {
  static constexpr const char16_t* kOperations[] = {
      // by ParticipantKind
      u"_SendToCountryService", u"_SendToGazetteerService", u"_SendToGeoCoordinateService",
      u"_SendToGeoNameService"};
  // The kind is used directly as an index, so the array must keep the order of ParticipantKind and
  // gain an entry with each new kind.
  const char16_t* const operation = kOperations[broker_.KindOf(participant)];
  // A lambda, so that the broker log gets its text formatted after WritesTo has agreed, not for
  // each row.
  const auto sending = [&] {
    return Format(u"\"%s\" : %s. LocID:%u Name:%s", request_.text, operation,
                  uint64_t{participant.index}, participant.name);
  };
  if (WritesTo(broker_.broker_log_, Geocoding::kLogLow)) {
    broker_.broker_log_->Log(sending().c_str(), Geocoding::kLogLow);
  }
  broker_.Tell(operation, sending);
  if (!has_better) return;
  broker_.Tell(operation, [&] {
    String address;
    GetPropertyAsString(result_.match.Get(), u"Match_addr", &address);
    return u"New match for \"" + request_.text + u"\" found : \"" + address + u'"';
  });
}

void RequestRoad::Finish() {
  // The total must be set before WriteUsage copies the times into the answers.
  times_[0] = MsSince(start_);
  // Rows of a table get no usage values for their match, and a kFlag request has no answer to
  // write to.
  if (kind_.result == RequestKind::kMatch && best_.HasMatch() && !kind_.for_table) {
    WriteUsage(result_.match.Get());
  }
  if (kind_.result != RequestKind::kCandidates) return;
  if (broker_.settings_.matcher_version >= 260 && !request_.wants_address) {
    broker_.EstimateArrayResultByCountry(request_, result_.candidates.Get());
  }
  // Ranking receives the address of the pointer and may replace the array, so the loop below must
  // read it afterwards.
  Check(RankPOICandidates(broker_.settings_.address_types, request_.place, &result_.candidates));
  for (const auto& candidate : ElementsOf<IPropertySet>(result_.candidates.Get())) {
    if (candidate) WriteUsage(candidate.Get());
  }
}

void RequestRoad::WriteUsage(IPropertySet* answer) const {
  // Both switches start as false, so a getter that leaves them alone means nothing is written.
  VARIANT_BOOL shows_participants = VARIANT_FALSE, shows_times = VARIANT_FALSE;
  broker_.GetOutputUsageInfo(&shows_participants);
  broker_.GetOutputTimingInfo(&shows_times);
  for (const auto& participant : broker_.Current().participants) {
    if (!shows_participants) break;
    // A participant "World" with index 2 gives "_L2_World", set to 1 if an answer of it reached
    // Take and to 0 otherwise, even if it was chosen.
    const String name = Format(u"_L%d_%s", participant->index, participant->name);
    const int32_t took_part = marks_[participant->index];
    Check(answer->SetProperty(name.c_str(), Variant(took_part)));
  }
  for (size_t i = 0; shows_times && i < times_.size(); ++i) {
    // Slot 0 becomes "_TotalTime", slot 3 becomes "_ElapsedTime3".
    const String name = i == 0 ? String(u"_TotalTime") : Format(u"_ElapsedTime%d", i);
    Check(answer->SetProperty(name.c_str(), Variant(static_cast<double>(times_[i]))));
  }
}

// ---- A suggestion that was picked --------------------------------------------------------------

RequestRoad::Step RequestRoad::MatchByMagicKey(HRESULT* status) {
  String key;
  MagicKeyRecord record;
  if (Failed(GetPropertySingleText(request_.values.Get(), u"magicKey", &key, u'"'))) {
    return Step::kGoOn;
  }
  MagicKey::Decode(key, &record);
  // Whether the key can be used is judged by its source name alone. An empty or unknown name sends
  // the request on the usual way.
  const int32_t at = FindLocatorIndexByName(broker_.Current().participants, record.source_name);
  if (record.source_name.empty() || at < 0) return Step::kGoOn;
  if (!record.category.empty()) {
    // The category of the suggestion goes into a copy, so that request_.values stays as it was.
    ComPtr<IPropertySet> copy;
    Check(CopyPropertySet(request_.values.Get(), copy.Out()));
    Check(copy->SetProperty(u"category", Variant(record.category)));
    request_.request = copy;
  }
  // The list is cut down to the source of the suggestion. Nobody else is asked afterwards, even if
  // it fails or finds nothing.
  request_.participants = {{broker_.Current().participants[at].get()}};
  *status = AskChosen();
  Finish();
  return Step::kDone;
}

// A second round with the same participants, now with the key that Run set aside. It goes into a
// copy of the request, and what it finds is merged with the first round's results.
HRESULT RequestRoad::FollowPickedKey() {
  if (picked_key_.empty() || best_.HasMatch()) return S_OK;
  ComPtr<IPropertySet> with_key;
  Check(CopyPropertySet(request_.request.Get(), with_key.Out()));
  Check(with_key->SetProperty(u"magicKey", Variant(picked_key_)));
  request_.request = with_key;
  return AskChosen();
}

// ---- Ready answers ----------------------------------------------------------------------------

RequestRoad::Step RequestRoad::MatchByHotFix() {
  if (!broker_.hot_fixes_ || kind_.result == RequestKind::kFlag) return Step::kGoOn;
  // Only the first input field is looked up, by its name and then by its alias.
  const BrokerCompositeLocator::InputName& line = broker_.input_names_.at(0);
  IPropertySet* const values = request_.values.Get();
  String text;
  if (Failed(GetPropertyAsString(values, line.name.c_str(), &text)) &&
      Failed(GetPropertyAsString(values, line.alias.c_str(), &text))) {
    return Step::kGoOn;
  }
  ComPtr<IPropertySet> found;
  // Compared with S_OK rather than tested for failure, so that a success code such as S_FALSE also
  // counts as no hit.
  if (broker_.hot_fixes_->Match(text, values, found.Out()) != S_OK) return Step::kGoOn;
  Variant value;
  found->GetProperty(u"Shape", value.Out());
  if (const auto shape = ObjectOf<IGeometry>(value)) Check(broker_.ConformShape(shape.Get()));
  String status;
  GetPropertyAsString(found.Get(), u"Status", &status);
  // A status that the ready answer brings itself is kept.
  if (status.empty()) Check(found->SetProperty(u"Status", Variant(u"M")));
  if (kind_.result == RequestKind::kCandidates) {
    result_.candidates = NewArray();
    Check(result_.candidates->Add(found.Get()));
  } else {
    result_.match = found;
  }
  // Must come before Finish, which writes usage values to a match only when best_ has one.
  best_.Take(AnswerWorth::Best(), 0);
  Finish();
  return Step::kDone;
}

// ---- Requests that ask how the broker decides --------------------------------------------------

RequestRoad::Step RequestRoad::TryBrokeringTest() {
  const auto is_asked = [&](const char16_t* name) {
    Variant value;
    if (Failed(request_.values->GetProperty(name, value.Out()))) return false;
    const uint16_t kind = value.Kind();
    // VARIANT_TRUE is -1, so a plain 1 is not a yes. A long of -1 passes because its low 16 bits
    // also read as -1.
    return (kind == VT_BOOL || kind == VT_I2 || kind == VT_I4) && value.Get().iVal == VARIANT_TRUE;
  };
  if (!broker_.settings_.allows_tests) return Step::kGoOn;
  const bool is_full = is_asked(u"FullBrokeringTest");
  if (!is_full && !is_asked(u"ExpressBrokeringTest")) return Step::kGoOn;

  // A test that fails leaves the request to be answered as usual.
  ParticipantAnswer answer;
  // The answer is built in a local, so a test that fails halfway leaves result_ untouched. A kFlag
  // request succeeds with an empty answer. Candidates get the estimates in the full test; in the
  // express one they get the summary as their single entry.
  const HRESULT hr = Guard([&] {
    if (kind_.result == RequestKind::kFlag) return;
    if (kind_.result == RequestKind::kCandidates && is_full) {
      answer.candidates = broker_.EvaluateAddressEstimate(request_);
      return;
    }
    answer.match = broker_.BuildResultSummary(request_);
    if (kind_.result == RequestKind::kMatch) return;
    answer.candidates = NewArray();
    Check(answer.candidates->Add(answer.match.Get()));
  });
  if (Failed(hr)) return Step::kGoOn;
  // The run ends here without Finish, so test answers are neither ranked nor given usage values.
  result_ = answer;
  return Step::kDone;
}

// ---- Names of countries ------------------------------------------------------------------------

bool BrokerCompositeLocator::SaysMoreThanCountry(IPropertySet* values) const {
  const auto has_text = [&](const String& name) {
    Variant value;
    return Succeeded(values->GetProperty(name.c_str(), value.Out())) && value.Kind() == VT_BSTR &&
           !ViewOfText(value.Get().bstrVal).empty();
  };
  // Without a country code this is false, whatever else is filled in. "FRA" alone also gives
  // false; "FRA" plus text in another input field gives true.
  return has_text(u"CountryCode") && std::ranges::any_of(input_names_, [&](const auto& input) {
           return input.name != u"CountryCode" && has_text(input.name);
         });
}

// Replaces the chosen participants by those flagged geo_name and asks once more. If the input held
// more than the country, a country is too coarse an answer and is scored 0, otherwise 100.
void RequestRoad::MatchByGeoNames() {
  Tell(u"_BrokerLocatorMatch", u"No result from Country Services. Trying CountryName locator");
  request_.participants.clear();
  for (const auto& participant : broker_.Current().participants) {
    if (participant->flags.geo_name) request_.participants.push_back({participant.get()});
  }
  // A failure leaves the request unanswered, as if nobody knew the country.
  if (Succeeded(AskChosen()) && HasResult())
    RescoreByCountry(broker_.SaysMoreThanCountry(request_.values.Get()) ? 0 : 100);
}

void RequestRoad::RescoreByCountry(double score) {
  if (kind_.result == RequestKind::kMatch) {
    Check(result_.match->SetProperty(u"Score", Variant(score)));
    // At 100 the match keeps the status it came with.
    if (score < 100) Check(result_.match->SetProperty(u"Status", Variant(u"U")));
  }
  if (kind_.result != RequestKind::kCandidates) return;
  // Only the first country is kept.
  const int32_t count = CountOf(result_.candidates.Get());
  // This reference keeps the first candidate alive through RemoveAll.
  ComPtr<IUnknown> first;
  if (count > 0) Check(result_.candidates->Element(0, first.Out()));
  Check(result_.candidates->RemoveAll());
  const auto candidate = first.As<IPropertySet>();
  // A score of 0 leaves the list empty, so no candidate is returned for input that said more than
  // the country.
  if (score < 100 || !candidate) return;
  String status;
  // A status starting with T changes to M when other candidates were dropped beside it; a lone
  // candidate keeps its own.
  if (count > 1 && Succeeded(GetPropertyAsString(candidate.Get(), u"Status", &status)) &&
      status.starts_with(u'T')) {
    Check(candidate->SetProperty(u"Status", Variant(u"M")));
  }
  Check(candidate->SetProperty(u"Score", Variant(score)));
  Check(result_.candidates->Add(candidate.Get()));
}

}  // namespace Vrel
