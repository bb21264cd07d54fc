// Whole tables of a broker: every row goes to those participants that its own text speaks for.
#include <fstream>

#include "broker/broker_test.h"
#include "composite/answered.h"
#include "locators/batch/host_rows.h"
#include "log_lines.h"
#include "module/values/field_names.h"
#include "platform/progress/host_tracker.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::SizeIs;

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
        if (!TextOf(request, u"Street").starts_with(name)) return Answers();
        return Answers{NewSet({{u"Status", Variant(u"M")},
                               {u"Addr_type", Variant(u"StreetAddress")},
                               {u"Score", Variant(100.0)},
                               {u"Shape", Variant(NewPoint(10, 48))}})};
      };
    }
    definition = Definition(names);
    definition->SetProperty(u"DefaultPath", Variant(folder / u""));
    definition->SetProperty(u"BrokerDataFolder", Variant(folder / u""));
    definition->SetProperty(u"CL.Places.Gazetteer", Variant(u"True"));
    broker->matcher->words = {{u"One", 2}, {u"Two", 2}};
    broker->matcher->phrases = {{u"One", 40}, {u"Two", 20}};
  }

  HRESULT Match(const StringArray& streets, IPropertySet* options = nullptr,
                ITrackCancel* tracker = nullptr) {
    EXPECT_EQ(S_OK, broker->SetProperties(definition.Get()));
    std::vector<HostRows::Row> rows;
    for (const String& street : streets) rows.push_back({Variant(street)});
    ComPtr<IFields> fields;
    EXPECT_EQ(S_OK, broker->GetMatchFields(fields.Out()));
    const StringArray names = ListFieldNames(fields.Get());
    String list;
    for (const String& name : names) list += (list.empty() ? u"" : u",") + name;
    const auto answered = MakeObject<Answered>(MakeFields({{u"Loc_name", kFieldText, 20},
                                                           {u"Status", kFieldText, 1},
                                                           {u"Score", kFieldDouble},
                                                           {u"Addr_type", kFieldText, 20},
                                                           {u"Shape", kFieldGeometry}}));
    const auto input = MakeObject<HostRows>(MakeFields({{u"Road", kFieldText, 200}}), rows);
    input->end = end_of_input;
    const HRESULT hr = broker->MatchRowBatch2(input.Get(), u"Road,", options, answered.Get(),
                                              list.c_str(), NewPropertySet().Get(), tracker);
    found = answered->rows;
    std::ranges::sort(found);  // rows are written as they are finished
    return hr;
  }

  const ComPtr<RatedBroker> broker = MakeObject<RatedBroker>();
  ComPtr<IPropertySet> definition;
  HRESULT end_of_input = S_FALSE;
  std::vector<std::string> found;
};

TEST_F(BrokerTableOnThreads, EveryRowIsRankedByItsOwnText) {
  ASSERT_EQ(S_OK, Match({u"One St 1", u"Two St 2", u"Places", u"Nowhere"}));
  EXPECT_THAT(found, ElementsAre("One|M|100|StreetAddress|10.000000 48.000000",
                                 "Places|M|100|StreetAddress|10.000000 48.000000",
                                 "Two|M|100|StreetAddress|10.000000 48.000000", "|U|0||"));
  EXPECT_THAT(At(u"One").requests, SizeIs(3));
  EXPECT_THAT(At(u"Two").requests, SizeIs(2));
  EXPECT_THAT(At(u"Places").requests, SizeIs(2));  // texts with a number are no places
  EXPECT_THAT(broker->matcher->asked,
              testing::UnorderedElementsAre("One St 1", "Two St 2", "Places", "Nowhere"));
}

TEST_F(BrokerTableOnThreads, OptionsCountForAllRows) {
  const String path = folder / u"Categories.xml";
  ASSERT_TRUE(WriteWholeFile(
      path, R"(<categories><category name="Address"/><category name="Place"/></categories>)"));
  definition->SetProperty(u"CategoryPath", Variant(path));
  definition->SetProperty(u"Category.Address", Variant(u"Address"));
  definition->SetProperty(u"Category.PopulatedPlace", Variant(u"Place"));
  for (const bool on_threads : {false, true}) {
    definition->SetProperty(u"UseMultithreading", Variant(on_threads));
    ASSERT_EQ(S_OK, Match({u"Places", u"One"}, NewSet({{u"category", Variant(u"Place")}}).Get()));
    EXPECT_THAT(found, ElementsAre("Places|M|100|StreetAddress|10.000000 48.000000", "|U|0||"));
    EXPECT_THAT(At(u"One").requests, SizeIs(0));
    EXPECT_EQ(static_cast<HRESULT>(0x8004021B),
              Match({u"One"}, NewSet({{u"category", Variant(u"Castle")}}).Get()));
    EXPECT_EQ(ErrorText(), "The category value entered is not a supported value.");
  }
  EXPECT_EQ(E_INVALIDARG,
            Match({u"One"}, NewSet({{u"useServiceDirectly", Variant(u"True")}}).Get()));
}

// Rows written as unmatched would say that nobody knows the addresses.
TEST_F(BrokerTableOnThreads, ATableThatCannotBeRankedFails) {
  broker->matcher->rate = [](std::u16string_view) -> LocatorRatingList {
    throw StatusError{E_UNEXPECTED};
  };
  for (const bool on_threads : {false, true}) {
    definition->SetProperty(u"UseMultithreading", Variant(on_threads));
    EXPECT_EQ(E_UNEXPECTED, Match({u"One St 1", u"Two St 2"})) << on_threads;
    EXPECT_THAT(found, SizeIs(0));
  }
}

