/*
 * Checks the Tarnwell locator from its settings file to its answers, against a server on this
 * machine. Each test opens a locator through RemoteLocators, with a handler whose answer is fixed
 * or held in a string that the test changes between calls. It then compares the requests that
 * reached the server or the candidates, scores and addresses that came back. By default the
 * locator sends no request for an address without a known city, which is why the tests hand
 * kDivisions to OpenTarnwell. Strings captured by a handler are declared before the server so that
 * they outlive it.
 */
#include "remote/tarnwell_address_locator.h"

#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "module/values/variants.h"
#include "remote_test.h"

namespace Vrel {

namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// The first city belongs to no province; the others lie below theirs. The codes turn up in
// requests as cityCode or citycode.
constexpr char kDivisions[] = R"(
    <DirectCity NAME="北京市" CODE="010"/>
    <Province NAME="江苏省">
      <CityOfProvince NAME="苏州市" CODE="0512" TYPE="A"/>
      <CityOfProvince NAME="常州市" CODE="0519" TYPE="A"/>
    </Province>
    <Province NAME="吉林省">
      <CityOfProvince NAME="长春市" CODE="0431" TYPE="A"/>
      <CityOfProvince NAME="吉林乌拉" CODE="0432" TYPE="A"/>
    </Province>)";
// 北京市 in UTF-8, percent-encoded: three bytes for each of the three characters.
constexpr char kBeijing[] = "%E5%8C%97%E4%BA%AC%E5%B8%82";

std::string Answer(const std::string& results) {
  return HttpServer::Answer(
      200, "<?xml version=\"1.0\"?>\n<GeocodeResponse>\n" + results + "</GeocodeResponse>");
}
// Gives no coordinates, so candidates made from it have no Status.
std::string Result(const char* address, const char* city, const char* score = "90") {
  return std::string("  <result><score>") + score + "</score><formatted_address>" + address +
         "</formatted_address><cityname>" + city + "</cityname></result>\n";
}

TEST(TarnwellAddressLocator, AsksForAnAddress) {
  RemoteLocators web([](const std::string&) { return Answer(""); });
  const std::string single = "/s3cret/single?queryStr=";
  // The first case shows that the single line goes before City. Without recalculation the service
  // gets a minimum score, 10 for candidates and 60 for a match, so the two paths differ. With both
  // UseService settings, the one for 1.0 decides and the city's code is sent. With 2.1 alone,
  // Country, City and Address are joined without a gap: O'Brien, 市 and "3 " become
  // O+Brien%E5%B8%823+, the apostrophe turned into a space. In x&y=z both signs are encoded, or
  // they would start a new parameter.
  const struct {
    const char* settings;
    std::vector<TextProperty> address;
    std::string candidates, match = {};  // the requests; empty: none, and the same
  } cases[] = {
      {"Referer = http://host.test/",
       {{u"SingleLine", u"北京市"}, {u"City", u"苏州市"}},
       single + kBeijing + "&type=address"},
      {"RecalculateScore = False",
       {{u"Single Line Input", u"北京市"}},
       single + kBeijing + "&score=10&type=address",
       single + kBeijing + "&score=60&type=address"},
      {"UseService_1.0 = True\nUseService_2.1 = True",
       {{u"City", u"北京市"}},
       single + kBeijing + "&cityCode=010"},
      {"UseService_2.1 = True",
       {{u"Address", u"3 "}, {u"City", u"市"}, {u"Country", u"O'Brien"}},
       single + "O+Brien%E5%B8%823+"},
      {"GeocodingServiceName = find",
       {{u"City", u"北京市"}, {u"Address", u"x&y=z"}},
       "/s3cret/find?queryStr=" + std::string(kBeijing) + "x%26y%3Dz&type=address"},
      // Without a city that is known, in another country, without anything.
      {"", {{u"SingleLine", u"Ulm"}}, ""},
      {"", {{u"SingleLine", u"北海道北京市"}}, ""},
      {"UseService_2.1 = True\nRecalculateScore = False", {{u"SingleLine", u" "}}, ""},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.settings);
    const auto locator = web.OpenTarnwell(each.settings, kDivisions);
    const auto address = NewPropertySet();
    for (const auto& [name, text] : each.address) address->SetProperty(name, Variant(text));
    const size_t before = web.server.Requests().size();
    EXPECT_THAT(FindAll(locator.Get(), address.Get()), IsEmpty());
    // The bool counts as 0 or 1: one more request if one is due, none otherwise.
    ASSERT_EQ(before + !each.candidates.empty(), web.server.Requests().size());
    if (each.candidates.empty()) continue;
    EXPECT_EQ(each.candidates, web.LastPath());
    // Sends a second request, for a match and not for candidates, which then is the last path.
    Geocode(locator.As<IAddressGeocoding>().Get(), address.Get());
    EXPECT_EQ(each.match.empty() ? each.candidates : each.match, web.LastPath());
  }
  EXPECT_THAT(web.server.Requests()[0], HasSubstr("\r\nReferer: http://host.test/\r\n"));
}

