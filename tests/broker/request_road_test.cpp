// Whom a broker asks for one request, in which order, and whose answer counts.
#include <latch>
#include <mutex>

#include "broker/broker_test.h"
#include "locators/base/magic_key.h"
#include "module/values/objects.h"

namespace Vrel {

namespace {

using testing::HasSubstr;

// Runs a broker over five scripted participants and compares its answer with the log of who was
// asked. Each participant writes its name to asked and returns what answers holds for it, so a
// test scripts a request by filling answers, or by setting a status on At(name). The parameter
// chooses whether participants are asked on threads or in turn, and the expected texts are the
// same for both.
class RequestRoadTest : public CompositeTest, public testing::WithParamInterface<bool> {
 protected:
  // Prepares the definition and the matcher but does not hand the definition to the broker. Tests
  // can thus change settings, categories or ranks first and call Open when they are ready.
  RequestRoadTest() {
    use_threads = GetParam();
    for (const char16_t* name : {u"One", u"Two", u"Places", u"Grid", u"Lands"}) {
      At(name).find = [this, name](IPropertySet*) {
        const std::lock_guard lock(mutex);  // a tier is asked on threads
        // The space follows each name, which is why expected logs end in one, as in "Grid One ".
        asked += ToUtf8(name) + " ";
        // A participant without an entry has no answers. Looking before indexing keeps operator[]
        // from adding entries to the map while a request runs.
        return answers.contains(name) ? answers[name] : Answers();
      };
    }
    definition = Definition({u"One", u"Two", u"Places", u"Grid", u"Lands"});
    SetFields(definition.Get(), {u"Street", u"City", u"CountryCode"});
    Set(u"CL.Places.Gazetteer", u"True");
    Set(u"CL.Grid.GeoCoordinate", u"True");
    Set(u"CL.Lands.GeoName", u"True");
    // Two takes requests without a country or for DE, One those without a country or for CA. A
    // request with CountryCode DE therefore passes One by, and an answer in DE belongs to Two when
    // both share a locator.
    Set(u"CL.Two.Select", u"CountryCode IS NULL OR CountryCode IN ('', 'DE')");
    Set(u"CL.One.Select", u"CountryCode IS NULL OR CountryCode IN ('', 'CA')");
    Set(u"BrokerDataFolder", (folder / u"").c_str());
    Set(u"EnableBrokeringTests", u"True");
    // One leads Two in both lists, so it is asked first unless a test changes the numbers. With
    // phrases of 40 and 20 the two are in different tiers; tests that want them in one tier use 40
    // and 38, or 40 twice.
    broker->matcher->words = {{u"One", 3}, {u"Two", 2}};
    broker->matcher->phrases = {{u"One", 40}, {u"Two", 20}};
  }
  // Writes to the definition alone. A broker gets the setting when the definition is next passed
  // to its SetProperties, so most tests call this before Open.
  void Set(const char16_t* key, const char16_t* value) {
    definition->SetProperty(key, Variant(value));
  }
  // Can be called again in one test to pass changed settings or to check that a second start
  // changes nothing. It returns void because ASSERT_EQ needs that. Geocode and the other inherited
  // helpers work on composite, so no request can go through them before this.
  void Open() {
    definition->SetProperty(u"DefaultPath", Variant(folder / u""));
    ASSERT_EQ(S_OK, broker->SetProperties(definition.Get()));
    composite = broker;
  }
  // Adds the type and the score that the broker weighs to what Match makes. The name passed to
  // Match is what answers are printed with: it still shows after a test has removed Addr_type.
  // Tests keep the returned object in answers and change its properties between requests.
  static ComPtr<IPropertySet> Found(const char16_t* type, double score = 100) {
    const ComPtr<IPropertySet> match = Match(type);
    match->SetProperty(u"Addr_type", Variant(type));
    match->SetProperty(u"Score", Variant(score));
    return match;
  }
  // "One: StreetAddress (Grid One )"
  std::string Ask(const std::vector<std::pair<const char16_t*, Variant>>& request) {
    // Clearing first limits the log to this one request. The answer is kept in a variable so that
    // the log is read when the request is over.
    asked.clear();
    const std::string answer = Geocode(request);
    return answer + " (" + asked + ")";
  }

