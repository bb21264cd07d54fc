// The address at a point, in the composite's own address fields.
#include <algorithm>
#include <limits>

#include "classic/engine/street_line.h"
#include "composite/composite_locator.h"
#include "engine/definition/failures.h"
#include "locators/base/request_failures.h"
#include "module/com/module.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/units.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

// Message number of the sentence given when no participant had an address and none failed to read
// its data.
constexpr uint32_t kNothingNearMessage = 1035;

// What a locator answers that has found more than it may say, or has no intersections at all: the
// other participants are not asked.
constexpr bool EndsRequest(HRESULT hr) {
  return hr == static_cast<HRESULT>(0x8004021A) || hr == static_cast<HRESULT>(0x80040203);
}

// Letter case does not matter; a text other than this one means no crossing.
bool IsIntersection(IPropertySet* options) {
  String type;
  GetPropertyAsString(options, u"addrType", &type);
  return CompareNoCase(type, u"Intersection") == 0;
}

// "MN" is short for "Minnesota", not for "Manitoba" across the border. Of states that are not listed the name begins as
// the short one does, and has its second letter, too.
bool MayShareState(IPropertySet* address, IPropertySet* other) {
  String brief, name;
  GetPropertyAsString(address, u"State", &brief);
  GetPropertyAsString(other, u"State", &name);
  MakeUpper(&brief);
  MakeUpper(&name);
  const std::u16string_view state = FindState(brief), other_state = FindState(name);
  // When FindState knows both, its answer is final, and the letters are not looked at.
  if (!state.empty() && !other_state.empty()) return state == other_state;
  // From here brief is the shorter of the two, whichever address it came from.
  if (brief.size() > name.size()) brief.swap(name);
  // More than three letters count as a full name, which has to match exactly.
  if (brief.size() > 3) return brief == name;
  // An empty state may be any state. "MN" fits "MINNESOTA": both begin with M, and N occurs in the
  // name. "TX" does not, as T is not M. With a single letter the substring is empty and always
  // found, so the first letter decides alone.
  return brief.empty() || (brief[0] == name[0] && name.find(brief.substr(1, 1)) != name.npos);
}

}  // namespace

HRESULT CompositeLocator::ReverseGeocode(IPoint* point, VARIANT_BOOL intersection,
                                         IPropertySet** out) {
  // The four entries differ only in the flag, the options and whether the result is for storage;
  // the overload that takes a request does the work.
  return ReverseGeocode({point, intersection, false, nullptr}, out);
}
HRESULT CompositeLocator::ReverseGeocodeWithOptions(IPoint* point, IPropertySet* options,
                                                    IPropertySet** out) {
  return ReverseGeocode({point, VARIANT_FALSE, false, options}, out);
}
HRESULT CompositeLocator::ReverseGeocodeImpl(IPoint* point, VARIANT_BOOL intersection,
                                             IPropertySet** out) {
  return ReverseGeocode({point, intersection, true, nullptr}, out);
}
HRESULT CompositeLocator::ReverseGeocodeWithOptionsImpl(IPoint* point, IPropertySet* options,
                                                        IPropertySet** out) {
  return ReverseGeocode({point, VARIANT_FALSE, true, options}, out);
}

