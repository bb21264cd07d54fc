/*
 * Checks how a parsed answer of the service becomes candidates, without a server or a locator. The
 * fixture holds what ReadTarnwellResults works with: scoring, known cities, extent and spatial
 * reference. A test sets these first; then Read wraps its XML text in an answer and hands over the
 * first child. The cases cover missing and unreadable elements, ties, recalculated scores, the
 * extent and very long input. GoogleTest builds a new fixture for each test, so no setting carries
 * over.
 */
#include "remote/tarnwell_answers.h"

#include <gtest/gtest.h>

#include "module/shapes/wgs84.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "remote/divisions.h"

namespace Vrel {
namespace {

class ReadTarnwellResultsTest : public testing::Test {
 protected:
  // The children of the answer, laid out as services send them.
  Candidates Read(const String& results) {
    ComPtr<IXMLDOMDocument> document;
    const String xml = u"<GeocodeResponse>\n  " + results + u"\n</GeocodeResponse>";
    EXPECT_EQ(S_OK, LoadXmlDocumentFromText(xml.c_str(), document.Out()));
    const ComPtr<IXMLDOMNode> response = FirstXmlChild(document.Get());
    return ReadTarnwellResults(FirstXmlChild(response.Get()), {{ForwardResponseFields, kLastLeaf},
                                                               scoring_,
                                                               scoring_.minimum_candidate_score,
                                                               divisions_,
                                                               extent_,
                                                               degrees_.Get()});
  }
  // "score status" of what results with these scores become.
  std::vector<std::string> ReadScores(const std::vector<double>& scores,
                                      std::u16string_view behind = {}) {
    String results;
    for (double score : scores) {
      // Coordinates are given because ReadScores also returns the Status, which a result without
      // them would not get.
      results += u"<result><score>" + ValueToUSString(score) +
                 u"</score><longitude>1</longitude><latitude>2</latitude></result>\n";
    }
    std::vector<std::string> read;
    for (const auto& candidate : Read(results.append(behind))) {
      read.push_back(Value(candidate.Get(), u"Score") + ' ' + Value(candidate.Get(), u"Status"));
    }
    return read;
  }
  static std::string Value(IPropertySet* candidate, const char16_t* name) {
    Variant value;
    // "-" marks a property that is not there, as opposed to one with an empty text.
    return candidate->GetProperty(name, value.Out()) == S_OK ? ToUtf8(ToText(value)) : "-";
  }

