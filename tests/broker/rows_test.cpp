// A broker's tables: every row gets the answer of a single request, from the same participants.
#include "broker/broker_test.h"
#include "composite/answered.h"
#include "locators/batch/host_rows.h"
#include "module/values/field_names.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// The log goes straight into locator_logger_, so a test can read its code and lines afterwards and
// set the answer that it gives the broker.
class Broker final : public RatedBroker {
 public:
  const ComPtr<HostLog> log = MakeObject<HostLog>();
  Broker() { locator_logger_ = log; }
};

// "One Locality 100;Two PointAddress 80": who answers what, and how good it is.
class BrokerBatch : public CompositeTest {
 protected:
  // The scripts read answers at the time of the call, not when they are built, so a test changes
  // what all the participants reply by assigning one string.
  BrokerBatch() {
    // With threads the scripts may run side by side, which is why each of them takes the lock
    // before it touches asked.
    use_threads = true;
    const StringArray names = {u"One", u"Two", u"Places", u"Grid", u"Lands"};
    for (const String& name : names) {
      Script& script = At(name.c_str());
      script.output = {NewField(u"Status", kFieldText, 1), NewField(u"Score", kFieldDouble),
                       NewField(u"Addr_type", kFieldText, 20)};
      // The name is captured by value, because names is gone once the constructor returns.
      script.find = [this, name](IPropertySet*) {
        const std::lock_guard hold(lock);
        // Noted before the search for an answer, so a participant that finds nothing shows up in
        // asked as well.
        asked += ToUtf8(name) + " ";
        for (const String& text : DelimitedList(answers, u";", true, true)) {
          const StringArray parts = DelimitedList(text, u" ", true, true);
          // With the text above, Two skips the entry of One and then replies with Addr_type
          // PointAddress and Score 80. The first entry with its name wins.
          if (parts[0] != name) continue;
          return Answers{NewSet({{u"Status", Variant(u"M")},
                                 {u"Addr_type", Variant(parts[1])},
                                 {u"Score", Variant(ToNumber<double>(parts[2]))},
                                 {u"Shape", Variant(NewPoint(10, 48))}})};
        }
        return Answers();
      };
    }
    definition = Definition(names);
    SetFields(definition.Get(), {u"Street", u"City", u"CountryCode"});
    definition->SetProperty(u"DefaultPath", Variant(folder / u""));
    definition->SetProperty(u"BrokerDataFolder", Variant(folder / u""));
    // These three get roles of their own. In the cases below Grid is asked first each time, Places
    // only for the texts without a house number, and Lands after the others.
    definition->SetProperty(u"CL.Places.Gazetteer", Variant(u"True"));
    definition->SetProperty(u"CL.Grid.GeoCoordinate", Variant(u"True"));
    definition->SetProperty(u"CL.Lands.GeoName", Variant(u"True"));
    // By words the two are equal, by phrases One leads with 40 to 20. Where both are asked, One
    // comes first.
    broker->matcher->words = {{u"One", 2}, {u"Two", 2}};
    broker->matcher->phrases = {{u"One", 40}, {u"Two", 20}};
    EXPECT_EQ(S_OK, broker->SetProperties(definition.Get()));
  }

  // "Two|M|80|PointAddress|"
  std::string InTable(const char16_t* street, const char16_t* country = u"") {
    // Starts afresh, so that asked holds the participants of this call alone.
    asked.clear();
    ComPtr<IFields> fields;
    broker->GetMatchFields(fields.Out());
    const StringArray names = ListFieldNames(fields.Get());
    String list;
    for (const String& name : names) list += (list.empty() ? u"" : u",") + name;
    const auto rows =
        MakeObject<HostRows>(MakeFields({{u"Road", kFieldText, 200}, {u"Land", kFieldText, 20}}),
                             std::vector<HostRows::Row>{{Variant(street), Variant(country)}});
    const auto answered = MakeObject<Answered>(MakeFields({{u"Loc_name", kFieldText, 20},
                                                           {u"Status", kFieldText, 1},
                                                           {u"Score", kFieldDouble},
                                                           {u"Addr_type", kFieldText, 20},
                                                           {u"Shape", kFieldGeometry}}));
    // The columns go by position to Street, City and CountryCode. The gap between the commas means
    // that the table has no column for the city.
    const HRESULT hr = broker->MatchRowBatch(rows.Get(), u"Road,,Land", answered.Get(),
                                             list.c_str(), NewPropertySet().Get(), nullptr);
    // A failure is shown as its eight hex digits, as in "80070005" for E_ACCESSDENIED.
    if (Failed(hr)) return ToUtf8(Format(u"%08X", static_cast<uint32_t>(hr)));
    if (answered->rows.size() != 1) return "not one row";
    // Cuts off the shape, the last field, but keeps the bar before it, so the text has the same
    // form as that of Alone.
    return answered->rows[0].substr(0, answered->rows[0].rfind('|') + 1);
  }
  std::string Alone(const char16_t* street) {
    asked.clear();
    ComPtr<IPropertySet> match;
    EXPECT_EQ(S_OK,
              broker->GeocodeAddress(NewSet({{u"Street", Variant(street)}}).Get(), match.Out()));
    // Each value is followed by a bar even if it is empty, so a request without a match reads
    // "|U|0||".
    std::string shown;
    for (const char16_t* name : {u"Loc_name", u"Status", u"Score", u"Addr_type"}) {
      Variant value;
      match->GetProperty(name, value.Out());
      shown += ToUtf8(VariantToText(value)) + "|";
    }
    return shown;
  }