// Each row ranks the participant first that stands behind its "@".
LocatorRatingList RateByName(std::u16string_view text) {
  const bool is_one = text.ends_with(u"@One");
  return {{u"One", is_one ? 40 : 20}, {u"Two", is_one ? 20 : 40}};
}

TEST_F(BrokerTableOnThreads, AParticipantThatLeadsATableMayAnswerItAlone) {
  const String log = folder / u"broker.log";
  std::ofstream(ToUtf8(log)).close();
  for (const char16_t* key : {u"UseBrokerHeuristic", u"BrokerIsLogged"}) {
    definition->SetProperty(key, Variant(u"True"));
  }
  definition->SetProperty(u"BrokerLogPath", Variant(log));
  broker->matcher->rate = RateByName;
  const struct {
    int one_by_one, two_by_one, two_by_two;  // who knows the address, and who is ranked first
    int matched;
    const char16_t* logged;
  } cases[] = {
      {7, 0, 3, 7, u"70% heuristic. Score 7 of 10"},
      {6, 0, 4, 10, u"No heuristic. Score 6 of 10"},
      {3, 7, 0, 3, u"Matched < MinmatchedLimit = 0 Matched=3 MinMatch=3"},
      {2, 8, 0, 10, u"Matched < MinmatchedLimit = 1 Matched=2 MinMatch=3"},
  };
  for (const auto& each : cases) {
    StringArray streets(each.one_by_one, u"One St 1 @One");
    streets.resize(streets.size() + each.two_by_one, u"Two St 1 @One");
    streets.resize(streets.size() + each.two_by_two, u"Two St 1 @Two");
    EXPECT_EQ(S_OK, Match(streets));
    EXPECT_THAT(found, SizeIs(10));
    EXPECT_EQ(each.matched, std::ranges::count_if(found, [](const auto& row) {
                return row.find("|M|") != row.npos;
              }));
    std::ifstream file(ToUtf8(log), std::ios::binary);  // it is still being written
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    const std::u16string_view lines(reinterpret_cast<const char16_t*>(bytes.data()),
                                    bytes.size() / 2);
    EXPECT_NE(lines.find(each.logged), lines.npos) << ToUtf8(each.logged);
    EXPECT_NE(lines.find(u"\"One St 1 @One\" : _SendToCountryService. LocID:0 Name:One"),
              lines.npos);
  }
  EXPECT_EQ(E_FAIL, Match({}));
  EXPECT_THAT(ErrorText(), testing::HasSubstr("no rows"));
  end_of_input = E_ACCESSDENIED;
  EXPECT_EQ(E_ACCESSDENIED, Match({u"One St 1 @One"}));
  EXPECT_THAT(found, SizeIs(0));
  end_of_input = S_FALSE;
  // After a cancel nobody judges the leader, whose finished answers are written.
  const auto tracker = MakeObject<HostTracker>(nullptr);
  const auto find = At(u"One").find;
  At(u"One").find = [&](IPropertySet* request) {
    tracker->Cancel();
    std::this_thread::sleep_for(
        std::chrono::milliseconds(700));  // the host is asked twice a second
    return find(request);
  };
  At(u"Two").requests.clear();
  EXPECT_EQ(S_OK, Match(StringArray(10, u"Two St 1 @One"), nullptr, tracker.Get()));
  EXPECT_LT(found.size(), 10u);
  EXPECT_THAT(At(u"Two").requests, SizeIs(0));
  At(u"One").find = find;
  // What the host says of all rows counts for each of them.
  At(u"Two").requests.clear();
  ASSERT_EQ(S_OK, Match(StringArray(4, u"Two St 1 @One"),
                        NewSet({{u"useServiceDirectly", Variant(false)}}).Get()));
  EXPECT_THAT(At(u"Two").requests, SizeIs(4));
}

TEST_F(BrokerTableOnThreads, TellsTheBrokersLogWhatItDoes) {
  const String path = folder / u"steps.log";
  std::ofstream(ToUtf8(path)).close();
  definition->SetProperty(u"BrokerIsLogged", Variant(u"True"));
  definition->SetProperty(u"BrokerLogPath", Variant(path));
  definition->SetProperty(u"BrokerLogLevel", Variant(u"dump"));
  definition->SetProperty(u"BrokerMatcherVersion", Variant(260));
  broker->level = CLocatorMatcher::kAddresses;
  broker->matcher->rate = RateByName;
  ASSERT_EQ(S_OK, Match({u"One St 1 @One"}));
  // What other threads do meanwhile stands between these.
  EXPECT_EQ(
      "", MissingLine(LogLines(path),
                      {"Set country priorities path", "Initialize separate matcher access",
                       "BrokerCompositeLocator::_ProcessSeparateBrokerSettings  -->>",
                       "Initialize matcher", "BrokerCompositeLocator::_InitializeMatcher  -->>",
                       "dataFolderPath = ", "Getting locators info",
                       "BrokerCompositeLocator::_GetLocatorsInfo  -->>",
                       "cLocatorCount = ", "LocatorsInfo.size = ", "Broker matcher version: 260",
                       "AddressPriorities.size = 0", "BrokerCompositeLocator::put_Properties  <<--",
                       "LocatorsInfo.size = 3", "Estimate info for 'One St 1 @One'. "}));

  definition->SetProperty(u"UseBrokerHeuristic", Variant(u"True"));
  ASSERT_EQ(S_OK, Match({u"One St 1 @One"}));
  EXPECT_EQ(
      "", MissingLine(LogLines(path), {"m_bUseBrokerHeuristic = true", "Getting top score info."}));
}

}  // namespace

}  // namespace Vrel
