/*
 * Finds the house number nearest to a place, given a street whose fields hold the range of its
 * numbers, and checks where along and beside the street that house lies. One table drives two
 * methods, the plain one and the one for numbers of two groups. Each row builds its own street and
 * method, so nothing is carried from row to row. A second test covers the search distance and the
 * error codes.
 */
#include <cmath>

#include "engine/plugins/made_streets.h"
#include "engine/plugins/run_method.h"

namespace Vrel {

namespace {

// A street from (0, 0) to (1000, 0), with its range in the first four fields.
ComPtr<Candidate> MakeStreet(const char16_t* from, const char16_t* to, const char16_t* side,
                             const char16_t* parity) {
  auto candidate = MakeObject<Candidate>();
  const auto line = TestShape::Make({{{0, 0}, {1000, 0}}});
  line->extent = ShapeExtent{{0, 0, 1000, 0}};  // as streets of an index have it
  // The row's values stand in the same order as the fields added below; a change to one order
  // needs the same change to the other.
  candidate->computed_row = MakeObject<MadeStreet>(StringArray{from, to, side, parity}, line);
  candidate->values_bound = true;
  ComPtr<IFieldsEdit> fields = NewFields();
  for (const char16_t* name : {u"From", u"To", u"Side", u"Parity"}) {
    fields->AddField(NewField(name, 4).Get());
  }
  candidate->fields = fields;
  return candidate;
}

Variant Point(double x, double y) { return MakePoint(x, y); }

TestMethod::Properties Parameters(TestMethod::Properties more = {}) {
  const ComPtr<ISpatialReference> meters = MakeSpatialReference(u"EPSG:32618");
  // These names are written in small letters while the street's fields have capitals, so the tests
  // also need a lookup that ignores case.
  more.insert(more.end(), {{u"FromField", u"from"},
                           {u"ToField", u"to"},
                           {u"SideField", u"side"},
                           {u"ParityField", u"parity"},
                           {u"Locator.SpatialReference", meters}});
  return more;
}

TEST(GenerateHousesFromRange, FindsTheNearestHouse) {
  struct Row {
    const char16_t* method;
    const char16_t* from;
    const char16_t* to;
    const char16_t* parity;
    double along;           // where the place lies
    const char16_t* house;  // null: none
    double position;
  };
  constexpr const char16_t* kPlain = u"GenerateHousesFromRange";
  constexpr const char16_t* kQrn = u"GenerateHousesFromRange_QRN";
  // The end offset keeps 3 percent free at both ends. From 100 to 198 there are 50 even numbers;
  // 150 has index 25, so it lies at 0.03 + 0.94 * 25 / 49 = 0.509592. Drawn the other way, index
  // 25 is 148. A single house stands in the middle. In the range from 1-2 to 3-5 the second group
  // runs to 99 and starts again at 0, so 2-7 has index 98 + 7 = 105 of 204.
  const Row rows[] = {
      {kPlain, u"100", u"198", u"E", 510, u"150", 0.509592},
      {kPlain, u"198", u"100", u"E", 510, u"148", 0.509592},
      {kPlain, u"100", u"198", u"B", 503, u"149", 0.5},
      {kPlain, u"12-100", u"12-198", u"E", 510, u"12-150", 0.509592},
      {kPlain, u"100A", u"198A", u"E", 510, u"150A", 0.509592},
      {kPlain, u"12A", u"12F", u"", 400, u"12C", 0.406},
      {kPlain, u"15A", u"15A", u"", 490, u"15A", 0.5},
      {kPlain, u"15", u"15", u"", 490, u"15", 0.5},
      {kPlain, u"0", u"0", u"", 490, nullptr, 0},
      {kPlain, u"", u"", u"", 490, nullptr, 0},
      {kPlain, u"12--3", u"15", u"", 490, nullptr, 0},
      {kQrn, u"100", u"198", u"E", 510, u"150", 0.509592},
      {kQrn, u"15", u"15", u"", 490, nullptr, 0},
      {kQrn, u"1-2", u"3-5", u"E", 516, u"2-7", 0.03 + 105 * 0.94 / 203},
      {kQrn, u"1-1", u"2000000000-2", u"", 490, nullptr, 0},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(ToUtf8(row.method) + " " + ToUtf8(row.from) + " to " + ToUtf8(row.to));
    TestMethod method(row.method,
                      Parameters({{u"SideOffset", 20}, {u"EndOffset", 3}, {u"EndOffsetUnits", 0}}));
    // The street runs east, so its left side is north and the house has a Y of +20.
    const ComPtr<Candidate> street = MakeStreet(row.from, row.to, u"L", row.parity);
    EXPECT_EQ(method.Run({Point(row.along, 23), 100, street.As<ICandidate>()}), S_OK);
    const ComPtr<IPropertySet> found = ObjectOf<IPropertySet>(method.value);
    EXPECT_EQ(found != nullptr, row.house != nullptr);
    // A mismatch is already reported above; without both an answer and an expected house there is
    // nothing to compare.
    if (!found || !row.house) continue;
    Variant house, position, distance, x, y;
    found->GetProperty(u"House", house.Out());
    found->GetProperty(u"Pct_along", position.Out());
    found->GetProperty(u"Distance", distance.Out());
    found->GetProperty(u"X", x.Out());
    found->GetProperty(u"Y", y.Out());
    EXPECT_EQ(house, Variant(row.house)) << ToUtf8(ToText(house));
    // The position is a share from 0 to 1, so times the length of 1000 it is the X of the house.
    EXPECT_NEAR(position.Get().dblVal, row.position, 1e-6);
    EXPECT_NEAR(x.Get().dblVal, row.position * 1000, 1e-3);
    EXPECT_NEAR(y.Get().dblVal, 20, 1e-9);
    // The place has a Y of 23 and the house one of 20, which leaves 3 across the street.
    EXPECT_NEAR(distance.Get().dblVal, std::hypot(x.Get().dblVal - row.along, 3), 1e-9);
    ComPtr<IUnknown> related;
    EXPECT_EQ(found.As<ICandidate>()->GetRelated(0, related.Out()), S_OK);
    EXPECT_TRUE(IsSameObject(related.Get(), street.As<ICandidate>().Get()));
  }
}

TEST(GenerateHousesFromRange, LooksNearThePlaceOnly) {
  TestMethod method(u"GenerateHousesFromRange", Parameters());
  const ComPtr<Candidate> street = MakeStreet(u"100", u"198", u"R", u"E");
  const Variant candidate = street.As<ICandidate>();
  // The place is 50 away from the street: a search distance of 40 gives an empty value with S_OK,
  // one of 60 gives a house.
  EXPECT_EQ(method.Run({Point(500, 50), 40, candidate}), S_OK);
  EXPECT_EQ(method.value, Variant());
  EXPECT_EQ(method.Run({Point(500, 50), 60, candidate}), S_OK);
  EXPECT_NE(method.value, Variant());

  EXPECT_EQ(method.Run({Variant(), 60, candidate}), E_INVALIDARG);
  EXPECT_EQ(method.Run({Point(500, 50), 60, Variant()}), E_NOINTERFACE);
  EXPECT_EQ(method.Run({Point(500, 50), 60}), E_FAIL);
  // The variant refers to this same street, so the next run sees it without its row. This step
  // comes after the others because they need the values.
  street->computed_row.Reset();
  EXPECT_EQ(method.Run({Point(500, 50), 60, candidate}), E_UNEXPECTED);

  // A field that the street lacks shows when the method runs, not when it is configured.
  TestMethod elsewhere(u"GenerateHousesFromRange", {{u"FromField", u"none"}, {u"ToField", u"to"}});
  EXPECT_EQ(elsewhere.Run({Point(500, 50), 60, MakeStreet(u"1", u"9", u"", u"").As<ICandidate>()}),
            E_FAIL);
}

}  // namespace

}  // namespace Vrel
