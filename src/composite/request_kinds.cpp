#include "composite/request_kinds.h"

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/advanced_geocoding.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/intersection_geocoding.h"
#include "locators/file/match_context.h"
#include "module/values/properties.h"

namespace Vrel {

// ---- The table ---------------------------------------------------------------------------------

namespace {

using Ask = void (*)(IUnknown*, IPropertySet*, ParticipantAnswer*);

void CannotAsk(IUnknown*, IPropertySet*, ParticipantAnswer* answer) {
  answer->status = kNotOffered;
}

// Calls a member of I and puts what it hands out into the part of the answer that has its type.
template <class I, auto kMethod, auto kResult, Ask kOtherwise = CannotAsk>
void AskFor(IUnknown* participant, IPropertySet* request, ParticipantAnswer* answer) {
  const auto face = QueryFor<I>(participant);
  if (!face) return kOtherwise(participant, request, answer);
  if constexpr (requires { (answer->*kResult).Out(); }) {
    answer->status = (face.Get()->*kMethod)(request, (answer->*kResult).Out());
  } else {
    answer->status = (face.Get()->*kMethod)(request, &(answer->*kResult));
  }
}

// Takes all candidates with the minimum score of a match.
void FindWithMatchScore(IUnknown* participant, IPropertySet* request, ParticipantAnswer* answer) {
  const auto candidates = QueryFor<IAddressCandidates>(participant);
  const auto settings = QueryFor<IGeocodingProperties>(participant);
  if (!candidates || !settings) return CannotAsk(participant, request, answer);
  constexpr int32_t kNoMatch = 101;
  int32_t match_score = kNoMatch, candidate_score = kNoMatch;
  if (Failed(settings->GetMinimumMatchScore(&match_score))) match_score = kNoMatch;
  if (Failed(settings->GetMinimumCandidateScore(&candidate_score))) candidate_score = kNoMatch;
  settings->SetMinimumCandidateScore(match_score);
  answer->status = candidates->FindCandidates(request, answer->candidates.Out());
  settings->SetMinimumCandidateScore(candidate_score);
}

// Suggestions that are switched off are as good as none.
void AskForSuggestions(IUnknown* participant, IPropertySet* request, ParticipantAnswer* answer) {
  AskFor<ICompleter, &ICompleter::Suggest, &ParticipantAnswer::candidates>(participant, request,
                                                                           answer);
  if (answer->status == E_NOTIMPL) answer->status = kNotOffered;
}

void MatchWithFlag(IUnknown* participant, IPropertySet* request, ParticipantAnswer* answer) {
  const auto face = QueryFor<IAdvancedGeocoding2>(participant);
  if (!face) return CannotAsk(participant, request, answer);
  answer->status =
      face->MatchAddressWithIntersectionFlag(request, &answer->flag, answer->match.Out());
}

constexpr auto kMatchPart = &ParticipantAnswer::match;
constexpr auto kCandidatesPart = &ParticipantAnswer::candidates;
constexpr auto kFlagPart = &ParticipantAnswer::flag;

constexpr Ask kAskStandardized =
    AskFor<IAdvancedGeocoding, &IAdvancedGeocoding::FindStandardizedCandidates, kCandidatesPart>;

}  // namespace

const RequestKind kGeocodeAddress = {
    RequestKind::kMatch, &WL::input_map, &WL::output_map,
    AskFor<IAddressGeocoding, &IAddressGeocoding::GeocodeAddress, kMatchPart>};
const RequestKind kGeocodeRow = {RequestKind::kMatch, &WL::input_map, &WL::output_map, nullptr,
                                 /*for_table=*/true};
const RequestKind kFindCandidates = {
    RequestKind::kCandidates, &WL::input_map, &WL::output_map,
    AskFor<IAddressCandidates, &IAddressCandidates::FindCandidates, kCandidatesPart>};
const RequestKind kFindMatchingCandidates = {
    RequestKind::kCandidates, &WL::input_map, &WL::output_map,
    AskFor<IAddressCandidates2, &IAddressCandidates2::FindMatchingCandidates, kCandidatesPart,
           FindWithMatchScore>};
const RequestKind kGeocodeStandardized = {
    RequestKind::kMatch, &WL::std_input_map, &WL::output_map,
    AskFor<IAdvancedGeocoding, &IAdvancedGeocoding::GeocodeStandardized, kMatchPart>};
const RequestKind kFindStandardizedCandidates = {RequestKind::kCandidates, &WL::std_input_map,
                                                 &WL::output_map, kAskStandardized};
const RequestKind kDetectIntersection = {
    RequestKind::kFlag, &WL::input_map, nullptr,
    AskFor<IIntersectionGeocoding, &IIntersectionGeocoding::DetectIntersection, kFlagPart>};
const RequestKind kGeocodeStandardizedIntersection = {
    RequestKind::kMatch, &WL::std_input_map, &WL::output_map,
    AskFor<IAdvancedIntersectionGeocoding,
           &IAdvancedIntersectionGeocoding::GeocodeStandardizedIntersection, kMatchPart>};
const RequestKind kFindStandardizedIntersections = {
    RequestKind::kCandidates, &WL::std_input_map, &WL::output_map,
    AskFor<IAdvancedIntersectionGeocoding,
           &IAdvancedIntersectionGeocoding::FindStandardizedIntersections, kCandidatesPart,
           kAskStandardized>};
const RequestKind kMatchWithIntersectionFlag = {RequestKind::kFlag, &WL::input_map,
                                                &WL::std_output_map, MatchWithFlag};
const RequestKind kSuggest = {RequestKind::kCandidates, nullptr, nullptr, AskForSuggestions};

// ---- Asking ------------------------------------------------------------------------------------

namespace {

// A participant's own copy of a request, under its own field names. It shares no object with the
// request, so it may go to another thread.
HRESULT MakeParticipantCopy(const RequestKind& kind, const WL& participant, const Choice& choice,
                            IPropertySet** out) {
  return GuardOut(out, [&] {
    if (!choice.request) return E_INVALIDARG;
    static const Mappings kUnchanged;
    const Mappings& table = kind.input ? participant.*kind.input : kUnchanged;
    const bool is_one_line = choice.is_single_line && kind.input == &WL::input_map;
    ComPtr<IPropertySet> copy;
    Check(table.Apply(choice.request.Get(), copy.Out(),
                      is_one_line ? &participant.single_line_map : nullptr));
    if (participant.flags.use_directly) {
      Check(copy->SetProperty(u"CountryCode", Variant(participant.name)));
      Check(copy->SetProperty(u"useServiceDirectly", Variant(true)));
    }
    return copy.CopyTo(out);
  });
}

}  // namespace

std::vector<ParticipantAnswer> AskAll(const RequestKind& kind,
                                      std::span<const ChosenParticipant> group,
                                      const Choice& choice, bool at_once) {
  std::vector<ParticipantAnswer> answers(group.size());
  std::vector<ComPtr<IPropertySet>> requests(group.size());
  const auto tell = [&](size_t i, const auto& step) {
    SetErrorInfo(nullptr);
    answers[i].status = Guard(step);
    if (Failed(answers[i].status)) GetErrorInfo(answers[i].error.Out());
  };
  const auto ask = [&](size_t i) {
    if (Failed(answers[i].status)) return;
    tell(i, [&] {
      const WL& participant = *group[i].participant;
      if (kind.for_table) {
        return participant.rows->Match(requests[i].Get(), kind.tracker, answers[i].match.Out());
      }
      kind.ask(participant.locator.Get(), requests[i].Get(), &answers[i]);
      return answers[i].status;
    });
  };
  // The last one need not wait for another thread.
  const size_t elsewhere = at_once && group.size() > 1 ? group.size() - 1 : 0;
  for (size_t i = 0; i < group.size(); ++i) {
    WL& participant = *group[i].participant;
    if (i < elsewhere && !participant.worker.Get()) participant.worker.Make();
    tell(i, [&] { return MakeParticipantCopy(kind, participant, choice, requests[i].Out()); });
  }
  for (size_t i = 0; i < elsewhere; ++i) {
    group[i].participant->worker.Get()->Start([&ask, i] { ask(i); });
  }
  for (size_t i = elsewhere; i < group.size(); ++i) ask(i);
  for (size_t i = 0; i < elsewhere; ++i) group[i].participant->worker.Get()->Wait();
  return answers;
}

namespace {
constexpr char16_t kTimeoutExpired[] = u"Timeout_expired";
}  // namespace

void AddTimeout(const ParticipantAnswer& answer, ParticipantAnswer* result) {
  bool has_timed_out = false;
  if (answer.match) GetPropertyAsBool(answer.match.Get(), kTimeoutExpired, &has_timed_out);
  result->has_timed_out |= has_timed_out;
}

HRESULT FinishMatch(ParticipantAnswer* result) {
  return Guard([&] {
    ComPtr<IPropertySet>& match = result->match;
    if (!match) {
      Check(MakeUnmatchedResult(match.Out()));
      Check(match->SetProperty(u"Loc_name", Variant::Null()));
      Check(match->SetProperty(u"Score", Variant(0.0)));
    }
    if (result->has_timed_out) Check(match->SetProperty(kTimeoutExpired, Variant(true)));
  });
}

}  // namespace Vrel
