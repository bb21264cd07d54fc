// The steps of every request, and those that ask participants one after the other. The tiers are in
// parallel_tiers.cpp.
#include "broker/templates/request_road.h"

#include <algorithm>
#include <utility>

#include "composite/unmatched_result.h"
#include "locators/base/category_support.h"
#include "locators/base/magic_key.h"
#include "module/diag/locator_log.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

constexpr double kNoGuess = 80;  // the least score of a candidate that counts

}  // namespace

HRESULT RequestRoad::Run(IPropertySet* values, bool hand_settings) {
  return Guard([&] {
    Answer(values, hand_settings);
    if (kind_.result == RequestKind::kMatch) Check(FinishMatch(&result_));
    if (kind_.result == RequestKind::kCandidates && !result_.candidates) {
      result_.candidates = NewArray();
    }
    return last_status_;
  });
}

void RequestRoad::Answer(IPropertySet* values, bool hand_settings) {
  String categories;
  Check(broker_.PrepareRequest(values, &request_));
  GetPropertyAsString(values, u"category", &categories);
  const bool has_category = !NormalizeCategoryList(categories).empty();
  if (request_.text.empty() && !has_category) return;

  Check(broker_.EnsureInitialized(hand_settings));
  request_.is_single_line = broker_.IsSingleLineRequest(values);
  broker_.SetCandidateDistance(values);
  request_.location = broker_.distance_reference_.location;
  request_.distance = broker_.distance_reference_.distance;
  request_.hundred_meters = broker_.distance_reference_.hundred_meters;
  marks_.assign(broker_.Current().participants.size(), false);

  if (MatchByMagicKey() == Step::kDone) return;
  GetPropertyAsString(values, u"magicKey", &picked_key_);
  values->RemoveProperty(u"magicKey");
  if (has_category) return MatchByCategory(categories);
  if (MatchByHotFix() == Step::kDone) return;
  if (MatchByCoordinates(/*with_grids=*/false) == Step::kDone) return;
  if (broker_.UsesThreads()) return MatchInParallel();
  MatchInTurn();
}

// ---- Participants and their answers ------------------------------------------------------------

void RequestRoad::Tell(const char16_t* operation, const char16_t* text) const {
  if (!broker_.WillLog(broker_.kLogTrace)) return;
  broker_.Tell((u"BrokerCompositeLocator::" + String(operation)).c_str(), text);
}

bool RequestRoad::Offers(const WL& participant) const {
  ComPtr<IUnknown> face;
  return Succeeded(
      participant.locator->QueryInterface(kind_.interface, reinterpret_cast<void**>(face.Out())));
}

ParticipantRequest RequestRoad::RequestFor() const {
  return {request_.for_participants.Get(), request_.is_single_line, {}};
}

ParticipantAnswer RequestRoad::Ask(const WL& participant, const ParticipantRequest& request) const {
  LocatorLog("$$ RequestRoad [%s]: sending\n", participant.name);
  ParticipantAnswer answer = AskParticipant(kind_, participant, request);
  LocatorLog("$$ RequestRoad [%s]: received with code %08x\n", participant.name,
             static_cast<uint32_t>(answer.status));
  return answer;
}

HRESULT RequestRoad::FailureOfRequest(const WL& participant, HRESULT status) const {
  const bool has_answer = has_match_ && kind_.result == RequestKind::kMatch;
  if (Succeeded(status) || IsPassedOver(status) || has_answer) return S_OK;
  return ExplainFailure(status, ParticipantHasFailed(participant, status));
}

