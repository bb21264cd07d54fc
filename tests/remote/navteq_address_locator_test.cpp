/*
 * Runs the locator against a test server that answers with prepared XML, and looks at both ends:
 * the path that arrived there and the properties that the caller gets back. RemoteLocators takes
 * the handler and opens the locator, which FindAll, Geocode and ReverseGeocode then drive. Where a
 * request must not be sent at all, the number of requests is compared before and after. The last
 * test needs no server, as it only asks the locator to describe its fields.
 */
#include "remote/navteq_address_locator.h"

#include "comma_locale.h"
#include "module/values/field_names.h"
#include "remote_test.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

TEST(NAVTEQAddressLocator, AsksForAnAddress) {
  // With a decimal comma, numbers formatted by the locale would run into the commas that separate
  // coordinates in the query. The assertion stops the test where the locale could not be set,
  // since it would prove nothing then.
  const CommaLocale german;
  ASSERT_TRUE(german.IsSet());
  RemoteLocators web([](const std::string&) { return HttpServer::Answer(200, Found({})); });
  const auto locator = web.OpenNAVTEQ();
  // A box is sent as left,top;right,bottom in degrees. The first one is cut to the whole world,
  // from -180 to 180 and 90 to -90. The second lies beyond 180 and moves by 360, so 190 becomes
  // -170 and 200 becomes -160. The third is in meters, and 1113194.907932736 of them are 10
  // degrees at the equator. Null values and ZIP4 do not reach the query, and the full address and
  // the address are joined by a space.
  const struct {
    std::vector<std::pair<const char16_t*, Variant>> address;
    const char* query;
  } cases[] = {
      {{{u"City", Variant(u"Bad \u00DClm")}, {u"Address", Variant(u"O'Brien Rd")}},
       "searchText=O%27Brien+Rd&City=Bad+%C3%9Clm"},
      {{{u"Address", Variant(u"x&token=y")}}, "searchText=x%26token%3Dy"},
      {{{u"Full Address", Variant(u"1 Elm")}, {u"Address", Variant(u"Ulm")}},
       "searchText=1+Elm+Ulm"},
      {{{u"ZIP", Variant(89073)}, {u"ZIP4", Variant(u"1")}, {u"City", Variant::Null()}},
       "PostalCode=89073"},
      {{{u"City", Variant(u"a")}, {u"searchExtent", Variant(NewBox(-200, -100, 200, 100))}},
       "City=a&bbox=-180.000000,90.000000;180.000000,-90.000000"},
      {{{u"City", Variant(u"a")}, {u"searchExtent", Variant(NewBox(190, 0, 200, 10))}},
       "City=a&bbox=-170.000000,10.000000;-160.000000,0.000000"},
      {{{u"City", Variant(u"a")},
        {u"searchExtent", Variant(NewBox(0, 0, 1113194.907932736, 0, u"EPSG:3857"))}},
       "City=a&bbox=0.000000,0.000000;10.000000,0.000000"},
  };
  for (const auto& each : cases) {
    const auto address = NewPropertySet();
    for (const auto& [name, value] : each.address) address->SetProperty(name, value);
    EXPECT_THAT(FindAll(locator.Get(), address.Get()), testing::IsEmpty());
    // The order of the parameters is that of the query and not of the properties: in the first
    // case City is set first but comes second.
    EXPECT_EQ("/find.xml?" + std::string(each.query) + "&token=s3cret", web.LastPath());
  }

  // Neither request may reach the server. The first has only a blank to search for, which is no
  // error; the second has a text where a box is needed and fails.
  const size_t asked = web.server.Requests().size();
  FindAll(locator.Get(), NewRequest({{u"City", u" "}}).Get());
  FindAll(locator.Get(), NewRequest({{u"City", u"a"}, {u"searchExtent", u"0 0 1 1"}}).Get(),
          E_FAIL);
  EXPECT_EQ(asked, web.server.Requests().size());
  // All the requests above went over one connection, so it has to be kept open between them.
  EXPECT_EQ(1u, web.server.ConnectionCount());
}