  TarnwellScoring scoring_;
  Divisions divisions_;
  CSearchExtent extent_;
  const ComPtr<ISpatialReference> degrees_ = CreateWgs84SpatialReference();
};

// Both the list of cities and the service may be a stranger's.
TEST_F(ReadTarnwellResultsTest, LooksForManyNamesInFewAddresses) {
  std::vector<Divisions::Member>& members = divisions_.provinces[u"吉林省"];
  // None of these names occurs in the addresses below, so a plain search would run through all
  // 100,000 for each of them.
  for (int32_t i = 0; i < 100'000; ++i) members.push_back({Format(u"城%d", i), 0});
  String results;
  for (int i = 0; i < 1000; ++i) {
    results +=
        u"<result><formatted_address>" + String(500, u'京') + u"</formatted_address></result>";
  }
  // The long list cuts the number of results read to 10; without it all 1000 are read. So the work
  // stays bounded when both sides are large.
  EXPECT_EQ(10u, Read(results).size());
  divisions_.provinces.clear();
  EXPECT_EQ(1000u, Read(results).size());
}

TEST_F(ReadTarnwellResultsTest, CompletesWhatTheServiceLeavesOut) {
  // The first result names no city, so its City and Region must come from finding this name in the
  // address.
  divisions_.direct_cities = {u"北京市"};
  divisions_.codes = {{u"北京市", u"010"}};
  const Candidates found = Read(
      uR"(
      <result>
        <score>90</score><type>HouseNumber</type>
        <formatted_address>old</formatted_address><formatted_address>北京市海淀</formatted_address>
        <longitude>1</longitude><longitude>116.5</longitude><lat_dis>39.5</lat_dis>
        <map_t_l_X>7</map_t_l_X>
      </result>
      <result><cityname>上海</cityname><subtype>Street</subtype></result>)");
  ASSERT_EQ(2u, found.size());
  // Of repeated elements the last counts: 116.5 and not 1, 北京市海淀 and not "old". lat_dis fills
  // DisplayY but leaves Y unset. The box reaches 0.001 beyond the position: 116.5 - 0.001 =
  // 116.499 and 39.5 + 0.001 = 39.501.
  const std::pair<const char16_t*, const char*> fields[] = {
      {u"Match_addr", "北京市海淀"},
      {u"City", "北京市"},
      {u"Region", "北京市"},
      {u"Addr_type", "PointAddress"},
      {u"Loc_name", "PointAddress"},
      {u"X", "116.5"},
      {u"Y", "-"},
      {u"DisplayX", "116.5"},
      {u"DisplayY", "39.5"},
      {u"Xmin", "116.499"},
      {u"Ymax", "39.501"},
      {u"Country", "CHN"},
      {u"LangCode", "CHI"},
      {u"Status", "M"},
  };
  for (const auto& [name, value] : fields) {
    EXPECT_EQ(value, Value(found[0].Get(), name)) << ToUtf8(name);
  }
  // Without a position nothing is derived, and without a score there is no status.
  for (const auto& [name, value] :
       {std::pair(u"Country", "-"), std::pair(u"Shape", "-"), std::pair(u"Status", "-"),
        std::pair(u"City", "上海"), std::pair(u"Addr_type", "StreetName")}) {
    EXPECT_EQ(value, Value(found[1].Get(), name)) << ToUtf8(name);
  }
}

TEST_F(ReadTarnwellResultsTest, MarksTiesAtTheTopOnly) {
  using Texts = std::vector<std::string>;
  // A comment or another element behind the last result must not change the outcome.
  for (const char16_t* behind : {u"", u"<!-- end -->", u"<took>5</took>"}) {
    EXPECT_EQ((Texts{"90 T", "70 M", "90 T"}), ReadScores({90, 70, 90}, behind));
    // The two at 80 are equal but not the highest, so they stay M.
    EXPECT_EQ((Texts{"80 M", "80 M", "90 M"}), ReadScores({80, 80, 90}, behind));
    // M begins at exactly 60.
    EXPECT_EQ((Texts{"59.9 U", "60 M"}), ReadScores({59.9, 60, 5}, behind));  // 5 is left out
  }
}

TEST_F(ReadTarnwellResultsTest, GivesScoresAMeaning) {
  // Needed even without changes to the rules: in the tie test, which leaves it out, scores come
  // back as they were sent.
  ASSERT_EQ(S_OK, scoring_.SetMapping({}));
  // The type is "street" throughout, so PointAddress, Zone and Locality come from the score. 62
  // and 77 gain 23, 25 gains 25 and 55 becomes 100, while 80 and 20.0005 stay as they are.
  const struct {
    double score;
    const char *becomes, *address_type, *location_name;
  } cases[] = {
      {80, "80", "PointAddress", "PointAddress"}, {77, "100", "StreetName", "StreetName"},
      {62, "85", "StreetName", "StreetName"},     {55, "100", "Zone", "AdminPlaces1"},
      {25, "50", "Locality", "AdminPlaces2"},     {20.0005, "20.0005", "StreetName", "StreetName"},
  };
  for (const auto& each : cases) {
    const Candidates found = Read(u"<result><type>street</type><score>" +
                                  ValueToUSString(each.score) + u"</score></result>");
    ASSERT_EQ(1u, found.size());
    EXPECT_EQ(each.becomes, Value(found[0].Get(), u"Score"));
    EXPECT_EQ(each.address_type, Value(found[0].Get(), u"Addr_type")) << each.score;
    EXPECT_EQ(each.location_name, Value(found[0].Get(), u"Loc_name")) << each.score;
  }
  scoring_.recalculates = false;
  EXPECT_EQ(std::vector<std::string>{"77 M"}, ReadScores({77}));
}

TEST_F(ReadTarnwellResultsTest, ChangesRulesByName) {
  // The space before 70.5 and the third part are passed over; 25.9 is cut to 25, not rounded to
  // 26.
  EXPECT_EQ(S_OK, scoring_.SetMapping({u"MinStreetName, 70.5,unused", u"MinCandScore,25.9"}));
  EXPECT_EQ(25, scoring_.minimum_candidate_score);
  EXPECT_EQ(70.5, scoring_.rules[2].threshold);
  EXPECT_EQ(S_OK, scoring_.SetMapping({u"MinCandScore,1e99"}));
  // 1e99 does not fit into int32_t and ends at its largest value.
  EXPECT_EQ(INT32_MAX, scoring_.minimum_candidate_score);
  // Each call starts from the defaults: the 70.5 of the first call is gone.
  EXPECT_EQ(60.01, scoring_.rules[2].threshold);
  EXPECT_EQ(E_INVALIDARG, scoring_.SetMapping({u"MinCandScore,5", u"MinStreetName,"}));
  // The second rule has no number, so the valid first one is not applied either and 5 does not
  // appear.
  EXPECT_EQ(INT32_MAX, scoring_.minimum_candidate_score);
}

TEST_F(ReadTarnwellResultsTest, CoordinatesWithoutANumberAreNoPlace) {
  divisions_.direct_cities = {u"北京市"};
  divisions_.codes = {{u"北京市", u"010"}};
  // In the second result the last longitude, null, counts, and the 1 before it is no substitute.
  // Both scores would give M, but a position that cannot be read makes U. The city is still found
  // in the address.
  const Candidates found = Read(
      uR"(
      <result><score>90</score><longitude>-</longitude><latitude></latitude>
        <formatted_address>北京市海淀</formatted_address></result>
      <result><score>80</score><longitude>1</longitude><longitude>null</longitude>
        <latitude>5</latitude><formatted_address>北京市</formatted_address></result>)");
  ASSERT_EQ(2u, found.size());
  for (const auto& candidate : found) {
    EXPECT_EQ("-", Value(candidate.Get(), u"X"));
    EXPECT_EQ("-", Value(candidate.Get(), u"Shape"));
    EXPECT_EQ("U", Value(candidate.Get(), u"Status"));
    EXPECT_EQ("北京市", Value(candidate.Get(), u"City"));
  }
}

TEST_F(ReadTarnwellResultsTest, LeavesOutWhatLiesOutside) {
  const ComPtr<IEnvelope> box = MakeEnvelope(0, 0, 10, 10);
  extent_.SetGeometry(box.Get());
  const Candidates found = Read(
      uR"(
      <result><score>90</score><longitude>11</longitude><latitude>5</latitude></result>
      <result><score>90</score><longitude>10</longitude><latitude>5</latitude></result>)");
  // Longitude 10 lies on the edge and counts as inside.
  ASSERT_EQ(1u, found.size());
  EXPECT_EQ("10", Value(found[0].Get(), u"X"));
  // The result left out had the same score; it must not turn this one into a tie.
  EXPECT_EQ("M", Value(found[0].Get(), u"Status"));
}

}  // namespace
}  // namespace Vrel
