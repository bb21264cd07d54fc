// Single requests: choose the participants, ask them, make one answer of theirs.
#include <algorithm>
#include <utility>

#include "composite/composite_locator.h"
#include "locators/base/magic_key.h"
#include "locators/base/request_failures.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"

namespace Vrel {

// ---- Choosing ----------------------------------------------------------------------------------

Choice CompositeLocator::ChooseParticipants(IPropertySet* request) const {
  if (!request) Check(FailWithoutRequest(E_INVALIDARG));
  Choice choice = {ComPtr(request)};
  choice.text = ReadText(request, &choice.is_single_line);
  StringArray names;
  if (Succeeded(GetPropertyStrings(request, u"Loc_name", &names)) && names.size() == 1) {
    ChooseByName(TakeOff(names[0], u'"', u'"'), &choice);
    return choice;
  }

  String key;
  MagicKeyRecord record;
  if (Succeeded(GetPropertyAsString(request, u"magicKey", &key))) MagicKey::Decode(key, &record);
  if (ChooseByKey(request, record, &choice)) return choice;
  choice.participants = ParticipantsForRequest(request);
  // One line of text has no fields that a selection could look at.
  if (!choice.is_single_line || !record.sub_source_name.empty()) {
    std::erase_if(choice.participants,
                  [&](const ChosenParticipant& each) { return !each.participant->Takes(request); });
  }
  return choice;
}

// The key of a suggestion that this composite has made. A participant that is a composite itself
// finds its own one in the same way.
bool CompositeLocator::ChooseByKey(IPropertySet* request, const MagicKeyRecord& key,
                                   Choice* out) const {
  if (key.participants.empty()) return false;
  const int32_t at = FindLocatorIndexByName(setup_.participants, key.participants[0]);
  if (at < 0) return false;
  MagicKeyRecord inner = key;
  inner.participants.erase(inner.participants.begin());
  out->request.Reset();
  Check(CopyPropertySet(request, out->request.Out()));
  Check(out->request->SetProperty(u"magicKey", Variant(MagicKey::Encode(inner))));
  out->participants = {{setup_.participants[at].get()}};
  return true;
}

// "Streets.Main": the participant Streets, which is asked for its own "Main".
void CompositeLocator::ChooseByName(std::u16string_view name, Choice* out) const {
  const int32_t at = FindLocatorOfRequest(setup_.participants, name, &out->request);
  if (at < 0) {
    StringArray names;
    for (const auto& participant : setup_.participants) names.push_back(participant->name);
    Check(FailWith(E_FAIL, u"\"Loc_name\" says %s, but the participants are %s.", name, names));
  }
  out->participants = {{setup_.participants[at].get()}};
}

ChosenParticipants CompositeLocator::ParticipantsForRequest(IPropertySet* request) const {
  const StringArray categories = ReadWantedCategories(request);
  ChosenParticipants chosen;
  for (const auto& participant : setup_.participants) {
    const auto has = [&](const String& category) {
      const auto at = setup_.categories.find(category);
      return at != setup_.categories.end() &&
             std::ranges::binary_search(at->second, participant->index);
    };
    if (categories.empty() || std::ranges::any_of(categories, has)) {
      chosen.push_back({participant.get()});
    }
  }
  return chosen;
}

String CompositeLocator::ReadText(IPropertySet* request, bool* is_single_line) const {
  String all;
  // Whether the field has any.
  const auto add = [&](const InputName& input) {
    const size_t before = all.size();
    for (const String* name : {&input.name, &input.alias}) {
      Variant value;
      if (name->empty() || Failed(request->GetProperty(name->c_str(), value.Out()))) continue;
      (all += VariantToText(value)) += u' ';
    }
    return !Trim(std::u16string_view(all).substr(before)).empty();
  };
  *is_single_line = add(setup_.single_line);
  for (size_t i = 0; i < setup_.inputs.size(); ++i) {
    if (add(setup_.inputs[i]) && i > 0 && !single_line_field_) *is_single_line = false;
  }
  return all;
}

// ---- One answer --------------------------------------------------------------------------------

void CompositeLocator::PrefixLocatorName(const String& participant, IPropertySet* answer) {
  Variant old;
  String name = participant;
  if (Succeeded(answer->GetProperty(u"Loc_name", old.Out()))) {
    const String text = VariantToText(old);
    if (!text.empty()) name += u'.' + text;
  }
  Check(answer->SetProperty(u"Loc_name", Variant(name)));
}

bool CompositeLocator::IsAllowedType(IPropertySet* answer) const {
  Variant type;
  if (allowed_types_.Text().IsNull()) return true;
  if (Failed(answer->GetProperty(u"Addr_type", type.Out()))) return true;
  if (type.Kind() != VT_BSTR && type.Kind() != VT_EMPTY) return true;
  return allowed_types_.IsAllowed(VariantToText(type));
}

HRESULT CompositeLocator::ConformShape(IGeometry* shape) const {
  HRESULT hr = shape->Project(setup_.reference.Get());
  if (Succeeded(hr)) hr = shape->SetHasZ(ToVariantBool(setup_.has_z));
  VARIANT_BOOL is_complete = VARIANT_FALSE;
  if (Succeeded(hr) && setup_.has_z) hr = shape->IsZComplete(&is_complete);
  return Failed(hr) || is_complete ? hr : shape->FillZ(setup_.default_z);
}

bool CompositeLocator::IsAnswerOf(const WL& participant, IPropertySet* answer) const {
  return answer && participant.HasGiven(answer) && IsAllowedType(answer);
}

ComPtr<IPropertySet> CompositeLocator::Rename(const WL& participant, const Mappings& output,
                                              IPropertySet* answer) {
  ComPtr<IPropertySet> copy;
  Check(output.Apply(answer, copy.Out()));
  if (!participant.flags.use_directly) PrefixLocatorName(participant.name, copy.Get());
  return copy;
}

ConvertedMatch CompositeLocator::ConvertMatch(const WL& participant, const Mappings& output,
                                              IPropertySet* match) const {
  ConvertedMatch converted;
  if (!IsAnswerOf(participant, match)) return {};
  Variant value;
  if (Succeeded(match->GetProperty(u"Shape", value.Out())) && value.Kind() == VT_UNKNOWN) {
    const auto shape = ObjectOf<IGeometry>(value);
    VARIANT_BOOL is_empty = VARIANT_TRUE;
    if (!shape || Failed(shape->IsEmpty(&is_empty)) || is_empty) return {};
    // Coordinates of another reference would stand for another place.
    if (Failed(ConformShape(shape.Get()))) return {};
    converted.has_place = true;
  }
  converted.match = Rename(participant, output, match);
  return converted;
}

void CompositeLocator::AddParticipantCandidates(const WL& participant, const Mappings& output,
                                                IArray* candidates, ComPtr<IArray>* result) {
  bool is_first = true;
  for (const auto& candidate : ElementsOf<IPropertySet>(candidates)) {
    if (!*result) *result = NewArray();
    if (!IsAnswerOf(participant, candidate.Get())) continue;
    Variant value;
    candidate->GetProperty(u"Shape", value.Out());
    const auto shape = ObjectOf<IGeometry>(value);
    if (shape && Failed(ConformShape(shape.Get()))) continue;
    const ComPtr<IPropertySet> copy = Rename(participant, output, candidate.Get());
    Check((*result)->Add(copy.Get()));
    if (std::exchange(is_first, false)) LogMatchResult(copy.Get(), participant.locator_name);
  }
}

void CompositeLocator::MergeAnswer(const RequestKind& kind, const ChosenParticipant& from,
                                   const ParticipantAnswer& answer, BestAnswer* best,
                                   ParticipantAnswer* result) {
  const WL& participant = *from.participant;
  if (kind.result == RequestKind::kFlag) {  // the first participant that answers decides
    if (!best->Take(AnswerWorth::Best(), from.tier)) return;
    result->flag = answer.flag;
    if (kind.output) {
      result->match = ConvertMatch(participant, participant.*kind.output, answer.match.Get()).match;
    }
    return;
  }
  const Mappings& names = participant.*kind.output;
  if (kind.result == RequestKind::kCandidates) {
    return AddParticipantCandidates(participant, names, answer.candidates.Get(),
                                    &result->candidates);
  }
  AddTimeout(answer, result);
  KeepBetter(ConvertMatch(participant, names, answer.match.Get()), from.tier, best, &result->match);
}

// ---- Asking ------------------------------------------------------------------------------------

HRESULT CompositeLocator::AskParticipants(const RequestKind& kind, const Choice& choice,
                                          const BestAnswer& best, const TakeAnswer& take) {
  return Guard([&] {
    // Lists have what each participant of a tier knows.
    const size_t at_once = kind.result == RequestKind::kCandidates ? choice.participants.size() : 1;
    for (size_t next = 0; next < choice.participants.size();) {
      ChosenParticipants group;
      for (; next < choice.participants.size() && group.size() < at_once; ++next) {
        const ChosenParticipant& each = choice.participants[next];
        if (!group.empty() && group[0].tier != each.tier) break;
        if (best.Wants(each)) group.push_back(each);
      }
      const std::vector<ParticipantAnswer> answers = AskAll(kind, group, choice, CanUseThreads());
      for (size_t i = 0; i < group.size(); ++i) {
        const HRESULT status = answers[i].status;
        if (Succeeded(status)) take(group[i], answers[i]);
        // Nor is a failure one of the request when there is a match: others have been asked only for a
        // better one. A list would lack what the participant has.
        const bool has_answer = best.HasMatch() && kind.result != RequestKind::kCandidates;
        if (Succeeded(status) || IsPassedOver(status) || has_answer) continue;
        if (answers[i].error) SetErrorInfo(answers[i].error.Get());
        return ExplainFailure(status, ParticipantHasFailed(*group[i].participant, status));
      }
    }
    return S_OK;
  });
}

// For a picked suggestion, asks first for the very house, then for the nearest house of its street,
// and last for whatever the text finds. A request that has kPickedAnswer already comes from an
// outer composite.
HRESULT CompositeLocator::Ask(const RequestKind& kind, IPropertySet* request,
                              ParticipantAnswer* answer) {
  Check(EnsureInitialized());
  String text;
  Variant wanted;
  bool is_answered;
  if (!request || kind.result == RequestKind::kFlag ||
      Failed(GetPropertyAsString(request, u"magicKey", &text)) || text.empty() ||
      Succeeded(request->GetProperty(kPickedAnswer, wanted.Out()))) {
    return AskOnce(kind, request, answer, &is_answered);
  }
  MagicKeyRecord key;
  MagicKey::Decode(text, &key);
  const bool has_record = key.record_id != MagicKeyRecord::kNone;
  ComPtr<IPropertySet> copy;
  Check(CopyPropertySet(request, copy.Out()));
  for (const PickedAnswer each : {PickedAnswer::kItself, PickedAnswer::kNearest}) {
    if (has_record && each == PickedAnswer::kNearest) break;  // a record is one place
    Check(copy->SetProperty(kPickedAnswer, Variant(static_cast<int32_t>(each))));
    const HRESULT hr = AskOnce(kind, copy.Get(), answer, &is_answered);
    if (Failed(hr) || is_answered) return hr;
  }
  Check(copy->SetProperty(kPickedAnswer, Variant(static_cast<int32_t>(PickedAnswer::kAny))));
  if (has_record) Check(copy->RemoveProperty(u"magicKey"));
  return AskOnce(kind, copy.Get(), answer, &is_answered);
}

// `is_answered`: with an accepted match, or with a candidate.
HRESULT CompositeLocator::AskOnce(const RequestKind& kind, IPropertySet* request,
                                  ParticipantAnswer* answer, bool* is_answered) {
  *is_answered = false;
  Choice choice = ChooseParticipants(request);
  BestAnswer best(std::move(choice.text),
                  ReadWantedArea(choice.request.Get(), setup_.reference.Get()));
  const auto take = [&](const ChosenParticipant& from, const ParticipantAnswer& each) {
    MergeAnswer(kind, from, each, &best, answer);
  };
  const HRESULT hr = AskParticipants(kind, choice, best, std::ref(take));
  *is_answered = best.HasMatch() || CountOf(answer->candidates.Get()) > 0;
  return hr;
}

HRESULT CompositeLocator::Answer(const RequestKind& kind, IPropertySet* request,
                                 ParticipantAnswer* answer) {
  const HRESULT hr = Ask(kind, request, answer);
  if (kind.result == RequestKind::kMatch) Check(FinishMatch(answer));
  if (kind.result == RequestKind::kCandidates && !answer->candidates) {
    answer->candidates = NewArray();
  }
  return hr;
}

template <class T>
HRESULT CompositeLocator::Request(const RequestKind& kind, IPropertySet* request,
                                  T ParticipantAnswer::*part, auto* out) {
  if (!out) return FailWithoutRequest(E_POINTER);
  *out = {};
  return InTurn([&] {
    ParticipantAnswer answer;
    const HRESULT hr = Answer(kind, request, &answer);
    if constexpr (requires { (answer.*part).Detach(); }) {
      *out = (answer.*part).Detach();
    } else {
      *out = answer.*part;
    }
    return hr;
  });
}

HRESULT CompositeLocator::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  return Request(kGeocodeAddress, address, &ParticipantAnswer::match, match);
}
HRESULT CompositeLocator::FindCandidates(IPropertySet* address, IArray** out) {
  return Request(kFindCandidates, address, &ParticipantAnswer::candidates, out);
}
HRESULT CompositeLocator::FindMatchingCandidates(IPropertySet* address, IArray** out) {
  return Request(kFindMatchingCandidates, address, &ParticipantAnswer::candidates, out);
}
HRESULT CompositeLocator::GeocodeStandardized(IPropertySet* address, IPropertySet** match) {
  return Request(kGeocodeStandardized, address, &ParticipantAnswer::match, match);
}
HRESULT CompositeLocator::FindStandardizedCandidates(IPropertySet* address, IArray** out) {
  return Request(kFindStandardizedCandidates, address, &ParticipantAnswer::candidates, out);
}
HRESULT CompositeLocator::DetectIntersection(IPropertySet* address, VARIANT_BOOL* out) {
  return Request(kDetectIntersection, address, &ParticipantAnswer::flag, out);
}
HRESULT CompositeLocator::GeocodeStandardizedIntersection(IPropertySet* address,
                                                          IPropertySet** match) {
  return Request(kGeocodeStandardizedIntersection, address, &ParticipantAnswer::match, match);
}
HRESULT CompositeLocator::FindStandardizedIntersections(IPropertySet* address, IArray** out) {
  return Request(kFindStandardizedIntersections, address, &ParticipantAnswer::candidates, out);
}

HRESULT CompositeLocator::MatchAddressWithIntersectionFlag(IPropertySet* address,
                                                           VARIANT_BOOL* is_intersection,
                                                           IPropertySet** match) {
  if (!is_intersection) return FailWithoutRequest(E_POINTER);
  *is_intersection = VARIANT_FALSE;
  const HRESULT hr = Request(kMatchWithIntersectionFlag, address, &ParticipantAnswer::match, match);
  if (Failed(hr) || !*match) return hr;
  return Guard([&] {
    String type;
    GetPropertyAsString(*match, u"Addr_type", &type);
    *is_intersection = ToVariantBool(CompareNoCaseIntersection(type.c_str()));
  });
}

}  // namespace Vrel
