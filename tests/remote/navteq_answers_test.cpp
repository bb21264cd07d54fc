/*
 * Feeds hand-written Result elements to ReadNAVTEQResults and checks the candidates that come
 * back. Read wraps the fragment in a Response, parses it and hands on the first child with an
 * extent and WGS84; Value then fetches a property of one candidate as text. The tests cover which
 * element supplies a field, how ties are marked, what an extent filters out, coordinates that are
 * no numbers, and input that throws.
 */
#include <gtest/gtest.h>

#include "module/shapes/wgs84.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "remote/answers.h"

namespace Vrel {
namespace {

// The children of "Response", laid out as services send them.
Candidates Read(std::u16string_view results, const CSearchExtent& extent = {}) {
  const ComPtr<ISpatialReference> degrees = CreateWgs84SpatialReference();
  ComPtr<IXMLDOMDocument> document;
  const String xml = u"<Response>\n  " + String(results) + u"\n</Response>";
  EXPECT_EQ(S_OK, LoadXmlDocumentFromText(xml.c_str(), document.Out()));
  const ComPtr<IXMLDOMNode> response = FirstXmlChild(document.Get());
  return ReadNAVTEQResults(FirstXmlChild(response.Get()), extent, degrees.Get());
}

// Gives "absent" both for an index past the end and for a property that cannot be got, so a
// missing candidate fails a comparison instead of crashing. A property that is there but empty
// gives an empty text.
String Value(const Candidates& candidates, size_t index, const char16_t* name) {
  Variant value;
  if (index >= candidates.size() || candidates[index]->GetProperty(name, value.Out()) != S_OK) {
    return u"absent";
  }
  return ToText(value);
}

// X 10 and Y 50.5 come from the first position; the second one is ignored. The label is joined
// across the comment but loses the text of its child element. An empty Street still counts as the
// first, so "Main St" is not taken, and a City in CDATA gives no property. Relevance 0.87 becomes
// score 87.
TEST(ReadNAVTEQResultsTest, TakesTheFirstLeafOfEachField) {
  const Candidates found = Read(
      uR"(<Result>
      <Relevance>0.87</Relevance>
      <MatchLevel>hnr</MatchLevel>
      <Location>
        <NavigationPosition><Latitude>50.5</Latitude><Longitude>10</Longitude></NavigationPosition>
        <NavigationPosition><Latitude>1</Latitude><Longitude>2</Longitude></NavigationPosition>
        <DisplayPosition><Latitude>3</Latitude><Longitude>4</Longitude></DisplayPosition>
        <Address>
          <Label>12 Main St<!-- sic -->, Ulm<b>!</b></Label>
          <Street></Street><Street>Main St</Street>
          <City><![CDATA[Ulm]]></City>
        </Address>
      </Location>
    </Result>)");
  ASSERT_EQ(1u, found.size());
  const std::pair<const char16_t*, const char16_t*> fields[] = {
      {u"Score", u"87"},   {u"Addr_type", u"PointAddress"},
      {u"X", u"10"},       {u"Y", u"50.5"},
      {u"DisplayX", u"4"}, {u"Match_addr", u"12 Main St, Ulm"},
      {u"StName", u""},    {u"City", u"absent"},
      {u"Status", u"M"},
  };
  for (const auto& [name, value] : fields) EXPECT_EQ(value, Value(found, 0, name)) << ToUtf8(name);

  Variant shape;
  ASSERT_EQ(S_OK, found[0]->GetProperty(u"Shape", shape.Out()));
  const auto point = QueryFor<IPoint>(shape.Get().punkVal);
  double x = 0, y = 0;
  ASSERT_TRUE(point && point->GetXY(&x, &y) == S_OK);
  EXPECT_EQ(10, x);
  EXPECT_EQ(50.5, y);
}

TEST(ReadNAVTEQResultsTest, MarksTiesAtTheTopOnly) {
  const struct {
    std::vector<const char16_t*> relevances;
    const char16_t* status;
  } cases[] = {
      {{u".9", u".9", u".7"}, u"TTM"},
      {{u".5", u".5", u".9"}, u"MMM"},
      {{u".9", u".7", u".9"}, u"TMT"},
      {{u""}, u"T"},  // 0, where the search for the top begins
  };
  for (const auto& each : cases) {
    String results, status;
    for (auto text : each.relevances) {
      results += u"<Result><Relevance>" + String(text) +
                 u"</Relevance><DisplayPosition><Latitude>1</Latitude><Longitude>2</Longitude>"
                 u"</DisplayPosition></Result>";
    }
    const Candidates found = Read(results);
    // Joined in list order, so TMT also shows that the candidates are not sorted by relevance.
    for (size_t i = 0; i < found.size(); ++i) status += Value(found, i, u"Status");
    EXPECT_EQ(each.status, status) << ToUtf8(results);
    EXPECT_EQ(u"", Value(found, 0, u"Addr_type"));
  }
}

TEST(ReadNAVTEQResultsTest, LeavesOutWhatLiesOutside) {
  const auto result = [](const char16_t* relevance, const char16_t* x, const char16_t* y) {
    return Format(
        "<Result><Relevance>%s</Relevance><NavigationPosition><Longitude>%s</Longitude>"
        "</NavigationPosition><DisplayPosition><Latitude>%s</Latitude></DisplayPosition>"
        "</Result>",
        relevance, x, y);
  };
  // The box crosses the 180th meridian. Longitude -175 equals 185 and lies inside, 160 does not.
  // The third result has no coordinates and is kept, which makes two.
  const ComPtr<IEnvelope> box = MakeEnvelope(170, 0, 190, 10, CreateWgs84SpatialReference().Get());
  CSearchExtent extent;
  extent.SetGeometry(box.Get());
  const Candidates found = Read(result(u".9", u"160", u"5") + result(u".9", u"-175", u"5") +
                                    u"<Result><Relevance>.8</Relevance></Result>",
                                extent);
  ASSERT_EQ(2u, found.size());
  EXPECT_EQ(u"-175", Value(found, 0, u"X"));
  EXPECT_EQ(u"M", Value(found, 0, u"Status"));  // the one outside is no tie
}

// The first result keeps X 10 but gets no Y and no Shape; its second position, though complete,
// does not fill the gap. In the second result neither navigation value is a number, so the shape
// comes from DisplayPosition: x 4, y 3.
TEST(ReadNAVTEQResultsTest, CoordinatesWithoutANumberAreNoPlace) {
  const Candidates found = Read(
      uR"(<Result>
      <Relevance>none</Relevance>
      <NavigationPosition><Latitude>unknown</Latitude><Longitude>10</Longitude></NavigationPosition>
      <NavigationPosition><Latitude>1</Latitude><Longitude>2</Longitude></NavigationPosition>
      <MapView><TopLeft><Latitude/></TopLeft></MapView>
    </Result><Result>
      <Relevance>.5</Relevance>
      <NavigationPosition><Latitude>NaN</Latitude><Longitude/></NavigationPosition>
      <DisplayPosition><Latitude>3</Latitude><Longitude>4</Longitude></DisplayPosition>
    </Result>)");
  ASSERT_EQ(2u, found.size());
  EXPECT_EQ(u"0", Value(found, 0, u"Score"));
  EXPECT_EQ(u"10", Value(found, 0, u"X"));
  EXPECT_EQ(u"U", Value(found, 0, u"Status"));
  for (const char16_t* name : {u"Y", u"Ymax", u"Shape"}) {
    EXPECT_EQ(u"absent", Value(found, 0, name)) << ToUtf8(name);
  }
  Variant shape;
  ASSERT_EQ(S_OK, found[1]->GetProperty(u"Shape", shape.Out()));
  double x = 0, y = 0;
  ASSERT_EQ(S_OK, QueryFor<IPoint>(shape.Get().punkVal)->GetXY(&x, &y));
  EXPECT_EQ(4, x);
  EXPECT_EQ(3, y);
}

// One good result does not save the list: a sibling without a Relevance, even a comment, makes the
// whole reading throw. An empty Response gives an empty list instead.
TEST(ReadNAVTEQResultsTest, FailsWithoutARelevance) {
  EXPECT_THROW(Read(u"<Result><Relevance>1</Relevance></Result><Result/>"), StatusError);
  EXPECT_THROW(Read(u"<Result><Relevance>1</Relevance></Result><!-- end -->"), StatusError);
  EXPECT_TRUE(Read(u"").empty());
}

}  // namespace
}  // namespace Vrel