  // Made before the constructor's body runs, which already sets up its matcher. The pointer is
  // const, so a test keeps the same broker throughout; the object behind it may change.
  const ComPtr<RatedBroker> broker = MakeObject<RatedBroker>();
  ComPtr<IPropertySet> definition;
  // What each participant finds, by its name. Tests change it between requests, when no
  // participant is running, and therefore without the lock.
  std::map<String, Answers> answers;
  // Names in the order in which their find was called. A participant whose status is a failure
  // does not appear, as its find is not reached, nor does one whose find a test has replaced.
  std::string asked;
  // Guards asked and the lookup in answers while participants of one tier run side by side.
  std::mutex mutex;
};

// Each test of the fixture runs twice, with the suffixes InTurn and OnThreads. A change that makes
// the order depend on the timing of threads shows up as a difference between the two.
INSTANTIATE_TEST_SUITE_P(Roads, RequestRoadTest, testing::Values(false, true),
                         [](const auto& road) { return road.param ? "OnThreads" : "InTurn"; });

// Goes through the reasons to stop or go on. One ranks first, and a house or street address from
// it ends the search, while a town (Locality) is kept as a fallback and the next participant is
// asked. Grid comes before both.
TEST_P(RequestRoadTest, ParticipantsAreAskedByRankUntilAnAddressIsFound) {
  Open();
  const std::vector<std::pair<const char16_t*, Variant>> address = {
      {u"Street", Variant(u"12 Elm St")}, {u"City", Variant(u"Ulm")}};
  answers = {{u"One", {Found(u"StreetAddress")}}, {u"Two", {Found(u"PointAddress")}}};
  EXPECT_EQ(Ask(address), "One: StreetAddress (Grid One )");
  answers[u"One"] = {Found(u"Locality")};
  EXPECT_EQ(Ask(address), "Two: PointAddress (Grid One Two )");
  // Not every locator says what its answers are: then they are as good as any.
  answers[u"One"][0]->RemoveProperty(u"Addr_type");
  EXPECT_EQ(Ask(address), "One: Locality (Grid One )");
  // A new object is needed, as the type was removed from the one that was stored here.
  answers[u"One"] = {Found(u"Locality")};
  // An empty answer does not wipe out a match.
  answers[u"Two"] = {};
  EXPECT_EQ(Ask(address), "One: Locality (Grid One Two )");
  // Nor does it wipe out a match without a place, which is better than none.
  answers[u"One"][0]->RemoveProperty(u"Shape");
  EXPECT_EQ(Ask(address), "One: Locality (Grid One Two )");
  // Coordinates end the request at once: Grid is the first to be asked, and after its LatLong
  // neither One nor Two is.
  answers[u"Grid"] = {Found(u"LatLong")};
  EXPECT_EQ(Ask(address), "Grid: LatLong (Grid )");
  answers = {};
  // Without any match the search goes on to Lands at the end. Places, a gazetteer, is left out for
  // a street with a city.
  EXPECT_EQ(Ask(address), "U (Grid One Two Lands )");
  // A request whose fields are all empty has no match and troubles nobody, not even Grid.
  EXPECT_EQ(Ask({{u"Street", Variant(u"")}}), "U ()");

  At(u"One").status = E_ACCESSDENIED;
  // An access error before there is any match ends the request: its code is the result, Two is not
  // asked, and the error text names the participant that failed.
  EXPECT_EQ(Ask(address), "80070005 (Grid )");
  EXPECT_THAT(ErrorText(), HasSubstr("One"));
  // Unlike the access error, a missing field means only that the participant cannot handle this
  // request. It is passed over and Two answers.
  At(u"One").status = kFieldMissing;
  answers[u"Two"] = {Found(u"PointAddress")};
  EXPECT_EQ(Ask(address), "Two: PointAddress (Grid Two )");
}

TEST_P(RequestRoadTest, ParticipantsAreRankedWithoutTheAccentsThatTheirWordsLack) {
  broker->matcher->rate = [](std::u16string_view text) -> LocatorRatingList {
    // Two gets 40 only if the text has "Gorham" in plain letters, otherwise 0 against One's 10.
    // The request spells it with accents, so Two can lead only if the broker also rates the text
    // without them.
    return {{u"One", 10}, {u"Two", text.find(u"Gorham") == text.npos ? 0 : 40}};
  };
  Open();
  answers = {{u"One", {Found(u"PointAddress")}}, {u"Two", {Found(u"PointAddress")}}};
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 G\u00F3rh\u00E1m St")}}),
            "Two: PointAddress (Grid Two )");
}

// Others may know the address better, or have it in a town of their own.
TEST_P(RequestRoadTest, APlaceInTheRequestKeepsNobodyFromBeingAsked) {
  broker->matcher->phrases = {{u"One", 40}, {u"Two", 40}};
  broker->matcher->in_extent = {1, 0};
  Open();
  // Both are in one tier, so One's house with 90 does not end the search before Two is heard, and
  // Two's 100 wins.
  answers = {{u"One", {Found(u"PointAddress", 90)}}, {u"Two", {Found(u"PointAddress")}}};
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}, {u"location", Variant(NewPoint(10, 48))}}),
            "Two: PointAddress (Grid One Two )");
}

// As in tables: who ranks best may only know the postal code.
TEST_P(RequestRoadTest, TheBetterAnswerCounts) {
  // With 38 Two is asked together with One, with 20 after it. The outcome has to be the same, so
  // only the answer is compared and not who was asked.
  for (const int32_t next : {38, 20}) {  // of the same tier, and of the next one
    broker->matcher->phrases = {{u"One", 40}, {u"Two", next}};
    Open();
    // The kind of answer goes before the score: a house with 80 beats a postal code with 82.
    answers = {{u"One", {Found(u"Postal", 82)}}, {u"Two", {Found(u"PointAddress", 80)}}};
    EXPECT_EQ(Geocode({{u"Street", Variant(u"12 Elm St")}}), "Two: PointAddress") << next;
    // The other way round, an address from the better ranked One holds against the postal code
    // from Two.
    answers = {{u"One", {Found(u"NearestAddress", 95)}}, {u"Two", {Found(u"Postal", 82)}}};
    EXPECT_EQ(Geocode({{u"Street", Variant(u"12 Elm St")}}), "One: NearestAddress") << next;
  }
}

// "12 Jons St" may be a misspelt street of one that does not know "Jons", whoever has the word.
TEST_P(RequestRoadTest, WhoKnowsNoneOfTheWordsIsAskedWhenNobodyHasAMatch) {
  broker->matcher->words = {{u"One", 3}, {u"Two", 0}};
  broker->matcher->phrases = {{u"One", 40}, {u"Two", 0}};
  Open();
  const std::vector<std::pair<const char16_t*, Variant>> house = {
      {u"Street", Variant(u"12 Jons St")}};
  // One ranks first but finds nothing, so the search reaches Two although its words and phrases
  // are both 0.
  answers = {{u"Two", {Found(u"PointAddress", 94)}}};
  EXPECT_EQ(Ask(house), "Two: PointAddress (Grid One Two )");
  // Even a postal code from One is a match, and then a participant without any of the words is no
  // longer asked. Compare this with TheBetterAnswerCounts, where Two does know words.
  answers[u"One"] = {Found(u"Postal", 82)};
  EXPECT_EQ(Ask(house), "One: Postal (Grid One )");
}

// Who has no "Second" may have a "2nd". Over hundreds of towns those with fewer words are nearly all.
TEST_P(RequestRoadTest, WhoHasFewerWordsIsAskedUnlessThereIsAHouseWithATypingError) {
  broker->matcher->words = {{u"One", 3}, {u"Two", 0}};
  broker->matcher->phrases = {{u"One", 40}, {u"Two", 0}};
  // Two is marked as lacking a word of the request. That, and not the 0 in the lists above, is
  // what lets it be asked although One has found a house.
  broker->matcher->ignorant = {u"Two"};
  Open();
  const std::vector<std::pair<const char16_t*, Variant>> house = {
      {u"Street", Variant(u"12 Second St")}};
  answers = {{u"One", {Found(u"PointAddress", 85)}}, {u"Two", {Found(u"PointAddress")}}};
  // The house differs from the request by a letter, "Secord" for "Second", and has just 85. That
  // is not good enough to stop: Two is asked as well and wins with 100.
  answers[u"One"][0]->SetProperty(u"Match_addr", Variant(u"12 Secord St, Ulm"));
  EXPECT_EQ(Ask(house), "Two: PointAddress (Grid One Two )");
  // With 95 the same house passes for a typing error, and the search ends with One.
  answers[u"One"][0]->SetProperty(u"Score", Variant(95.0));
  EXPECT_EQ(Ask(house), "One: 12 Secord St, Ulm (Grid One )");
  answers.erase(u"One");
  EXPECT_EQ(Ask(house), "Two: PointAddress (Grid One Two )");
}

