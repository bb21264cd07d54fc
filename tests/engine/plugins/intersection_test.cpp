/*
 * Finds where streets of one list cross streets of another, and the crossing nearest to a place.
 * The first method takes both lists in one call and answers with crossings, or with the streets of
 * the first list when so configured. It also works on lists that ask for the best answer alone,
 * which a class here imitates. The second method works as a session: begin with a place, run once
 * for each street, end for the answer. Real streets are checked against GEOS.
 */
#include <geos_c.h>

#include <cmath>
#include <map>
#include <set>

#include "engine/plugins/made_streets.h"
#include "engine/plugins/run_method.h"
#include "engine/plugins/street_ends.h"
#include "interfaces/engine/plugins/shape_list.h"
#include "reference_data.h"

namespace Vrel {

namespace {

TEST(IntersectionTest, StreetsThatMeetAtTheirEnds) {
  // The far street starts 1e-9 away from the end of the first one and must not count: without a
  // tolerance for near ends, ends have to be equal.
  const auto a = MakeStreet({u"A St"}, {{0, 0}, {100, 0}}, 0.8),
             b = MakeStreet({u"b St"}, {{100, 0}, {200, 0}}, 1.0),
             c = MakeStreet({u"C St"}, {{100, 0}, {100, 100}}, 0.6),
             far = MakeStreet({u"Far St"}, {{100, 1e-9}, {50, 50}});
  TestMethod method(u"Intersection", {{u"Locator.SpatialReference", InMeters()},
                                      {u"OutExtentPaddingMeters:Point", 10}});
  ASSERT_EQ(method.Run({ListOf({a}), ListOf({far, c, b})}), S_OK);
  const auto found = CandidatesOf(method.value);
  ASSERT_EQ(found.size(), 2u);
  // The answers are sorted by score and not by the order of the list, where C St stands before b
  // St.
  EXPECT_EQ(AddressOf(found[0].Get()), "A St & b St");
  EXPECT_EQ(AddressOf(found[1].Get()), "A St & C St");
  // The score is the mean of both streets, (0.8 + 1.0) / 2 = 0.9, and is read as 90.
  EXPECT_NEAR(NumberOf(found[0].Get(), u"Score"), 90, 1e-9);
  EXPECT_EQ(NumberOf(found[0].Get(), u"X"), 100);
  EXPECT_EQ(NumberOf(found[0].Get(), u"MinX"), 90);
  EXPECT_EQ(NumberOf(found[0].Get(), u"MaxY"), 10);
  for (int i : {0, 1}) {
    ComPtr<IUnknown> street;
    // Related object 0 is the street of the first list and 1 that of the second. The crossing is
    // at the end of the one, 100 percent, and at the beginning of the other.
    EXPECT_EQ(found[0]->GetRelated(i, street.Out()), S_OK);
    EXPECT_EQ(AddressOf(street.Get()), i ? "b St" : "A St");
    EXPECT_EQ(PropertyOf(street.Get(), u"Pct_along"), Variant(i ? 0 : 100));
  }

  // The box ends at 99 and the streets meet at 100, so both crossings fall away.
  const ComPtr<IEnvelope> box = MakeEnvelope(0, 0, 99, 99);
  method.Run({ListOf({a}), ListOf({b, c}), box});
  EXPECT_TRUE(CandidatesOf(method.value).empty()) << "outside the extent";
}

TEST(IntersectionTest, StreetsThatMeetAtASquare) {
  const auto a = MakeStreet({u"A St"}, {{0, 0}, {100, 0}}),
             b = MakeStreet({u"B St"}, {{130, 40}, {130, 90}}),
             nearer = MakeStreet({u"B St"}, {{140, 0}, {200, 0}}),
             common = MakeStreet({u"B St"}, {{0, 0}, {0, 90}});
  const auto find = [&](int meters, std::initializer_list<ComPtr<ICandidate>> others) {
    TestMethod method(u"Intersection",
                      {{u"Locator.SpatialReference", InMeters()}, {u"NearEndsMeters", meters}});
    method.Run({ListOf({a}), ListOf(others)});
    std::vector<double> places;
    for (const auto& each : CandidatesOf(method.value)) {
      places.push_back(NumberOf(each.Get(), u"X"));
    }
    return places;
  };
  using Places = std::vector<double>;
  EXPECT_EQ(find(0, {b, nearer}), Places());
  // The nearer street begins exactly 40 from the end of A St, the other one 50. A limit of 40
  // still finds nothing, so a gap must be smaller than the limit.
  EXPECT_EQ(find(40, {b, nearer}), Places());
  // Both gaps are below 60, yet there is one crossing for the two, and it stands at the end of A
  // St.
  EXPECT_EQ(find(60, {b, nearer}), Places{100});
  // Where a street of the second list really shares an end, the gaps no longer count.
  EXPECT_EQ(find(60, {b, nearer, common}), Places{0});

  // Where a degree has 111 km from south to north, and 56 km from east to west.
  TestMethod method(u"Intersection", {{u"NearEndsMeters", 60}});
  const auto north = MakeStreet({u"A St"}, {{0, 60.1}, {0, 60}});
  // At 60 degrees north 0.0010 degrees are 55.6 m and 0.0011 are 61.2 m, on either side of the
  // limit of 60. Taking a degree as 111 km in both directions would lose the first one.
  for (const auto& [degrees, count] : {std::pair(0.0010, 1u), {0.0011, 0u}}) {
    method.Run({ListOf({north}), ListOf({MakeStreet({u"B St"}, {{degrees, 60}, {1, 60}})})});
    EXPECT_EQ(CandidatesOf(method.value).size(), count) << degrees;
  }
}

TEST(IntersectionTest, HeightsAndStreetsWithoutEnds) {
  auto bridge = TestShape::Make({{{100, 0}, {100, 100}}});
  // The bridge starts 7 high above the end of A, so the two share X and Y there but do not cross.
  bridge->z = {7, 0};
  const auto a = MakeStreet({u"A"}, {{0, 0}, {100, 0}}), over = MakeStreet({u"Over"}, bridge),
             lost = MakeStreet({u"Lost"}, {{NAN, 0}, {100, 0}}),
             point = MakeStreet({u"Point"}, {{100, 0}}),
             none = MakeStreet({u"None"}, TestShape::Make({})),
             loop = MakeStreet({u"Loop"}, {{100, 0}, {110, 0}, {110, 10}, {100, 0}});
  TestMethod method(u"Intersection");
  // The number is the count of crossings, or -1 for a null object. An empty list means that usable
  // streets did not meet; null means that the second list had no street with two good ends. A ring
  // has both of its ends at the same place and so crosses A twice.
  const std::pair<Variant, int> seconds[] = {{ListOf({over}), 0},         {ListOf({a}), 2},
                                             {ListOf({loop}), 2},         {ListOf({lost}), -1},
                                             {ListOf({point, none}), -1}, {Variant(), -1}};
  for (const auto& [second, crossings] : seconds) {
    EXPECT_EQ(method.Run({ListOf({a}), second}), S_OK);
    EXPECT_EQ(method.value.Kind(), VT_UNKNOWN);
    EXPECT_EQ(ObjectOf<IArray>(method.value) ? CandidatesOf(method.value).size() : -1, crossings);
  }
  EXPECT_EQ(method.Run({ListOf({a}), 5}), E_INVALIDARG);
  ComPtr<IArray> others = NewArray();
  // The array holds itself: an element that is an object but no candidate.
  others->Add(others.Get());
  EXPECT_EQ(method.Run({ListOf({a}), others}), E_NOINTERFACE);
  EXPECT_EQ(method.Run({others, NewArray()}), S_OK) << "nothing to meet, so none is read";
  // The array keeps a reference to itself, so without this it would not be freed.
  others->RemoveAll();
}

TEST(IntersectionTest, AStreetThatMeetsTheOtherTwiceScoresOnce) {
  const auto loop = MakeStreet({u"Loop Rd"}, {{0, 0}, {10, 10}, {20, 0}}, 0.8),
             other = MakeStreet({u"Main St"}, {{0, 0}, {20, 0}});
  TestMethod method(u"Intersection", {{u"GivesStreets", u"true"}});
  ASSERT_EQ(S_OK, method.Run({ListOf({loop}), ListOf({other})}));
  // The answer is the very street that was passed in, with its score changed in place.
  EXPECT_EQ(CandidatesOf(method.value).front(), loop);
  // The streets share both ends, but the mean is taken once: (0.8 + 1) / 2 = 0.9. A second round
  // on the new score would give 0.95.
  EXPECT_NEAR(NumberOf(loop.Get(), u"Score"), 90, 1e-9);
}

// A host's own candidate: it shows nothing but its interface.
struct HostStreet final : ComObject<ICandidate> {
  explicit HostStreet(ComPtr<ICandidate> street) : own(std::move(street)) {}
  HRESULT GetValue(int32_t i, VARIANT* out) override { return own->GetValue(i, out); }
  HRESULT SetValue(int32_t i, const VARIANT& value) override { return own->SetValue(i, value); }
  HRESULT GetFields(IFields** out) override { return own->GetFields(out); }
  HRESULT GetScore(double* out) override { return own->GetScore(out); }
  // The new score goes to the wrapped street, which is where GetScore reads it afterwards.
  HRESULT SetScore(double score) override { return own->SetScore(score); }
  HRESULT GetMatchAddress(BSTR* out) override { return own->GetMatchAddress(out); }
  HRESULT SetMatchAddress(const char16_t* text) override { return own->SetMatchAddress(text); }
  HRESULT GetShape(IGeometry** out) override { return own->GetShape(out); }
  HRESULT SetShape(IGeometry* shape) override { return own->SetShape(shape); }
  HRESULT GetPropertySet(IPropertySet** out) override { return own->GetPropertySet(out); }
  HRESULT SetValues(IUnknown* values) override { return own->SetValues(values); }
  HRESULT GetRelated(int32_t i, IUnknown** out) override { return own->GetRelated(i, out); }
  HRESULT AddRelated(IUnknown* object) override { return own->AddRelated(object); }
  HRESULT GetRank(double* out) override { return own->GetRank(out); }
  HRESULT SetRank(double rank) override { return own->SetRank(rank); }
  HRESULT GetAuxText(BSTR* out) override { return own->GetAuxText(out); }
  HRESULT SetAuxText(const char16_t* text) override { return own->SetAuxText(text); }
  const ComPtr<ICandidate> own;
};

TEST(IntersectionTest, GivesStreetsOfAHost) {
  const ComPtr<ICandidate> street =
      MakeObject<HostStreet>(MakeStreet({u"A St"}, {{0, 0}, {10, 0}}, 0.8)).As<ICandidate>();
  TestMethod method(u"Intersection", {{u"GivesStreets", u"true"}});
  ASSERT_EQ(S_OK,
            method.Run({ListOf({street}), ListOf({MakeStreet({u"B St"}, {{10, 0}, {20, 0}})})}));
  double score = 0;
  // The host's own object comes back, not the street inside it nor a copy.
  ASSERT_EQ(CandidatesOf(method.value), std::vector{street});
  EXPECT_EQ(S_OK, street->GetScore(&score));
  // The interface gives scores from 0 to 1, while the property Score used elsewhere runs to 100.
  EXPECT_NEAR(score, 0.9, 1e-9);
}

// As the parser hands the streets over to a request that wants its best answer only.
class BestOnlyList final : public ComObject<IArray, IShapeList> {
 public:
  // The three lists run in parallel: index i means the same street in each of them.
  BestOnlyList(ComPtr<IArray> streets, std::vector<ShapeSummary> shapes,
               std::vector<uint32_t> names)
      : streets_(std::move(streets)), shapes_(std::move(shapes)), names_(std::move(names)) {}
  // The filter is not applied, so the ends of all streets come back, in the order that SortEnds
  // gives them.
  HRESULT GetEnds(const BoxFilter&, StreetEnds* out) override {
    *out = SortEnds(shapes_);
    return S_OK;
  }
  // No score counts as too low, so the choice among the streets is left to the method under test.
  bool IsBelow(double, int32_t) override { return false; }
  HRESULT GetNames(int32_t index, std::vector<uint32_t>* out) override {
    *out = {names_[index]};
    return S_OK;
  }
  bool WantsBest() override { return true; }
  double GetDistance(double, double) override { return 0; }
  HRESULT Count(int32_t* out) override { return streets_->Count(out); }
  HRESULT Element(int32_t index, IUnknown** out) override { return streets_->Element(index, out); }
  // The list is read-only: its shapes and names would no longer fit after a change.
  HRESULT Add(IUnknown*) override { return E_FAIL; }
  HRESULT Remove(int32_t) override { return E_FAIL; }
  HRESULT RemoveAll() override { return E_FAIL; }