// An answer that does not count, such as a match without a place, never replaces one that does. A
// missing answer replaces nothing. Gazetteers have the last word, whatever others have found.
bool RequestRoad::Take(const WL& participant, const ParticipantAnswer& answer) {
  bool counts = true;
  if (kind_.result == RequestKind::kFlag) {
    result_.flag = answer.flag;
  } else if (kind_.result == RequestKind::kCandidates) {
    int32_t count = 0;
    Check(broker_.AddParticipantCandidates(participant, participant.*kind_.output,
                                           answer.candidates.Get(), &result_.candidates, &count));
    counts = count > 0;
  } else {
    ComPtr<IPropertySet> match;
    AddTimeout(answer, &result_);
    Check(broker_.ConvertMatch(participant, participant.*kind_.output, answer.match.Get(), &match,
                               &counts));
    const Kind giver = BrokerCompositeLocator::KindOf(participant);
    const bool is_worse = has_match_ && (!counts || (giver == giver_ && !IsBetter(match.Get())));
    if (match && !is_worse) {
      result_.match = match;
      giver_ = giver;
    }
  }
  has_match_ |= counts;
  return counts;
}

bool RequestRoad::IsBetter(IPropertySet* match) const {
  const auto worth = [](IPropertySet* each) {
    return std::pair(IsAddressLevelResult(each), ScoreOf(each));
  };
  return worth(match) > worth(result_.match.Get());
}

bool RequestRoad::HasMatch() const {
  if (kind_.result == RequestKind::kCandidates) return HasCandidate(kNoGuess, /*of_address=*/false);
  return has_match_;
}

bool RequestRoad::HasAddress() const {
  if (kind_.result == RequestKind::kCandidates) return HasCandidate(kNoGuess, /*of_address=*/true);
  return kind_.result != RequestKind::kMatch || IsAddressLevelResult(result_.match.Get());
}

bool RequestRoad::HasHighScoreAddress() const {
  constexpr double kHigh = 95;
  if (kind_.result == RequestKind::kCandidates) return HasCandidate(kHigh, /*of_address=*/true);
  return HasAddress() &&
         (kind_.result != RequestKind::kMatch || ScoreOf(result_.match.Get()) >= kHigh);
}

bool RequestRoad::HasCandidate(double least_score, bool of_address) const {
  for (int32_t i = 0, count = CountOf(result_.candidates.Get()); i < count; ++i) {
    ComPtr<IUnknown> item;
    Check(result_.candidates->Element(i, item.Out()));
    const auto candidate = item.As<IPropertySet>();
    if (ScoreOf(candidate.Get(), /*absent=*/kNoGuess) >= least_score &&
        (!of_address || IsAddressLevelResult(candidate.Get()))) {
      return true;
    }
  }
  return false;
}

void RequestRoad::Finish() {
  if (kind_.result == RequestKind::kMatch) Check(CreateUnmatchedResultSet(&result_.match));
  if (kind_.result != RequestKind::kCandidates) return;
  const auto location = request_.location.As<IPoint>();
  int32_t reference = ISpatialReference::kGeographic;
  broker_.Current().reference->GetKind(&reference, nullptr);
  Check(RankPOICandidates(broker_.settings_.address_types,
                          {.location = location.Get(),
                           .distance = request_.distance,
                           .tolerance = request_.hundred_meters,
                           .is_geographic = reference == ISpatialReference::kGeographic},
                          &result_.candidates));
}

void RequestRoad::Report() {
  if (!has_match_) return;
  if (kind_.result == RequestKind::kMatch) {
    broker_.SetParticipantFlags(marks_, result_.match.Get());
    broker_.WriteTimingFields(times_, result_.match.Get());
  } else if (kind_.result == RequestKind::kCandidates) {
    broker_.SetParticipantFlagsInArray(marks_, result_.candidates.Get());
    broker_.AddTimingInfo(times_, result_.candidates.Get());
  }
}

// ---- A suggestion that was picked --------------------------------------------------------------

