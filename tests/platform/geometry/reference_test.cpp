/*
 * Checks how a text becomes a spatial reference and what that reference then tells.
 * MakeSpatialReference either yields an object with kind, unit, code and ranges, or refuses the
 * text with E_INVALIDARG; where it matters, a call of Project shows whether an accepted system can
 * really be used. Tests that depend on the environment, the working folder or the end of the
 * process run through InNewProcess, so that their state does not reach the others. The geometry
 * definition at the end holds such a reference together with a shape type and flags.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "author_of.h"
#include "make.h"
#include "new_process.h"
#include "platform/geometry/coordinate_system.h"
#include "platform/system/privacy.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// There is no AUTHORITY entry, so the code 4326 expected for it below has to be found from the
// definition itself.
constexpr char16_t kWithoutCodes[] =
    u"GEOGCS[\"GCS_WGS_1984\",DATUM[\"D_WGS_1984\",SPHEROID[\"WGS_1984\",6378137.0,"
    u"298.257223563]],PRIMEM[\"Greenwich\",0.0],UNIT[\"Degree\",0.0174532925199433]]";

// The unit size is in radians for geographic systems and in metres for projected ones; unknown
// systems report the degree, too. Code 0 stands for a system without one.
struct Expected {
  const char16_t* text;
  int32_t kind;
  double unit_size;
  int32_t code;
};

TEST(Reference, TellsKindUnitAndCode) {
  const double degree = 0.017453292519943295;
  // Kept in a variable because the table holds bare pointers, which must stay valid through the
  // loop.
  const String geopackage = ToWide(kGeoPackageWgs84Text);
  const Expected cases[] = {
      {kWgs84Text, ISpatialReference::kGeographic, degree, 4326},
      {geopackage.c_str(), ISpatialReference::kGeographic, degree, 4326},
      {u"EPSG:4326", ISpatialReference::kGeographic, degree, 4326},
      {kWithoutCodes, ISpatialReference::kGeographic, degree, 4326},
      {u"EPSG:3857", ISpatialReference::kProjected, 1, 3857},
      {u"EPSG:2227", ISpatialReference::kProjected, 0.3048006096012192, 2227},
      {u"EPSG:7405", ISpatialReference::kProjected, 1, 7405},  // with heights
      {u"+proj=utm +zone=32 +datum=WGS84", ISpatialReference::kProjected, 1, 0},
      {u"LOCAL_CS[\"Plant\",UNIT[\"Meter\",1]]", ISpatialReference::kUnknown, degree, 0},
      {kUnknownReferenceText, ISpatialReference::kUnknown, degree, 0},
  };
  for (const Expected& expected : cases) {
    SCOPED_TRACE(String(expected.text).size());
    Reference reference = MakeSpatialReference(expected.text);
    BString text;
    int32_t kind = -1, code = -1;
    double unit_size = 0;
    EXPECT_EQ(reference->GetText(text.Out()), S_OK);
    EXPECT_EQ(text, std::u16string_view(expected.text));
    EXPECT_EQ(reference->GetKind(&kind, &unit_size), S_OK);
    EXPECT_EQ(kind, expected.kind);
    EXPECT_DOUBLE_EQ(unit_size, expected.unit_size);
    EXPECT_EQ(reference->GetFactoryCode(&code), S_OK);
    EXPECT_EQ(code, expected.code);
    // What other tools get to read means the same.
    for (const int version : {1, 2}) {
      // An unknown system gives S_FALSE, which is still a success: the text written can be read
      // back into an equal reference.
      EXPECT_EQ(WellKnownText(reference.Get(), version, text.Out()),
                expected.text == std::u16string_view(kUnknownReferenceText) ? S_FALSE : S_OK);
      EXPECT_TRUE(AreEqual(MakeSpatialReference(text.c_str()), reference)) << version;
    }
  }
}

// PROJ is not asked for the usual texts of WGS 1984, but for the same text with a blank behind it.
TEST(Reference, TellsOfWgs84WhatProjTells) {
  for (const String& text :
       {String(kWgs84Text), ToWide(kGeoPackageWgs84Text), String(u"EPSG:4326")}) {
    const SystemPtr known = FindSystem(text), read = FindSystem(text + u" ");
    // The blank keeps the second text from being recognised, so is_wgs84 differs. Without this
    // assertion the comparisons below could test one way against itself.
    ASSERT_TRUE(known->is_wgs84 && !read->is_wgs84);
    EXPECT_EQ(known->kind, read->kind);
    EXPECT_EQ(known->unit_size, read->unit_size);
    EXPECT_EQ(known->factory_code, read->factory_code);
    for (const char16_t* other : {kWgs84Text, u"EPSG:4269", u"EPSG:3857"}) {
      EXPECT_EQ(AreEquivalent(known, FindSystem(other)), AreEquivalent(read, FindSystem(other)));
    }
  }
}

TEST(Reference, RefusesWhatIsNoCoordinateSystem) {
  // Besides broken texts there are well-formed ones of the wrong sort: EPSG:7030 is an ellipsoid,
  // and a pipeline is an operation, not a system.
  for (const char16_t* text :
       {static_cast<const char16_t*>(nullptr), u"", u"garbage", u"EPSG:1", u"EPSG:7030",
        u"+proj=pipeline +step +proj=merc", u"GEOGC\"WGS 84\",DATUM[\"WGS_1984\"]]"}) {
    // Starts out filled, so that the check after the call shows that a refusal leaves no old
    // reference behind.
    Reference reference = MakeSpatialReference(kWgs84Text);
    EXPECT_EQ(MakeSpatialReference(text, reference.Out()), E_INVALIDARG) << ToUtf8(ViewOf(text));
    EXPECT_FALSE(reference);
  }
  EXPECT_EQ(MakeSpatialReference(kWgs84Text, nullptr), E_POINTER);
  EXPECT_TRUE(MakeSpatialReference(u"S-JTSK [JTSK03] / Krovak East North"));  // a name
}

// A text may come from a request: it opens no file of its own choice, and leads whoever gets it to none, nor to a server.
TEST(Reference, NamesNoFileAndNoServer) {
  const TempFolder folder;
  // The file really holds an entry 1, so the init texts below are not refused merely for want of a
  // file.
  std::ofstream(folder.Native() + "/codes") << "<1> +proj=longlat +datum=WGS84 <>\n";
  const String init = u"init=" + ToWide(folder.Native()) + u"/codes:1";
  const String projected =
      u"PROJCS[\"x\",GEOGCS[\"WGS 84\",DATUM[\"WGS_1984\",SPHEROID[\"WGS 84\","
      u"6378137,298.257223563]],PRIMEM[\"Greenwich\",0],UNIT[\"degree\","
      u"0.0174532925199433]],PROJECTION[\"custom_proj4\"],UNIT[\"metre\",1],"
      u"EXTENSION[\"PROJ4\",\"+";
  const String wgs84 =
                   u"GEOGCRS[\"x\",DATUM[\"World Geodetic System 1984\",ELLIPSOID[\"WGS "
                   u"84\",6378137,298.257223563]],"
                   u"CS[ellipsoidal,2],AXIS[\"lat\",north],AXIS[\"lon\",east],ANGLEUNIT[\"degree\","
                   u"0.0174532925199433],"
                   u"ID[\"EPSG\",4326,URI[\"http://localhost/4326\"]]]",
               shifted = u"BOUNDCRS[SOURCECRS[" + wgs84 + u"],TARGETCRS[" + wgs84 +
                         u"],ABRIDGEDTRANSFORMATION[\"x\",METHOD[\"NTv2\",ID[\"EPSG\",9615]],"
                         u"PARAMETERFILE[\"Latitude and longitude difference file\", ";
  // An identifier with a URI and a grid given by its bare name are both accepted. What happens to
  // the longer texts below is therefore due to the paths in them.
  EXPECT_TRUE(MakeSpatialReference(wgs84.c_str()));
  EXPECT_TRUE(MakeSpatialReference((shifted + u"\"g.gsb\"]]]").c_str()));
  for (const String& text : {u"+" + init, init, u"+type=crs +" + init}) {
    Reference reference;
    EXPECT_EQ(MakeSpatialReference(text.c_str(), reference.Out()), E_INVALIDARG) << ToUtf8(text);
  }
  const String bessel = u"+proj=longlat +ellps=bessel ";
  StringArray known;
  for (const String& text :
       {projected + init + u"\"]]",
        projected + u"proj=merc +nadgrids=\"\"http://localhost/a b.tif\"\"\"]]",
        shifted + u"\n\t\"http://localhost/g.gsb\"]]]",
        shifted + u"\v“http://localhost/g.gsb”]]]",  // PROJ takes these quotes, too
        shifted + u"\"/net/host/g.gsb\"]]]", shifted + u"\"sent =/../../g.gsb\"]]]",
        shifted + u"\"sent\"\"] [/../../g.gsb\"]]]",
        bessel + u"+nadgrids=@sent/../../net/host/g.gsb", bessel + u"+geoidgrids=~/g.gtx",
        bessel + u"+nadgrids=g.gsb,/net/host/g.gsb",
        bessel + u"+nadgrids=@http://localhost/g.tif"}) {
    // These texts are not refused. The reference is made, but the text it keeps has no slash left,
    // so whoever reads it on finds no path in it.
    const Reference reference = MakeSpatialReference(text.c_str());
    BString kept;
    EXPECT_EQ(reference->GetText(kept.Out()), S_OK);
    EXPECT_EQ(kept.View().find(u'/'), String::npos) << ToUtf8(kept.View());
    // No place is told as that of another system.
    for (const String& other : known) {
      // Such a reference must not pass for WGS 1984 or for one of the earlier texts, so converting
      // a point fails rather than giving wrong numbers. The list is empty for the first text,
      // which is met only as a target later on.
      const auto point = MakePoint(10, 20, reference.Get());
      EXPECT_TRUE(Failed(point->Project(MakeSpatialReference(other.c_str()).Get())))
          << ToUtf8(text);
    }
    known.push_back(text);
    known.push_back(kWgs84Text);
  }
}

TEST(Reference, TakesNoNameForAFile) {
  // Slashes in a name or an authority code are not paths. The conversion succeeds, which it would
  // not if the text were treated like those in the test before.
  const String town =
      u"PROJCS[\"Town grid (scale=1/1000)\",GEOGCS[\"WGS 84\",DATUM[\"WGS_1984\","
      u"SPHEROID[\"WGS 84\",6378137,298.257223563]],PRIMEM[\"Greenwich\",0],"
      u"UNIT[\"degree\",0.0174532925199433]],PROJECTION[\"Mercator_1SP\"],UNIT[\"metre\",1],"
      u"AUTHORITY[\"Town\",\"grid/3\"]]";
  const auto point = MakePoint(0, 0, MakeSpatialReference(town.c_str()));
  EXPECT_EQ(point->Project(MakeSpatialReference(kWgs84Text).Get()), S_OK);
}

// They may be closed: that a colleague's locator needs a grid changes no place.
TEST(Reference, ReadsGridsFromProjsFoldersOnly) {
  InNewProcess([] {
    const TempFolder folder;
    const std::string own = folder.Native() + "/own", locator = folder.Native() + "/Town.loc";
    setenv("PROJ_DATA", (own + "/").c_str(), 1);
    std::filesystem::create_directories(own + "/below");
    // 2 x 2 shifts of 0.01 rad to the north, for 0 to 57 degrees east and north.
    const double place[] = {0, 0, 1, 1};  // south-west corner and size of a cell, in radians
    const int32_t counts[] = {2, 2};
    const float shifts[] = {0, 0.01f, 0, 0.01f, 0, 0.01f, 0, 0.01f};
    std::ofstream file(own + "/grid", std::ios::binary);
    // The header is 160 bytes long: 9 + 87 up to the corner, 32 for corner and cell size, 8 for
    // the counts and 24 of filling.
    file << "CTABLE V2" << std::string(87, '\0');
    file.write(reinterpret_cast<const char*>(place), sizeof(place));
    file.write(reinterpret_cast<const char*>(counts), sizeof(counts)) << std::string(24, '\0');
    file.write(reinterpret_cast<const char*>(shifts), sizeof(shifts));
    file.close();
    // The copy is a good grid in the wrong place, so a failure comes from its location and not
    // from its contents. With the working folder set to its parent, a plain relative lookup would
    // find it.
    std::filesystem::copy_file(own + "/grid", folder.Native() + "/outside");
    std::filesystem::current_path(folder.Native());

    std::ofstream(locator).close();
    // The grid folder is open to its owner alone. Run as root, the locator goes to another user,
    // who could not read the grid himself; run as anyone else, both have the same owner and the
    // rules on paths are still tested.
    EXPECT_EQ(chmod(folder.Native().c_str(), 0755) | chmod(own.c_str(), 0700), 0);
    if (geteuid() == 0) EXPECT_EQ(chown(locator.c_str(), 65534, 65534), 0);
    const OnBehalfOf by(AuthorOf(locator));
    for (const auto& [grid, is_found] : {std::pair<std::string, bool>("grid", true),
                                         {own + "/grid", true},
                                         {"missing", false},
                                         {"outside", false},
                                         {own + "/../outside", false},
                                         {"below/../../outside", false}}) {
      const String text = ToWide("+proj=longlat +ellps=WGS84 +nadgrids=" + grid);
      const auto point = MakePoint(10, 20, MakeSpatialReference(text.c_str()));
      const bool is_projected = point->Project(MakeSpatialReference(kWgs84Text).Get()) == S_OK;
      EXPECT_EQ(is_projected, is_found) << grid;
      // Where the grid is found it adds 0.01 rad = 0.573 degrees, so latitude 20 becomes 20.573;
      // otherwise the point keeps its 20.
      EXPECT_NEAR(XY(point)[1], is_found ? 20 + 0.01 / kDegree : 20, 0.001) << grid;
    }
  });
}

TEST(Reference, IsFoundWhileStaticObjectsAreDestroyed) {
  InNewProcess([] {
    setenv("PROJ_DATA", "/own/folder/of/proj", 1);
    struct Late {
      ~Late() {
        if (!MakeSpatialReference(u"+proj=merc +nadgrids=/own/folder/of/proj/grid")) _exit(2);
      }
    };
    // Static objects are destroyed in reverse order of their construction. This one is complete
    // before the first reference is made below, so its destructor runs after those of the statics
    // which that call creates, and making a reference must still work then.
    static const Late late;
    EXPECT_TRUE(MakeSpatialReference(u"+proj=merc +nadgrids=grid"));
  });
}

// PROJ follows descriptions within descriptions by recursion.
TEST(Reference, RefusesEndlessDescriptions) {
  constexpr int kLevels = 100'000;
  std::string text;
  // A level adds 32 characters here and a closing brace below, 3.3 million in all. The braces
  // balance, so it is the depth that has to be refused, before the recursion uses up the stack.
  for (int i = 0; i < kLevels; ++i) text += "{\"type\":\"BoundCRS\",\"source_crs\":";
  text += "{}" + std::string(kLevels, '}');
  Reference reference;
  EXPECT_EQ(MakeSpatialReference(ToWide(text).c_str(), reference.Out()), E_INVALIDARG);
}

TEST(Reference, EqualsByDefinitionAndDomains) {
  Reference wgs84 = MakeSpatialReference(kWgs84Text);
  EXPECT_TRUE(AreEqual(wgs84, MakeSpatialReference(kWithoutCodes)));
  EXPECT_TRUE(AreEqual(wgs84, MakeSpatialReference(u"EPSG:4326")));
  EXPECT_FALSE(AreEqual(wgs84, MakeSpatialReference(u"EPSG:3857")));
  // An object fresh from its class has no definition yet: it equals the unknown system and not WGS
  // 1984.
  EXPECT_FALSE(AreEqual(wgs84, CreateObject<ISpatialReference>(kSpatialReferenceClass)));
  EXPECT_TRUE(AreEqual(MakeSpatialReference(kUnknownReferenceText),
                       CreateObject<ISpatialReference>(kSpatialReferenceClass)));
  Reference copy = CloneOf(wgs84);
  EXPECT_TRUE(AreEqual(wgs84, copy));
  copy->SetZRange(-5, 10);
  EXPECT_FALSE(AreEqual(wgs84, copy));
}

TEST(Reference, CarriesDomainsAndRangesAsTheyWereSet) {
  double a, b, c, d;
  Reference wgs84 = MakeSpatialReference(kWgs84Text), mercator = MakeSpatialReference(u"EPSG:3857");
  EXPECT_EQ(mercator->GetXYRange(&a, &b, &c, &d), S_OK);
  // The default range depends on the kind: 1e8 units to either side for a projected system, 400
  // degrees for a geographic one.
  EXPECT_EQ((std::vector{a, b, c, d}), (std::vector{-1e8, 1e8, -1e8, 1e8}));
  EXPECT_EQ(wgs84->GetXYRange(&a, &b, &c, &d), S_OK);
  EXPECT_EQ((std::vector{a, b, c, d}), (std::vector<double>{-400, 400, -400, 400}));
  EXPECT_EQ(wgs84->GetZRange(&a, &b), S_OK);
  EXPECT_EQ((std::vector{a, b}), (std::vector{0, 1e6}));

  // 0.1 and 0.3 have no exact binary form. The comparison below is exact, so the range must be
  // kept as it was set and not worked out again from origin and scale.
  EXPECT_EQ(wgs84->SetXYRange(-0.1, 0.3, 50.7, 60.1), S_OK);
  EXPECT_EQ(wgs84->GetXYRange(&a, &b, &c, &d), S_OK);
  EXPECT_EQ((std::vector{a, b, c, d}), (std::vector{-0.1, 0.3, 50.7, 60.1}));
  EXPECT_EQ(wgs84->GetXYDomain(&a, &b, &c), S_OK);
  EXPECT_EQ((std::vector{a, b}), (std::vector{-0.1, 50.7}));
  // One scale serves both axes, so the longer side decides: 60.1 - 50.7 = 9.4 against 0.4, giving
  // 2^53 / 9.4, about 9.58e14 steps per unit. Up to 2^53 a double holds whole numbers without
  // gaps.
  EXPECT_DOUBLE_EQ(c, std::ldexp(1, 53) / (60.1 - 50.7));

  EXPECT_EQ(wgs84->SetMDomain(-7, 0.1), S_OK);
  EXPECT_EQ(wgs84->GetMDomain(&a, &b), S_OK);
  EXPECT_EQ((std::vector{a, b}), (std::vector{-7, 0.1}));
  EXPECT_EQ(wgs84->GetMRange(&a, &b), S_OK);
  // The upper end is about 9e16. Next to that the origin of -7 is lost in rounding, so the
  // expected value leaves it out.
  EXPECT_DOUBLE_EQ(b, std::ldexp(1, 53) / 0.1);
  // One height only: no division by nothing.
  EXPECT_EQ(wgs84->SetZRange(12, 12), S_OK);
  EXPECT_EQ(wgs84->GetZDomain(&a, &b), S_OK);
  EXPECT_EQ((std::vector{a, b}), (std::vector<double>{12, 1}));
  EXPECT_EQ(wgs84->SetXYDomain(0, 0, 0), E_INVALIDARG);
}

TEST(Definition, HoldsWhatAFieldHolds) {
  auto definition = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
  int32_t type = 0;
  // The flag and the reference start with the opposite of what is expected, so an output that was
  // not written is noticed.
  VARIANT_BOOL has_z = VARIANT_TRUE;
  Reference reference = MakeSpatialReference(kWgs84Text);
  EXPECT_EQ(definition->GetGeometryType(&type), S_OK);
  EXPECT_EQ(type, IGeometry::kPoint);
  EXPECT_EQ(definition->GetHasZ(&has_z), S_OK);
  EXPECT_EQ(has_z, VARIANT_FALSE);
  EXPECT_EQ(definition->GetSpatialReference(reference.Out()), S_OK);
  EXPECT_FALSE(reference);

  void* editor = nullptr;
  ASSERT_EQ(definition->QueryInterface(IGeometryDefinition::kEditIid, &editor), S_OK);
  // QueryInterface has already counted this pointer, so Attach takes it over without counting
  // again. It belongs to the same object as definition, so edits made through it show there.
  auto edit = ComPtr<IGeometryDefinition>::Attach(static_cast<IGeometryDefinition*>(editor));
  edit->SetGeometryType(IGeometry::kPolygon);
  edit->SetHasM(VARIANT_TRUE);
  edit->SetSpatialReference(MakeSpatialReference(kWgs84Text).Get());
  ComPtr<IGeometryDefinition> copy = CloneOf(definition);
  EXPECT_TRUE(AreEqual(definition, copy));
  copy->SetSpatialReference(MakeSpatialReference(u"EPSG:3857").Get());
  EXPECT_FALSE(AreEqual(definition, copy));
}

}  // namespace

}  // namespace Vrel