 private:
  const ComPtr<IArray> streets_;
  const std::vector<ShapeSummary> shapes_;
  const std::vector<uint32_t> names_;
};

// "Fuller Ave & Fuller St": all streets that sound like them stand in both lists.
TEST(IntersectionTest, NoStreetCrossesItself) {
  struct Street {
    const char16_t* name;
    std::pair<double, double> begin, end;
    double fits_first, fits_second;  // 0: not in this list
  };
  const auto ask = [](const std::vector<Street>& streets, bool best_only) {
    ComPtr<IArray> lists[] = {NewArray(), NewArray()};
    std::vector<ShapeSummary> shapes[2];
    std::vector<uint32_t> names[2];
    for (const Street& each : streets) {
      for (const int i : {0, 1}) {
        const double score = i ? each.fits_second : each.fits_first;
        // A street may stand in one list alone, so an index in a list can differ from the index in
        // the vector.
        if (score == 0) continue;
        const auto street = MakeStreet({each.name}, {each.begin, each.end}, score);
        // The place in the vector serves as the identity: both copies of a street get the same
        // number, by which they can be known as one.
        street.As<IPropertySet>()->SetProperty(
            u"DBID", Variant(static_cast<int32_t>(&each - streets.data())));
        lists[i]->Add(street.Get());
        const auto [x, y] = each.begin;
        const auto [x2, y2] = each.end;
        // The last four numbers are the box, from the smallest to the largest. They are taken
        // straight from the ends, so a street here must begin at its lower left.
        shapes[i].push_back({2, false, {x, y}, {x2, y2}, {x, y, x2, y2}});
        // Equal names give equal numbers, which is what makes the pieces of one street known as
        // such.
        names[i].push_back(static_cast<uint32_t>(std::hash<String>()(each.name)));
      }
    }
    if (best_only) {
      // Wrapping has to wait until the lists are full, as Add fails on the wrapper.
      for (const int i : {0, 1}) lists[i] = MakeObject<BestOnlyList>(lists[i], shapes[i], names[i]);
    }
    TestMethod method(u"Intersection");
    EXPECT_EQ(method.Run({Variant(lists[0]), Variant(lists[1])}), S_OK);
    std::vector<std::string> found;
    for (const auto& each : CandidatesOf(method.value)) found.push_back(AddressOf(each.Get()));
    return found;
  };
  using Found = std::vector<std::string>;
  // The two pieces of Fuller St touch at 100, 0 but have one name, and Fuller Ave lies 500 away,
  // so no pair is left.
  std::vector<Street> streets = {{u"Fuller St", {0, 0}, {100, 0}, 0.9, 1},
                                 {u"Fuller St", {100, 0}, {200, 0}, 0.8, 0.9},  // the next town
                                 {u"Fuller Ave", {0, 500}, {100, 500}, 1, 0.9}};
  for (const bool best_only : {false, true}) EXPECT_EQ(ask(streets, best_only), Found());

  streets.push_back({u"Fuller Ct", {100, 0}, {100, 50}, 0.85, 0.85});
  // Ct from the first list and St from the second give (0.85 + 1) / 2 = 0.925. The other way round
  // it is 0.875, so the order of the names shows that the better pair was taken.
  EXPECT_EQ(ask(streets, true), Found{"Fuller Ct & Fuller St"}) << "the best of two streets";
  streets.back() = {u"Fuller Ave", {100, 0}, {100, 50}, 1, 0.9};
  // Fuller Ave meets both pieces at 100, 0, with scores of 1 and 0.95. The same pairs with the
  // lists exchanged must not be added as further crossings.
  EXPECT_EQ(ask(streets, false), (Found{"Fuller Ave & Fuller St", "Fuller Ave & Fuller St"}))
      << "with both of its pieces";

  // Both names belong to the same line but are two entries, so this is no street crossing itself,
  // and the two share both ends.
  EXPECT_EQ(ask({{u"US-89", {0, 0}, {100, 0}, 1, 0}, {u"Main St", {0, 0}, {100, 0}, 0, 1}}, true),
            (Found{"US-89 & Main St", "US-89 & Main St"}))
      << "a road that is asked by both of its names";
}

// A country has hundreds of places where two such streets cross, and none is perfect when a name is misspelt.
TEST(IntersectionTest, FewOfManyThatAreEquallyGood) {
  ComPtr<IArray> lists[] = {NewArray(), NewArray()};
  for (const int list : {0, 1}) {
    std::vector<ShapeSummary> shapes;
    for (double x = 0; x < 3000; x += 100) {
      // Each piece of Elm St goes up from x, 0 and each piece of Main St goes 50 to the right from
      // there, which stops short of the next one. This makes 30 crossings with a score of 0.9
      // each.
      const std::pair<double, double> end = list ? std::pair(x + 50, 0.0) : std::pair(x, 50.0);
      lists[list]->Add(
          MakeStreet({list ? u"Main St" : u"Elm St", u"St"}, {{x, 0}, end}, 0.9).Get());
      shapes.push_back({2, false, {x, 0}, {end.first, end.second}, {x, 0, end.first, end.second}});
    }
    // All streets of a list get one number as their name, 0 or 1, so each list is a single street
    // in many pieces.
    const std::vector<uint32_t> names(shapes.size(), list);
    lists[list] = MakeObject<BestOnlyList>(lists[list], shapes, names);
  }
  TestMethod method(u"Intersection");
  method.Configure({{u"FeatureTypeFields", StringArrayToSafeArray({u"Name1"})}});
  EXPECT_EQ(method.Run({Variant(lists[0]), Variant(lists[1])}), S_OK);
  EXPECT_EQ(CandidatesOf(method.value).size(), 2) << "the answer, and one that tells of others";
}

// One street meets Main St, another one with its name does not.
TEST(IntersectionTest, AWrongTypeIsForgivenWhereNoStreetHasTheRightOne) {
  struct Street {
    StringArray names;  // the address, type and direction
    double score;
  };
  struct Row {
    const char* asked;
    Street meets, other;
    bool is_found;
  };
  const Street st{{u"Elm St", u"St", u""}, 0.8}, ct{{u"Elm Ct", u"Ct", u""}, 1},
      north{{u"N Elm St", u"St", u"N"}, 0.9};
  // The first street of a row touches Main St and the second does not. Once some street has the
  // type and direction asked for, a touching one with others is refused, even where the right one
  // scores just 0.95. Where none has the type asked for, as with Elm Rd, the touching street is
  // good enough. A direction that was not asked for does no harm.
  const Row rows[] = {
      {"Elm Ct", st, ct, false},
      {"Elm Rd", st, {ct.names, 0.8}, true},
      {"Elm", {st.names, 0.7}, {{u"Elm", u"", u""}, 0.9}, true},
      {"Elm St", north, {st.names, 1}, true},
      {"S Elm St", north, {{u"S Elm St", u"St", u"S"}, 1}, false},
      {"S Elm St, in a town without a name", north, {{u"S ELM ST", u"ST", u"S"}, 0.95}, false},
      {"N Elm St", north, {{u"N ELM ST", u"ST", u"N"}, 0.95}, true},
  };
  const auto main = MakeStreet({u"Main St", u"St", u""}, {{0, 0}, {100, 0}});
  // These are the second and third values of each street, its type and direction.
  const StringArray fields = {u"Name1", u"Name2"};
  for (const Row& row : rows) {
    const Variant elms =
        ListOf({MakeStreet(row.meets.names, {{100, 0}, {100, 50}}, row.meets.score),
                MakeStreet(row.other.names, {{0, 90}, {9, 90}}, row.other.score)});
    for (const bool has_fields : {true, false}) {
      TestMethod method(u"Intersection");
      // Without these fields the method cannot tell types apart, so the crossing is then expected
      // in every row.
      if (has_fields) method.Configure({{u"FeatureTypeFields", StringArrayToSafeArray(fields)}});
      // The rule has to hold for either list, so the lists change places.
      for (const bool is_first : {true, false}) {
        method.Run(is_first ? std::vector<Variant>{elms, ListOf({main})}
                            : std::vector<Variant>{ListOf({main}), elms});
        EXPECT_EQ(CandidatesOf(method.value).size(), row.is_found || !has_fields ? 1u : 0u)
            << row.asked;
      }
    }
  }
}

// The crossings of real streets are where GEOS finds two of their lines to touch at an end of both.
TEST(IntersectionTest, RealStreets) {
  const std::vector<ReferenceColumn> columns =
      ReadColumns("streets.csv.xz", {"source", "full_name", "wkt"});
  if (columns.empty() || columns[0].GetCount() == 0)
    GTEST_SKIP() << "the reference data is missing";
  GEOSContextHandle_t geos = GEOS_init_r();
  struct Line {
    std::vector<std::pair<double, double>> points;
    GEOSGeometry* geometry;
  };
  std::map<std::string, std::vector<Line>> streets;
  for (uint32_t row = 0; row < columns[0].GetCount(); ++row) {
    if (columns[0][row] != "newton_ma") continue;
    const std::string wkt(columns[2][row]);
    Line line;
    // Each pair of numbers follows a bracket or a comma. For "(1 2, 3 4)" the loop reads 1 and 2,
    // stands on the comma, reads 3 and 4, and stops at the closing bracket.
    for (const char* next = wkt.c_str() + wkt.find('('); *next == '(' || *next == ',';) {
      char* end;
      const double x = std::strtod(next + 1, &end), y = std::strtod(end, &end);
      line.points.emplace_back(x, y);
      next = end;
    }
    line.geometry = GEOSGeomFromWKT_r(geos, wkt.c_str());
    streets[std::string(columns[1][row])].push_back(std::move(line));
  }
  std::vector<const std::pair<const std::string, std::vector<Line>>*> longest;
  // The pointers lead into the map, which must not change while they are in use.
  for (const auto& street : streets) longest.push_back(&street);
  std::sort(longest.begin(), longest.end(),
            [](auto a, auto b) { return a->second.size() > b->second.size(); });
  // The streets with the most pieces are the ones taken, and 15 of them make at most 105 pairs.
  longest.resize(std::min<size_t>(longest.size(), 15));

  TestMethod method(u"Intersection");
  size_t crossings = 0;
  for (const auto* first : longest) {
    for (const auto* second : longest) {
      // Comparing the pointers leaves out a street with itself and takes each pair once. Which of
      // the two comes first is left to chance, and the crossings do not depend on it.
      if (first >= second) continue;
      // Several pieces can meet at one place and each pair counts, so a plain set would hide a
      // wrong number.
      std::multiset<std::pair<double, double>> expected, found;
      std::vector<ComPtr<ICandidate>> lists[2];
      for (const Line& a : first->second) {
        lists[0].push_back(MakeStreet({ToWide(first->first)}, a.points));
        for (const Line& b : second->second) {
          if (!GEOSIntersects_r(geos, a.geometry, b.geometry)) continue;
          GEOSGeometry* common = GEOSIntersection_r(geos, a.geometry, b.geometry);
          for (int i = 0; i < GEOSGetNumGeometries_r(geos, common); ++i) {
            const GEOSGeometry* part = GEOSGetGeometryN_r(geos, common, i);
            double x, y;
            // Lines that run along each other share a stretch, which is no point and is left out.
            // The test for an empty point comes before its coordinates are read.
            if (GEOSGeomTypeId_r(geos, part) != GEOS_POINT || GEOSisEmpty_r(geos, part)) continue;
            GEOSGeomGetX_r(geos, part, &x);
            GEOSGeomGetY_r(geos, part, &y);
            const std::pair place(x, y);
            const auto ends_at = [&](const Line& line) {
              return (line.points.front() == place) + (line.points.back() == place);
            };
            // A ring has the place at both ends and counts twice, as in the method. A place in the
            // middle of either line gives 0, so streets that pass over each other do not count.
            for (int pair = ends_at(a) * ends_at(b); pair > 0; --pair) expected.insert(place);
          }
          GEOSGeom_destroy_r(geos, common);
        }
      }
      for (const Line& b : second->second) {
        lists[1].push_back(MakeStreet({ToWide(second->first)}, b.points));
      }
      ASSERT_EQ(method.Run({ListOf(lists[0]), ListOf(lists[1])}), S_OK);
      for (const auto& candidate : CandidatesOf(method.value)) {
        found.emplace(NumberOf(candidate.Get(), u"X"), NumberOf(candidate.Get(), u"Y"));
      }
      // The coordinates are compared without a tolerance, so the method has to hand them on
      // unrounded.
      EXPECT_EQ(found, expected) << first->first << " & " << second->first;
      crossings += found.size();
    }
  }
  // Two empty sets are equal too, so this makes sure that something was compared.
  EXPECT_GT(crossings, 20u);
  for (auto& [name, lines] : streets) {
    // The geometries are freed before the context they were made with.
    for (Line& line : lines) GEOSGeom_destroy_r(geos, line.geometry);
  }
  GEOS_finish_r(geos);
}

// ---- The nearest crossing ----------------------------------------------------------------------

class NearestCrossingTest : public testing::Test {
 protected:
  // The streets of the answer in their order, "none" without one.
  std::string Ask(double x, double y, const std::vector<ComPtr<ICandidate>>& streets) {
    // Each question opens a session of its own, so the streets of one do not reach the next.
    Begin(x, y);
    for (const auto& street : streets) EXPECT_EQ(method_.Run({street}), S_OK);
    Variant answer;
    EXPECT_EQ(session_->EndSession(nullptr, answer.Out()), S_OK);
    // No crossing is reported as Null with S_OK, not as an error.
    if (answer.Kind() == VT_NULL) return "none";
    const ComPtr<ICandidate> crossing = ObjectOf<ICandidate>(answer);
    std::string found =
        ToUtf8(Format("%g %g", NumberOf(crossing.Get(), u"X"), NumberOf(crossing.Get(), u"Y")));
    // The order matters: the street nearer to the place comes first.
    for (int i : {0, 1}) {
      ComPtr<IUnknown> street;
      EXPECT_EQ(crossing->GetRelated(i, street.Out()), S_OK);
      found += " " + AddressOf(street.Get());
    }
    return found;
  }
  void Begin(double x, double y) {
    const auto arguments = MakeObject<TestArguments>(std::vector<Variant>{PointAt(x, y), 50});
    EXPECT_EQ(session_->BeginSession(arguments.Get()), S_OK);
  }

