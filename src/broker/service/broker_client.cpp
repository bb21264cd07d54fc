#include "broker/service/broker_client.h"

#include "module/diag/locator_log.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

constexpr char16_t kSingleLine[] = u"Single Line Input";
constexpr char16_t kSingleLineAlias[] = u"Full Address";

constexpr const char16_t* kNotCreated = u"Matching service hasn't been created";
// By RankingClient::Outcome.
constexpr const char16_t* kOutcomes[] = {u"",      kNotCreated, kNotCreated, kNotCreated,
                                         u"-UUID", u"-1",       u"-2",       u"-3",
                                         u"-4",    u"-5",       u"-51"};
static_assert(std::size(kOutcomes) == RankingClient::kNoAnswer + 1);

}  // namespace

HRESULT BrokerClient::SetProperties(IPropertySet* properties) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    Check(WithFaces::SetProperties(properties));
    Check(CopyPropertySet(properties, properties_.Out()));
    return client_.SetTables(properties_.Get());
  });
}

String BrokerClient::RequestRanking(IPropertySet* address) {
  String text;
  if (Failed(GetPropertyAsString(address, kSingleLine, &text)) &&
      Failed(GetPropertyAsString(address, kSingleLineAlias, &text))) {
    return u"no address information";
  }
  SharedRequestRow request{.kind = SharedRequestRow::kRank};
  request.SetText(text);
  Variant extent;
  address->GetProperty(u"searchExtent", extent.Out());
  if (Failed(ToSharedExtent(ObjectOf<IEnvelope>(extent).Get(), &request.search_extent))) {
    return u"fault on search extent extraction";
  }
  LocatorRatingList ratings;
  const RankingClient::Outcome outcome = client_.Ask(request, &ratings);
  if (outcome != RankingClient::kAnswered) {
    LocatorLog(u"BrokerClient: %s\n", kOutcomes[outcome]);
    return kOutcomes[outcome];
  }
  String answer;
  for (const LocatorRating& each : ratings) {
    if (each.rating <= 0) continue;
    if (!answer.empty()) answer += u", ";
    answer += Format(u"%s(%d)", each.name, each.rating);
  }
  return answer;
}

HRESULT BrokerClient::FindCandidates(IPropertySet* address, IArray** out) {
  if (!address) return E_INVALIDARG;
  return GuardOut(out, [&] {
    const ComPtr<IPropertySet> candidate = NewPropertySet();
    Check(candidate->SetProperty(u"Match_addr", Variant(RequestRanking(address))));
    const ComPtr<IArray> found = NewArray();
    Check(found->Add(candidate.Get()));
    return found.CopyTo(out);
  });
}

HRESULT BrokerClient::GetCandidateFields(IFields** out) {
  return Guard([&] {
    const ComPtr<IFieldsEdit> fields = NewFields();
    Check(fields->AddField(NewField(u"Match_addr", kFieldText, 512).Get()));
    return fields.CopyTo(out);
  });
}

HRESULT BrokerClient::GetSingleLineAddressField(IField** out) {
  return Guard([&] { return NewInputField(kSingleLine, kSingleLineAlias).CopyTo(out); });
}

HRESULT BrokerClient::GetSingleLineFieldNames(VARIANT* out) {
  if (!out) return E_POINTER;
  return Guard([&] { *out = Variant(kSingleLine).Detach(); });
}

}  // namespace Vrel
