// The text of a request: a whole address in one line, or the parts of one in several.
// Further lines may say where to look and for what.
#include "fuzz.h"
#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/intersection_geocoding.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/reverse_geocoding_properties.h"
#include "interfaces/locators/simple_standardization.h"
#include "interfaces/locators/single_line_address_input.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/geometry/geometry.h"

namespace Fuzz {

namespace {

// A locator of the town, opened once, with what is needed to ask it again and again.
struct Asked {
  ComPtr<ILocator> locator;
  StringArray fields;  // first the one for a whole address
  double seconds;      // its "SearchTimeout", or those of all that a composite asks, and one more
};

Asked Open(size_t choice) {
  // The last locator in kTown gets six seconds, each other one two.
  Asked asked{OpenLocator(choice), {}, choice + 1 < kTownSize ? 2.0 : 6.0};
  ComPtr<IFields> fields;
  Host::Must(asked.locator.As<IAddressInputs>()->GetAddressFields(fields.Out()), "No fields");
  int32_t count = 0;
  fields->GetCount(&count);
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    fields->GetField(i, field.Out());
    field->GetName(name.Out());
    asked.fields.push_back(name.Str());
  }
  const bool has_whole = static_cast<bool>(asked.locator.As<ISingleLineAddressInput>());
  // After this, fields[0] takes a whole address and the locator's own fields start at 1. Street
  // and City become Address, Street, City, or Street, Street, City for a locator that takes no
  // single line.
  asked.fields.insert(asked.fields.begin(), has_whole ? u"Address" : asked.fields[0]);
  return asked;
}

// Whatever these answer will do.
void AskOtherwise(const Asked& asked, const String& text, IPropertySet* request) {
  const Watch watch(asked.seconds);
  Variant place, distance;
  // A request with a location is only asked for the address there; the other two questions are for
  // requests without one.
  if (request->GetProperty(u"location", place.Out()) == S_OK) {
    const auto reverse = asked.locator.As<IReverseGeocoding>();
    const auto settings = asked.locator.As<IReverseGeocodingProperties>();
    ComPtr<IPropertySet> address;
    if (request->GetProperty(u"distance", distance.Out()) == S_OK) {
      // The members of the variants are read without a look at their type. This relies on
      // TakeProperties, which always sets "distance" as a double and "location" as an object.
      settings->SetReverseDistance(distance.Get().dblVal);
    }
    reverse->ReverseGeocode(QueryFor<IPoint>(place.Get().punkVal).Get(),
                            text.size() % 2 ? VARIANT_TRUE : VARIANT_FALSE, address.Out());
    return watch.Check("ReverseGeocode");
  }
  if (const auto crossings = asked.locator.As<IIntersectionGeocoding>()) {
    VARIANT_BOOL is_one;
    crossings->DetectIntersection(request, &is_one);
    watch.Check("DetectIntersection");
  }
  if (const auto parser = asked.locator.As<ISimpleStandardization>()) {
    // A new Watch, so that the time spent on crossings is not charged to this call.
    const Watch next(asked.seconds);
    ComPtr<IPropertySet> parts;
    parser->StandardizeAddress(text.c_str(), parts.Out());
    next.Check("StandardizeAddress");
  }
}

void Ask(const Input& input) {
  // Opened with the first input and kept for all later ones.
  static const std::vector<Asked> all = [] {
    std::vector<Asked> opened;
    for (size_t i = 0; i < kTownSize; ++i) opened.push_back(Open(i));
    return opened;
  }();
  const Asked& asked = all[input.choice];
  std::vector<String> lines = input.Lines();
  const ComPtr<IPropertySet> request = NewPropertySet();
  const bool may_fail = TakeProperties(&lines, 1, request.Get());
  // A single line goes to fields[0]; of several, line i goes to fields[i + 1], and lines beyond
  // the last field are dropped.
  for (size_t i = 0; i < lines.size() && i + 1 < asked.fields.size(); ++i) {
    request->SetProperty(asked.fields[lines.size() > 1 ? i + 1 : 0].c_str(), Variant(lines[i]));
  }
  // With seven locators, 'a' to 'g' geocode, and 'h' is the first locator again, asked here.
  if (input.second) return AskOtherwise(asked, lines[0], request.Get());
  const auto check = [&](const Watch& watch, const char* what, HRESULT hr) {
    // Once a property was taken from the text, a refusal is allowed and only the time counts.
    watch.Check(what, may_fail ? S_OK : hr);
  };
  {
    const Watch watch(asked.seconds);
    ComPtr<IPropertySet> match;
    check(watch, "GeocodeAddress",
          asked.locator.As<IAddressGeocoding>()->GeocodeAddress(request.Get(), match.Out()));
  }
  const Watch watch(asked.seconds);
  ComPtr<IArray> candidates;
  check(watch, "FindCandidates",
        asked.locator.As<IAddressCandidates>()->FindCandidates(request.Get(), candidates.Out()));
}

}  // namespace

}  // namespace Fuzz

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Fuzz::Ask(Fuzz::Input(data, size, Fuzz::kTownSize));
  return 0;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size,
                                          unsigned seed) {
  // Line ends are separators like blanks and commas, so words also wander between the fields of an
  // address.
  return Fuzz::MutateWords(data, size, max_size, seed, " ,\n");
}