  TestMethod method_{u"ReverseGeocodeIntersections",
                     {{u"Locator.SpatialReference", InMeters()}, {u"FeatureNameFields", u"name0"}}};
  // This is another interface of the same object, so Configure and the session act on one state.
  // It is declared after the method because it is made from it.
  const ComPtr<IPluginMethodSession> session_ = method_.method.As<IPluginMethodSession>();
};

TEST_F(NearestCrossingTest, WhatCountsAsACrossing) {
  const auto west = MakeStreet({u"A"}, {{-100, 0}, {0, 0}}),
             east = MakeStreet({u"B"}, {{0, 0}, {100, 0}}),
             north = MakeStreet({u"N"}, {{0, 0}, {0, 100}}),
             east_too = MakeStreet({u"B"}, {{100, 0}, {0, 0}}),
             same = MakeStreet({u"A"}, {{0, 0}, {100, 0}}),
             blank = MakeStreet({u" "}, {{0, 0}, {0, 100}}),
             next = MakeStreet({u"C"}, {{100, 0}, {100, 50}});
  EXPECT_EQ(Ask(-10, 1, {west, north}), "0 0 A N") << "a corner";
  EXPECT_EQ(Ask(1, 10, {west, north}), "0 0 N A");
  // Two names that follow each other in a straight line are one way that changes its name. With a
  // corner, or with a third street, the place counts.
  EXPECT_EQ(Ask(-10, 1, {west, east}), "none") << "straight on";
  EXPECT_EQ(Ask(-10, 1, {west, east, east_too}), "none") << "the same line backwards";
  EXPECT_EQ(Ask(-10, 1, {west, same, north}), "0 0 A N") << "a third street";
  EXPECT_EQ(Ask(-10, 1, {west, east, blank}), "none") << "one without a name";
  // The place lies on N itself, but the distance is measured to the crossing, which is 60 away
  // with a limit of 50.
  EXPECT_EQ(Ask(0, 60, {west, north}), "none") << "too far";
  // The crossing at 0, 0 is 60 away and out of reach, the one at 100, 0 about 40.
  EXPECT_EQ(Ask(60, 1, {west, north, east, next}), "100 0 B C") << "the nearer one";
  EXPECT_EQ(Ask(60, 1, {}), "none");

  // In an index of areas a closed street looks like one: only its side tells it from a house.
  const auto ring = TestShape::Make({{{0, 0}, {0, 50}, {50, 50}, {0, 0}}});
  ring->polygon = true;
  method_.Configure({{u"Locator.SpatialReference", InMeters()},
                     {u"FeatureNameFields", u"name0"},
                     {u"SideField", u"name1"}});
  // A ring with a value in its side field is a street. The same ring without one is taken for an
  // area and gives no crossing.
  EXPECT_EQ(Ask(-10, 1, {west, MakeStreet({u"Circle", u"L"}, ring)}), "0 0 A Circle");
  EXPECT_EQ(Ask(-10, 1, {west, MakeStreet({u"Circle", u""}, ring)}), "none");

  const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
  method_.Configure(
      {{u"Locator.SpatialReference", Variant(degrees)}, {u"FeatureNameFields", u"name0"}});
  const auto reef = MakeStreet({u"R"}, {{170, 0}, {179, 0}}),
             shore = MakeStreet({u"S"}, {{179, 0}, {179, 5}});
  // Here the limit of 50 is in degrees. From -179 to 179 it is 2 degrees across the meridian but
  // 358 the other way. S is 2 away and R about 2.2, so S comes first.
  EXPECT_EQ(Ask(-179, 1, {reef, shore}), "179 0 S R") << "beyond the 180th meridian";
}

TEST_F(NearestCrossingTest, ASessionBeginsAnew) {
  Begin(0, 0);
  method_.Run({MakeStreet({u"A"}, {{-100, 0}, {0, 0}})});
  // N has no partner in its own session. Had A been kept from the one before, there would be a
  // corner at 0, 0.
  EXPECT_EQ(Ask(0, 0, {MakeStreet({u"N"}, {{0, 0}, {0, 100}})}), "none")
      << "a street of a session that was not ended";
  // Other name fields are looked up anew.
  method_.Configure({{u"Locator.SpatialReference", InMeters()}, {u"FeatureNameFields", u"Name1"}});
  // By their first field these two would make a corner. By the second one both are called X, so
  // they are one street that bends.
  EXPECT_EQ(Ask(0, 1,
                {MakeStreet({u"A", u"X"}, {{-100, 0}, {0, 0}}),
                 MakeStreet({u"N", u"X"}, {{0, 0}, {0, 100}})}),
            "none");
  const auto arguments = MakeObject<TestArguments>(std::vector<Variant>{5, 50});
  // The number 5 is no point to begin a session with, and in the next line it is no street either;
  // the codes differ.
  EXPECT_EQ(session_->BeginSession(arguments.Get()), E_INVALIDARG);
  EXPECT_EQ(method_.Run({5}), E_NOINTERFACE);
}

}  // namespace

}  // namespace Vrel
