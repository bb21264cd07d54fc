// One address, one place, one beginning of an address.

#include "commands.h"
#include "extent.h"
#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/distance_unit.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/reverse_geocoding_properties.h"
#include "interfaces/locators/single_line_address_input.h"
#include "library.h"
#include "platform/geometry/geometry.h"

namespace Host {

namespace {

constexpr HRESULT kNothingNear = static_cast<HRESULT>(0x80040217);

// A request with a whole address in one line. A classic locator takes it as its first field.
ComPtr<IPropertySet> OneLine(ILocator* locator, const std::string& text) {
  const ComPtr<ILocator> asked(locator);
  ComPtr<IField> field;
  BString name;
  if (const auto input = asked.As<ISingleLineAddressInput>()) {
    Must(input->GetSingleLineAddressField(field.Out()), "This locator cannot be opened");
  } else if (const auto inputs = asked.As<IAddressInputs>()) {
    ComPtr<IFields> fields;
    Must(inputs->GetAddressFields(fields.Out()), "This locator cannot be opened");
    Must(fields->GetField(0, field.Out()), "This locator takes no address");
  } else {
    throw Trouble("This locator takes no address");
  }
  Must(field->GetName(name.Out()), "The field for an address in one line has no name");
  const ComPtr<IPropertySet> request = NewPropertySet();
  request->SetProperty(name.c_str(), Variant(ToWide(text)));
  return request;
}

template <class Face>
ComPtr<Face> Ask(ILocator* locator, const char* what) {
  const ComPtr<Face> face = ComPtr<ILocator>(locator).As<Face>();
  if (!face) throw Trouble(std::string("This locator cannot ") + what);
  return face;
}

// Classic locators, and some services, tell the address of a place by the fields that they ask for.
std::string AddressOf(IPropertySet* answer) {
  std::string address = TextOf(answer, u"Match_addr");
  if (!address.empty()) return address;
  for (const char16_t* name : {u"Address", u"Street", u"Zone"}) {
    const std::string text = TextOf(answer, name);
    if (!text.empty()) Append(&address, text, ", ");
  }
  return address;
}

// A service that does not answer looks like one that has found nothing: only the log can tell.
void PrintNothing(const std::string& sentence, ILocator* locator) {
  ComPtr<IPropertySet> settings;
  if (const auto stored = ComPtr<ILocator>(locator).As<ILocatorImpl>()) {
    stored->GetProperties(settings.Out());
  }
  const bool asks_service = !TextOf(settings.Get(), u"ServerConnectionURL").empty() ||
                            !TextOf(settings.Get(), u"GeocodingServicesConnectionURL").empty();
  Print(sentence);
  if (!asks_service) return;
  Print(
      "The service may not have answered: LOCATION_VERBOSE=1 and LOCATION_ERRLOG=FILE write down "
      "what it said.");
}

// How far a locator looks for an address, as in " within 100 meters"; empty where it does not tell, and for
// one that asks others, each of which may look farther.
std::string Reach(ILocator* locator) {
  const auto settings = ComPtr<ILocator>(locator).As<IReverseGeocodingProperties>();
  double distance = 0;
  int32_t units = 0;  // all shipped locators have meters
  if (!settings || settings.As<ICompositeLocator>() ||
      Failed(settings->GetReverseDistance(&distance)) ||
      Failed(settings->GetReverseDistanceUnits(&units)) || distance <= 0 ||
      units != static_cast<int32_t>(DistanceUnit::kMeters)) {
    return "";
  }
  return " within " + ToUtf8(ValueToUSString(distance)) + " meters";
}

// The second line shows that the first one, which a locator's maker has chosen, is an answer and no advice.
void PrintAnswer(IPropertySet* answer) {
  Print(AddressOf(answer));
  Variant shape;
  answer->GetProperty(u"Shape", shape.Out());
  const ComPtr<IPoint> point =
      shape.Kind() == VT_UNKNOWN ? QueryFor<IPoint>(shape.Get().punkVal) : nullptr;
  double x = 0, y = 0;
  if (point) {  // in degrees, as "reverse" takes them
    Must(point->Project(MakeSpatialReference(kWgs84Text).Get()),
         "The place of this address cannot be told in degrees");
  }
  const bool has_place = point && point->GetXY(&x, &y) == S_OK;
  std::string line = has_place ? ToUtf8(Format("%.6f %.6f", x, y)) : "answered without a place";
  for (const char16_t* name : {u"Addr_type", u"Status", u"Score"}) {
    const std::string text = TextOf(answer, name);
    if (!text.empty()) line += "  " + ToUtf8(name) + ' ' + text;
  }
  PrintBelow(line);
}

}  // namespace

Status Find(const std::string& path, const std::string& text, bool all) {
  const ComPtr<ILocator> locator = OpenLocator(path);
  const ComPtr<IPropertySet> request = OneLine(locator.Get(), text);
  const std::string sentence = "The locator " + path + " cannot search";
  std::vector<ComPtr<IPropertySet>> found;
  ComPtr<IPropertySet> match;
  if (all) {
    ComPtr<IArray> candidates;
    Must(Ask<IAddressCandidates>(locator.Get(), "list candidates")
             ->FindCandidates(request.Get(), candidates.Out()),
         sentence);
    found = SetsIn(candidates.Get());
  } else {
    Must(Ask<IAddressGeocoding>(locator.Get(), "find addresses")
             ->GeocodeAddress(request.Get(), match.Out()),
         sentence);
    if (TextOf(match.Get(), u"Status") != "U") found = {match};
  }
  for (const ComPtr<IPropertySet>& each : found) PrintAnswer(each.Get());
  if (found.empty()) PrintNothing("No match.", locator.Get());
  if (TextOf(match.Get(), u"Timeout_expired") == "True") {
    Print("The search ended at its time limit (SearchTimeout): there may be a better answer.");
  }
  return found.empty() ? kNothingFound : kFound;
}

Status Reverse(const std::string& path, double lon, double lat) {
  const ComPtr<ILocator> locator = OpenLocator(path);
  const ComPtr<IPoint> point = MakePoint(lon, lat, MakeSpatialReference(kWgs84Text).Get());
  ComPtr<IPropertySet> address;
  HRESULT hr = Ask<IReverseGeocoding>(locator.Get(), "tell the address of a place")
                   ->ReverseGeocode(point.Get(), VARIANT_FALSE, address.Out());
  // A locator that asks others says the same when none has an answer and when one cannot be opened.
  if (hr == E_FAIL && locator.As<ICompositeLocator>()) {
    hr = locator.As<IAddressGeocoding>()->CheckLocatorValid();
    if (Succeeded(hr)) hr = kNothingNear;
  }
  if (hr == kNothingNear || hr == S_FALSE) {
    PrintNothing("Nothing near " + PlaceText(lon, lat) + Reach(locator.Get()) + ".", locator.Get());
    return kNothingFound;
  }
  Must(hr, "The locator " + path + " cannot search");
  PrintAnswer(address.Get());
  return kFound;
}

Status Suggest(const std::string& path, const std::string& text) {
  const ComPtr<ILocator> locator = OpenLocator(path);
  const ComPtr<IPropertySet> request = NewPropertySet();
  request->SetProperty(u"text", Variant(ToWide(text)));
  const std::string sentence = "The locator " + path + " cannot suggest";
  ComPtr<IArray> rows;
  const auto completer = locator.As<ICompleter>();
  const HRESULT hr = completer ? completer->Suggest(request.Get(), rows.Out()) : E_NOTIMPL;
  if (hr == E_NOTIMPL) {
    // One that cannot be used has no suggestions either.
    if (const auto geocoding = locator.As<IAddressGeocoding>()) {
      Must(geocoding->CheckLocatorValid(), sentence);
    }
    throw Trouble(sentence + (locator.As<ICompositeLocator>()
                                  ? ": make those that it asks with --suggestions, and combine "
                                    "them without --broker"
                                  : ": make one with --suggestions"));
  }
  Must(hr, sentence);
  const std::vector<ComPtr<IPropertySet>> found = SetsIn(rows.Get());
  // What a locator's maker has chosen is marked as a row: it could look like advice of this program.
  for (const ComPtr<IPropertySet>& row : found) Print("- " + TextOf(row.Get(), u"Text"));
  if (!found.empty()) return kFound;
  Print("No suggestions.");
  return kNothingFound;
}

}  // namespace Host
