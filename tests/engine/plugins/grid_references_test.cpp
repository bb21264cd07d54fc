/*
 * Turns parts of MGRS references into places and places back into references, with GeographicLib
 * as the judge for points all over the earth. A reference may lack its zone or its square, and an
 * option says where these come from: given defaults, the last reference found, or a position that
 * the host registers. The last reference and the registered class outlive a single method object,
 * so the order of calls matters in the tests that use them.
 */
#include <GeographicLib/Geodesic.hpp>
#include <GeographicLib/MGRS.hpp>
#include <GeographicLib/UTMUPS.hpp>
#include <random>

#include "engine/plugins/made_streets.h"
#include "engine/plugins/run_method.h"
#include "platform/geoprocessing/host_objects.h"

namespace Vrel {

namespace {

TestMethod::Properties Options(int option, const char16_t* zone = u"32U",
                               const char16_t* square = u"MV") {
  return {{u"GZDand100kmIDOption", option},
          {u"GZDDefaultValue", zone},
          {u"HundredKmIDDefaultValue", square},
          {u"WriteXYCoordFields", true}};
}

// The reference found, "none" without one.
std::string Find(TestMethod* method, std::vector<Variant> parts) {
  // S_FALSE means that the parts were read without giving a reference, while other codes mean a
  // refusal; the tests keep the two apart.
  const HRESULT hr = method->Run(std::move(parts));
  if (hr != S_OK) return hr == S_FALSE ? "none" : "refused";
  return AddressOf(ObjectOf<ICandidate>(method->value).Get());
}

TEST(GridReferencesTest, CompletesReferences) {
  TestMethod method(u"CreatePointMGRS", Options(1));
  // Each half is filled up with zeros on the right to five digits: 1234 becomes 12340 and 567
  // becomes 56700.
  EXPECT_EQ(Find(&method, {u"32", u"U", u"MV", u"1234 567"}), "32UMV1234056700");
  const ComPtr<ICandidate> found = ObjectOf<ICandidate>(method.value);
  EXPECT_NEAR(NumberOf(found.Get(), u"X"), 7.7953066, 1e-7);
  EXPECT_NEAR(NumberOf(found.Get(), u"Y"), 49.2567873, 1e-7);
  EXPECT_EQ(NumberOf(found.Get(), u"Score"), 100);

  // Without a space an odd count gives its extra digit to the first half: 123 and 45.
  EXPECT_EQ(Find(&method, {u"32", u"u", u"mv", u"12345"}), "32UMV1230045000");
  EXPECT_EQ(Find(&method, {u"5", u"Q", u"KB", u"12 34"}), "05QKB1200034000");
  // A polar reference has no zone number, so this mark in its place leaves no trace in the text.
  EXPECT_EQ(Find(&method, {u"_UPS_", u"Z", u"AB", u"12345 67890"}), "ZAB1234567890");
  EXPECT_EQ(Find(&method, {u"12345 67890"}), "32UMV1234567890");
  // The 15 digits split into 12345678 and 9012345, and each half is cut, not rounded, to five
  // digits. The zone comes from the defaults.
  EXPECT_EQ(Find(&method, {u"NV", u"123456789012345"}), "32UNV1234590123");
  EXPECT_EQ(Find(&method, {u"1"}), "none");
  EXPECT_EQ(Find(&method, {u"32", u"U", u"AA", u"1234"}), "refused");
  // No-break spaces part the halves as plain ones do, and one at the end is ignored.
  EXPECT_EQ(Find(&method, {u"12\u00A034\u00A0"}), "32UMV1200034000");
  EXPECT_EQ(Find(&method, {u"1", u"2", u"3", u"4", u"5"}), "refused");
  EXPECT_EQ(method.Run({}), HRESULT(0x80040585));
  EXPECT_NE(method.Configure({{u"GZDDefaultValue", u"32U"}}), S_OK);
  EXPECT_EQ(method.method->Configure(nullptr), E_INVALIDARG);
}

TEST(GridReferencesTest, RemembersTheLastSquare) {
  TestMethod one(u"CreatePointMGRS", Options(1)), next(u"CreatePointMGRS", Options(2));
  // The reference is found by one object and completes the next one's, so the last square is
  // shared between methods.
  Find(&one, {u"_UPS_", u"Z", u"AB", u"12345 67890"});
  EXPECT_EQ(Find(&next, {u"12345 67891"}), "ZAB1234567891");
  EXPECT_EQ(Find(&next, {u"32", u"U", u"MV", u"12 34"}), "32UMV1200034000") << "its own zone";
  // A square alone takes the zone of the reference before it, and becomes part of what the next
  // call builds on.
  EXPECT_EQ(Find(&next, {u"NV", u"12 35"}), "32UNV1200035000");
  EXPECT_EQ(Find(&next, {u"12 36"}), "32UNV1200036000");
}

// What a host registers; it stands near the north pole.
class PolarPosition final : public ComObject<IDefaultPosition> {
 public:
  // Latitude 88 lies beyond the zones of UTM, which end at 84, so references near it are polar
  // ones.
  HRESULT GetPoint(IPoint** out) override { return ObjectOf<IPoint>(PointAt(10, 88)).CopyTo(out); }
};
class PositionFactory final : public ComObject<IClassFactory> {
 public:
  HRESULT CreateInstance(IUnknown*, const GUID& iid, void** out) override {
    return MakeObject<PolarPosition>()->QueryInterface(iid, out);
  }
  HRESULT LockServer(bool) override { return S_OK; }
};
HRESULT GetPositionClass(const GUID& clsid, const GUID& iid, void** out) {
  *out = nullptr;
  // Other classes are declined, so the source answers for the default position alone.
  if (clsid != kDefaultPositionClass) return CLASS_E_CLASSNOTAVAILABLE;
  return MakeObject<PositionFactory>()->QueryInterface(iid, out);
}

TEST(GridReferencesTest, TheHostsPosition) {
  TestMethod method(u"CreatePointMGRS", Options(0));
  // This has to run before the class source is added. The same method object then finds the
  // position, so an earlier miss must not be remembered.
  EXPECT_EQ(Find(&method, {u"66021 00000"}), "refused") << "32N has no square AA";
  AddClassSource(GetPositionClass, nullptr);
  const std::string polar = Find(&method, {u"12345 67890"});
  EXPECT_TRUE(polar.starts_with("Z") && polar.ends_with("1234567890")) << polar;
  EXPECT_EQ(Find(&method, {u"32", u"U", u"MV", u"12 34"}), "32UMV1200034000") << "its own zone";
  // The source is registered outside the method, so without this later tests in the same process
  // would get the polar position too.
  RemoveClassSource(GetPositionClass);
}

TEST(GridReferencesTest, ExtentsHoldTheirPlace) {
  TestMethod method(u"CreatePointMGRS", Options(1));
  // The references differ in their number of digits. Zone 60 ends at the 180th meridian, where an
  // Xmax that jumped to -180 would make the width negative.
  const std::vector<Variant> references[] = {
      {u"32", u"U", u"MV", u"12345 1"},     {u"_UPS_", u"Z", u"AH", u"12345 67890"},
      {u"60", u"U", u"YA", u"1 5"},         {u"32", u"U", u"MV", u"1239 4569"},
      {u"32", u"U", u"MV", u"00000 99999"}, {u"32", u"U", u"MA", u"5 4"}};
  for (const auto& parts : references) {
    ASSERT_NE(Find(&method, parts), "refused");
    const ComPtr<ICandidate> found = ObjectOf<ICandidate>(method.value);
    const auto number = [&](const char16_t* name) { return NumberOf(found.Get(), name); };
    const double width = number(u"Xmax") - number(u"Xmin"),
                 height = number(u"Ymax") - number(u"Ymin");
    EXPECT_GT(width, 0);
    EXPECT_GT(height, 0);
    EXPECT_LT(width, 1) << AddressOf(found.Get());
    EXPECT_LT(height, 1);
    EXPECT_NEAR(number(u"Xmin") + width / 2, number(u"X"), 1e-9);
    EXPECT_NEAR(number(u"Ymin") + height / 2, number(u"Y"), 1e-9);
  }
}

// Points of the whole earth, there and back.
TEST(GridReferencesTest, ThereAndBack) {
  TestMethod reverse(u"ReverseMGRS"), create(u"CreatePointMGRS", Options(1));
  // A fixed seed gives the same places in each run, so a failure can be repeated.
  std::mt19937 random(11);
  const auto between = [&](double a, double b) {
    return std::uniform_real_distribution(a, b)(random);
  };
  // These lie on limits: 84 and -80 end the range of UTM, and 180 is where longitudes wrap.
  std::vector<std::pair<double, double>> places = {{0, 0}, {10, 84}, {10, -80}, {180, 10}};
  for (int i = 0; i < 300; ++i) {
    places.emplace_back(between(-180, 180), between(-90, 90));
    places.emplace_back(between(0, 12), between(56, 64));  // zones of unequal width
    places.emplace_back(between(0, 42), between(72, 84));
    places.emplace_back(between(-180, 180), between(84, 90));
  }
  for (auto [x, y] : places) {
    int zone;
    bool north;
    double easting, northing, meters;
    std::string expected;
    // The library takes the latitude first. By its standard choice 84 degrees is already polar,
    // while the method is expected to count it to UTM, so the test asks for that.
    GeographicLib::UTMUPS::Forward(
        y, x, zone, north, easting, northing,
        y == 84 ? GeographicLib::UTMUPS::UTM : GeographicLib::UTMUPS::STANDARD);
    GeographicLib::MGRS::Forward(zone, north, easting, northing, y, 5, expected);
    ASSERT_EQ(reverse.Run({PointAt(x, y, kWgs84Text), 0}), S_OK);
    const ComPtr<ICandidate> found = ObjectOf<ICandidate>(reverse.value);
    const String text = ToText(PropertyOf(found.Get(), u"MGRS"));
    EXPECT_EQ(ToUtf8(text), expected) << x << " " << y;
    EXPECT_EQ(NumberOf(found.Get(), u"X"), x);

    // A reference of UTM starts with two digits, a polar one with its letter. "32UMV1234567890" is
    // cut into 32, U, MV and the ten digits.
    const size_t band = IsDigit(text[0]) ? 2 : 0;
    ASSERT_EQ(Find(&create, {band ? text.substr(0, 2) : u"_UPS_", text.substr(band, 1),
                             text.substr(band + 1, 2), text.substr(band + 3)}),
              expected);
    const ComPtr<ICandidate> back = ObjectOf<ICandidate>(create.value);
    GeographicLib::Geodesic::WGS84().Inverse(y, x, NumberOf(back.Get(), u"Y"),
                                             NumberOf(back.Get(), u"X"), meters);
    // Five digits a half name a square metre. Its corner can be 1.41 m away from the place, so
    // giving back the corner would not pass.
    EXPECT_LT(meters, 1) << expected;
  }
  EXPECT_EQ(reverse.Run({PointAt(0, 0)}), E_FAIL);
  EXPECT_EQ(reverse.Run({u"text", 0}), E_FAIL);
}

}  // namespace

}  // namespace Vrel