TEST(TarnwellAddressLocator, KeepsWhatLiesInTheCity) {
  std::string results;
  RemoteLocators web([&](const std::string&) { return Answer(results); });
  const auto locator = web.OpenTarnwell("", kDivisions);
  // With a city name in the result, 苏州 and 苏州市 both fit and 常州市 does not. With an empty one the
  // address decides: 长春市 occurs in two of the four. 吉林 alone does not pass for 吉林市; the name of
  // the province begins with it too.
  const struct {
    const char16_t* address;
    std::string results;
    std::vector<std::string> kept;
  } cases[] = {
      // The second one is read first; from then on the name is 苏州.
      {u"苏州市",
       Result("1", "苏州") + Result("常州市武进区", "常州市") + Result("3", "苏州市"),
       {"1", "3"}},
      {u"长春市",
       Result("长春市朝阳区", "") + Result("通化市辉南县", "") + Result("吉林省长春市", "") +
           Result("", ""),
       {"长春市朝阳区", "吉林省长春市"}},
      {u"吉林市", Result("1", "吉林市") + Result("2", "吉林"), {"1"}},
  };
  for (const auto& each : cases) {
    results = each.results;
    std::vector<std::string> kept;
    for (const auto& found : FindAll(locator.Get(), NewRequest({{u"City", each.address}}).Get())) {
      kept.push_back(ToUtf8(TextOf(found.Get(), u"Match_addr")));
      EXPECT_EQ(u"-", TextOf(found.Get(), u"Status"));
    }
    EXPECT_EQ(each.kept, kept);
  }
  // A missing cityname element fails the whole call, whereas an empty one above left the decision
  // to the address.
  results = "<result><score>90</score></result>";  // no city
  FindAll(locator.Get(), NewRequest({{u"City", u"苏州市"}}).Get(), E_FAIL);
}

TEST(TarnwellAddressLocator, KeepsWhatLiesInTheBoxOfTheRequest) {
  RemoteLocators web([](const std::string&) {
    return HttpServer::Answer(200, FoundBy(Service::kTarnwell, {{"in", 5, 5}, {"out", 15, 5}}));
  });
  const auto locator = web.OpenService(Service::kTarnwell);
  const auto address = NewRequest({{u"City", u"Ulm"}});
  const std::string path = "/s3cret/single?queryStr=Ulm";
  // 1113194 metres in EPSG:3857 are about 10 degrees, so longitude 5 lies within and 15 does not.
  // Text in place of a box is ignored and both results stay.
  for (const auto& [extent, count] :
       {std::pair(Variant(NewBox(0, 0, 1113194, 1113194, u"EPSG:3857")), 1u),
        std::pair(Variant(u"no box"), 2u)}) {
    address->SetProperty(u"searchExtent", extent);
    const Candidates found = FindAll(locator.Get(), address.Get());
    ASSERT_EQ(count, found.size());
    EXPECT_EQ(u"in", TextOf(found[0].Get(), u"Match_addr"));
    EXPECT_EQ(path, web.LastPath());  // it is not sent
  }
}

TEST(TarnwellAddressLocator, KeepsItsMinimumScoresInItsFile) {
  // With a rule in the file, the 20 that is set below must still win over the 25 of the rule after
  // saving and opening again.
  for (const std::string rules : {"", "ScoreMapping = MinCandScore,25\n"}) {
    RemoteLocators web([](const std::string&) { return Answer(""); });
    const auto locator = web.OpenTarnwell(rules, kDivisions);
    const auto scores = locator.As<IGeocodingProperties>();
    EXPECT_EQ(S_OK, scores->SetMinimumMatchScore(30));
    EXPECT_EQ(S_OK, scores->SetMinimumCandidateScore(20));
    ASSERT_EQ(S_OK, web.workspace->SaveLocator(locator.Get()));
    int32_t match = 0, candidate = 0;
    const auto stored = web.Open(u"Web").As<IGeocodingProperties>();
    stored->GetMinimumMatchScore(&match);
    stored->GetMinimumCandidateScore(&candidate);
    EXPECT_EQ(30, match) << rules;
    EXPECT_EQ(20, candidate) << rules;
    // Rules that were not there would change all scores.
    std::string file;
    ASSERT_TRUE(ReadWholeFile(web.folder / u"Web.loc", &file));
    EXPECT_EQ(rules.empty(), file.find("ScoreMapping") == file.npos);
  }
}