// A failure counts until somebody has found a match. Lists lack what others would have added to them.
TEST_P(RequestRoadTest, AMatchStaysWhoeverFailsAfterIt) {
  Open();
  answers = {{u"One", {Found(u"Locality")}}};
  // Two is tried after One, since a town does not end the search, and fails before its find can
  // write to the log. The match of One is the result all the same.
  At(u"Two").status = E_ACCESSDENIED;
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}}), "One: Locality (Grid One )");
  ComPtr<IArray> found;
  // A list reports the failure and still hands over what was found before it. Callers get an error
  // code together with one candidate, so the list must be filled on this path, too.
  EXPECT_EQ(E_ACCESSDENIED, broker->FindCandidates(
                                NewSet({{u"Street", Variant(u"12 Elm St")}}).Get(), found.Out()));
  EXPECT_EQ(CountOf(found.Get()), 1);
}

// Also when the first of them has the very house.
TEST_P(RequestRoadTest, AListHasWhatAllOfATierKnow) {
  broker->matcher->phrases = {{u"One", 40}, {u"Two", 38}};
  Open();
  answers = {{u"One", {Found(u"PointAddress")}}, {u"Two", {Found(u"Postal", 82)}}};
  // The match has exactly the text of the request, which is the strongest reason to stop. The list
  // must have the postal code of Two nevertheless, as 40 and 38 make one tier.
  answers[u"One"][0]->SetProperty(u"Match_addr", Variant(u"12 Elm St, Ulm"));
  ComPtr<IArray> found;
  ASSERT_EQ(S_OK, broker->FindCandidates(NewSet({{u"Street", Variant(u"12 Elm St, Ulm")}}).Get(),
                                         found.Out()));
  EXPECT_EQ(2, CountOf(found.Get()));
}

// A locator of streets has weak candidates for a town.
TEST_P(RequestRoadTest, WeakCandidatesAreNoReasonToAskNobodyElse) {
  Open();
  const ComPtr<IPropertySet> town = NewSet({{u"Street", Variant(u"Ironwood, Michigan")}});
  // A street with 57 does not end the search, so the list has the candidates of both. They are
  // sorted: the town with 100 comes first although One was asked before Two.
  answers = {{u"One", {Found(u"StreetName", 57)}}, {u"Two", {Found(u"Locality", 100)}}};
  ComPtr<IArray> found;
  ASSERT_EQ(S_OK, broker->FindCandidates(town.Get(), found.Out()));
  ASSERT_EQ(2, CountOf(found.Get()));
  ComPtr<IUnknown> first;
  ASSERT_EQ(S_OK, found->Element(0, first.Out()));
  EXPECT_EQ(u"Locality", TextOf(first.As<IPropertySet>().Get(), u"Addr_type"));

  // Nor does a weak street make an address of the town beside it.
  answers = {{u"One", {Found(u"StreetName", 57), Found(u"Locality", 100)}},
             {u"Two", {Found(u"PointAddress", 100)}}};
  const ComPtr<IPropertySet> house = NewSet({{u"Street", Variant(u"12 Elm St, Ironwood")}});
  ASSERT_EQ(S_OK, broker->FindCandidates(house.Get(), found.Out()));
  // Two candidates of One and the house of Two. Had the weak street counted as an address, the
  // search would have ended with the first two.
  EXPECT_EQ(3, CountOf(found.Get()));
}

// The mark of a timeout belongs to the whole request. It stays when a later participant finds a
// house, because the one that ran out of time might have had a better answer, and it is gone in
// the next request when nobody was late.
TEST_P(RequestRoadTest, AnAnswerTellsThatAnEarlierParticipantRanOutOfTime) {
  Open();
  answers = {{u"One", {TimedOut()}}};
  EXPECT_TRUE(HasTimedOut(u"12 Elm St"));
  answers[u"Two"] = {Found(u"PointAddress")};
  EXPECT_TRUE(HasTimedOut(u"12 Elm St"));
  answers[u"One"] = {};
  EXPECT_FALSE(HasTimedOut(u"12 Elm St"));
}

TEST_P(RequestRoadTest, HostsMayBeginOnSeveralThreads) {
  Open();
  // Holds the threads back until all are there, so that their first calls fall together. The count
  // must equal the number of threads, or arrive_and_wait would block for good.
  std::latch all_there(4);
  std::vector<std::thread> hosts;
  for (int i = 0; i < 4; ++i) {
    // The number is captured by value because the loop changes it. The rest is captured by
    // reference, which is valid as the threads are joined before the test ends.
    hosts.emplace_back([&, i] {
      all_there.arrive_and_wait();
      ComPtr<IFields> fields;
      // Half of the threads ask for fields and half for an interface, so different entry points
      // compete to be the first.
      if (i % 2) {
        EXPECT_EQ(S_OK, broker->GetMatchFields(fields.Out()));
      } else {
        EXPECT_TRUE(QueryFor<IIntersectionGeocoding>(broker->Identity()));
      }
    });
  }
  for (std::thread& host : hosts) host.join();
  // However the calls fell together, the locator was opened once and all of them share it.
  EXPECT_EQ(At(u"One").opened, 1);
}

// Whatever types are allowed: some of them give towns.
TEST_P(RequestRoadTest, ShortTextsAreForGazetteersToo) {
  Open();
  const std::vector<std::pair<const char16_t*, Variant>> town = {{u"City", Variant(u"Ulm")}};
  answers = {{u"One", {Found(u"Locality")}}, {u"Places", {Found(u"POI")}}};
  // For a city alone, Places goes before One, and its POI is enough to stop.
  EXPECT_EQ(Ask(town), "Places: POI (Grid Places )");
  // Now the POI is not an allowed type, so it does not count as an answer and the search goes on
  // to One. Places is asked all the same, since it may have towns, as the next step shows.
  ASSERT_EQ(S_OK, broker->SetAllowedAddressTypes(u"Locality"));
  EXPECT_EQ(Ask(town), "One: Locality (Grid Places One )");
  answers[u"Places"] = {Found(u"Locality")};
  EXPECT_EQ(Ask(town), "Places: Locality (Grid Places )");
}

TEST_P(RequestRoadTest, CandidatesOfTypesThatAreNotAllowedKeepNobodyFromAnswering) {
  Open();
  ASSERT_EQ(S_OK, broker->SetAllowedAddressTypes(u"POI,Locality"));
  const ComPtr<IPropertySet> town = NewSet({{u"City", Variant(u"Ulm")}});
  for (const char16_t* first : {u"Grid", u"Places"}) {
    // A LatLong from Grid would normally end the request. As it is not among the allowed types it
    // is dropped, and the town of One must be the single candidate, whoever gave the LatLong.
    answers = {{first, {Found(u"LatLong")}}, {u"One", {Found(u"Locality")}}};
    ComPtr<IArray> found;
    ASSERT_EQ(S_OK, broker->FindCandidates(town.Get(), found.Out()));
    EXPECT_EQ(CountOf(found.Get()), 1) << ToUtf8(first);
  }
}