// Takes the request by value, because the options may change its flags below.
HRESULT CompositeLocator::ReverseGeocode(ReverseRequest request, IPropertySet** out) {
  if (!request.location) return FailWithoutRequest(E_INVALIDARG);
  if (!out) return FailWithoutRequest(E_POINTER);
  *out = nullptr;
  // Clears what an earlier call on this thread left, so that an old reason is not reported with
  // this result.
  SetErrorInfo(nullptr);
  return InTurn([&] {
    Check(EnsureInitialized());
    if (request.options) {
      GetPropertyAsBool(request.options, u"forStorage", &request.for_storage);
      Variant type;
      if (Succeeded(request.options->GetProperty(u"addrType", type.Out())) &&
          type.Kind() != VT_BSTR) {
        request.intersection = type.Get().boolVal;
      } else if (IsIntersection(request.options)) {
        // Other texts leave the flag as the entry point set it.
        request.intersection = VARIANT_TRUE;
      }
    }
    LocationTest is_near;
    ChosenParticipants chosen = SelectParticipants(request.options, &is_near);
    // Participants with addresses come first, and both groups keep their order. The loop relies on
    // it: it stops at the first participant without addresses once an address is found.
    std::ranges::stable_partition(
        chosen, [](const ChosenParticipant& each) { return each.participant->knows_addresses; });
    ComPtr<IPoint> place;  // as the answers have theirs
    // Project changes a point in place, so the caller's point is cloned first.
    Check(CloneAs(request.location, place.Out()));
    Check(place->Project(setup_.reference.Get()));
    ComPtr<IPropertySet> nearest;
    double distance = std::numeric_limits<double>::infinity();
    bool has_address = false;
    HRESULT unread = S_OK;  // the first participant that could not read its data
    ComPtr<IErrorInfo> reason;
    for (const ChosenParticipant& each : chosen) {
      const WL& participant = *each.participant;
      // A town or a code is near every house, and it is no crossing.
      if (!participant.knows_addresses && (has_address || request.intersection)) break;
      ComPtr<IPropertySet> answer;
      const HRESULT hr = AskForAddress(participant, request, is_near, answer.Out());
      // Once something has been found, such an answer no longer ends the request; the loop goes on
      // with what it has.
      if (EndsRequest(hr) && !nearest) return hr;
      // A locator shared between participants may answer for another one, and that answer is not
      // counted here.
      if (hr == S_OK && answer && participant.HasGiven(answer.Get())) {
        ComPtr<IPropertySet> address;
        Variant shape;
        Check(RebuildAddress(participant, answer.Get(), address.Out()));
        address->GetProperty(u"Shape", shape.Out());
        const double meters = MetersBetween(place.Get(), ObjectOf<IGeometry>(shape).Get());
        // The first answer is taken at any distance, a later one only if it is nearer. Between
        // places it must also lie in another state: after a place in "MN" at 500 m, one in
        // "Minnesota" at 300 m is passed over, one in "TX" at 300 m is taken. The negated
        // comparison also rejects a distance that is not a number.
        if (nearest && (!(meters < distance) || (!participant.knows_addresses &&
                                                 MayShareState(address.Get(), nearest.Get())))) {
          continue;
        }
        nearest = address;
        distance = meters;
        has_address = participant.knows_addresses;
        if (!(meters > kOneHouseMeters)) break;  // this is the place, or nobody can compare
      }
      // Other failures pass silently, and of the read failures only the first is kept.
      if (!IsReadFailure(hr) || Failed(unread)) continue;
      unread = ExplainFailure(hr, ParticipantHasFailed(participant, hr));
      // GetErrorInfo takes the reason off the thread, so that requests to later participants
      // cannot replace it; it is put back before the failure is returned.
      GetErrorInfo(reason.Out());
    }
    // An address found outranks a participant that could not be read.
    if (nearest) return nearest.CopyTo(out);
    if (Failed(unread)) {
      SetErrorInfo(reason.Get());
      return unread;
    }
    return ExplainFailure(E_FAIL, Sentence(ModuleMessage(kNothingNearMessage)));
  });
}

// Leaves the location test unset, so AskForAddress asks each chosen participant without regard to
// where the point lies.
ChosenParticipants CompositeLocator::SelectParticipants(IPropertySet* options, LocationTest*) {
  return ParticipantsForRequest(options);
}

