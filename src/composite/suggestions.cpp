// Suggestions of all participants in one list: the best first, each text once, and with keys that
// lead back to the composite.
#include <algorithm>
#include <set>

#include "composite/composite_locator.h"
#include "locators/base/magic_key.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

constexpr int32_t kUsualCount = 5;

struct Suggestion {
  ComPtr<IPropertySet> values;
  const WL* participant;
  double score = 0;
  uint32_t priority = 0;
};

void TakeSuggestions(const WL& participant, IArray* from, std::vector<Suggestion>* to) {
  for (const auto& values : ElementsOf<IPropertySet>(from)) {
    Suggestion suggestion = {values, &participant};
    if (!suggestion.values) throw StatusError{E_FAIL};
    GetPropertyAsDouble(suggestion.values.Get(), u"IntegralScore", &suggestion.score);
    GetPropertyAsULong(suggestion.values.Get(), u"Priority", &suggestion.priority);
    to->push_back(std::move(suggestion));
  }
}

// The key names the composite as its source, and the participant that has the record. One that only
// completes has those of others: their own names find them again.
void RewriteKey(const WL& participant, IPropertySet* suggestion, const String& source) {
  const String key = RequiredText(suggestion, u"magicKey");
  MagicKeyRecord record;
  MagicKey::Decode(key, &record);
  record.source_name = source;
  const bool has_record = participant.is_composite ? !record.participants.empty()
                                                   : CompareNoCase(record.sub_source_name,
                                                                   participant.locator_name) == 0;
  if (has_record) {
    record.participants.insert(record.participants.begin(), participant.name);
  } else {
    record.participants.clear();
  }
  Check(suggestion->SetProperty(u"magicKey", Variant(MagicKey::Encode(record))));
}

// Removes the fields that only the ranking needs.
void StripExtendedFields(IPropertySet* suggestion) {
  for (const char16_t* name : {u"SearchLabel", u"IntegralScore", u"Score", u"Rank", u"Proximity",
                               u"Match_time", u"Priority"}) {
    suggestion->RemoveProperty(name);
  }
}

// Below 0: no limit.
int32_t ReadLimit(IPropertySet* request) {
  Variant value;
  if (Failed(request->GetProperty(u"maxSuggestions", value.Out()))) return kUsualCount;
  VARIANT number;
  VariantInit(&number);
  if (Failed(VariantChangeType(&number, &value.Get(), VT_I4))) throw StatusError{E_UNEXPECTED};
  return number.lVal;
}

}  // namespace

HRESULT CompositeLocator::Suggest(IPropertySet* request, IArray** out) {
  if (!request) return E_INVALIDARG;
  return GuardOut(out, [&] {
    const Turn turn(lock_);
    Check(EnsureInitialized());
    // The ranking needs the extended fields. A caller who declines them gets no better order.
    bool is_extended = false;
    ComPtr<IPropertySet> asked(request);
    if (GetPropertyAsBool(request, u"extendedResults", &is_extended) != S_OK) {
      Check(CopyPropertySet(request, asked.Out()));
      Check(asked->SetProperty(u"extendedResults", Variant(true)));
    }
    Choice choice = {asked};
    for (const auto& participant : setup_.participants) {
      choice.participants.push_back({participant.get()});
    }
    std::vector<Suggestion> found;
    const HRESULT hr =
        AskParticipants(kSuggest, choice, BestAnswer(),
                        [&](const ChosenParticipant& from, const ParticipantAnswer& answer) {
                          if (!answer.candidates) throw StatusError{E_POINTER};
                          TakeSuggestions(*from.participant, answer.candidates.Get(), &found);
                        });

    std::ranges::stable_sort(found, [](const Suggestion& a, const Suggestion& b) {
      return a.score != b.score ? a.score > b.score : a.priority > b.priority;
    });
    const auto limit = static_cast<uint32_t>(ReadLimit(request));
    const ComPtr<IArray> list = NewArray();
    std::set<String> texts;
    for (const Suggestion& each : found) {
      if (texts.size() >= limit) break;
      String text;
      if (GetPropertyAsString(each.values.Get(), u"Text", &text) != S_OK) continue;
      if (!texts.insert(text).second) continue;
      RewriteKey(*each.participant, each.values.Get(), name_);
      if (!is_extended) StripExtendedFields(each.values.Get());
      Check(list->Add(each.values.Get()));
    }
    *out = ComPtr<IArray>(list).Detach();
    return hr;
  });
}

}  // namespace Vrel
