// Which participants of a broker see an address of a table, in which order, and whose answer
// counts.
#include "broker/batch/broker_dispatcher.h"

#include <condition_variable>
#include <set>

#include "broker/batch/address_estimate.h"
#include "broker/broker_test.h"
#include "composite/answered.h"
#include "composite/batch/geocoding_batch.h"
#include "locators/batch/host_rows.h"
#include "module/values/field_names.h"

namespace Vrel {

namespace {

using Geocoding::CMemRowInfo;
using testing::ElementsAre;

// All participants, by their index.
enum : size_t { kPoint, kName, kOne, kTwo, kPlaces, kMore };
// In the order of the enumeration above, because the definition is made from these names while the
// rows speak of participants by index.
const StringArray kNames = {u"Point", u"Name", u"One", u"Two", u"Places", u"More"};

// What the ranking of the participants says of an address.
struct Ranked {
  // The order is the rank: the first is asked first, and wins when answers are equal.
  std::vector<size_t> country = {kOne, kTwo};
  // Belong to `country` by position. Zeros let the country services be passed over, unless the
  // address names its country explicitly.
  std::vector<int32_t> ratings = {2, 1};
  std::vector<size_t> gazetteers = {kPlaces, kMore};
  bool address_expected = false;
  bool has_country_code = false;
  bool explicit_country = false;
  int32_t kind = 0;  // of the text; only for the newest recognition data
};

// Puts the ranking that a test writes down in place of the broker's own. Everything after the
// ranking is the real code, so the tests see what the dispatcher makes of a given order.
class Broker final : public RatedBroker {
 public:
  Ranked ranked;
  const ComPtr<HostLog> log = MakeObject<HostLog>();
  // Set here directly, so that the messages of a batch end up in `log` without a host to pass it
  // in.
  Broker() { locator_logger_ = log; }

  using BrokerCompositeLocator::DescribeBatchParticipant;

 protected:
  // Reads the table to its end and gives each row the same `ranked`. The status that ends the
  // reading is handed back as it is, so a failing table is not mistaken for a finished one.
  HRESULT BatchSelectLocators(Geocoding::GeocodingBatch* batch,
                              const BatchRequestFields& fields) override {
    for (;;) {
      auto row = std::make_unique<CMemRowInfo>();
      HRESULT hr = batch->setup().rows->NextInputRow(row->input.Out(), row->output.Out());
      if (hr != S_OK) return hr;
      // The town is the text by which the log calls the row. It also decides whether the address
      // says more than its country.
      row->text = TextOf(fields.MakeRequest(row->input.Get()).Get(), u"City");
      // The point and name services are fixed; only the country services and gazetteers vary from
      // case to case.
      row->services[CMemRowInfo::kGeoCoordinate].participants = {kPoint};
      row->services[CMemRowInfo::kGeoName].participants = {kName};
      row->services[CMemRowInfo::kCountry].participants = ranked.country;
      row->services[CMemRowInfo::kGazetteer].participants = ranked.gazetteers;
      row->ratings = ranked.ratings;
      row->address_expected = ranked.address_expected;
      row->has_country_code = ranked.has_country_code;
      row->explicit_country = ranked.explicit_country;
      row->estimate = MakeObject<CAddressEstimate>(AddressEstimateRecord{ranked.kind, {}});
      // Add takes the row over, so nothing of it may be used afterwards. Its status can also end
      // the loop, as when the log refuses a message.
      if (hr = batch->Add(std::move(row)); hr != S_OK) return hr;
    }
  }
};

// Six scripted participants that read their answers from the street of the address itself. That
// way one string in a test case says what each of them would answer, and `asked` shows who was
// reached at all.
class BrokerBatch : public CompositeTest {
 protected:
  BrokerBatch() {
    use_threads = true;
    for (const String& name : kNames) {
      Script& script = At(name.c_str());
      script.output = {NewField(u"Status", kFieldText, 1), NewField(u"Score", kFieldDouble),
                       NewField(u"Addr_type", kFieldText, 20)};
      // "One PointAddress 80;Places Locality 100": what each of them answers.
      script.find = [this, name](IPropertySet* request) {
        // Participants may be asked on several threads, and `asked` and `awaited` belong to all of
        // them.
        std::unique_lock guard(lock);
        asked += ToUtf8(name) + " ";
        // A meeting point: whoever is awaited strikes out its name and stays here until the set is
        // empty. Were they asked one after the other, the first would wait for 20 seconds in vain
        // and the test would fail. With an empty set nobody waits.
        if (awaited.erase(name) > 0) {
          all_asked.notify_all();
          EXPECT_TRUE(
              all_asked.wait_for(guard, std::chrono::seconds(20), [&] { return awaited.empty(); }));
        }
        // The rest uses nothing shared, so the others need not wait for it.
        guard.unlock();
        for (const String& text : DelimitedList(TextOf(request, u"Street"), u";", true, true)) {
          const StringArray parts = DelimitedList(text, u" ", true, true);
          if (parts[0] != name) continue;
          // The first entry with the participant's name is its whole answer. "Two PointAddress 80"
          // gives a match of that type with score 80, always at the same point.
          return Answers{NewSet({{u"Status", Variant(u"M")},
                                 {u"Addr_type", Variant(parts[1])},
                                 {u"Score", Variant(ToNumber<double>(parts[2]))},
                                 {u"Shape", Variant(NewPoint(10, 48))}})};
        }
        return Answers();
      };
    }
    definition = Definition(kNames);
    definition->SetProperty(u"DefaultPath", Variant(folder / u""));
    definition->SetProperty(u"BrokerDataFolder", Variant(folder / u""));
    EXPECT_EQ(S_OK, broker->SetProperties(definition.Get()));
  }

