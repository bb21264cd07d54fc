// House numbers on real streets, there and back: the place of a house leads to that house again.
#include <cmath>
#include <cstdlib>

#include "engine/plugins/made_streets.h"
#include "engine/plugins/run_method.h"
#include "reference_data.h"

namespace Vrel {

namespace {

// Reads the points of a WKT line with a single list of coordinates. Each round starts at the "("
// or "," before a point, and the ")" after the last one ends the loop: "LINESTRING (1 2,3 4)"
// gives two points.
ComPtr<TestShape> ReadLine(std::string_view wkt) {
  TestShape::Parts parts(1);
  // The copy ends with a zero, which strtod needs and a string_view does not promise.
  const std::string text(wkt);
  ShapeExtent extent = kEmptyExtent;
  for (const char* next = text.c_str() + text.find('('); *next == '(' || *next == ',';) {
    char* end;
    const double x = std::strtod(next + 1, &end), y = std::strtod(end, &end);
    parts[0].push_back({x, y});
    extent = {{std::min(extent.x_min, x), std::min(extent.y_min, y), std::max(extent.x_max, x),
               std::max(extent.y_max, y)}};
    next = end;
  }
  auto line = TestShape::Make(parts);
  line->extent = extent;
  return line;
}

// Each side of a street with plain numbers: the first one, the last one and the side.
std::vector<ComPtr<MadeStreet>> ReadStreets() {
  // The order matters: side 0 uses columns 0 and 1, side 1 uses 2 and 3, and the line is column 4.
  const std::vector<ReferenceColumn> columns =
      ReadColumns("streets.csv.xz", {"left_from", "left_to", "right_from", "right_to", "wkt"});
  std::vector<ComPtr<MadeStreet>> streets;
  // Every seventh row is enough of a sample. Both sides of a row share one line.
  for (uint32_t row = 0; row < columns[4].GetCount(); row += 7) {
    const ComPtr<TestShape> line = ReadLine(columns[4][row]);
    for (int side = 0; side < 2; ++side) {
      const String from = ToWide(columns[2 * side][row]), to = ToWide(columns[2 * side + 1][row]);
      const auto is_number = [](const String& text) {
        return !text.empty() && std::all_of(text.begin(), text.end(), IsDigit);
      };
      // Numbers with letters, missing ones and ranges of a single number are left out, because the
      // tests calculate with the two ends.
      if (!is_number(from) || !is_number(to) || from == to) continue;
      streets.push_back(MakeObject<MadeStreet>(StringArray{from, to, side ? u"R" : u"L"}, line));
    }
  }
  return streets;
}

// On the sphere on which a degree is 111194.87 m.
double Meters(const double* a, const double* b) {
  constexpr double kDegree = 0.017453292519943295, kRadius = 20015077 / 3.141592653589793;
  // The haversine formula, on x as longitude and y as latitude. It works with sines of half the
  // differences, which stay accurate for the few meters measured here.
  const double dx = std::sin((b[0] - a[0]) * kDegree / 2),
               dy = std::sin((b[1] - a[1]) * kDegree / 2);
  const double h = dy * dy + std::cos(a[1] * kDegree) * std::cos(b[1] * kDegree) * dx * dx;
  return 2 * kRadius * std::asin(std::sqrt(h));
}

class RealStreetsTest : public testing::Test {
 protected:
  void SetUp() override {
    // The streets are read when the fixture is constructed, so they are known by now. Without them
    // the tests are skipped instead of passing with nothing checked.
    if (streets_.empty()) GTEST_SKIP() << "the reference data is missing";
  }
  static void ReadPoint(const TestMethod& method, double* xy) {
    EXPECT_EQ(ObjectOf<IPrimitiveShape>(method.value)->GetPoints(nullptr, xy, nullptr, nullptr),
              S_OK);
  }
  const std::vector<ComPtr<MadeStreet>> streets_ = ReadStreets();
};

TEST_F(RealStreetsTest, PlacesLeadBackToTheirHouses) {
  ComPtr<IFieldsEdit> fields = NewFields();
  for (const char16_t* name : {u"from", u"to", u"side"}) fields->AddField(NewField(name, 4).Get());
  // The way there and back must agree for each way to give the unit of the side offset: left out,
  // as a code and as a name.
  for (const Variant& unit : {Variant(), Variant(3), Variant(u"Feet")}) {
    TestMethod::Properties parameters = {{u"SideOffset", 15},    {u"EndOffset", 3},
                                         {u"EndOffsetUnits", 0}, {u"FromField", u"from"},
                                         {u"ToField", u"to"},    {u"SideField", u"side"}};
    if (unit.Kind() != VT_EMPTY) parameters.emplace_back(u"SideOffsetUnits", unit);
    // Interpolate and GenerateHousesFromRange share their parameters. With different offsets the
    // second could not undo what the first did.
    TestMethod match(u"MatchHouseToRange"), place(u"Interpolate", parameters);
    TestMethod back(u"GenerateHousesFromRange", parameters);
    int houses = 0, others = 0;
    for (const ComPtr<MadeStreet>& street : streets_) {
      const int from = std::stoi(ToUtf8(street->values[0])),
                to = std::stoi(ToUtf8(street->values[1]));
      // About a third of the way, in whole steps of two, so that the house has the same parity as
      // the first one: from 100 to 198 it is 100 + 98 / 6 * 2 = 132. It also stays within the
      // range when the numbers fall.
      const int house = from + (to - from) / 6 * 2;
      const Variant number(ToWide(std::to_string(house)));
      ASSERT_EQ(match.Run({number, street->values[0], street->values[1]}), S_OK);
      ASSERT_EQ(match.Number(), 1);
      // The share of the way found for the number is passed on as it is, together with the side of
      // the street.
      ASSERT_EQ(place.Run({ComPtr<IPrimitiveShape>(street->line), match.Result(u"Pct_along"),
                           street->values[2]}),
                S_OK);
      double xy[2];
      ReadPoint(place, xy);
      const ComPtr<IPoint> location = MakePoint(xy[0], xy[1]);
      auto candidate = MakeObject<Candidate>();
      // The candidate hands the street back as its row. Its values are from, to and side in the
      // order of the fields above, whose names the parameters give.
      candidate->computed_row = street;
      candidate->values_bound = true;
      candidate->fields = fields;
      ASSERT_EQ(back.Run({location, 0.001, candidate.As<ICandidate>()}), S_OK);
      Variant found, distance;
      const ComPtr<IPropertySet> answer = ObjectOf<IPropertySet>(back.value);
      ASSERT_TRUE(answer) << house << " in " << from << " to " << to;
      answer->GetProperty(u"House", found.Out());
      answer->GetProperty(u"Distance", distance.Out());
      // The distance is checked for each house, even where another number is found: the place must
      // always belong to the house that is returned.
      EXPECT_LT(distance.Get().dblVal, 1e-9) << house << " in " << from << " to " << to;
      ++houses;
      if (!(found == number)) ++others;  // where a street bends, two houses may share a place
    }
    // Guards against a run that passes because hardly a street was read. Of 2000 houses, fewer
    // than 10 may lead to another number.
    EXPECT_GT(houses, 2000);
    EXPECT_LT(others, houses / 200) << "of " << houses;
  }
}

TEST_F(RealStreetsTest, OffsetsAreMetersOnTheRightSide) {
  TestMethod on_line(u"Interpolate"), beside(u"Interpolate", {{u"SideOffset", 20}});
  for (const ComPtr<MadeStreet>& street : streets_) {
    const std::vector<double>& line = street->line->xy;
    // Only straight lines of two different points are used, because their direction is the same
    // everywhere and tells left from right.
    if (line.size() != 4 || (line[0] == line[2] && line[1] == line[3])) continue;
    const bool left = street->values[2] == u"L";
    double a[2], b[2];
    const ComPtr<IPrimitiveShape> shape = street->line;
    // Both runs go equally far along the line, so the points differ by the side offset alone. No
    // unit is given, yet 20 must mean meters although the line is in degrees.
    ASSERT_EQ(on_line.Run({shape, 30, street->values[2]}), S_OK);
    ASSERT_EQ(beside.Run({shape, 30, street->values[2]}), S_OK);
    ReadPoint(on_line, a);
    ReadPoint(beside, b);
    EXPECT_NEAR(Meters(a, b), 20, 0.1);
    // The cross product of the street's direction and the step to the side, positive on the left:
    // for a street to the east (1, 0) and a step to the north (0, 1) it is 1. Degrees of different
    // length change its size but not its sign.
    const double turn = (line[2] - line[0]) * (b[1] - a[1]) - (line[3] - line[1]) * (b[0] - a[0]);
    EXPECT_EQ(turn > 0, left);
  }
}

}  // namespace

}  // namespace Vrel