TEST_P(RequestRoadTest, ARequestCanNameWhomItWants) {
  Open();
  answers = {{u"One", {Found(u"PointAddress")}}, {u"Two", {Found(u"PointAddress")}}};
  // The name is compared without regard to case and leaves just that participant: Grid and One are
  // not asked. It is taken out of the request that Two gets.
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}, {u"Loc_name", Variant(u"two")}}),
            "Two: PointAddress (Two )");
  EXPECT_THAT(At(u"Two").requests.back(), testing::Not(HasSubstr("Loc_name")));
  // The part before the dot chooses the participant and the rest, Main, is passed on as the
  // Loc_name that the participant sees.
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}, {u"Loc_name", Variant(u"Two.Main")}}),
            "Two: PointAddress (Two )");
  EXPECT_THAT(At(u"Two").requests.back(), HasSubstr("Loc_name=Main"));
  // A country chooses by the Select settings: One takes CA and Two takes DE. Grid, which has no
  // such setting here, is asked as usual.
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}, {u"CountryCode", Variant(u"DE")}}),
            "Two: PointAddress (Grid Two )");

  MagicKeyRecord record;
  // The source in the key chooses the participant like Loc_name does, again without regard to
  // case, and the category in the key reaches it as a field of the request.
  record.source_name = u"TWO";
  record.category = u"Address";
  const std::vector<std::pair<const char16_t*, Variant>> picked = {
      {u"Street", Variant(u"12 Elm St")}, {u"magicKey", Variant(MagicKey::Encode(record))}};
  EXPECT_EQ(Ask(picked), "Two: PointAddress (Two )");
  EXPECT_THAT(At(u"Two").requests.back(), HasSubstr("category=Address"));
  At(u"Two").status = kFieldMissing;
  // With one participant chosen there is nobody to go on to. A missing field gives no match, while
  // an access error is returned as such.
  EXPECT_EQ(Ask(picked), "U ()");
  At(u"Two").status = E_ACCESSDENIED;
  EXPECT_EQ(Ask(picked), "80070005 ()");
  EXPECT_THAT(ErrorText(), HasSubstr("Two"));
}

// The text of a suggestion may have a number that its street lacks. By the key, One knows a house.
TEST_P(RequestRoadTest, APickThatTheTextDoesNotFindIsFoundByItsKey) {
  const String path = folder / u"Categories.xml";
  ASSERT_TRUE(WriteWholeFile(path, "<categories><category name=\"Address\"/></categories>"));
  Set(u"CategoryPath", path.c_str());
  Set(u"Category.Address", u"Address");
  Open();
  // Finds something only if the request carries the key, which shows when the broker passes it on.
  // It replaces the fixture's function, so One is not logged here.
  At(u"One").find = [](IPropertySet* request) {
    Variant key;
    return request->GetProperty(u"magicKey", key.Out()) == S_OK ? Answers{Match(u"nearest")}
                                                                : Answers();
  };
  MagicKeyRecord record;
  // No participant has this name, so the key chooses nobody and the search goes by the text first.
  record.source_name = u"USA";
  std::vector<std::pair<const char16_t*, Variant>> picked = {
      {u"Street", Variant(u"12 Elm St")}, {u"magicKey", Variant(MagicKey::Encode(record))}};
  // Has to stay the last element, as pop_back removes it below for the run without a category.
  picked.emplace_back(u"category", Variant(u"Address"));
  EXPECT_EQ(Geocode(picked), "One: nearest");
  picked.pop_back();
  EXPECT_EQ(Geocode(picked), "One: nearest");
  ComPtr<IArray> found;
  ASSERT_EQ(S_OK, broker->FindCandidates(NewSet(picked).Get(), found.Out()));
  EXPECT_EQ(CountOf(found.Get()), 1);
  // A match by the text goes before the key. If the key were sent from the start, One would answer
  // first and win, since an answer without a type is as good as any.
  answers[u"Two"] = {Found(u"PointAddress")};
  EXPECT_EQ(Geocode(picked), "Two: PointAddress");
}

TEST_P(RequestRoadTest, EveryKindOfRequestGoesTheSameWay) {
  Open();
  // Makes a new request for each call. The broker writes into the request that it is given, so a
  // shared one could carry traces of one call into the next.
  const auto request = [] { return NewSet({{u"Street", Variant(u"12 Elm St")}}); };
  for (const bool is_found : {true, false}) {
    answers = {};
    if (is_found) answers = {{u"One", {Found(u"PointAddress"), Found(u"StreetAddress")}}};
    ComPtr<IArray> list[4];
    EXPECT_EQ(S_OK, broker->FindCandidates(request().Get(), list[2].Out()));
    EXPECT_EQ(S_OK, broker->FindMatchingCandidates(request().Get(), list[3].Out()));
    EXPECT_EQ(S_OK, broker->FindStandardizedCandidates(request().Get(), list[0].Out()));
    EXPECT_EQ(S_OK, broker->FindStandardizedIntersections(request().Get(), list[1].Out()));
    // All four kinds of lists have the same candidates: both of One's, or none.
    for (const auto& each : list) EXPECT_EQ(CountOf(each.Get()), is_found ? 2 : 0);
    ComPtr<IPropertySet> match;
    EXPECT_EQ(S_OK, broker->GeocodeStandardized(request().Get(), match.Out()));
    EXPECT_EQ(TextOf(match.Get(), u"Status"), is_found ? u"M" : u"U");
    // No participant here has crossings of its own.
    EXPECT_EQ(S_OK, broker->GeocodeStandardizedIntersection(request().Get(), match.Out()));
    EXPECT_EQ(TextOf(match.Get(), u"Status"), u"U");
    VARIANT_BOOL flag = VARIANT_FALSE;
    // Grid is asked before One, so it is the one that decides. When nothing is found, indexing One
    // adds an empty entry, which find treats like a missing one.
    answers[u"Grid"] = answers[u"One"];  // the first participant that answers decides
    EXPECT_EQ(S_OK, broker->DetectIntersection(request().Get(), &flag));
    EXPECT_EQ(flag != 0, is_found);
  }
}

