// Whole tables of a broker: every row goes to those participants that its own text speaks for.
#include "broker/broker_test.h"
#include "composite/answered.h"
#include "locators/batch/host_rows.h"
#include "module/values/field_names.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::SizeIs;

// Three participants, each of which knows only streets that begin with its own name. A table of
// several rows shows by the count of requests how far each row had to go.
class BrokerTableOnThreads : public CompositeTest {
 protected:
  BrokerTableOnThreads() {
    use_threads = true;
    const StringArray names = {u"One", u"Two", u"Places"};
    for (const String& name : names) {
      Script& script = At(name.c_str());
      script.output = {NewField(u"Status", kFieldText, 1), NewField(u"Score", kFieldDouble),
                       NewField(u"Addr_type", kFieldText, 20)};
      // Knows the streets that begin with its name.
      script.find = [name](IPropertySet* request) {
        // The answer depends on nothing but the street, so it is the same on whatever thread and
        // in whatever order the rows come.
        if (!TextOf(request, u"Street").starts_with(name)) return Answers();
        return Answers{NewSet({{u"Status", Variant(u"M")},
                               {u"Addr_type", Variant(u"StreetAddress")},
                               {u"Score", Variant(90.0)},
                               {u"Shape", Variant(NewPoint(10, 48))}})};
      };
    }
    definition = Definition(names);
    definition->SetProperty(u"DefaultPath", Variant(folder / u""));
    definition->SetProperty(u"BrokerDataFolder", Variant(folder / u""));
    // Makes Places a gazetteer, which is asked after One and Two.
    definition->SetProperty(u"CL.Places.Gazetteer", Variant(u"True"));
    // Both lists are the same for all texts. The higher phrase rating puts One before Two in every
    // row.
    broker->matcher->words = {{u"One", 2}, {u"Two", 2}};
    broker->matcher->phrases = {{u"One", 40}, {u"Two", 20}};
  }

  // Puts the definition in force again on each call, so a test can change it before matching. The
  // results are kept in `found` even when the call fails.
  HRESULT Match(const StringArray& streets, IPropertySet* options = nullptr) {
    EXPECT_EQ(S_OK, broker->SetProperties(definition.Get()));
    std::vector<HostRows::Row> rows;
    for (const String& street : streets) rows.push_back({Variant(street)});
    ComPtr<IFields> fields;
    EXPECT_EQ(S_OK, broker->GetMatchFields(fields.Out()));
    StringArray names;
    CollectFieldNames(fields.Get(), &names);
    String list;
    for (const String& name : names) list += (list.empty() ? u"" : u",") + name;
    const auto answered = MakeObject<Answered>(MakeFields({{u"Loc_name", kFieldText, 20},
                                                           {u"Status", kFieldText, 1},
                                                           {u"Score", kFieldDouble},
                                                           {u"Addr_type", kFieldText, 20},
                                                           {u"Shape", kFieldGeometry}}));
    // One column is named, and what follows the comma stays empty.
    const HRESULT hr = broker->MatchRowBatch2(
        MakeObject<HostRows>(MakeFields({{u"Road", kFieldText, 200}}), rows).Get(), u"Road,",
        options, answered.Get(), list.c_str(), NewPropertySet().Get(), nullptr);
    found = answered->rows;
    // The bar sorts behind the letters, so rows without a match come last.
    std::ranges::sort(found);  // rows are written as they are finished
    return hr;
  }

  const ComPtr<RatedBroker> broker = MakeObject<RatedBroker>();
  ComPtr<IPropertySet> definition;
  std::vector<std::string> found;
};

// Four rows, each of which has to find its own way through the participants.
TEST_F(BrokerTableOnThreads, EveryRowIsRankedByItsOwnText) {
  ASSERT_EQ(S_OK, Match({u"One St 1", u"Two St 2", u"Places", u"Nowhere"}));
  EXPECT_THAT(found, ElementsAre("One|M|90|StreetAddress|10.000000 48.000000",
                                 "Places|M|90|StreetAddress|10.000000 48.000000",
                                 "Two|M|90|StreetAddress|10.000000 48.000000", "|U|0||"));
  // One is asked for all four rows, Two for the three that One does not know, and Places for the
  // two that are then left.
  EXPECT_THAT(At(u"One").requests, SizeIs(4));
  EXPECT_THAT(At(u"Two").requests, SizeIs(3));
  EXPECT_THAT(At(u"Places").requests, SizeIs(2));  // texts with a number are no places
  // Each text is rated exactly once; the order is open because the rows are worked on by several
  // threads.
  EXPECT_THAT(broker->matcher->asked,
              testing::UnorderedElementsAre("One St 1", "Two St 2", "Places", "Nowhere"));
}

TEST_F(BrokerTableOnThreads, OptionsCountForAllRows) {
  const String path = folder / u"Categories.xml";
  // Has to exist before Match sets the properties that point to it.
  ASSERT_TRUE(WriteWholeFile(
      path, R"(<categories><category name="Address"/><category name="Place"/></categories>)"));
  definition->SetProperty(u"CategoryPath", Variant(path));
  // These two tie the broker's own categories to the names in the file, which are the ones a host
  // may use.
  definition->SetProperty(u"Category.Address", Variant(u"Address"));
  definition->SetProperty(u"Category.PopulatedPlace", Variant(u"Place"));
  // The wanted category leaves only the gazetteer, so the row "One" stays without a match although
  // the participant One knows it.
  ASSERT_EQ(S_OK, Match({u"Places", u"One"}, NewSet({{u"category", Variant(u"Place")}}).Get()));
  EXPECT_THAT(found, ElementsAre("Places|M|90|StreetAddress|10.000000 48.000000", "|U|0||"));
  EXPECT_THAT(At(u"One").requests, SizeIs(0));
  // An unknown category fails the whole call, with a text for the user, instead of leaving rows
  // unmatched.
  EXPECT_EQ(static_cast<HRESULT>(0x8004021B),
            Match({u"One"}, NewSet({{u"category", Variant(u"Castle")}}).Get()));
  EXPECT_EQ(ErrorText(), "The category value entered is not a supported value.");
  // Direct use is refused when it comes from the host as an option.
  EXPECT_EQ(E_INVALIDARG,
            Match({u"One"}, NewSet({{u"useServiceDirectly", Variant(u"True")}}).Get()));
}

}  // namespace

}  // namespace Vrel
