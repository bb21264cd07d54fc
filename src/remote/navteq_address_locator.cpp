/*
 * Turns an address into the URL query of a web service and the XML answer into candidates, and a
 * position into its address. RequestCandidates and RequestAddress each build a query, send it
 * through Ask and read the answer with ReadAnswer. The tables tell the base class which
 * properties, inputs and fields belong to this service. The base class makes sure that a
 * connection is open before it calls either method, and turns exceptions thrown here into result
 * codes.
 */
#include "remote/navteq_address_locator.h"

#include <algorithm>

#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/xml/xml.h"
#include "platform/com/failure.h"
#include "remote/web_service_client.h"

namespace Vrel {

namespace {

// A text row without a third value has to be present, or SetProperties fails; an empty third value
// still is a default. So "ServerCredential" may be empty but not missing, while a missing
// "InColumns" reads as the empty text.
constexpr RemoteSettingDef kSettings[] = {
    {u"ServerConnectionURL", &RemoteSettings::url},
    {u"ServerCredential", &RemoteSettings::credential},
    {u"FindServiceName", &RemoteSettings::service_name},
    {u"ReverseGeocodingServiceName", &RemoteSettings::reverse_name, u"reversegeocode.xml"},
    {u"UICLSID", &RemoteSettings::user_interface},
    {u"LocatorWorkspaceString", &RemoteSettings::workspace},
    {u"InColumns", &RemoteSettings::in_columns, u""},
    {u"OutColumns", &RemoteSettings::out_columns, u""},
    {u"RequestTimeout", &RemoteSettings::timeout},
};

constexpr RemoteService kService{
    .clsid = kNAVTEQAddressLocatorClass,
    .source = u"\"vrelLocation.NAVTEQAddressLocator\"",
    .inputs = NAVTEQInputFields,
    .candidate_fields = NAVTEQResponseFields,
    .settings = kSettings,
    .converts_texts = false,
};

// The inputs that an address has, in the order of their table; those with one parameter joined by
// blanks.
String MakeQuery(IPropertySet* address) {
  std::vector<std::pair<std::u16string_view, String>> parameters;
  for (const InputFieldDef& row : NAVTEQInputFields) {
    Variant value;
    if (!row.is_in_query || (Failed(address->GetProperty(row.name, value.Out())) &&
                             Failed(address->GetProperty(row.alias, value.Out())))) {
      continue;
    }
    const String text = VariantToText(value);
    // Rows that share a parameter and hold "12" and "Main St" become one pair with "12 Main St",
    // which stays at the place of the first row.
    const auto same = std::ranges::find(parameters, row.parameter,
                                        &std::pair<std::u16string_view, String>::first);
    if (same == parameters.end()) {
      parameters.emplace_back(row.parameter, text);
    } else {
      same->second += u' ' + text;
    }
  }
  String query;
  for (const auto& [name, text] : parameters) AppendQueryPair(name, text, &query);
  return query;
}

// "&bbox=" with the upper left and the lower right corner.
String MakeBox(IEnvelope* extent) {
  double x_min, y_min, x_max, y_max;
  Check(extent->GetBounds(&x_min, &y_min, &x_max, &y_max));
  // Only a box that begins at 180 or beyond is moved: 190 to 200 becomes -170 to -160. The limits
  // below then apply to the moved values; a y_max of 95 goes out as 90.
  if (x_min >= 180) {  // written from 0 to 360
    x_min -= 360;
    x_max -= 360;
  }
  return Format("&bbox=%f,%f;%f,%f", std::max(x_min, -180.0), std::min(y_max, 90.0),
                std::min(x_max, 180.0), std::max(y_min, -90.0));
}

}  // namespace

NAVTEQAddressLocator::NAVTEQAddressLocator(IUnknown* outer)
    : RemoteLocator(outer, kService, std::make_shared<RemoteSettings>()) {}

ComPtr<RemoteLocator> NAVTEQAddressLocator::Copy() const {
  const auto copy = MakeObject<NAVTEQAddressLocator>(*this);
  Check(copy->SetDisplayName(nullptr));  // a copy shows its name
  return ComPtr<RemoteLocator>(copy.Get());
}

String NAVTEQAddressLocator::Ask(const String& service_name, const String& query) {
  const String& token = settings().credential;
  return Fetch(settings().url, service_name, token.empty() ? query : query + u"&token=" + token);
}

Candidates NAVTEQAddressLocator::RequestCandidates(IPropertySet* address, bool) {
  const ComPtr<IEnvelope> extent = GetSearchExtent(address);
  String query = MakeQuery(address);
  // Tested before the box is added, since a box alone asks for nothing; an address without usable
  // inputs costs no request.
  if (query.empty()) return {};
  if (extent) query += MakeBox(extent.Get());
  return ReadAnswer(Ask(settings().service_name, query), extent.Get());
}

Candidates NAVTEQAddressLocator::ReadAnswer(const String& text, IEnvelope* extent) const {
  const ComPtr<IXMLDOMDocument> document = ReadXmlAnswer(text);
  if (!document) return {};
  ComPtr<IXMLDOMNode> node = document.As<IXMLDOMNode>(), child;
  // Each round goes one level down. A missing level means no results; several elements of one name
  // are an error, as it would be open which to follow.
  for (const char16_t* name : {u"ns2:Search", u"Response", u"View"}) {
    if (const HRESULT hr = FindChildElement(node.Get(), name, child.Out()); Failed(hr)) {
      throw StatusError{
          FailWith(hr, u"The answer of the web service has several elements %s.", Sentence(name))};
    }
    if (!child) return {};
    node = std::move(child);
  }
  Check(FindChildElement(node.Get(), u"Result", child.Out(), /*unique=*/false));
  CSearchExtent wanted;
  wanted.SetGeometry(extent);
  return ReadNAVTEQResults(std::move(child), wanted, degrees());
}

ComPtr<IPropertySet> NAVTEQAddressLocator::RequestAddress(double longitude, double latitude) {
  // The query takes the latitude first, the parameters the longitude: 13.4 and 52.5 give
  // "prox=52.500000,13.400000".
  const String query = Format("prox=%f,%f&mode=retrieveAddresses", latitude, longitude);
  const Candidates found = ReadAnswer(Ask(settings().reverse_name, query), nullptr);
  if (found.empty()) return nullptr;
  const ComPtr<IPropertySet>& address = found[0];
  String number, street;
  GetPropertyAsString(address.Get(), u"AddNum", &number);
  GetPropertyAsString(address.Get(), u"StName", &street);
  const char16_t* between = number.empty() || street.empty() ? u"" : u", ";
  if (const String line = number + between + street; !line.empty()) {
    Check(address->SetProperty(u"Address", Variant(line)));
  }
  // Has to follow the composing of "Address", which needs "AddNum" and "StName". The results are
  // ignored, so a field that the answer lacked is no failure.
  for (const char16_t* name :
       {u"Score", u"Match_type", u"Addr_type", u"Status", u"X", u"DisplayX", u"Y", u"DisplayY",
        u"Xmin", u"Ymin", u"Xmax", u"Ymax", u"StName", u"AddNum"}) {
    address->RemoveProperty(name);
  }
  return address;
}

}  // namespace Vrel