RequestRoad::Step RequestRoad::MatchByMagicKey() {
  String key;
  MagicKeyRecord record;
  if (Failed(GetPropertySingleText(request_.values.Get(), u"magicKey", &key, u'"'))) {
    return Step::kGoOn;
  }
  MagicKey::Decode(key, &record);
  const int32_t at = FindLocatorIndexByName(broker_.Current().participants, record.source_name);
  if (record.source_name.empty() || at < 0) return Step::kGoOn;
  const WL& participant = *broker_.Current().participants[at];
  if (!Offers(participant)) return Step::kGoOn;

  ParticipantRequest request = RequestFor();
  if (!record.category.empty()) {
    request.prepare = [&](const WL&, IPropertySet* copy) {
      return copy->SetProperty(u"category", Variant(record.category));
    };
  }
  const ParticipantAnswer answer = Ask(participant, request);
  Check(FailureOfRequest(participant, answer.status));
  if (Succeeded(answer.status)) marks_[at] = Take(participant, answer);
  Finish();
  Report();
  return Step::kDone;
}

void RequestRoad::FollowPickedKey() {
  if (picked_key_.empty() || has_match_ || Failed(last_status_)) return;
  const ComPtr<IPropertySet> without_key = request_.for_participants;
  ComPtr<IPropertySet> with_key;
  Check(CopyPropertySet(without_key.Get(), with_key.Out()));
  Check(with_key->SetProperty(u"magicKey", Variant(picked_key_)));
  request_.for_participants = with_key;
  Walk(request_.participants);
  request_.for_participants = without_key;
}

// ---- Ready answers ----------------------------------------------------------------------------

RequestRoad::Step RequestRoad::MatchByHotFix() {
  if (!broker_.hot_fixes_ || kind_.result == RequestKind::kFlag) return Step::kGoOn;
  const BrokerCompositeLocator::InputName& line = broker_.input_names_.at(0);
  IPropertySet* const values = request_.values.Get();
  String text;
  if (Failed(GetPropertyAsString(values, line.name.c_str(), &text)) &&
      Failed(GetPropertyAsString(values, line.alias.c_str(), &text))) {
    return Step::kGoOn;
  }
  ComPtr<IPropertySet> found;
  if (broker_.hot_fixes_->Match(text, values, found.Out()) != S_OK) return Step::kGoOn;
  Variant value;
  found->GetProperty(u"Shape", value.Out());
  if (const auto shape = ObjectOf<IGeometry>(value)) Check(broker_.ConformShape(shape.Get()));
  if (kind_.result == RequestKind::kCandidates) {
    result_.candidates = NewArray();
    Check(result_.candidates->Add(found.Get()));
  } else {
    result_.match = found;
  }
  has_match_ = true;
  Report();
  return Step::kDone;
}

// ---- Coordinates -------------------------------------------------------------------------------

RequestRoad::Step RequestRoad::MatchByCoordinates(bool with_grids) {
  for (const auto& [each, tier] : broker_.ParticipantsOfKind(Kind::kGeoCoordinate, false)) {
    const bool is_grid = CompareNoCase(each->locator_name, u"MGRS") == 0 ||
                         CompareNoCase(each->locator_name, u"USNG") == 0;
    if ((is_grid && !with_grids) || !Offers(*each)) continue;
    const ParticipantAnswer answer = Ask(*each, RequestFor());
    if (Failed(answer.status) || !Take(*each, answer)) continue;
    marks_[each->index] = true;
    Finish();
    Report();
    return Step::kDone;
  }
  result_ = {};
  return Step::kGoOn;
}

// ---- One after the other -----------------------------------------------------------------------

void RequestRoad::Walk(const ChosenParticipants& list) {
  for (const auto& [each, tier] : list) {
    const ParticipantAnswer answer = Ask(*each, RequestFor());
    if (answer.status == kNotOffered && !Offers(*each)) continue;
    marks_[each->index] = true;
    last_status_ = FailureOfRequest(*each, answer.status);
    if (Failed(last_status_)) return;
    if (Succeeded(answer.status) && Take(*each, answer) && HasAddress()) return;
  }
}

void RequestRoad::MatchInTurn() {
  Check(broker_.ChooseForRequest(&request_));
  Walk(request_.participants);
  // The name of a town may be that of a street, too.
  if (has_match_ && CountInputWords(request_.inputs, broker_.settings_.separators).IsShort()) {
    Walk(broker_.ParticipantsOfKind(Kind::kGazetteer, /*for_batch=*/false));
  }
  FollowPickedKey();
  Finish();
  Report();
}