  const ComPtr<Broker> broker = MakeObject<Broker>();
  ComPtr<IPropertySet> definition;
  std::mutex lock;
  String answers;
  std::string asked;
};

// The expected asked shows where the search ends. One's StreetAddress is enough even at 81, while
// its NearestAddress, Postal or Locality lets Two have a try. The kind of match also goes before
// the score: Two's StreetAddress at 81 beats One's Postal at 82.
TEST_F(BrokerBatch, ARowGetsTheAnswerOfASingleRequest) {
  const struct {
    const char16_t *text, *answers;
    const char *asked, *result;
  } cases[] = {
      {u"12 Elm St", u"Grid LatLong 90;One PointAddress 100", "Grid ", "Grid|M|90|LatLong|"},
      {u"12 Elm St", u"One StreetAddress 100", "Grid One ", "One|M|100|StreetAddress|"},
      // Two knows fewer of the words, but it may have the house.
      {u"12 Elm St", u"One StreetAddress 81;Two PointAddress 100", "Grid One ",
       "One|M|81|StreetAddress|"},
      {u"12 Elm St", u"One NearestAddress 81;Two PointAddress 100", "Grid One Two ",
       "Two|M|100|PointAddress|"},
      {u"12 Elm St", u"One Postal 82;Two StreetAddress 81", "Grid One Two ",
       "Two|M|81|StreetAddress|"},
      {u"12 Elm St", u"One Locality 100;Two Locality 80", "Grid One Two ", "One|M|100|Locality|"},
      {u"Ulm", u"One StreetName 100;Places Locality 100", "Grid Places ", "Places|M|100|Locality|"},
      {u"Elm St", u"One StreetName 100;Places Locality 95", "Grid Places One ",
       "One|M|100|StreetName|"},
      {u"Canada", u"Lands Country 100", "Grid Places One Two Lands ", "Lands|M|100|Country|"},
      {u"12 Elm St", u"Places Locality 100", "Grid One Two Lands ", "|U|0||"},
  };
  for (const auto& each : cases) {
    answers = each.answers;
    EXPECT_EQ(InTable(each.text), each.result) << ToUtf8(each.answers);
    // Compared before Alone runs, since that call clears asked again.
    EXPECT_EQ(asked, each.asked) << ToUtf8(each.answers);
    EXPECT_EQ(Alone(each.text), each.result) << ToUtf8(each.answers);
    EXPECT_EQ(asked, each.asked) << ToUtf8(each.answers);
  }
  // The address says more than its country.
  answers = u"Lands Country 100";
  // Lands finds the country, but the row also has a street, so its name and type stay while the
  // match becomes U with score 0.
  EXPECT_EQ(InTable(u"12 Elm St", u"CA"), "Lands|U|0|Country|");
  EXPECT_EQ(InTable(u"", u"CA"), "Lands|M|100|Country|");
}

TEST_F(BrokerBatch, TheHostsLogTellsTheWay) {
  answers = u"Places POI 100";
  InTable(u"Ulm");
  EXPECT_EQ(70047, broker->log->code);
  // Other lines may stand in the log too, and their order is not checked. The address found is
  // empty because the scripts return none.
  EXPECT_THAT(broker->log->lines,
              testing::IsSupersetOf({"\"Ulm\" : _SendToGazetteerService. LocID:2 Name:Places",
                                     "New match for \"Ulm\" found : \"\""}));
  // An error that the log returns ends the batch and comes back as its result.
  broker->log->answer = E_ACCESSDENIED;
  EXPECT_EQ(InTable(u"Ulm"), "80070005");
}

}  // namespace

}  // namespace Vrel