// Also when several are asked at once.
TEST_P(RequestRoadTest, TheFirstWhoAnswersKnowsWhetherItIsACrossing) {
  broker->matcher->phrases = {{u"One", 40}, {u"Two", 38}};
  // Grid and Places are passed over, so the decision falls to One and Two, which are in one tier.
  At(u"Grid").status = At(u"Places").status = kFieldMissing;
  Open();
  answers = {{u"One", {Found(u"StreetInt")}}};
  VARIANT_BOOL flag = VARIANT_FALSE;
  EXPECT_EQ(S_OK, broker->DetectIntersection(
                      NewSet({{u"Street", Variant(u"Elm St & Main St")}}).Get(), &flag));
  EXPECT_EQ(flag, VARIANT_TRUE);
}

TEST_P(RequestRoadTest, ABrokerMayHaveNoParticipants) {
  // Replaces the list of participants with an empty one before the broker sees it. Opening must
  // still succeed, and a request then has no match instead of an error.
  definition->SetProperty(u"CL.Locator", StringArrayToSafeArray({}));
  Open();
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}}), "U ()");
}

TEST_P(RequestRoadTest, ParticipantsMakeNoSuggestions) {
  Open();
  answers = {{u"One", {Found(u"PointAddress")}}};
  ComPtr<IArray> found;
  // The call fails although One has an answer ready, and the empty log shows that no participant
  // was tried.
  EXPECT_EQ(E_UNEXPECTED, broker->Suggest(NewSet({{u"text", Variant(u"Elm")}}).Get(), found.Out()));
  EXPECT_EQ(asked, "");
}

TEST_P(RequestRoadTest, RegionsAndWhoTookPartAreWrittenIntoAnswers) {
  Open();
  broker->SetOutputUsageInfo(VARIANT_TRUE);
  answers = {{u"One", {Found(u"PointAddress")}}};
  answers[u"One"][0]->SetProperty(u"City", Variant(u"Ulm"));
  const ComPtr<IPropertySet> request =
      NewSet({{u"Street", Variant(u"12 Elm St")}, {u"Admin1", Variant(u"Ulm")}});
  ComPtr<IArray> found;
  ComPtr<IUnknown> first;
  ASSERT_EQ(S_OK, broker->FindCandidates(request.Get(), found.Out()));
  ASSERT_EQ(S_OK, found->Element(0, first.Out()));
  EXPECT_EQ(TextOf(request.Get(), u"City"), u"Ulm");
  const std::string shown = Show(first.As<IPropertySet>().Get());
  EXPECT_THAT(shown, HasSubstr("SubAdmin=Ulm"));
  // The number after L is the place in the definition, counted from 0: One is 0 and Places is 2.
  // The value tells whether the participant took part, here 1 for One and 0 for Places.
  EXPECT_THAT(shown, HasSubstr("_L0_One=1;"));
  EXPECT_THAT(shown, HasSubstr("_L2_Places=0;"));
}