  // "Two|M|80" for one address.
  std::string Match(const char16_t* answers, const Ranked& ranked, const char16_t* city = u"Ulm") {
    asked.clear();
    broker->ranked = ranked;
    broker->log->lines.clear();
    ComPtr<IFields> fields;
    broker->GetMatchFields(fields.Out());
    StringArray names;
    CollectFieldNames(fields.Get(), &names);
    String list;
    // All match fields are asked for, joined by commas in the broker's own order.
    for (const String& name : names) list += (list.empty() ? u"" : u",") + name;
    const auto rows =
        MakeObject<HostRows>(MakeFields({{u"Road", kFieldText, 200}, {u"Town", kFieldText, 20}}),
                             std::vector<HostRows::Row>{{Variant(answers), Variant(city)}});
    const auto answered = MakeObject<Answered>(MakeFields({{u"Loc_name", kFieldText, 20},
                                                           {u"Status", kFieldText, 1},
                                                           {u"Score", kFieldDouble},
                                                           {u"Addr_type", kFieldText, 20},
                                                           {u"Shape", kFieldGeometry}}));
    const HRESULT hr = broker->MatchRowBatch(rows.Get(), u"Road,Town", answered.Get(), list.c_str(),
                                             NewPropertySet().Get(), nullptr);
    // A failure is given as its status in hexadecimal, so that it can be compared like a result.
    if (Failed(hr)) return ToUtf8(Format(u"%08X", static_cast<uint32_t>(hr)));
    if (answered->rows.size() != 1) return "not one row";
    // Cuts behind the last bar, where the shape begins. A row without a match has no shape and
    // comes out whole, as "|U|0||".
    return answered->rows[0].substr(0, answered->rows[0].rfind('|') + 1);
  }