// ---- Categories --------------------------------------------------------------------------------

void RequestRoad::MatchByCategory(const String& categories) {
  if (broker_.settings_.categories.empty()) {
    throw StatusError{
        FailWith(E_FAIL, u"The request names a category, but the broker has no \"CategoryPath\".")};
  }
  std::vector<int32_t> classes;
  if (!broker_.SelectLocatorsByCategory(&request_, categories, &classes) || classes.empty()) {
    throw StatusError{broker_.RefuseCategory(kind_.interface)};
  }
  const auto asks_for = [&](int32_t category_class) {
    return std::ranges::find(classes, category_class) != classes.end();
  };
  for (const int32_t category_class : classes) {
    if (category_class == kCoordinateSystems) {
      if (MatchByCoordinates(/*with_grids=*/true) == Step::kDone) return;
    } else if (broker_.UsesThreads()) {
      MatchCategoryInParallel(category_class, asks_for(kPopulatedPlaces) || asks_for(kPostalAreas));
      if (has_match_) return;
    } else {
      Check(broker_.ChooseForCategory(category_class, asks_for(kPointsOfInterest), &request_));
      Walk(request_.participants);
      FollowPickedKey();
      if (has_match_) break;
    }
  }
  Finish();
  Report();
}

// ---- Names of countries ------------------------------------------------------------------------

// The score of a country as the answer: 0 when the request says more than a country, else 100.
double RequestRoad::CountryOnlyScore() const {
  const auto has_text = [&](const String& name) {
    Variant value;
    return Succeeded(request_.values->GetProperty(name.c_str(), value.Out())) &&
           value.Kind() == VT_BSTR && !ViewOfText(value.Get().bstrVal).empty();
  };
  const bool says_more = std::ranges::any_of(broker_.input_names_, [&](const auto& input) {
    return input.name != u"CountryCode" && has_text(input.name);
  });
  return has_text(u"CountryCode") && says_more ? 0 : 100;
}

void RequestRoad::MatchByGeoNames() {
  Tell(u"_BrokerLocatorMatch", u"No result from Country Services. Trying CountryName locator");
  result_.has_timed_out = std::exchange(result_, {}).has_timed_out;
  has_match_ = false;
  const double score = CountryOnlyScore();
  for (const auto& [each, tier] : broker_.ParticipantsOfKind(Kind::kGeoName, false)) {
    if (!Offers(*each)) continue;
    const ParticipantAnswer answer = Ask(*each, RequestFor());
    if (Failed(answer.status) || !Take(*each, answer)) continue;
    marks_[each->index] = true;
    if (score == 100) break;
  }
  if (has_match_) RescoreByCountry(score);
}

void RequestRoad::RescoreByCountry(double score) {
  if (kind_.result == RequestKind::kMatch) {
    Check(result_.match->SetProperty(u"Score", Variant(score)));
    if (score < 100) Check(result_.match->SetProperty(u"Status", Variant(u"U")));
  }
  if (kind_.result != RequestKind::kCandidates) return;
  // Only the first country is kept.
  const int32_t count = CountOf(result_.candidates.Get());
  ComPtr<IUnknown> first;
  if (count > 0) Check(result_.candidates->Element(0, first.Out()));
  Check(result_.candidates->RemoveAll());
  const auto candidate = first.As<IPropertySet>();
  if (score < 100 || !candidate) return;
  String status;
  if (count > 1 && Succeeded(GetPropertyAsString(candidate.Get(), u"Status", &status)) &&
      status.starts_with(u'T')) {
    Check(candidate->SetProperty(u"Status", Variant(u"M")));
  }
  Check(candidate->SetProperty(u"Score", Variant(score)));
  Check(result_.candidates->Add(candidate.Get()));
}

}  // namespace Vrel