TEST_P(RequestRoadTest, CategoriesChooseParticipants) {
  const String path = folder / u"Categories.xml";
  // Written before Open because the broker reads it with its settings. The Category settings below
  // tie each kind of participant to a name in this document.
  ASSERT_TRUE(WriteWholeFile(path, R"(<categories>
    <category name="Address"><category name="Street Address"/></category>
    <category name="Populated Place"/><category name="Coordinates"/></categories>)"));
  Set(u"CategoryPath", path.c_str());
  Set(u"Category.Address", u"Address");
  Set(u"Category.PopulatedPlace", u"Populated Place");
  Set(u"Category.CoordinateSystems", u"Coordinates");
  broker->level = CLocatorMatcher::kAddresses;
  Open();
  answers = {{u"One", {Found(u"PointAddress")}}, {u"Places", {Found(u"Locality")}}};
  const auto ask = [&](const char16_t* category) {
    return Ask({{u"City", Variant(u"Ulm")}, {u"category", Variant(category)}});
  };
  EXPECT_EQ(ask(u"Populated Place"), "Places: Locality (Places )");
  // A category inside another leads to the participants of the outer one: "Street Address" is
  // within Address, and case does not matter.
  EXPECT_EQ(ask(u"street address"), "One: PointAddress (One )");
  EXPECT_EQ(ask(u"Coordinates"), "U (Grid )");
  // Several categories add up. Grid and Places are both asked, in their usual order and not for
  // the sake of the list.
  EXPECT_EQ(ask(u"Coordinates,Populated Place"), "Places: Locality (Grid Places )");
  EXPECT_EQ(ask(u" , "), Ask({{u"City", Variant(u"Ulm")}}));  // none
  // One unknown name fails the whole request, even beside a known one, and nobody is asked.
  EXPECT_EQ(ask(u"Address,Castles"), "8004021B ()");
  EXPECT_EQ(ErrorText(), "The category value entered is not a supported value.");
  broker->matcher->recognized_status = E_OUTOFMEMORY;
  EXPECT_EQ(ask(u"Coordinates,Populated Place"), "8007000E ()");

  // The settings still name Address, Populated Place and Coordinates, none of which is in the new
  // document. The broker reads it again and refuses it, naming the file.
  ASSERT_TRUE(WriteWholeFile(path, R"(<categories><category name="Castle"/></categories>)"));
  EXPECT_EQ(E_FAIL, broker->SetProperties(definition.Get()));
  EXPECT_THAT(ErrorText(), HasSubstr("Categories.xml"));
}

// "River Rd" is a street and the name of a town.
TEST_P(RequestRoadTest, OfEqualAnswersTheFirstParticipantsCountsAsInAComposite) {
  // As a plain participant Places is ranked by its phrases, and 40 puts it before One with 38, in
  // the same tier.
  Set(u"CL.Places.Gazetteer", u"False");
  At(u"Places").categories = {u"Populated Place"};
  broker->matcher->phrases = {{u"One", 38}, {u"Places", 40}};
  Open();
  // Both have 100. The tie goes to One, which is earlier in the definition, although Places ranks
  // better. With 95 for One there is no tie and Places wins.
  answers = {{u"One", {Found(u"StreetName")}}, {u"Places", {Found(u"Locality")}}};
  EXPECT_EQ(Geocode({{u"City", Variant(u"River Rd")}}), "One: StreetName");
  answers[u"One"] = {Found(u"StreetName", 95)};
  EXPECT_EQ(Geocode({{u"City", Variant(u"River Rd")}}), "Places: Locality");
}

// As those of every composite, when the broker has no document with categories.
TEST_P(RequestRoadTest, ParticipantsHaveCategoriesOfTheirOwn) {
  At(u"One").categories = {u"Address"};
  At(u"Places").categories = {u"Populated Place"};
  Open();
  answers = {{u"One", {Found(u"PointAddress")}}, {u"Places", {Found(u"Locality")}}};
  const auto ask = [&](const char16_t* category) {
    return Ask({{u"City", Variant(u"Ulm")}, {u"category", Variant(category)}});
  };
  EXPECT_EQ(ask(u"Populated Place"), "Places: Locality (Places )");
  EXPECT_EQ(ask(u"address"), "One: PointAddress (One )");
  // A name that no participant has gives no match and asks nobody. With a document of categories
  // the same request would fail with 8004021B.
  EXPECT_EQ(ask(u"Castles"), "U ()");
}

TEST_P(RequestRoadTest, ParticipantsOfOneLocatorGetTheAnswersOfTheirCountries) {
  // Brokers share a locator by this key, also beyond a single broker. A key for each run keeps the
  // second from getting the locator of the first.
  const char16_t* const key = GetParam() ? u"world, at once" : u"world, in turn";
  Set(u"CL.One.Adapter", key);
  Set(u"CL.Two.Adapter", key);
  // Both participants now stand for the locator One, which is why the log below says One even when
  // the answer is Two's.
  Set(u"CL.Two.Name", u"One");
  At(u"One").can_be_copied = At(u"Two").can_be_copied = true;
  for (const char16_t* name : {u"One", u"Two", u"Places", u"Grid", u"Lands"}) {
    Set((u"CL." + String(name) + u".LocWks").c_str(),
        (u"Type=Local;Path=\"" + folder / u"" + u'"').c_str());
  }
  Open();
  answers = {{u"One", {Found(u"PointAddress")}}};
  // The country decides whose answer it is: Two selects DE and One selects CA, so it is reported
  // as Two's in matches, lists and reverse geocoding.
  answers[u"One"][0]->SetProperty(u"CountryCode", Variant(u"DE"));
  broker->matcher->near = {u"One", u"Two"};
  // Asked once, for both.
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}}), "Two: PointAddress (Grid One )");
  ComPtr<IArray> found;
  ComPtr<IPropertySet> address;
  EXPECT_EQ(S_OK, broker->FindCandidates(NewSet({{u"Street", Variant(u"12 Elm St")}}).Get(),
                                         found.Out()));
  // A candidate of the shared locator is listed once and not once for each participant.
  ASSERT_EQ(1, CountOf(found.Get()));
  EXPECT_EQ(u"Two", TextOf(ElementsOf<IPropertySet>(found.Get())[0].Get(), u"Loc_name"));
  EXPECT_EQ(S_OK, broker->ReverseGeocode(NewPoint(10, 48).Get(), VARIANT_FALSE, address.Out()));
  EXPECT_EQ(u"Two", TextOf(address.Get(), u"Loc_name"));

  // A broker that came from elsewhere gets an object of its own: its settings are not those of this one.
  const auto participant = [](const ComPtr<RatedBroker>& of) {
    ComPtr<ILocator> locator;
    EXPECT_EQ(S_OK, of->FindParticipantLocator(u"One", locator.Out()));
    return locator;
  };
  const auto beside = MakeObject<RatedBroker>(), sent = MakeObject<RatedBroker>();
  ASSERT_EQ(S_OK, beside->SetProperties(definition.Get()));
  // Equal settings and the same path give both brokers the same object.
  EXPECT_EQ(participant(broker), participant(beside));
  // What it alone sets would stay with the locator, for the others, too.
  for (const char16_t* setting : {u"ReverseDistance", u"WriteXYCoordFields"}) {
    // Set for the other broker only, as the first was opened before. It is removed at the end of
    // each round so that the second setting is tried alone.
    Set(setting, u"1");
    const auto other = MakeObject<RatedBroker>();
    ASSERT_EQ(S_OK, other->SetProperties(definition.Get()));
    EXPECT_NE(participant(broker), participant(other)) << ToUtf8(setting);
    definition->RemoveProperty(setting);
  }
  definition->SetProperty(u"DefaultPath", Variant(folder / u"sent"));
  ASSERT_EQ(S_OK, sent->SetProperties(definition.Get()));
  EXPECT_NE(participant(broker), participant(sent));

  // All answers of a locator that the host gives to one participant are that one's.
  ComPtr<ILocatorWorkspace> workspace;
  ComPtr<ILocator> own;
  CreateObject<ILocatorManager>(kLocatorManagerClass)
      ->GetLocatorWorkspaceFromPath((folder / u"").c_str(), workspace.Out());
  ASSERT_EQ(S_OK, workspace->GetLocator(u"One", own.Out()));
  // The host's own object replaces the shared one for One. The answer still has CountryCode DE,
  // but is now One's, as countries no longer divide it.
  ASSERT_EQ(S_OK, broker->SetParticipantLocator(u"One", own.Get()));
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}}), "One: PointAddress (Grid One )");
}

TEST_P(RequestRoadTest, TellThatALocatorCannotBeCopiedForItsAdapter) {
  // The key differs from those of other tests and between the two runs, and can_be_copied is not
  // set. The first request fails before even Grid is asked.
  Set(u"CL.One.Adapter", GetParam() ? u"not copied, at once" : u"not copied, in turn");
  Open();
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}}), "80004001 ()");
  EXPECT_THAT(ErrorText(), AllOf(HasSubstr("One"), HasSubstr("It cannot be copied")));
}

TEST_P(RequestRoadTest, DocumentsNameFieldsAndCountries) {
  const String path = folder / u"Names.xml";
  ASSERT_TRUE(WriteWholeFile(path, R"(<locators><locator>
    <inputs><default_input name="Line"><caption xml:lang="de">Adresse</caption></default_input>
      <input name="City"><recognized_name xml:lang="de">Ort</recognized_name></input></inputs>
    <countries><country>CA</country><country>DE</country></countries></locator></locators>)"));
  Set(u"CL.Localization", path.c_str());
  Open();
  // Reading the document a second time must replace what the first gave: there are still 2
  // countries below, not 4.
  Open();
  ComPtr<IStringList> countries;
  ASSERT_EQ(S_OK, broker->GetSupportedCountries(countries.Out()));
  EXPECT_EQ(CountOf(countries.Get()), 2);
  ComPtr<IEnumLocalizedFieldNames> captions;
  BString language, caption;
  ASSERT_EQ(S_OK, broker->GetLocalizedFieldNames(u"Line", captions.Out()));
  EXPECT_EQ(S_OK, captions->Next(language.Out(), caption.Out()));
  EXPECT_EQ(caption, u"Adresse");
  ComPtr<IEnumLocalizedFieldNames> others;  // begins anew
  ASSERT_EQ(S_OK, broker->GetLocalizedFieldNames(u"Line", others.Out()));
  EXPECT_EQ(S_OK, others->Next(language.Out(), caption.Out()));
  // The first enumerator kept its own position while the other began anew, so it is at its end
  // after the single caption.
  EXPECT_EQ(S_FALSE, captions->Next(language.Out(), caption.Out()));
  ASSERT_EQ(S_OK, broker->GetLocalizedFieldNames(u"Country", captions.Out()));
  EXPECT_EQ(S_FALSE, captions->Next(language.Out(), caption.Out()));
  // A document that can be read but has neither inputs nor countries is an error that names the
  // file.
  ASSERT_TRUE(WriteWholeFile(path, "<locators><locator/></locators>"));
  EXPECT_EQ(E_FAIL, broker->SetProperties(definition.Get()));
  EXPECT_THAT(ErrorText(), HasSubstr("Names.xml"));

  const auto log = MakeObject<HostLog>();
  broker->SetLocatorLogger(log.Get());
  // Text that is not well-formed XML is treated more mildly: the broker opens and the host's log
  // gets a line with the name of the file.
  ASSERT_TRUE(WriteWholeFile(path, "<locators>"));
  EXPECT_EQ(S_OK, broker->SetProperties(definition.Get()));
  EXPECT_THAT(log->lines, testing::Contains(HasSubstr("Names.xml")));
}

TEST_P(RequestRoadTest, NobodyIsRankedWhenTheRecognitionDataFail) {
  Open();
  const ComPtr<IEnvelope> around = MakeEnvelope(9, 47, 11, 49);
  // The failure arises while the search extent is rated, before anybody is ranked. The request
  // returns it and does not go on without ranks, so not even Grid is asked.
  broker->matcher->extent_status = E_OUTOFMEMORY;
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}, {u"searchExtent", Variant(around)}}),
            "8007000E ()");
}