  const ComPtr<Broker> broker = MakeObject<Broker>();
  ComPtr<IPropertySet> definition;
  std::mutex lock;
  std::string asked;
  // The scripts empty it, so it has to be filled anew before each Match.
  std::set<String> awaited;  // answer only when all of them were asked
  std::condition_variable all_asked;
};

// The participants are asked in turn until an answer is good enough. If an address is expected, a
// Locality of 100 from One does not end the search, and a PointAddress of 80 from Two then beats
// it in spite of the lower score. If Two has only a Locality of 80, One's stays the best. Without
// that expectation the Locality of One ends the search at once.
TEST_F(BrokerBatch, AnAddressGoesFromTierToTier) {
  const struct {
    const char16_t* answers;
    Ranked ranked;
    const char *asked, *result;
  } cases[] = {
      {u"Point LatLong 100;One PointAddress 100", {}, "Point ", "Point|M|100|LatLong|"},
      {u"Name Country 90", {}, "Point Name ", "Name|M|90|Country|"},
      {u"One StreetAddress 80",
       {.address_expected = true},
       "Point Name One ",
       "One|M|80|StreetAddress|"},
      {u"One Locality 100", {}, "Point Name One ", "One|M|100|Locality|"},
      {u"One Locality 100;Two PointAddress 80",
       {.address_expected = true},
       "Point Name One Two ",
       "Two|M|80|PointAddress|"},
      {u"One Locality 100;Two Locality 80",
       {.address_expected = true},
       "Point Name One Two ",
       "One|M|100|Locality|"},
      {u"One PointAddress 100;Places POI 70",
       {.ratings = {0, 0}},
       "Point Name Places ",
       "Places|M|70|POI|"},
      {u"", {}, "Point Name One Two Places More ", "|U|0||"},
      {u"", {.country = {}, .gazetteers = {}, .explicit_country = true}, "Point Name ", "|U|0||"},
      {u"Two PointAddress 90",
       {.country = {kTwo}, .ratings = {0}, .explicit_country = true},
       "Point Name Two ",
       "Two|M|90|PointAddress|"},
      // The address says more than its country.
      {u"One Country 100",
       {.gazetteers = {}, .has_country_code = true},
       "Point Name One Two ",
       "|U|0||"},
  };
  for (const auto& each : cases) {
    // Match comes before the look at `asked`, which it clears and fills.
    EXPECT_EQ(Match(each.answers, each.ranked), each.result) << ToUtf8(each.answers);
    EXPECT_EQ(asked, each.asked) << ToUtf8(each.answers);
  }
  // Without a town the address says no more than its country, so here a match of the country is
  // accepted.
  EXPECT_EQ(Match(u"One Country 100", {.has_country_code = true}, u""), "One|M|100|Country|");
}

// The same fixture with recognition data of the address level. First one participant is asked
// after another, then the country services and gazetteers at the same time.
TEST_F(BrokerBatch, TheKindOfTextTellsWhoIsAskedOnThreads) {
  // Has to be set before the properties are put again, because the matcher's level is taken over
  // when the data are loaded.
  broker->level = CLocatorMatcher::kAddresses;
  definition->SetProperty(u"BrokerMatcherVersion", Variant(260));
  const auto set_parallel = [&](bool is_parallel) {
    definition->SetProperty(u"BrokerUseParralelSendings", Variant(is_parallel));
    // Other data are loaded only for another folder.
    definition->SetProperty(u"BrokerDataFolder", Variant(folder / u"."));
    EXPECT_EQ(S_OK, broker->SetProperties(definition.Get()));
  };
  set_parallel(false);
  // A Locality does not end the search here: after One's 90, Two and Places are still asked, and
  // the PointAddress of Places wins and spares More. With kind 4 the Locality of Two is enough to
  // leave the gazetteers out, and its 95 beats the 90 of One.
  const struct {
    const char16_t* answers;
    Ranked ranked;
    const char *asked, *result;
  } cases[] = {
      {u"Point LatLong 100", {}, "Point ", "Point|M|100|LatLong|"},
      {u"One Locality 90;Places PointAddress 80",
       {},
       "Point Name One Two Places ",
       "Places|M|80|PointAddress|"},
      {u"Two StreetAddress 80", {}, "Point Name One Two ", "Two|M|80|StreetAddress|"},
      {u"One Locality 90;Two Locality 95",
       {.kind = 4},
       "Point Name One Two ",
       "Two|M|95|Locality|"},
      {u"More POI 90", {.kind = 4}, "Point Name One Two Places More ", "More|M|90|POI|"},
      {u"", {.country = {}, .gazetteers = {}}, "Point Name ", "|U|0||"},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(Match(each.answers, each.ranked), each.result) << ToUtf8(each.answers);
    EXPECT_EQ(asked, each.asked) << ToUtf8(each.answers);
  }

  set_parallel(true);
  for (const bool address_expected : {false, true}) {
    // None of these four answers before all of them were asked, which proves that they are asked
    // together, whether an address is expected or not.
    awaited = {u"One", u"Two", u"Places", u"More"};
    EXPECT_EQ(
        Match(u"One Locality 90;More PointAddress 80", {.address_expected = address_expected}),
        "More|M|80|PointAddress|");
    // Of equal answers that of the higher rank counts, whoever is the first to answer.
    awaited = {u"One", u"Two", u"Places", u"More"};
    // Here Two stands before One in the ranking, so its 90 wins against the equal scores of One
    // and Places.
    EXPECT_EQ(Match(u"One Locality 90;Two Locality 90;Places Locality 90",
                    {.country = {kTwo, kOne}, .address_expected = address_expected}),
              "Two|M|90|Locality|");
  }
}

TEST_F(BrokerBatch, TheHostsLogTellsTheWay) {
  // The zero ratings pass over the country services, so the log has to name that step and then the
  // gazetteer.
  Match(u"Places POI 70", {.ratings = {0, 0}, .gazetteers = {kPlaces}});
  // A copy, from which the message without a fixed place can be taken before the order of the
  // others is compared.
  std::vector<std::string> lines = broker->log->lines;
  EXPECT_EQ(100, broker->log->level);
  EXPECT_EQ(70047, broker->log->code);
  EXPECT_EQ(1u, std::erase(lines, "Dispatcher read all rows."));  // may come at any time
  EXPECT_THAT(lines,
              ElementsAre("Batch Dispatcher function starting.",
                          "\"Ulm\" : No GeoCoordinate match. Trying GeoName",
                          "\"Ulm\" : No Country Service match. Trying Gazetteer Services",
                          "New match for \"Ulm\" found : \"\"",
                          "\"Ulm\" : acceptable match found, no Country Service requests. Search "
                          "stopped"));
  // A log that refuses a message makes the whole table fail with the log's own status.
  broker->log->answer = E_ACCESSDENIED;
  EXPECT_EQ(Match(u"", {}), "80070005");
}

// A participant marked for direct use gets its country and the mark added to the options; any
// other gets the host's options as they are.
TEST_F(BrokerBatch, AParticipantThatIsUsedDirectlyHearsOfIt) {
  const WL usual(u"AUT", u"Streets", u"", nullptr),
      direct(u"DEU", u"Streets", u"", nullptr, {.use_directly = true});
  const ComPtr<IPropertySet> options = NewSet({{u"category", Variant(u"POI")}});
  Geocoding::BatchParticipant task;
  EXPECT_EQ(S_OK, broker->DescribeBatchParticipant(usual, u"Road", options.Get(), &task));
  // The very same object, not one with equal content.
  EXPECT_EQ(task.options, options);
  // The additions have to arrive with the host's options and also when there are none.
  for (IPropertySet* given : {options.Get(), static_cast<IPropertySet*>(nullptr)}) {
    EXPECT_EQ(S_OK, broker->DescribeBatchParticipant(direct, u"Road", given, &task));
    EXPECT_EQ(Show(task.options.Get()), std::string(given ? "category=POI;" : "") +
                                            "sourceCountry=DEU;useServiceDirectly=True");
  }
  // The host's set is still as it was, so the additions went into another one. Added to this set,
  // they would reach the other participants too.
  EXPECT_EQ(Show(options.Get()), "category=POI");
}

}  // namespace

}  // namespace Vrel