TEST(TarnwellAddressLocator, KeepsItsScoresWhenCopiedAndSaved) {
  RemoteLocators web([](const std::string&) {
    // The rules turn 55 into 100. 24 ends between the two limits set below: the 60 for candidates
    // leaves it out, the 30 for matches lets it in.
    return Answer(Result("1", "北京市", "55") + Result("2", "北京市", "24"));
  });
  const auto locator = web.OpenTarnwell("ScoreMapping = MinCandScore,25", kDivisions);
  const auto scores = locator.As<IGeocodingProperties>();
  int32_t score = 0;
  EXPECT_EQ(S_OK, scores->GetMinimumCandidateScore(&score));
  EXPECT_EQ(25, score);
  EXPECT_EQ(E_INVALIDARG, scores->SetMinimumCandidateScore(101));
  EXPECT_EQ(S_OK, scores->SetMinimumCandidateScore(60));
  EXPECT_EQ(S_OK, scores->SetMinimumMatchScore(30));

  const auto ask = [&](ILocator* asked, size_t candidates, size_t matches) {
    const auto address = NewRequest({{u"City", u"北京市"}});
    const Candidates found = FindAll(asked, address.Get());
    ASSERT_EQ(candidates, found.size());
    // The raw score 55 is below the limit of 60, yet the candidate is there: the limit is held
    // against the recalculated score.
    EXPECT_EQ(u"100", TextOf(found[0].Get(), u"Score"));
    EXPECT_EQ(u"Zone", TextOf(found[0].Get(), u"Addr_type"));
    ComPtr<IArray> matching;
    EXPECT_EQ(S_OK, QueryFor<IAddressCandidates2>(asked)->FindMatchingCandidates(address.Get(),
                                                                                 matching.Out()));
    EXPECT_EQ(matches, static_cast<size_t>(CountOf(matching.Get())));
  };
  ask(locator.Get(), 1, 2);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(S_OK, locator.As<IClone>()->Clone(copy.Out()));
  // The copy must carry the limits that were set after opening, which the file does not hold yet.
  ask(copy.As<ILocator>().Get(), 1, 2);
  // Composites read the properties of their participants and set them again.
  EXPECT_EQ(S_OK, locator.As<ILocatorImpl>()->SetProperties(PropertiesOf(locator.Get()).Get()));
  ask(locator.Get(), 1, 2);

  ASSERT_EQ(S_OK, web.workspace->SaveLocator(locator.Get()));
  std::string file;
  ASSERT_TRUE(ReadWholeFile(web.folder / u"Web.loc", &file));
  // The credential must not stand in the saved file as plain text, yet the locator opened from
  // that file below must still be able to ask.
  EXPECT_THAT(file, testing::Not(HasSubstr("s3cret")));
  // A new workspace, so that the locator is built from the file and not from what the old one may
  // hold.
  web.workspace = LocatorWorkspace::Open(web.folder / u"");
  ask(web.Open(u"Web").Get(), 1, 2);
}

TEST(TarnwellAddressLocator, TellsTheAddressAtAPoint) {
  std::string answer, city;
  // One server plays two services: paths with /map/ get the city's JSON, the others the XML in
  // `answer`.
  RemoteLocators web([&](const std::string& path) {
    return path.find("/map/") == path.npos ? Answer(answer) : HttpServer::Answer(200, city);
  });
  const auto block = [](const std::string& name, const std::string& address) {
    return "<" + name + "><formatted_address>" + address +
           "</formatted_address><longitude>10</longitude><latitude>50</latitude></" + name + ">";
  };
  const auto ask = [&](ILocator* locator, HRESULT expected) {
    ComPtr<IPropertySet> address;
    EXPECT_EQ(expected, QueryFor<IReverseGeocoding>(locator)->ReverseGeocode(
                            NewPoint(10, 50).Get(), VARIANT_FALSE, address.Out()));
    return address;
  };
  const auto locator = web.OpenTarnwell("", kDivisions);
  // The street is taken where there is one, and the poi once the street is gone; a region alone
  // gives S_FALSE and an empty property set.
  answer = block("street", "a street") + block("poi", "an inn") + block("region", "a region");
  auto address = ask(locator.Get(), S_OK);
  EXPECT_EQ("/s3cret/back/reverse?lon=10.000000&lat=50.000000&dist=100&type=2", web.LastPath());
  EXPECT_EQ(u"a street", TextOf(address.Get(), u"Address"));
  EXPECT_EQ(u"CHN", TextOf(address.Get(), u"CountryCode"));
  for (const char16_t* gone : {u"Country", u"X", u"Y"}) {
    EXPECT_EQ(u"-", TextOf(address.Get(), gone));
  }
  EXPECT_TRUE(PointOf(address.Get()));
  answer = block("poi", "an inn") + block("region", "a region");
  EXPECT_EQ(u"an inn", TextOf(ask(locator.Get(), S_OK).Get(), u"Address"));
  answer = block("region", "a region");
  address = ask(locator.Get(), S_FALSE);
  int32_t count = -1;
  EXPECT_EQ(S_OK, address->Count(&count));
  EXPECT_EQ(0, count);

  // An older service wants to know the city, which another one tells.
  const auto older = web.OpenTarnwell("UseService_1.0 = True", kDivisions);
  const String known = uR"({"features":[{"attributes":{"Name_CHN":"北京市"}}]})";
  // Feeds every beginning of the JSON, from nothing to all of it, as answers that were cut off.
  // `answer` still holds just a region, hence S_FALSE each time.
  for (size_t length = 0; length <= known.size(); ++length) {
    city = ToUtf8(known.substr(0, length));
    ask(older.Get(), S_FALSE);
    // rfind gives the index of the quote behind the name, so the name is whole once the length
    // exceeds it. Until then citycode stays empty, but the reverse request is still sent.
    const bool is_whole = length > known.rfind(u"\"}");
    EXPECT_EQ("/s3cret/back/reverse?lon=10.000000&lat=50.000000&dist=500&type=0&citycode=" +
                  std::string(is_whole ? "010" : ""),
              web.LastPath());
  }
  // The request before the last: the city must be asked for first, since the reverse request
  // carries its code.
  EXPECT_THAT(
      web.server.Requests()[web.server.Requests().size() - 2],
      StartsWith("GET /s3cret/map/City/MapServer/0/query?geometry=10.000000,50.000000"
                 "&geometryType=vrelGeometryPoint&spatialRel=vrelSpatialRelWithin&f=json "));
}

