// The requests that hosts send. Two names that some hosts give to towns and regions become the
// broker's own ones, and answers then carry them, too.
#include "broker/request_road.h"

namespace Vrel {

namespace {

struct FieldPair {
  const char16_t *from, *to;
};
constexpr FieldPair kInputs[] = {{u"Admin1", u"City"}, {u"Admin2", u"Region"}};
constexpr FieldPair kOutputs[] = {{u"City", u"SubAdmin"}, {u"Region", u"Admin"}};

// Whether a value was copied.
bool CopyValues(std::span<const FieldPair> pairs, IPropertySet* set) {
  bool has_copied = false;
  for (const auto& [from, to] : pairs) {
    Variant value;
    if (Failed(set->GetProperty(from, value.Out()))) continue;
    if (Failed(set->SetProperty(to, value))) return false;
    has_copied = true;
  }
  return has_copied;
}

}  // namespace

template <class T>
HRESULT BrokerCompositeLocator::Broker(const RequestKind& kind, IPropertySet* values,
                                       bool hand_settings, T ParticipantAnswer::*part, auto* out) {
  if (!out) return E_POINTER;
  *out = {};
  const Turn turn(lock_);
  return Guard([&] {
    RequestRoad road(this, kind);
    const HRESULT hr = road.Run(values, hand_settings);
    if constexpr (requires { (road.result().*part).Detach(); }) {
      *out = (road.result().*part).Detach();
    } else {
      *out = road.result().*part;
    }
    return hr;
  });
}

template <class T>
HRESULT BrokerCompositeLocator::Find(const RequestKind& kind, IPropertySet* values,
                                     T ParticipantAnswer::*part, auto* out) {
  if (values) values->RemoveProperty(u"Loc_name");
  return Broker(kind, values, /*hand_settings=*/true, part, out);
}

HRESULT BrokerCompositeLocator::FindWithRegions(const RequestKind& kind, IPropertySet* values,
                                                IArray** out) {
  const bool has_regions = values && CopyValues(kInputs, values);
  const HRESULT hr = Find(kind, values, &ParticipantAnswer::candidates, out);
  for (int32_t i = 0, count = has_regions && out ? CountOf(*out) : 0; i < count; ++i) {
    ComPtr<IUnknown> item;
    (*out)->Element(i, item.Out());
    if (const auto candidate = item.As<IPropertySet>()) CopyValues(kOutputs, candidate.Get());
  }
  return hr;
}

HRESULT BrokerCompositeLocator::MatchAddress(IPropertySet* address, bool hand_settings,
                                             IPropertySet** match) {
  return Broker(kGeocodeAddress, address, hand_settings, &ParticipantAnswer::match, match);
}

HRESULT BrokerCompositeLocator::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  const bool has_regions = address && CopyValues(kInputs, address);
  const HRESULT hr = MatchAddress(address, /*hand_settings=*/true, match);
  if (has_regions && match && *match) CopyValues(kOutputs, *match);
  return hr;
}
HRESULT BrokerCompositeLocator::FindCandidates(IPropertySet* address, IArray** out) {
  return FindWithRegions(kFindCandidates, address, out);
}
HRESULT BrokerCompositeLocator::FindMatchingCandidates(IPropertySet* address, IArray** out) {
  return FindWithRegions(kFindMatchingCandidates, address, out);
}
HRESULT BrokerCompositeLocator::GeocodeStandardized(IPropertySet* address, IPropertySet** match) {
  return Find(kGeocodeStandardized, address, &ParticipantAnswer::match, match);
}
HRESULT BrokerCompositeLocator::FindStandardizedCandidates(IPropertySet* address, IArray** out) {
  return Find(kFindStandardizedCandidates, address, &ParticipantAnswer::candidates, out);
}
HRESULT BrokerCompositeLocator::DetectIntersection(IPropertySet* address, VARIANT_BOOL* out) {
  return Find(kDetectIntersection, address, &ParticipantAnswer::flag, out);
}
HRESULT BrokerCompositeLocator::GeocodeStandardizedIntersection(IPropertySet* address,
                                                                IPropertySet** match) {
  return Find(kGeocodeStandardizedIntersection, address, &ParticipantAnswer::match, match);
}
HRESULT BrokerCompositeLocator::FindStandardizedIntersections(IPropertySet* address, IArray** out) {
  return Find(kFindStandardizedIntersections, address, &ParticipantAnswer::candidates, out);
}

}  // namespace Vrel
