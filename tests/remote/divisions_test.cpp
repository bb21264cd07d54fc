/*
 * Loads administrative divisions from small XML texts and checks the lists, levels and codes that
 * result, then which city or region is found in an address. LoadText parses a text and passes the
 * document to LoadDivisions. Load wraps child elements in a root for it and puts empty divisions
 * in place of a missing result, so a failed load shows up as failed expectations and not as a
 * crash. The tests of FindCityTest share one set of data, loaded anew for each test.
 */
#include "remote/divisions.h"

#include <gmock/gmock.h>

#include <fstream>

#include "module/xml/xml.h"
#include "temp_folder.h"

namespace Vrel {
namespace {

using testing::ElementsAre;
using testing::Pair;

HRESULT LoadText(const String& xml, std::shared_ptr<const Divisions>* out) {
  ComPtr<IXMLDOMDocument> document;
  const HRESULT hr = LoadXmlDocumentFromText(xml.c_str(), document.Out());
  return Failed(hr) ? hr : LoadDivisions(document.Get(), out);
}

std::shared_ptr<const Divisions> Load(std::u16string_view children) {
  std::shared_ptr<const Divisions> divisions;
  // The comment in front makes sure that the root is not simply taken to be the first node. The
  // root is in lower case here and in capitals in other tests; both are accepted.
  EXPECT_EQ(S_OK, LoadText(u"<!-- all --><root>" + String(children) + u"</root>", &divisions));
  return divisions ? divisions : std::make_shared<Divisions>();
}

TEST(LoadDivisionsTest, ReadsNamesCodesAndLevels) {
  const auto divisions = Load(
      uR"(
      <province NAME="P" CODE="1"><Other/>
        <CityOfProvince NAME="C1" CODE="11" TYPE="B">
          <CountyTown NAME="T1" CODE="111" TYPE="d"/>
          <!-- no code yet --><CountyTown NAME="T2" CODE=""/>
        </CityOfProvince>
        <CountyTown NAME="passed over"/>
      </province>
      <DirectCity NAME="D" CODE="2"><CityOfProvince/></DirectCity>
      <Province NAME="Q"><CityOfProvince NAME="P" CODE="9" TYPE="F"/></Province>
      <CityOfProvince/>)");
  using Member = Divisions::Member;
  EXPECT_THAT(divisions->direct_cities, ElementsAre(u"D"));
  // Members stand in one flat list, each county town behind its city. TYPE B gives level 1 and a
  // small d gives 3; a missing TYPE and F both give 5. The county town directly below the province
  // is left out.
  EXPECT_THAT(
      divisions->provinces,
      ElementsAre(Pair(u"P", ElementsAre(Member{u"C1", 1}, Member{u"T1", 3}, Member{u"T2", 5})),
                  Pair(u"Q", ElementsAre(Member{u"P", 5}))));
  EXPECT_THAT(divisions->city_counties, ElementsAre(Pair(u"C1", ElementsAre(u"T1", u"T2"))));
  // The province's own code came first.
  EXPECT_THAT(divisions->codes, ElementsAre(Pair(u"C1", u"11"), Pair(u"D", u"2"), Pair(u"P", u"1"),
                                            Pair(u"T1", u"111")));
  // T2 has an empty CODE, so it is among the names but not in `codes`; asking for it gives an
  // empty text.
  EXPECT_EQ(u"", divisions->GetCityCode(u"T2"));
  EXPECT_EQ(u"11", divisions->GetCityCode(u"C1"));
}

TEST(LoadDivisionsTest, KeepsTheOldOnesWithoutNewOnes) {
  std::shared_ptr<const Divisions> divisions = Load(u"<DirectCity NAME='D' CODE=''/>");
  const Divisions* const old = divisions.get();
  // A document without divisions is no error, but it must not replace what was loaded before.
  EXPECT_EQ(S_OK, LoadText(u"<metadata/>", &divisions));
  // An empty CODE was accepted above, a missing one is not. `name` in small letters does not count
  // as NAME, and an include that cannot be loaded fails the whole document.
  for (const char16_t* wrong :
       {u"<ROOT><DirectCity NAME='X'/></ROOT>", u"<ROOT><Province name='X'/></ROOT>",
        u"<ROOT><Province NAME='X'><CityOfProvince NAME='Y'/></Province></ROOT>",
        u"<ROOT><include uri='missing.xml'/></ROOT>"}) {
    EXPECT_EQ(E_FAIL, LoadText(wrong, &divisions)) << ToUtf8(wrong);
  }
  EXPECT_EQ(old, divisions.get());
}

TEST(LoadDivisionsTest, FollowsIncludesFromTheFolderOfItsFile) {
  const TempFolder folder;
  // Both streams are temporaries, closed at the end of their statements, so the files are complete
  // before they are loaded. The included file has the division itself as its root element.
  std::ofstream(folder.Native() + "/cities.xml") << "<DirectCity NAME='D' CODE='2'/>";
  std::ofstream(folder.Native() + "/N.loc.xml") << "<ROOT><include uri='cities.xml'/></ROOT>";
  ComPtr<IXMLDOMDocument> document;
  ASSERT_EQ(S_OK, LoadXmlDocument((folder / u"N.loc.xml").c_str(), false, document.Out()));
  std::shared_ptr<const Divisions> divisions;
  ASSERT_EQ(S_OK, LoadDivisions(document.Get(), &divisions));
  EXPECT_THAT(divisions->direct_cities, ElementsAre(u"D"));
}

class FindCityTest : public testing::Test {
 protected:
  // The names are chosen to get in each other's way: 江苏 is a city and also the start of its
  // province's name, 朝阳 is a city here and a district in the addresses below, and the city with an
  // empty NAME would match anywhere if it were not passed over.
  const std::shared_ptr<const Divisions> divisions_ = Load(
      uR"(
      <DirectCity NAME="北京" CODE="010"/>
      <Province NAME="吉林省">
        <CityOfProvince NAME="长春市" CODE="0431" TYPE="A"/>
        <CityOfProvince NAME="吉林乌拉" CODE="0432" TYPE="A"/>
      </Province>
      <Province NAME="广西壮族自治区"><CityOfProvince NAME="南宁市" CODE="0771"/></Province>
      <Province NAME="江苏省">
        <CityOfProvince NAME="苏州" CODE="0512" TYPE="C">
          <CountyTown NAME="昆山" CODE="0520" TYPE="E"/>
        </CityOfProvince>
        <CityOfProvince NAME="无锡" CODE="0510" TYPE="B"/>
        <CityOfProvince NAME="江苏" CODE="0599" TYPE="B"/>
        <CityOfProvince NAME="南通" CODE="" TYPE="B"/>
      </Province>
      <Province NAME="辽宁省">
        <CityOfProvince NAME="朝阳" CODE="0421" TYPE="B"/>
        <CityOfProvince NAME="" CODE="1" TYPE="B"/>
      </Province>)");
};

TEST_F(FindCityTest, TellsCitiesFromWhatIsOnlyCalledAfterThem) {
  // The result is the name as it stands in the data, even where the address has another form: 吉林市
  // leads to 吉林乌拉. An empty result means that no city was recognized.
  struct {
    const char16_t *address, *city;
  } const cases[] = {
      {u"吉林省长春市朝阳区", u"长春市"},  // the province is dropped
      {u"吉林省吉林市昌邑区", u"吉林乌拉"},
      {u"　北京 海淀", u"北京"},
      {u"北京路88号", u""},
      {u"北京东路88号", u""},
      {u"北京胡同5号", u""},
      {u"北京东胡同5号", u"北京"},  // only at once before a lane
      {u"北京东城朝阳路", u"北京"},
      {u"朝阳区人民大道", u""},  // a district
      {u"朝阳区长春市", u""},    // a district comes first
      {u"广西壮族自治区南宁市", u"南宁市"},
      {u"江苏省无锡新区", u"无锡"},
      {u"江苏省", u""},                // a city that begins like its province
      {u"江苏省江阴江苏", u""},        // its first place counts
      {u"江苏省南通", u""},            // has no code
      {u"江苏省昆山", u""},            // of level E
      {u"苏州路昆山", u"苏州"},        // a county town of it stands behind
      {u"昆山苏州路", u""},            // and here in front
      {u"无锡路苏州路昆山", u"无锡"},  // for the cities behind it in the document, too
      {u"", u""},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(each.city, divisions_->FindCityInText(each.address)) << ToUtf8(each.address);
  }
}

TEST_F(FindCityTest, FindsTheRegionInFront) {
  // Blanks in front are skipped, but any other character before the region, like 在 below, leaves
  // the result empty.
  EXPECT_EQ(u"北京", divisions_->FindLeadingRegion(u" 北京江苏省"));
  EXPECT_EQ(u"江苏省", divisions_->FindLeadingRegion(u"江苏省北京"));
  EXPECT_EQ(u"", divisions_->FindLeadingRegion(u"在江苏省"));
  EXPECT_EQ(u"", divisions_->FindLeadingRegion(u"吉林省长春市"));
}

}  // namespace
}  // namespace Vrel
