/*
 * Turns an address into a query for a geocoding service and the XML answer into candidates, then
 * keeps those that lie in the city found in the address; a point becomes an address in a similar
 * way. CompleteSettings builds the record of connection, scores and city divisions that later
 * requests read. Copies of a locator share that record, so a change builds a new one and puts it
 * in place of the old. Two flags select among three service versions, which differ in the
 * parameters sent and in whether a known city is required.
 */
#include "remote/tarnwell_address_locator.h"

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "module/diag/locator_log.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "module/workspaces/metadata.h"
#include "module/xml/xml.h"
#include "platform/com/failure.h"
#include "platform/data/metadata.h"
#include "remote/divisions.h"
#include "remote/web_service_client.h"

namespace Vrel {

namespace {

// A missing map URL or map credential passes here as an empty text, since only version 100 uses
// the map service; CompleteSettings checks them for that version.
constexpr RemoteSettingDef kSettings[] = {
    {u"GeocodingServicesConnectionURL", &RemoteSettings::url},
    {u"MapServiceConnectionURL", &RemoteSettings::map_url, u""},
    {u"GeocodingCredential", &RemoteSettings::credential},
    {u"ReverseGeocodingCredential", &RemoteSettings::reverse_credential},
    {u"MapCredential", &RemoteSettings::map_credential, u""},
    {u"GeocodingServiceName", &RemoteSettings::service_name, u"single"},
    {u"ReverseGeocodingServiceName", &RemoteSettings::reverse_name, u"reverse"},
    {u"UICLSID", &RemoteSettings::user_interface},
    {u"LocatorWorkspaceString", &RemoteSettings::workspace},
    {u"InColumns", &RemoteSettings::in_columns, u""},
    {u"OutColumns", &RemoteSettings::out_columns, u""},
    {u"RequestTimeout", &RemoteSettings::timeout},
    {u"Referer", &RemoteSettings::referer, u""},
    {u"UseService_1.0", &RemoteSettings::uses_version_100},
    {u"UseService_2.1", &RemoteSettings::uses_version_210},
};

// The base keeps a reference to this, so it must outlive the locators. The tables for reverse
// answers are not part of it: RequestAddress reads them itself.
constexpr RemoteService kService{
    .clsid = kTarnwellAddressLocatorClass,
    .source = u"\"vrelLocation.TarnwellAddressLocator\"",
    .inputs = TarnwellInputFields,
    .candidate_fields = ForwardResponseFields,
    .settings = kSettings,
    .converts_texts = true,
};

// These names are not in kSettings because their values go into the scoring rules, not into a
// field of RemoteSettings. CompleteSettings reads them and SaveMore writes them.
constexpr char16_t kRecalculate[] = u"RecalculateScore", kMapping[] = u"ScoreMapping";
constexpr char16_t kMatchScore[] = u"MinimumMatchScore",
                   kCandidateScore[] = u"MinimumCandidateScore";

// The divisions are empty but never null here: requests dereference them without a test.
std::shared_ptr<const TarnwellSettings> FirstSettings() {
  const auto settings = std::make_shared<TarnwellSettings>();
  settings->divisions = std::make_shared<Divisions>();
  return settings;
}

// The document that the workspace keeps for the locator, null when there is none. A locator without
// a name was not stored yet.
ComPtr<IXMLDOMDocument> ReadMetadata(ILocatorWorkspaceName* workspace_name, const String& name) {
  ComPtr<ILocatorWorkspace> workspace;
  // The workspace is opened before the name is looked at, so one that cannot be opened is a
  // failure even for a locator without a name.
  Check(OpenName(workspace_name, workspace.Out()));
  if (name.empty()) return nullptr;
  ComPtr<IXMLDOMDocument> document;
  const HRESULT hr =
      LocatorMetadata::Read(workspace.As<ILocatorWorkspaceImpl>().Get(), name, document.Out());
  // Missing metadata is a normal case and leaves the document null; other failures are passed on.
  if (hr != kNoMetadata) Check(hr);
  return document;
}

// ---- Requests ----------------------------------------------------------------------------------

// What an address says: its single line, else country, city and street run together.
String AddressText(IPropertySet* address, bool* is_single_line) {
  const auto read = [&](const InputFieldDef& input, Variant* value) {
    return address->GetProperty(input.name, value->Out()) == S_OK ||
           address->GetProperty(input.alias, value->Out()) == S_OK;
  };
  // Row numbers in TarnwellInputFields. They must follow when rows of that table are added or
  // moved.
  constexpr int kSingleLine = 0, kAddress = 1, kCity = 3, kCountry = 8;
  // An empty or null value counts as no single line, so the separate inputs are used. A value of
  // another kind that is no text still counts as one, with an empty text.
  Variant value;
  *is_single_line = read(TarnwellInputFields[kSingleLine], &value) && value.Kind() > VT_NULL;
  if (*is_single_line) return String(value.Kind() == VT_BSTR ? ToText(value) : String());
  String text;
  // From the largest unit to the smallest, without separators, as Chinese addresses are written:
  // 中国, 苏州市 and 人民路1号 give "中国苏州市人民路1号".
  for (const int input : {kCountry, kCity, kAddress}) {
    if (read(TarnwellInputFields[input], &value) && value.Kind() == VT_BSTR) text += ToText(value);
  }
  return text;
}

// ---- The city of a candidate -------------------------------------------------------------------

constexpr std::u16string_view kCityEnd = u"市", kDivisionEnds = u"市县州旗", kLowerEnds = u"县州旗";

// The part of a matched address in which its city should stand: "江苏省苏州" of "江苏省苏州市" and
// "辉南县" of "通化市辉南县".
std::u16string_view CityPart(std::u16string_view address) {
  std::vector<std::u16string_view> words;
  SplitTokens(address, kCityEnd, /*drop_separators=*/true, &words);
  if (words.empty()) return {};
  // With three or more parts a city stands below a city: "江苏省苏州市昆山市玉山镇" gives 江苏省苏州, 昆山 and 玉山镇,
  // and 昆山 is taken.
  bool is_second = words.size() > 2;
  if (words.size() == 2) {
    for (const char16_t end : kLowerEnds) {
      const size_t at = address.find(end);
      // The lower unit counts only behind 市. In "通化市辉南县" 县 is at 5 and 市 at 2, so the second part
      // is taken; in "江苏省苏州市人民路" 州 is at 4 and 市 at 5, so the first part stays.
      is_second = is_second || (at != address.npos && at > address.find(kCityEnd));
    }
  }
  return words[is_second];
}

// Whether a candidate lies in the city. When it lacks the city's whole name, the last unit of
// `city` is removed, for this candidate and all later ones.
bool LiesIn(String* city, IPropertySet* candidate) {
  Variant value;
  if (candidate->GetProperty(u"City", value.Out()) != S_OK || value.Kind() != VT_BSTR) {
    throw StatusError{FailWith(E_FAIL, u"The web service gives a result without a city.")};
  }
  const std::u16string_view name = ViewOfText(value.Get().bstrVal);
  // An empty city is found in every name, so a request without a known city loses no candidates
  // here.
  if (name.find(*city) != name.npos) return true;
  if (*city == u"吉林乌拉" && name == u"吉林市") return true;  // two names of one city

  Variant address;
  if (candidate->GetProperty(u"Match_addr", address.Out()) != S_OK) {
    throw StatusError{FailWith(E_FAIL, u"The web service gives a result without an address.")};
  }
  // CityPart cuts off 市, so "苏州市" would never be found in "江苏省苏州", but "苏州" is. A city of one
  // letter is left alone, as an empty text would match every address.
  if (city->size() > 1 && kDivisionEnds.find(city->back()) != kDivisionEnds.npos) city->pop_back();
  const String text = ToText(address);
  return CityPart(text).find(*city) != text.npos;
}

// ---- Answers -----------------------------------------------------------------------------------

// The element "GeocodeResponse"; null when the answer has none.
ComPtr<IXMLDOMNode> ResponseOf(const String& answer) {
  ComPtr<IXMLDOMNode> response;
  // Both callers take null as nothing found, not as a failure.
  if (const ComPtr<IXMLDOMDocument> document = ReadXmlAnswer(answer)) {
    Check(FindChildElement(document.Get(), u"GeocodeResponse", response.Out()));
  }
  return response;
}

// What stands behind the marker; empty without it.
std::u16string_view Behind(std::u16string_view text, std::u16string_view marker) {
  // A missing marker gives an empty text, in which the next marker is missing too, so nested calls
  // need only one test at the end.
  const size_t at = text.find(marker);
  return at == text.npos ? std::u16string_view() : text.substr(at + marker.size());
}

}  // namespace

TarnwellAddressLocator::TarnwellAddressLocator(IUnknown* outer)
    : RemoteLocator(outer, kService, FirstSettings()) {}

ComPtr<RemoteLocator> TarnwellAddressLocator::Copy() const {
  return ComPtr<RemoteLocator>(MakeObject<TarnwellAddressLocator>(*this));
}

// ---- Settings ----------------------------------------------------------------------------------

std::shared_ptr<const RemoteSettings> TarnwellAddressLocator::CompleteSettings(
    RemoteSettings read, IPropertySet* properties) const {
  // Scores, rules and divisions that the properties do not name keep their values.
  const auto settings = std::make_shared<TarnwellSettings>(Own());
  // Replaces only the base part of the copy; what TarnwellSettings adds to it stays.
  static_cast<RemoteSettings&>(*settings) = std::move(read);
  Variant value;
  // Version 100 needs the map service to learn the city code of a point. The table lets both
  // properties be absent, so their presence is checked here.
  if (settings->uses_version_100) {
    for (const char16_t* name : {u"MapCredential", u"MapServiceConnectionURL"}) {
      Check(properties->GetProperty(name, value.Out()));
    }
  }
  // Remembers whether the property was given, so that SaveMore writes it only then.
  settings->has_recalculate =
      Succeeded(GetPropertyAsBool(properties, kRecalculate, &settings->scoring.recalculates, true));
  const auto read_score = [&](const char16_t* name, int32_t* score) {
    String text;
    std::u16string_view rest;
    if (Failed(GetPropertyAsString(properties, name, &text))) return;
    // What follows the number may only be blanks: "80 " is accepted, "80%" and "101" are not.
    const int32_t read = ToNumber<int32_t>(text, &rest);
    if (text.empty() || !Trim(rest).empty() || read < 0 || read > 100) {
      throw StatusError{FailWith(E_INVALIDARG, u"%s is no number from 0 to 100.", name)};
    }
    *score = read;
  };
  read_score(kMatchScore, &settings->scoring.minimum_match_score);
  read_score(kCandidateScore, &settings->scoring.minimum_candidate_score);
  // Read after the plain scores, so that a minimum among the rules wins over
  // MinimumCandidateScore.
  if (properties->GetProperty(kMapping, value.Out()) == S_OK) {
    // A locator file cannot tell one text from a list of one.
    if (Failed(GetPropertyStrings(properties, kMapping, &settings->score_mapping))) {
      throw StatusError{E_INVALIDARG};
    }
    Check(settings->scoring.SetMapping(settings->score_mapping));
  }
  // Without stored metadata the divisions stay as they were.
  if (const auto metadata = ReadMetadata(workspace_name_.Get(), name_)) {
    Check(LoadDivisions(metadata.Get(), &settings->divisions));
  }
  if (!name_.empty() && !settings->uses_version_210 && settings->divisions->codes.empty()) {
    LocatorLog(
        u"The locator %s has no cities in its file %s.loc.xml, and asks only for addresses whose "
        u"city is known: it finds none.\n",
        name_, name_);
  }
  return settings;
}

void TarnwellAddressLocator::SaveMore(IPropertySet* properties) const {
  const TarnwellScoring& scoring = Own().scoring;
  if (Own().has_recalculate) {
    Check(properties->SetProperty(kRecalculate, Variant(scoring.recalculates)));
  }
  Check(properties->SetProperty(kMatchScore, Variant(scoring.minimum_match_score)));
  // The rules get the current minimum if they held one before: setting the saved properties again,
  // as composites do, must not bring an older minimum back.
  StringArray mapping = Own().score_mapping;
  bool is_in_mapping = false;
  for (String& text : mapping) {
    std::vector<std::u16string_view> words;
    SplitTokens(text, u",", true, &words);
    // With a current minimum of 75, a rule "MinCandScore,60" is saved as "MinCandScore,75"; other
    // rules are saved unchanged.
    if (words[0] != u"MinCandScore") continue;
    text = Format("MinCandScore,%d", scoring.minimum_candidate_score);
    is_in_mapping = true;
  }
  if (!mapping.empty()) Check(properties->SetProperty(kMapping, StringArrayToSafeArray(mapping)));
  // The rule already carries the minimum, so the separate property is left out.
  if (is_in_mapping) return;
  Check(properties->SetProperty(kCandidateScore, Variant(scoring.minimum_candidate_score)));
}

// Version 100 wins when both flags are set; 230 is the version when neither is.
int32_t TarnwellAddressLocator::ServiceVersion() const {
  return settings().uses_version_100 ? 100 : settings().uses_version_210 ? 210 : 230;
}

namespace {

int32_t* FindScore(TarnwellScoring* scoring, const LocatorSetting& setting) {
  // Settings are told apart by address, not by content: a copy of the definition would not be
  // recognized.
  if (&setting == &settings::kMinimumMatchScore) return &scoring->minimum_match_score;
  if (&setting == &settings::kMinimumCandidateScore) return &scoring->minimum_candidate_score;
  return nullptr;
}

}  // namespace

HRESULT TarnwellAddressLocator::ReadSetting(const LocatorSetting& setting, Variant* out) {
  // A copy, because FindScore gives a pointer through which the score could be changed.
  TarnwellScoring scoring = Own().scoring;
  const int32_t* const score = FindScore(&scoring, setting);
  if (!score) return E_NOTIMPL;
  return out ? (*out = Variant(*score), S_OK) : E_POINTER;
}

HRESULT TarnwellAddressLocator::WriteSetting(const LocatorSetting& setting, const Variant& value) {
  // Clones may hold the current record, so the score is changed in a copy. Returning before
  // Replace leaves the locator as it was.
  const auto changed = std::make_shared<TarnwellSettings>(Own());
  int32_t* const score = FindScore(&changed->scoring, setting);
  if (!score) return E_NOTIMPL;
  if (value.Get().lVal < 0 || value.Get().lVal > 100) return E_INVALIDARG;
  *score = value.Get().lVal;
  Replace(changed);
  return S_OK;
}

// ---- From an address to candidates -------------------------------------------------------------

Candidates TarnwellAddressLocator::RequestCandidates(IPropertySet* address, bool for_match) {
  // These references point into the current settings and hold only while nothing calls Replace
  // during the request.
  const TarnwellScoring& scoring = Own().scoring;
  const Divisions& divisions = *Own().divisions;
  const int32_t version = ServiceVersion();
  const int32_t minimum = for_match ? scoring.minimum_match_score : scoring.minimum_candidate_score;

  bool is_single_line = false;
  const String text = AddressText(address, &is_single_line);
  String city = divisions.FindCityInText(text);
  // From version 230 on, an address without a known city is not sent. 北海道 is in Japan, but its
  // name begins like that of the Chinese city 北海.
  if (version >= 230 && (city.empty() || (is_single_line && text.starts_with(u"北海道"))))
    return {};

  String query;
  AppendQueryPair(u"queryStr", text, &query, u"'");
  if (query.empty()) return {};
  if (version == 100 && !city.empty()) query += u"&cityCode=" + divisions.GetCityCode(city);
  // When scores are recalculated the service must not filter by its own score, or it could drop
  // candidates that the new score would keep. The minimum is still handed to ReadTarnwellResults
  // below.
  if (minimum >= 1 && !scoring.recalculates) query += Format("&score=%d", minimum);
  if (version >= 230) query += u"&type=address";

  // The credential is part of the path: with credential K and the default name, the request goes
  // to the URL followed by "K/single?queryStr=…".
  const ComPtr<IXMLDOMNode> response = ResponseOf(
      Fetch(settings().url, settings().credential + u'/' + settings().service_name, query));
  if (!response) return {};
  ComPtr<IXMLDOMNode> result;
  Check(FindChildElement(response.Get(), u"result", result.Out(), /*unique=*/false));
  Variant box;
  CSearchExtent extent;
  // GetSearchExtent fails for a value that is no envelope. Testing first makes such a value count
  // as no extent.
  if (address->GetProperty(u"searchExtent", box.Out()) == S_OK && ObjectOf<IEnvelope>(box)) {
    extent.SetGeometry(GetSearchExtent(address).Get());
  }
  Candidates candidates = ReadTarnwellResults(
      std::move(result),
      {{ForwardResponseFields, kLastLeaf}, scoring, minimum, divisions, extent, degrees()});
  // Backwards, so that erasing does not move the candidates still to be tested. LiesIn may shorten
  // the city on the way, so the order also affects the result.
  for (size_t i = candidates.size(); i-- > 0;) {
    if (!LiesIn(&city, candidates[i].Get())) candidates.erase(candidates.begin() + i);
  }
  return candidates;
}

// ---- From a point to an address ----------------------------------------------------------------

String TarnwellAddressLocator::FetchCityCode(double longitude, double latitude) {
  const String answer =
      Fetch(settings().map_url, settings().map_credential + u"/City/MapServer/0/query",
            Format("geometry=%f,%f&geometryType=vrelGeometryPoint"
                   "&spatialRel=vrelSpatialRelWithin&f=json",
                   longitude, latitude));
  // The JSON is searched, not parsed: in "attributes":{"Name_CHN":"苏州市"} the text behind the last
  // marker starts at 苏 and ends before the next quote. The views point into the answer, which must
  // stay alive.
  const std::u16string_view name =
      Behind(Behind(Behind(answer, u"\"attributes\""), u"\"Name_CHN\""), u"\"");
  const size_t end = name.find(u'"');
  return end == name.npos ? String() : Own().divisions->GetCityCode(name.substr(0, end));
}

ComPtr<IPropertySet> TarnwellAddressLocator::RequestAddress(double longitude, double latitude) {
  String query = Format("lon=%f&lat=%f", longitude, latitude);
  // Only version 100 takes a city code, which costs a request to the map service first. When no
  // city is found the code is empty and the request is sent all the same.
  if (ServiceVersion() == 100) {
    query += u"&dist=500&type=0&citycode=" + FetchCityCode(longitude, latitude);
  } else {
    query += u"&dist=100&type=2";
  }
  const ComPtr<IXMLDOMNode> response = ResponseOf(
      Fetch(settings().url, settings().reverse_credential + u'/' + settings().reverse_name, query));
  if (!response) return nullptr;
  // The street, else the point of interest. A region is not near enough to be an address.
  for (const auto& fields : ReverseResponseFields) {
    // Neither a minimum score nor a search extent applies to a point.
    const Candidates found = ReadTarnwellResults(
        response,
        {{fields, kLastLeaf}, Own().scoring, 0, *Own().divisions, CSearchExtent(), degrees()});
    Variant value;
    // A block without an address text is passed over, even if it has a city or a position.
    if (found.empty() || found[0]->GetProperty(u"Address", value.Out()) != S_OK) continue;
    const ComPtr<IPropertySet>& address = found[0];
    // The value is copied to the new name before the old one is removed below.
    if (address->GetProperty(u"Country", value.Out()) == S_OK) {
      Check(address->SetProperty(u"CountryCode", value));
    }
    for (const char16_t* name : {u"Country", u"X", u"Y"}) Check(address->RemoveProperty(name));
    return address;
  }
  return nullptr;
}

}  // namespace Vrel
