// Whatever a definition, a request or a record gives to a method, it answers.
#include <cmath>
#include <limits>
#include <random>

#include "engine/plugins/made_streets.h"
#include "engine/plugins/run_method.h"
#include "spelling_table.h"

namespace Vrel {

namespace {

// Each name has to be one that CreatePluginMethod knows, as the test stops at the first that can't
// be made. The order matters too: all methods draw from one sequence of random numbers, so a name
// put in the middle changes the arguments of those after it.
constexpr const char16_t* kMethods[] = {u"Belongs",
                                        u"CalculatePermutableScore",
                                        u"CalculatePolygonCentroid",
                                        u"CalculateScore",
                                        u"Compare",
                                        u"Concatenate",
                                        u"CreatePoint",
                                        u"CreatePointGeometry",
                                        u"CreatePointMGRS",
                                        u"DirectedOffset",
                                        u"DistanceAlongStreet",
                                        u"GenerateHousesFromRange",
                                        u"GenerateHousesFromRange_QRN",
                                        u"Interpolate",
                                        u"Intersection",
                                        u"LatLongPlugin",
                                        u"MatchHouseToRange",
                                        u"MatchHouseToRange_QRN",
                                        u"MatchHouseToUSPSRange",
                                        u"MatchToFloatRange",
                                        u"MatchZipPlus4ToRange",
                                        u"NoOp",
                                        u"OpAdd",
                                        u"OpAnd",
                                        u"OpDivide",
                                        u"OpMultiply",
                                        u"OpNot",
                                        u"OpOr",
                                        u"OpSubtract",
                                        u"OpXor",
                                        u"ReverseGeocodeIntersections",
                                        u"ReverseMGRS",
                                        u"Select",
                                        u"Substring",
                                        u"Translate"};

// One pool for settings and arguments alike, so a method also gets values of a type it has no use
// for: numbers where it wants a shape, a shape where it wants text.
std::vector<Variant> OddValues() {
  // Two parts, the second of which has a vertex that isn't a number. A length or a distance
  // computed along it becomes NaN, and comparisons with NaN are false.
  const auto bent = TestShape::Make({{{0, 0}, {100, 0}}, {{100, 0}, {100, NAN}, {50, 50}}});
  // An ordinary street, then one that begins where the first ends, so that the two do meet. The
  // far end of the second is at 1e308, where squaring a coordinate overflows to infinity, and its
  // house numbers have two parts and a huge first number. The third street has an empty number,
  // one that is no number, and the bent shape.
  const auto street = MakeStreet({u"100", u"198"}, {{0, 0}, {100, 0}}),
             crossing = MakeStreet({u"1-1", u"2000000000-2"}, {{100, 0}, {100, 1e308}}),
             broken = MakeStreet({u"", u"x"}, bent);
  // Picked for the edges of conversions. INT32_MIN has no positive counterpart, 1e-320 is not zero
  // but dividing by it overflows, and the text of twenty nines exceeds 64 bits as "1e999" exceeds
  // a double. The text with a zero unit and a lone surrogate is given its length, since it would
  // otherwise end at once. The list also has null objects, empty shapes and collections, and good
  // values, so that some calls get past the first checks.
  const Variant single[] = {Variant(),
                            Variant::Null(),
                            true,
                            int16_t{-1},
                            0,
                            INT32_MIN,
                            INT64_MAX,
                            ~0u,
                            1e-320,
                            -1e308,
                            std::numeric_limits<double>::quiet_NaN(),
                            std::numeric_limits<float>::infinity(),
                            Variant::Date(1e9),
                            u"",
                            u" ",
                            u"-",
                            u"=",
                            u"L",
                            u"W",
                            u"32",
                            u"U",
                            u"MV",
                            u"12345 67890",
                            u"150",
                            u"98A",
                            u"1/2",
                            u"N50-1",
                            u"2000000000-2",
                            u"99999999999999999999",
                            u"1e999",
                            u"Feet",
                            String(3000, u'F'),
                            String(u"\0\xD800\xFFFF\x20AC", 4),
                            StringArrayToSafeArray({u"a", u"b"}),
                            ComPtr<IUnknown>(),
                            ComPtr<IPrimitiveShape>(bent),
                            ComPtr<IPrimitiveShape>(TestShape::Make({})),
                            PointAt(50, 3),
                            PointAt(8, 50, kWgs84Text),
                            Variant(CreateObject<IPoint>(kPointClass)),
                            Variant(CreateObject<IPointCollection>(kPolygonClass)),
                            Variant(CreateObject<IEnvelope>(kEnvelopeClass)),
                            street,
                            crossing,
                            broken,
                            MakeObject<Candidate>().As<ICandidate>(),
                            ListOf({}),
                            ListOf({street, crossing}),
                            ListOf({broken, crossing, street, street})};
  return {std::begin(single), std::end(single)};
}

TEST(AnyArgumentsTest, EveryMethodAnswers) {
  const std::vector<Variant> values = OddValues();
  // The seed is fixed and the generator's sequence is set by the standard, so a failure comes back
  // in the next run. Any change in the number of draws, or in the pool of values, gives different
  // combinations from there on.
  std::mt19937 random(35);
  const auto any = [&] { return values[random() % values.size()]; };
  auto table = MakeObject<TestTable>();
  // One rule makes a text longer and the other makes it shorter, and the text of 3000 F's in the
  // pool meets the first at each letter.
  table->transitions = {{u"F", u"PH", ITransitionItem::kSimple}, {u"AB", u"C"}};
  for (const char16_t* name : kMethods) {
    for (int round = 0; round < 12; ++round) {
      // A new object in each round, so that no setting of an earlier round is left in it.
      ComPtr<IPluginMethod> method;
      ASSERT_EQ(CreatePluginMethod(name, method.Out()), S_OK) << ToUtf8(name);
      ComPtr<IPropertySet> parameters = NewPropertySet();
      // Sound settings that go to all methods, whether they read them or not. Without some of them
      // a method would refuse at once and little of its code would run: CalculateScore, for one,
      // can't be configured without a sensitivity. Over twelve rounds `round % 4` gives each
      // option from 0 to 3 three times.
      for (const auto& [key, value] : TestMethod::Properties{{u"SpellingSensitivity", 80},
                                                             {u"TransitionList::", table},
                                                             {u"GZDand100kmIDOption", round % 4},
                                                             {u"GZDDefaultValue", u"32U"},
                                                             {u"WriteXYCoordFields", true},
                                                             {u"FromField", u"Name0"},
                                                             {u"ToField", u"Name1"},
                                                             {u"FeatureNameFields", u"Name0"},
                                                             {u"FeatureTypeFields", u"Name1"}}) {
        parameters->SetProperty(key, value);
      }
      for (const char16_t* key :
           {u"SideOffset", u"EndOffset", u"EndOffsetUnits", u"Translate::From", u"StringSet",
            u"MatchHouseToRange:GroupsMismatchNumPenalty", u"SearchDistance", u"CompareMode"}) {
        // Round 0 keeps to the sound settings alone. Later each of these keys is set about half
        // the time, to whatever the pool gives.
        if (round > 0 && random() % 2) parameters->SetProperty(key, any());
      }
      method->Configure(parameters.Get());  // may refuse what it is told, and goes on
      // Null for a method that has no sessions; the loop below then calls Execute each time.
      const ComPtr<IPluginMethodSession> session = method.As<IPluginMethodSession>();
      for (int call = 0; call < 200; ++call) {
        // From none to five arguments, whatever number the method expects.
        std::vector<Variant> arguments(random() % 6);
        for (Variant& argument : arguments) argument = any();
        const auto buffer = MakeObject<TestArguments>(std::move(arguments));
        Variant result;
        // Every tenth call, the first included, ends a session and begins another. The very first
        // EndSession thus comes before any BeginSession, which a method has to bear. The other
        // nine calls of each ten then run after a BeginSession, whether or not it succeeded.
        if (session && call % 10 == 0) {
          session->EndSession(nullptr, result.Out());
          session->BeginSession(buffer.Get());
          continue;
        }
        ComPtr<IPropertySet> further = NewPropertySet();
        // Odd calls pass a property set for further results, even ones pass null, so a method
        // can't count on having one.
        const HRESULT hr =
            method->Execute(buffer.Get(), call % 2 ? further.Get() : nullptr, result.Out());
        // Any other code, success or failure, is an answer to such arguments.
        EXPECT_NE(hr, E_OUTOFMEMORY) << ToUtf8(name);
      }
      Variant result;
      // With nowhere to put the result the call has to fail. With a result but no arguments it
      // only has to return, as some methods may do without them.
      EXPECT_TRUE(Failed(method->Execute(nullptr, nullptr, nullptr)));
      method->Execute(nullptr, nullptr, result.Out());
    }
  }
}

}  // namespace

}  // namespace Vrel