TEST(NAVTEQAddressLocator, GivesCandidatesAndAMatch) {
  RemoteLocators web([](const std::string& path) {
    // The address is part of the path, so an address with this word selects the empty answer.
    if (path.find("nothing") != path.npos) return HttpServer::Answer(200, Found({}));
    return HttpServer::Answer(200,
                              Found({{"Elm St, Ulm", 9.99, 48.4, "0.7"},
                                     {"Elm St, Bonn", 7.1, 50.7, "0.9"},
                                     {"Elm St, \xE5\x8C\x97\xE4\xBA\xAC", 116.4, 39.9, "0.9"}}));
  });
  const auto locator = web.OpenNAVTEQ();
  const auto address = NewRequest({{u"Address", u"Elm St"}});
  // Candidates keep the order of the answer: Ulm stays first although the others are rated higher.
  // The rating 0.7 becomes a score of 70.
  Candidates found = FindAll(locator.Get(), address.Get());
  ASSERT_EQ(3u, found.size());
  EXPECT_EQ(u"Elm St, Ulm", TextOf(found[0].Get(), u"Match_addr"));
  EXPECT_EQ(u"70", TextOf(found[0].Get(), u"Score"));
  EXPECT_EQ(u"-", TextOf(found[0].Get(), u"Status"));
  EXPECT_EQ(u"Elm St, \u5317\u4EAC", TextOf(found[2].Get(), u"Match_addr"));

  // Only those in the box, which is given in meters. The next request has none.
  address->SetProperty(u"searchExtent",
                       Variant(NewBox(0, 6000000, 1000000, 7000000, u"EPSG:3857")));
  // A million meters east are about 8.98 degrees, so Ulm at 9.99 is just outside, and Beijing far
  // off. Bonn at 7.1, 50.7 is inside, as the box runs from about 47.4 to 53.1 degrees north.
  found = FindAll(locator.Get(), address.Get());
  ASSERT_EQ(1u, found.size());
  EXPECT_EQ(u"Elm St, Bonn", TextOf(found[0].Get(), u"Match_addr"));
  address->RemoveProperty(u"searchExtent");
  EXPECT_EQ(3u, FindAll(locator.Get(), address.Get()).size());

  const auto geocoding = locator.As<IAddressGeocoding>();
  // The match is the first candidate of the answer and not the one with the highest score.
  const auto match = Geocode(geocoding.Get(), address.Get());
  EXPECT_EQ(u"Elm St, Ulm", TextOf(match.Get(), u"Match_addr"));
  EXPECT_EQ(u"M", TextOf(match.Get(), u"Status"));
  double x = 0, y = 0;
  ASSERT_TRUE(PointOf(match.Get()));
  PointOf(match.Get())->GetXY(&x, &y);
  EXPECT_EQ(9.99, x);
  EXPECT_EQ(48.4, y);

  // Without candidates there is still a result, with status U and a point that exists but is
  // empty, so callers need not expect null.
  const auto nothing = Geocode(geocoding.Get(), NewRequest({{u"Address", u"nothing"}}).Get());
  VARIANT_BOOL is_empty = VARIANT_FALSE;
  EXPECT_EQ(u"U", TextOf(nothing.Get(), u"Status"));
  ASSERT_TRUE(PointOf(nothing.Get()));
  EXPECT_EQ(S_OK, PointOf(nothing.Get())->IsEmpty(&is_empty));
  EXPECT_TRUE(is_empty);
}