// S_FALSE means that the participant was not asked, as the point is not near its data.
HRESULT CompositeLocator::AskForAddress(const WL& participant, const ReverseRequest& request,
                                        const LocationTest& is_near, IPropertySet** out) {
  const auto reverse = participant.locator.As<IReverseGeocoding>();
  if (!reverse) return E_NOINTERFACE;
  ComPtr<IPoint> location;
  HRESULT hr = CloneAs(request.location, location.Out());
  // Each participant gets its own copy of the point, in its own spatial reference.
  if (Succeeded(hr)) hr = location->Project(participant.spatial_reference.Get());
  if (Failed(hr)) return hr;
  if (is_near && !is_near(participant, location.Get())) return S_FALSE;
  if (request.options) {
    // A locator without this interface gets the plain request below, where only the search
    // distance of the options still reaches it.
    if (const auto with_options = reverse.As<IReverseGeocoding2>()) {
      return with_options->ReverseGeocodeWithOptions(location.Get(), request.options, out);
    }
  }
  const auto ask = [&] {
    const auto for_storage = reverse.As<IReverseGeocodingImpl>();
    return request.for_storage && for_storage
               ? for_storage->ReverseGeocodeImpl(location.Get(), request.intersection, out)
               : reverse->ReverseGeocode(location.Get(), request.intersection, out);
  };
  double distance;
  const auto settings = reverse.As<IReverseGeocodingProperties>();
  // Without a distance to hand over, or an interface to take it, the locator's own settings apply.
  if (!request.options || !settings ||
      Failed(GetPropertyAsDouble(request.options, u"searchDistance", &distance))) {
    return ask();
  }
  double own_distance;
  int32_t own_units;
  // The locator's own distance and units are noted before they are overwritten for this one
  // request. Only those that could be read are put back.
  const bool has_distance = Succeeded(settings->GetReverseDistance(&own_distance));
  const bool has_units = Succeeded(settings->GetReverseDistanceUnits(&own_units));
  settings->SetReverseDistance(distance);
  settings->SetReverseDistanceUnits(static_cast<int32_t>(DistanceUnit::kMeters));
  // The result is kept while the settings are restored, whose own results are ignored.
  hr = ask();
  if (has_distance) settings->SetReverseDistance(own_distance);
  if (has_units) settings->SetReverseDistanceUnits(own_units);
  return hr;
}

// Builds a new set with the composite's field names and leaves out other fields of the answer.
HRESULT CompositeLocator::RebuildAddress(const WL& participant, IPropertySet* answer,
                                         IPropertySet** out) const {
  const ComPtr<IPropertySet> address = NewPropertySet();
  const auto value_of = [&](const char16_t* name) {
    Variant value;
    answer->GetProperty(name, value.Out());
    return value;
  };
  const Variant shape = value_of(u"Shape");
  if (shape.Kind() == VT_UNKNOWN) {
    if (const auto geometry = ObjectOf<IGeometry>(shape)) {
      // Projects the answer's own geometry in place, so that distances are measured in the
      // composite's reference.
      Check(geometry->Project(setup_.reference.Get()));
    }
    Check(address->SetProperty(u"Shape", shape));
  }
  // The input map is read from the composite's name to the participant's: with "Address" mapped to
  // "Street", the answer's "Street" becomes "Address".
  for (const InputName& input : setup_.inputs) {
    Check(address->SetProperty(input.name.c_str(),
                               value_of(participant.input_map.Lookup(input.name.c_str()))));
  }
  for (const ReverseOutput& output : reverse_outputs_) {
    // A null value marks a field to copy from the answer under the same name; another value is a
    // constant written to each address.
    const bool is_copied = output.value.Kind() == VT_NULL;
    Check(address->SetProperty(output.name.c_str(),
                               is_copied ? value_of(output.name.c_str()) : output.value));
  }
  for (const char16_t* name : {u"Loc_name", u"Match_addr"}) {
    Variant value;
    // Unlike the fields above, these two are left out when the answer lacks them.
    if (Failed(answer->GetProperty(name, value.Out()))) continue;
    Check(address->SetProperty(name, value));
  }
  if (!participant.flags.use_directly) PrefixLocatorName(participant.name, address.Get());
  return address.CopyTo(out);
}

}  // namespace Vrel
