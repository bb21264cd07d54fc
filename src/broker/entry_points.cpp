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

HRESULT BrokerCompositeLocator::Ask(const RequestKind& kind, IPropertySet* values,
                                    ParticipantAnswer* answer) {
  if (!values) return E_POINTER;
  if (&kind != &kGeocodeAddress && !kind.for_table) values->RemoveProperty(u"Loc_name");
  const bool has_regions = kind.input == &WL::input_map && CopyValues(kInputs, values);
  const HRESULT hr = RequestRoad(this, kind, answer).Run(values);
  if (!has_regions) return hr;
  if (answer->match) CopyValues(kOutputs, answer->match.Get());
  for (int32_t i = 0, count = CountOf(answer->candidates.Get()); i < count; ++i) {
    ComPtr<IUnknown> item;
    answer->candidates->Element(i, item.Out());
    if (const auto candidate = item.As<IPropertySet>()) CopyValues(kOutputs, candidate.Get());
  }
  return hr;
}

}  // namespace Vrel
