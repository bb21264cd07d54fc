#include "composite/request_kinds.h"

#include "composite/unmatched_result.h"
#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/advanced_geocoding.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/intersection_geocoding.h"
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

struct Task final : CGeocodingTaskI {
  void Run(HRESULT refused) override {
    answer.status = refused;
    if (Failed(refused)) return;
    SetErrorInfo(nullptr);
    answer.status = Guard([&] {
      kind->ask(participant, request.Get(), &answer);
      return answer.status;
    });
    if (Failed(answer.status)) GetErrorInfo(answer.error.Out());
    request.Reset();
  }

  const RequestKind* kind = nullptr;
  ILocator* participant = nullptr;
  ComPtr<IPropertySet> request;
  ParticipantAnswer answer;
};

}  // namespace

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

ParticipantAnswer AskParticipant(const RequestKind& kind, const WL& participant,
                                 const Choice& choice) {
  ParticipantAnswer answer;
  ComPtr<IPropertySet> copy;
  SetErrorInfo(nullptr);
  answer.status = MakeParticipantCopy(kind, participant, choice, copy.Out());
  if (Failed(answer.status)) return answer;
  if (kind.for_table) {
    answer.status = participant.rows->Match(copy.Get(), kind.tracker, answer.match.Out());
  } else {
    kind.ask(participant.locator.Get(), copy.Get(), &answer);
  }
  return answer;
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
  const HRESULT hr = CreateUnmatchedResultSet(&result->match);
  if (Failed(hr) || !result->has_timed_out) return hr;
  return result->match->SetProperty(kTimeoutExpired, Variant(true));
}

HRESULT SendToParticipants(const RequestKind& kind, std::span<const ChosenParticipant> group,
                           const Choice& choice, std::vector<ParticipantAnswer>* answers) {
  return Guard([&] {
    answers->clear();
    std::vector<Task> tasks(group.size());
    {
      STaskCompletion completion;  // waits for what was posted, also after a failure
      for (size_t i = 0; i < group.size(); ++i) {
        const WL* participant = group[i].participant;
        if (!participant || !participant->worker.Get()) return E_UNEXPECTED;
        tasks[i].kind = &kind;
        tasks[i].participant = participant->locator.Get();
        Check(MakeParticipantCopy(kind, *participant, choice, tasks[i].request.Out()));
        // The last one need not wait for another thread.
        if (i + 1 == group.size() && participant->worker.Get()->RunHere(&tasks[i])) break;
        Check(completion.Post(*participant->worker.Get(), &tasks[i]));
      }
    }
    answers->reserve(tasks.size());
    for (Task& task : tasks) answers->push_back(std::move(task.answer));
    return S_OK;
  });
}

}  // namespace Vrel
