#include "make.h"

namespace Vrel {

namespace {

TEST(GridReference, GoesThereAndBack) {
  struct Case {
    const char16_t* text;
    double x, y;
  };
  for (const Case& c : {Case{u"32UMV1234567890", 7.792919, 49.357421},
                        Case{u"ZAB1234567890", 1.329084, 85.208641}}) {
    for (const char16_t* reference :
         {static_cast<const char16_t*>(nullptr), kWgs84Text, kUnknownReferenceText, u"EPSG:4258"}) {
      ComPtr<IPoint> point = CreateObject<IPoint>(kPointClass);
      if (reference) point->SetSpatialReference(MakeSpatialReference(reference).Get());
      ASSERT_EQ(PointFromGridReference(c.text, point.Get()), S_OK);
      EXPECT_NEAR(XY(point)[0], c.x, 1e-6);
      EXPECT_NEAR(XY(point)[1], c.y, 1e-6);
      BString text;
      EXPECT_EQ(GridReferenceFromPoint(point.Get(), text.Out()), S_OK);
      EXPECT_EQ(text, std::u16string_view(c.text));
    }
  }
  // In the point's own system.
  ComPtr<IPoint> utm = MakePoint(0, 0, MakeSpatialReference(u"EPSG:32632"));
  ASSERT_EQ(PointFromGridReference(u"32UMV1234567890", utm.Get()), S_OK);
  EXPECT_NEAR(XY(utm)[0], 412345.5, 1e-3);
  BString text;
  EXPECT_EQ(GridReferenceFromPoint(utm.Get(), text.Out()), S_OK);
  EXPECT_EQ(text, std::u16string_view(u"32UMV1234567890"));
}

TEST(GridReference, PolesBeginBeyondTheirLatitudes) {
  for (auto [latitude, is_polar] :
       {std::pair{84.0, false}, {84.001, true}, {-80.0, false}, {-80.001, true}}) {
    BString text;
    ASSERT_EQ(GridReferenceFromPoint(MakePoint(10, latitude).Get(), text.Out()), S_OK);
    EXPECT_EQ(IsDigit(text.c_str()[0]) && IsDigit(text.c_str()[1]), !is_polar) << latitude;
    EXPECT_EQ(text.Length(), is_polar ? 13u : 15u);
  }
  BString text;
  EXPECT_EQ(GridReferenceFromPoint(MakePoint(10, 91).Get(), text.Out()), E_FAIL);
  EXPECT_EQ(GridReferenceFromPoint(CreateObject<IPoint>(kPointClass).Get(), text.Out()), E_FAIL);
}

TEST(GridReference, RefusesSquaresThatDoNotExist) {
  ComPtr<IPoint> point = MakePoint(1, 2);
  for (const char16_t* text : {u"32NAA0000000000", u"", u"32U", u"INVALID", u"99UMV1234567890",
                               u"32UMV123456789", u"32UMV 1234567890", u"32ÜMV1234567890"}) {
    EXPECT_EQ(PointFromGridReference(text, point.Get()), E_INVALIDARG) << ToUtf8(text);
  }
  EXPECT_EQ(XY(point), (std::vector<double>{1, 2}));
}

TEST(Angle, ReadsDegreesAndTheirParts) {
  struct Case {
    const char16_t* text;
    bool is_latitude;
    double degrees;
  };
  for (const Case& c :
       {Case{u"117.5E", false, 117.5}, Case{u"34 3 0 S", true, -34.05},
        Case{u"34:3:0S", true, -34.05}, Case{u" 34° 3′ 0″ S ", true, -34.05},
        Case{u"N 34° 3' 36.0\"", true, 34.06}, Case{u"w117 30", false, -117.5},
        Case{u"34 .5", true, 34 + .5 / 60}, Case{u"-0.5", true, -0.5}, Case{u"+12", false, 12},
        Case{u"12,5", false, 12.5}, Case{u"95", true, 95}}) {  // the range is the caller's check
    double degrees = 0;
    EXPECT_EQ(ParseAngle(c.text, c.is_latitude, &degrees), S_OK) << ToUtf8(c.text);
    EXPECT_NEAR(degrees, c.degrees, 1e-12);
  }
  for (const char16_t* text :
       {u"117.5N", u"abc",       u"",      u" ",         u"8-3",       u"12 30 -5",  u"-34E",
        u"34 61",  u"nan",       u"inf",   u"1e5",       u"1,2,5",     u"E",         u"5 5 5 5",
        u"1.5 30", u"1 2 3 4 5", u"34. 5", u"6\"9:34:0", u"6''9:34:0", u"6' 9 3 4 5"}) {
    double degrees = 7;
    EXPECT_EQ(ParseAngle(text, false, &degrees), E_INVALIDARG) << ToUtf8(text);
    EXPECT_EQ(degrees, 7);
  }
}

}  // namespace

}  // namespace Vrel