// Uses the fixture as it is, for tests that need just the run on threads.
class TiersTest : public RequestRoadTest {};
INSTANTIATE_TEST_SUITE_P(OnThreads, TiersTest, testing::Values(true));

TEST_P(TiersTest, AllTiersAreAskedAndTheirTimesTold) {
  // Places and Lands become plain participants that take requests without a country, so four are
  // ranked by their words and phrases.
  Set(u"CL.Places.Gazetteer", u"False");
  Set(u"CL.Lands.GeoName", u"False");
  Set(u"CL.Places.Select", u"CountryCode IS NULL");
  Set(u"CL.Lands.Select", u"CountryCode IS NULL");
  broker->matcher->words = {{u"One", 12}, {u"Two", 2}, {u"Places", 2}, {u"Lands", 2}};
  // One and Two form the first tier with 40 and 38, and Places follows with 10. Its house ends the
  // search before Lands, with 0, has its turn.
  broker->matcher->phrases = {{u"One", 40}, {u"Two", 38}, {u"Places", 10}, {u"Lands", 0}};
  Open();
  answers = {{u"Places", {Found(u"PointAddress")}}};
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}}),
            "Places: PointAddress (Grid One Two Places )");
  // The town of One does not stop the search for a house in the later tier.
  answers[u"One"] = {Found(u"Locality")};
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}}),
            "Places: PointAddress (Grid One Two Places )");

  broker->SetOutputTimingInfo(VARIANT_TRUE);
  const auto times = [&](const std::vector<std::pair<const char16_t*, Variant>>& request) {
    ComPtr<IPropertySet> match;
    EXPECT_EQ(S_OK, broker->GeocodeAddress(NewSet(request).Get(), match.Out()));
    std::vector<int32_t> list;
    for (int32_t i = 1; i <= 5; ++i) {
      // The number in the name is not the participant's place in the definition. The delay of Two,
      // the second there, shows in the fourth value without a country and in the first when DE
      // leaves fewer to ask.
      const String text = TextOf(match.Get(), Format(u"_ElapsedTime%d", i).c_str());
      list.push_back(ToNumber<int32_t>(std::u16string_view(text)));
    }
    return list;
  };
  At(u"Two").find = [](IPropertySet*) {
    // Sleeps for at least 20 milliseconds, so the time told for it has a lower limit that a test
    // can check. Values that depend on the machine are left open with a wildcard.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return Answers{Found(u"PointAddress")};
  };
  using testing::_;
  using testing::Ge;
  EXPECT_THAT(times({{u"Street", Variant(u"12 Elm St")}}),
              testing::ElementsAre(0, _, _, Ge(20), 0));
  EXPECT_THAT(times({{u"Street", Variant(u"12 Elm St")}, {u"CountryCode", Variant(u"DE")}}),
              testing::ElementsAre(Ge(20), 0, 0, 0, 0));
}

TEST_P(TiersTest, TheRecognizedTextDecidesWhoIsAskedFirst) {
  broker->level = CLocatorMatcher::kAddresses;
  Open();
  Open();  // the version of the data stays
  const struct {
    uint32_t recognized;
    const char* asked;
  } cases[] = {
      {0x00, "Grid Places "},  {0x08, "Grid Places "},  {0x01, "Grid Places "},
      {0x10, "Grid Places "},  {0x03, "Grid One Two "}, {0x04, "Grid One Two "},
      {0x09, "Grid One Two "},
  };
  // Places stops the search with its POI when it goes first. When One goes first, its town makes
  // the broker ask Two as well, but not Places.
  answers = {{u"One", {Found(u"Locality")}}, {u"Places", {Found(u"POI")}}};
  for (const auto& each : cases) {
    // The flags count in combination: 0x01 and 0x08 each leave Places in front, but 0x09, which is
    // both, puts One and Two there.
    broker->matcher->recognized = each.recognized;
    // The answer does not matter here; the call fills asked for the comparison below.
    Ask({{u"City", Variant(u"Ulm")}});
    EXPECT_EQ(asked, each.asked) << each.recognized;
  }
}

TEST_P(TiersTest, PlacesThatDoNotFitTheTextAreTakenOut) {
  broker->level = CLocatorMatcher::kAddresses;
  Open();
  const auto place = [&](const char16_t* name, const char16_t* country) {
    const ComPtr<IPropertySet> found = Found(u"Locality");
    found->SetProperty(u"Match_addr", Variant(name));
    found->SetProperty(u"Country", Variant(country));
    return found;
  };
  // The full text "Ulm DE" disagrees with all three names. Without the country it is "Ulm", which
  // fits the first place but not Ulma. Nothing says that "Ulm" disagrees with Olm, so that one, of
  // country XX, is dropped by the full text alone.
  answers = {{u"One", {place(u"Ulm", u"DE"), place(u"Ulma", u"CA"), place(u"Olm", u"XX")}}};
  // "Ulm" fits without the country's name, the others do not fit at all.
  broker->matcher->disagreeing = {
      {u"Ulm DE", u"Ulm"}, {u"Ulm DE", u"Ulma"}, {u"Ulm DE", u"Olm"}, {u"Ulm", u"Ulma"}};
  ComPtr<IArray> found;
  ASSERT_EQ(S_OK,
            broker->FindCandidates(NewSet({{u"City", Variant(u"Ulm DE")}}).Get(), found.Out()));
  ASSERT_EQ(CountOf(found.Get()), 1);
  ComPtr<IUnknown> first;
  found->Element(0, first.Out());
  EXPECT_EQ(TextOf(first.As<IPropertySet>().Get(), u"Match_addr"), u"Ulm");
}