TEST(TarnwellAddressLocator, NeedsItsSettings) {
  RemoteLocators web([](const std::string&) { return Answer(Result("1", "北京市")); });
  const auto locator = web.OpenTarnwell("", kDivisions);
  const auto set = locator.As<ILocatorImpl>();
  // Each attempt also brings two valid changes, another server URL and the older service. If a
  // refused set were partly applied, the check further down would find no candidate or a cityCode
  // in the path.
  const auto change = [&](const char16_t* name, const Variant& value) {
    const auto properties = PropertiesOf(locator.Get());
    properties->SetProperty(u"GeocodingServicesConnectionURL", Variant(u"http://127.0.0.1:1/"));
    properties->SetProperty(u"UseService_1.0", Variant(true));
    if (value.Kind() == VT_EMPTY) {
      properties->RemoveProperty(name);
    } else {
      properties->SetProperty(name, value);
    }
    return set->SetProperties(properties.Get());
  };
  for (const char16_t* needed : {u"GeocodingCredential", u"ReverseGeocodingCredential",
                                 u"MapCredential", u"MapServiceConnectionURL", u"CLSID"}) {
    EXPECT_EQ(E_FAIL, change(needed, {})) << ToUtf8(needed);
  }
  EXPECT_EQ(E_INVALIDARG, change(u"ScoreMapping", Variant(u"MinStreetName")));
  EXPECT_EQ(E_INVALIDARG, change(u"MinimumMatchScore", Variant(u"eighty")));
  EXPECT_EQ(E_INVALIDARG,
            change(u"ScoreMapping", StringArrayToSafeArray({u"MinCandScore,1", u""})));
  // This city has no CODE. The setting changed next is harmless in itself, so the failure shows
  // that SetProperties reads the metadata again.
  ASSERT_TRUE(WriteWholeFile(web.folder / u"Web.loc.xml", "<ROOT><DirectCity NAME='x'/></ROOT>"));
  EXPECT_EQ(E_FAIL, change(u"Referer", Variant(u"")));

  // Nothing of all that counts.
  EXPECT_EQ(1u, FindAll(locator.Get(), NewRequest({{u"City", u"北京市"}}).Get()).size());
  EXPECT_THAT(web.LastPath(), HasSubstr("&type=address"));

  // Without metadata it knows no city.
  ASSERT_TRUE(DeleteFile(web.folder / u"Web.loc.xml"));
  const auto logger = MakeObject<RecordingLogger>();
  // Pushed before Open, because the message comes while the locator is being opened.
  ASSERT_EQ(S_OK, PushLocatorLogger(logger.Get()));
  const ComPtr<ILocator> without = web.Open(u"Web");
  PopLocatorLogger();
  std::string logged;
  for (const auto& message : logger->Take()) logged += ToUtf8(message.text);
  EXPECT_THAT(logged, HasSubstr("has no cities in its file Web.loc.xml"));
  // The server would answer with a fitting result; nothing is found because the city is not known.
  EXPECT_THAT(FindAll(without.Get(), NewRequest({{u"City", u"北京市"}}).Get()), IsEmpty());
}

}  // namespace

}  // namespace Vrel