TEST(NAVTEQAddressLocator, TellsTheAddressAtAPoint) {
  // The handler reads both variables at each request, which lets the test change the answer in
  // between. They are declared before `web` so that they outlive the server that refers to them.
  std::string more;
  bool is_there = true;
  RemoteLocators web([&](const std::string&) {
    if (!is_there) return HttpServer::Answer(200, "<html/>");
    return HttpServer::Answer(200, Found({{"Ulm", 10, 50, "1", more.c_str()}, {"Bonn", 7, 50}}));
  });
  const auto locator = web.OpenNAVTEQ();
  const auto reverse = locator.As<IReverseGeocoding>();
  // Checks the result and passes the address on even when that is S_FALSE, because the test looks
  // into it then too.
  const auto ask = [&](IPoint* point, HRESULT expected = S_OK) {
    ComPtr<IPropertySet> address;
    EXPECT_EQ(expected, reverse->ReverseGeocode(point, VARIANT_FALSE, address.Out()));
    return address;
  };
  // The box of an address asked before does not count.
  const auto elsewhere = NewRequest({{u"City", u"Bonn"}});
  // Neither Ulm at 10, 50 nor Bonn at 7, 50 lies in this box, hence no candidates. If the locator
  // kept the box, the questions below would lose Ulm as well.
  elsewhere->SetProperty(u"searchExtent", Variant(NewBox(0, 0, 1, 1)));
  EXPECT_TRUE(FindAll(locator.Get(), elsewhere.Get()).empty());

  // Latitude comes first in the query, so the point with x 10 and y 50 is sent as 50,10.
  const char kAsked[] =
      "/reversegeocode.xml?prox=50.000000,10.000000&mode=retrieveAddresses&token=s3cret";
  // The line is made of house number and street, joined by a comma only if both are there.
  const struct {
    const char* more;
    const char16_t* line;
  } cases[] = {
      {"<Address><HouseNumber>12</HouseNumber><Street>Main St</Street></Address>", u"12, Main St"},
      {"<Address><Street>Main St</Street></Address>", u"Main St"},
      {"", u"-"},
  };
  for (const auto& each : cases) {
    more = each.more;
    const auto address = ask(NewPoint(10, 50).Get());
    EXPECT_EQ(kAsked, web.LastPath());
    EXPECT_EQ(each.line, TextOf(address.Get(), u"Address"));
    EXPECT_EQ(u"Ulm", TextOf(address.Get(), u"Match_addr"));
    EXPECT_TRUE(PointOf(address.Get()));
    // Fields that belong to a search for an address and must not appear in the answer for a point.
    for (const char16_t* gone : {u"Score", u"X", u"Y", u"StName", u"AddNum", u"Status"}) {
      EXPECT_EQ(u"-", TextOf(address.Get(), gone)) << ToUtf8(gone);
    }
  }

  // The same place in meters. Rounded to six decimals the degrees are equal, so the path has to be
  // too.
  const auto in_meters = NewPoint(1113194.908, 6446275.841, u"EPSG:3857");
  ask(in_meters.Get());
  EXPECT_EQ(kAsked, web.LastPath());
  double x = 0, y = 0;
  in_meters->GetXY(&x, &y);
  // The conversion to degrees must not be done on the caller's own point.
  EXPECT_EQ(1113194.908, x);

  // The server now answers with a page that holds no results. That gives S_FALSE and an empty
  // property set, neither an error nor null.
  is_there = false;
  const auto nothing = ask(NewPoint(10, 50).Get(), S_FALSE);
  int32_t count = -1;
  EXPECT_EQ(S_OK, nothing->Count(&count));
  EXPECT_EQ(0, count);
  const size_t asked = web.server.Requests().size();
  // An empty point, and one so far out that it has no place in degrees, must fail before anything
  // is sent.
  ask(CreateObject<IPoint>(kPointClass).Get(), E_FAIL);
  ask(NewPoint(1e30, 1e30, u"EPSG:32632").Get(), E_FAIL);
  EXPECT_EQ(asked, web.server.Requests().size());
}

TEST(NAVTEQAddressLocator, DescribesItsFields) {
  const auto locator = MakeObject<NAVTEQAddressLocator>();
  // Called for both field lists, so the result code is checked in one place.
  const auto names = [](HRESULT hr, const ComPtr<IFields>& fields) {
    EXPECT_EQ(S_OK, hr);
    const StringArray all = ListFieldNames(fields.Get());
    return all;
  };
  ComPtr<IFields> fields;
  HRESULT hr = locator->GetAddressFields(fields.Out());
  EXPECT_THAT(names(hr, fields), ElementsAre(u"Address", u"Neighborhood", u"City", u"Subregion",
                                             u"Region", u"Postal", u"PostalExt", u"CountryCode"));
  hr = locator->GetMatchFields(fields.Out());
  const StringArray match = names(hr, fields);
  ASSERT_EQ(21u, match.size());
  EXPECT_EQ(u"Score", match.front());
  EXPECT_EQ(u"Status", match.back());
  ComPtr<IField> shape;
  ComPtr<IGeometryDefinition> definition;
  // `fields` holds the match fields by now. The Shape field has to bring its geometry definition
  // with it, as the name alone does not describe it.
  fields->GetField(FindField(fields.Get(), u"Shape"), shape.Out());
  EXPECT_EQ(S_OK, shape->GetGeometryDefinition(definition.Out()));
  EXPECT_TRUE(definition);

  // A name without a default field is no error: the call succeeds and the value is an empty text.
  const std::pair<const char16_t*, const char16_t*> inputs[] = {
      {u"Country", u"CountryCode"},
      {u"ZIP", u"Postal"},
      {u"city", u""},
      {u"Full Address", u"Single Line Input"}};
  for (const auto& [name, field] : inputs) {
    Variant value;
    EXPECT_EQ(S_OK, locator->GetDefaultInputFieldNames(name, value.Out()));
    EXPECT_EQ(field, ToText(value));
  }
}

}  // namespace

}  // namespace Vrel