TEST_P(TiersTest, ACountryAnswersOnlyForItself) {
  Open();
  const auto tied = [&] {
    const ComPtr<IPropertySet> found = Found(u"Country", 50);
    found->SetProperty(u"Status", Variant(u"T"));
    return found;
  };
  const auto find = [&](const std::vector<std::pair<const char16_t*, Variant>>& request) {
    // Made anew for each request, so that a status or score changed by an earlier one does not
    // count.
    answers = {{u"Lands", {tied(), tied()}}};
    ComPtr<IArray> found;
    EXPECT_EQ(S_OK, broker->FindCandidates(NewSet(request).Get(), found.Out()));
    std::string shown;
    for (const auto& candidate : ElementsOf<IPropertySet>(found.Get())) {
      shown += ToUtf8(TextOf(candidate.Get(), u"Status") + TextOf(candidate.Get(), u"Score")) + " ";
    }
    return shown;
  };
  // Two tied candidates with 50 become a single match with 100, since the country is all that was
  // asked for.
  EXPECT_EQ(find({{u"CountryCode", Variant(u"DE")}}), "M100 ");
  // With a street in the request a country is not an answer, and both are taken out.
  EXPECT_EQ(find({{u"CountryCode", Variant(u"DE")}, {u"Street", Variant(u"Elm St")}}), "");
}

TEST_P(TiersTest, ARequestCanAskHowTheBrokerDecides) {
  Open();
  const auto ask = [&](const char16_t* test, const Variant& value) {
    ComPtr<IPropertySet> match;
    EXPECT_EQ(S_OK,
              broker->GeocodeAddress(
                  NewSet({{u"Street", Variant(u"12 Elm St")}, {test, value}}).Get(), match.Out()));
    return ToUtf8(TextOf(match.Get(), u"Match_addr"));
  };
  EXPECT_EQ(ask(u"ExpressBrokeringTest", Variant(true)), "Summary : Grid[5] One[3] Two[1] ");
  // A number works like the Boolean, as -1 is VARIANT_TRUE. The text "true" does not turn the test
  // on, and the request is handled as an ordinary one.
  EXPECT_EQ(ask(u"ExpressBrokeringTest", Variant(-1)), "Summary : Grid[5] One[3] Two[1] ");
  EXPECT_EQ(ask(u"ExpressBrokeringTest", Variant(u"true")), "-");

  // Each entry begins with the place of the participant in the definition. The first becomes "ELM
  // ST One[40](4)" below. Entries with zeros, such as those of Two, are not shown, so "ELM" has no
  // line at all.
  broker->matcher->details = {{u"ELM ST", {{0, 4, 40}, {1, 0, 0}}}, {u"ELM", {{1, 0, 0}}}};
  ComPtr<IArray> found;
  ASSERT_EQ(
      S_OK,
      broker->FindCandidates(
          NewSet({{u"Street", Variant(u"12 Elm St")}, {u"FullBrokeringTest", Variant(true)}}).Get(),
          found.Out()));
  std::vector<std::string> texts;
  for (const auto& item : ElementsOf<IPropertySet>(found.Get())) {
    texts.push_back(ToUtf8(TextOf(item.Get(), u"Match_addr")));
  }
  // Combinations repeats the phrases of the fixture, 40 and 20, and Language its words, 3 and 2.
  EXPECT_THAT(texts, testing::ElementsAre("Summary : Grid[5] One[3] Two[1] ",
                                          "Combinations : One[40], Two[20]",
                                          "Language : One[3], Two[2]", "ELM ST One[40](4)"));
}

TEST_P(TiersTest, SettingsAreCheckedAndTheRecognitionDataLoadedOnce) {
  Open();
  Ask({{u"Street", Variant(u"12 Elm St")}});
  EXPECT_EQ(broker->matcher->participants.size(), 5u);
  Open();
  Ask({{u"Street", Variant(u"12 Elm St")}});
  // Two starts with the same settings and a request after each still load the recognition data
  // once.
  EXPECT_EQ(broker->loaded.size(), 1u);

  const struct {
    const char16_t *key, *value;
    HRESULT status;
  } cases[] = {
      {u"BrokerHeuristicThreshold", u"101", E_INVALIDARG},
      {u"BrokerHeuristicMinmatchThreshold", u"-1", E_INVALIDARG},
      {u"BrokerMatcherVersion", u"220", E_INVALIDARG},
      {u"CL.AddrTypePriority", u"A,1,2", E_FAIL},
      {u"GeoNameMatchThreshold", u"-1", E_INVALIDARG},
      {u"CategoryPath", u"/no/such/file", E_FAIL},
      {u"BrokerDataFolder", u"/no/such/folder", E_FAIL},
  };
  // For a path the error text names the path that was not found, for other settings the key.
  const auto names_it = [](const String& key) {
    return key == u"CategoryPath" || key == u"BrokerDataFolder" ? u"/no/such" : key;
  };
  const auto log = MakeObject<HostLog>();
  broker->SetLocatorLogger(log.Get());
  for (const auto& each : cases) {
    ComPtr<IPropertySet> bad;
    // Each case changes a copy, so that one bad value does not spoil the definition for the next.
    ASSERT_EQ(S_OK, CopyPropertySet(definition.Get(), bad.Out()));
    bad->SetProperty(each.key, Variant(each.value));
    // The second try must fail in the same way: a broker may not take settings for known because
    // it has seen them before. Clearing the error object keeps the text of the first try from
    // passing for that of the second.
    for (int i = 0; i < 2; ++i) {
      SetErrorInfo(nullptr);
      EXPECT_EQ(each.status, broker->SetProperties(bad.Get())) << ToUtf8(each.key);
      EXPECT_THAT(ErrorText(), HasSubstr(ToUtf8(names_it(each.key))));
    }
  }
  EXPECT_THAT(log->lines, testing::Contains(HasSubstr("/no/such/folder does not exist")));
  // After all those failures the same broker accepts the good definition and answers as before.
  Open();
  answers = {{u"One", {Found(u"PointAddress")}}};
  EXPECT_EQ(Ask({{u"Street", Variant(u"12 Elm St")}}), "One: PointAddress (Grid One )");
}

}  // namespace

}  // namespace Vrel
