// A matcher and its clients, each in a process of its own.
#include "broker/service/broker_matcher.h"

#include <cstdlib>
#include <fstream>
#include <random>

#include "broker/service/broker_client.h"
#include "broker/service/other_process.h"
#include "broker/service/request_rater.h"
#include "composite/composite_test.h"
#include "log_lines.h"
#include "platform/com/failure.h"
#include "recognition_data.h"

namespace Vrel {

namespace {

using testing::HasSubstr;

// Matcher and client must build the same six names to meet at the same tables. With "4711" as
// test, the first is "InputTableName 4711".
void SetTableNames(IPropertySet* properties, const std::string& test) {
  for (const char16_t* name :
       {u"InputTableName", u"InputTableAccessSeparatorName", u"InputTableContentIndicatorName",
        u"OutputTableName", u"OutputTableNameForTokens", u"OutputTablesAccessSeparatorName"}) {
    properties->SetProperty(name, Variant(Format(u"%s %s", name, test)));
  }
}

// The client returns its ranking, or the reason why there is none, as the Match_addr of the first
// candidate. The name selects the input field that carries the text.
std::string Rank(BrokerClient* client, const char16_t* name, const String& text) {
  ComPtr<IArray> found;
  ComPtr<IUnknown> candidate;
  EXPECT_EQ(S_OK, client->FindCandidates(NewSet({{name, Variant(text)}}).Get(), found.Out()));
  EXPECT_EQ(S_OK, found->Element(0, candidate.Out()));
  return ToUtf8(TextOf(candidate.As<IPropertySet>().Get(), u"Match_addr"));
}

// One of each kind but the rank, which BrokerClient asks for.
std::vector<SharedRequestRow> OtherRequests() {
  std::vector<SharedRequestRow> requests;
  for (const SharedRequestRow::Kind kind :
       {SharedRequestRow::kRate, SharedRequestRow::kRateByWords, SharedRequestRow::kRateWithWords,
        SharedRequestRow::kPoint}) {
    requests.push_back({.kind = kind});
    requests.back().SetText(u"12 Main St, Guelph");
  }
  // Only the last request, the point, gets a place. At -70, -33 it lies inside the box of Chile
  // and far from that of Canada. Its distance above 0 is also how the test below tells it from the
  // requests with a text.
  requests.back().x = -70;
  requests.back().y = -33;
  requests.back().distance = 1;
  return requests;
}

// Both processes write their answers with this function, so equal answers give equal lines. A
// rating of 100 for Canada gives "Canada 100 ", and a word "main" with one share gives "main:
// 0/2/50" for locator, frequency and percent.
std::string Show(const LocatorRatingList& ratings, const RatingDetailList& details) {
  String text;
  for (const LocatorRating& each : ratings) text += Format(u"%s %d ", each.name, each.rating);
  for (const RatingDetail& word : details) {
    text += word.text + u":";
    for (const LocatorShare& share : word.shares) {
      text += Format(u" %d/%d/%d", share.locator, share.frequency, share.percent);
    }
  }
  return ToUtf8(text);
}

// The client's half of the first matcher test, which starts it by name in another process. The
// prefix keeps it out of ordinary runs, and without VREL_NAMES it skips itself. Each Say here
// answers one Hear there, so the two must be changed together and in the same order.
TEST(DISABLED_Client, Play) {
  const char* const names = getenv("VREL_NAMES");
  if (!names) GTEST_SKIP() << "only for the tests below";
  EndWithParent();
  const ComPtr<IPropertySet> properties = NewPropertySet();
  SetTableNames(properties.Get(), names);
  const auto client = MakeObject<BrokerClient>();
  // Asked before SetProperties, so the client has no tables yet and must say that there is no
  // service.
  Say(Rank(client.Get(), u"Single Line Input", u"Main"));
  ASSERT_EQ(S_OK, client->SetProperties(properties.Get()));
  Say(Rank(client.Get(), u"Full Address", u"12 Main St, Guelph"));
  // A city by itself is not the text that gets ranked, so the reply is "no address information".
  Say(Rank(client.Get(), u"City", u"Guelph"));
  // Goes to the tables directly, for the kinds of request that BrokerClient does not send.
  RankingClient asking;
  ASSERT_EQ(S_OK, asking.SetTables(properties.Get()));
  for (const SharedRequestRow& request : OtherRequests()) {
    LocatorRatingList ratings;
    RatingDetailList details;
    // An EXPECT, so that the line is said even after a failure and the parent's Hear calls stay in
    // step.
    EXPECT_EQ(RankingClient::kAnswered, asking.Ask(request, &ratings, &details));
    Say(Show(ratings, details));
  }
}

class BrokerMatcherTest : public CompositeTest {
 protected:
  BrokerMatcherTest() {
    // Waits without a limit, so a second run of these tests on the same machine queues here
    // instead of disturbing the first.
    HmKernel::Wait(in_turn_, HmKernel::kInfinite);
    // Both locators know Main, but only Canada knows Guelph, and their boxes do not touch. So both
    // a text and a point can tell them apart.
    data.AddLocator(u"Canada", {{u"Main", u"Guelph"}, {u"Elm", u"Guelph"}}, {-141, 42, -52, 83});
    data.AddLocator(u"Chile", {{u"Prat", u"Arica"}, {u"Main", u"Arica"}}, {-76, -56, -66, -17});
    properties = Definition({u"Canada", u"Chile"});
    SetTableNames(properties.Get(), names);
    properties->SetProperty(u"DefaultPath", Variant(folder / u""));
    properties->SetProperty(u"BrokerDataFolder", Variant(data.folder));
    // More than the two locators, so that neither is cut from a ranking.
    properties->SetProperty(u"RankedLocatorsLimit", Variant(5));
    // With 1 the matcher would ask for a ServedLocatorName as well, as a test below shows.
    properties->SetProperty(u"UseRemoteLocatorCache", Variant(0));
  }

  // Declared first and so destroyed last, when the matcher is already gone.
  HmMutex in_turn_{u"vrelLocation tests of the broker service"};  // one event tells of all services
  RecognitionData data;
  // The process id keeps the tables of test runs at the same time apart.
  const std::string names = std::to_string(getpid());
  ComPtr<IPropertySet> properties;
  const ComPtr<BrokerMatcher> matcher = MakeObject<BrokerMatcher>();
};

// A RequestRater in this process works out each answer from the same data, and the client in the
// other process must hear the same through the shared tables.
TEST_F(BrokerMatcherTest, TellsOtherProcessesWhatItWouldTellItsOwn) {
  ASSERT_EQ(S_OK, matcher->SetProperties(properties.Get()));
  RequestRater rater;
  ASSERT_EQ(S_OK, rater.Load(properties.Get(), {{u"Canada", {}}, {u"Chile", {}}}));
  SharedRequestRow request{.kind = SharedRequestRow::kRank};
  request.SetText(u"12 Main St, Guelph");
  RankingServer::Answer answer;
  ASSERT_EQ(S_OK, rater.Rate(request, &answer));
  std::string expected;
  for (const LocatorRating& each : answer.ratings) {
    // Builds the form in which BrokerClient reports a ranking: name and rating in brackets, joined
    // by a comma and a space.
    expected += (expected.empty() ? "" : ", ") + ToUtf8(Format(u"%s(%d)", each.name, each.rating));
  }
  EXPECT_THAT(expected, HasSubstr("Canada("));
  for (int i = 0; i < 2; ++i) {  // again after a new start
    OtherProcess client("DISABLED_Client.Play", {{"VREL_NAMES", names}});
    // These three lines answer the three Rank calls of the client, in their order.
    EXPECT_EQ("Matching service hasn't been created", client.Hear());
    EXPECT_EQ(expected, client.Hear());
    EXPECT_EQ("no address information", client.Hear());
    for (const SharedRequestRow& other : OtherRequests()) {
      RankingServer::Answer own;
      ASSERT_EQ(S_OK, rater.Rate(other, &own));
      // Only kRateWithWords brings details of the words. For the others Show gets an empty list,
      // as the client does.
      EXPECT_EQ(own.details.has_value(), other.kind == SharedRequestRow::kRateWithWords);
      // The point lies in Chile alone, while a request with a text rates both locators.
      EXPECT_EQ(own.ratings.size(), other.distance > 0 ? 1u : 2u);
      EXPECT_EQ(Show(own.ratings, own.details.value_or(RatingDetailList())), client.Hear());
    }
    // Starts the service anew under the same names, so the client of the second round must find
    // the new tables.
    EXPECT_EQ(S_OK, matcher->SetProperties(properties.Get()));
  }
  // A kind that the rater does not know is refused, not answered with an empty list.
  request.kind = 9;
  EXPECT_EQ(E_INVALIDARG, rater.Rate(request, &answer));

  // A point without a distance around it lies in one of them, too.
  SharedRequestRow point = OtherRequests().back();
  point.distance = 0;
  ASSERT_EQ(S_OK, rater.Rate(point, &answer));
  ASSERT_EQ(1u, answer.ratings.size());
  EXPECT_EQ(u"Chile", answer.ratings[0].name);
}

// What stands in the tables comes from other processes, whatever they are.
TEST_F(BrokerMatcherTest, AnswersOrRefusesAnyBytes) {
  // With these data the random requests also reach the ratings by phrases and the recognition of
  // addresses.
  data.AddGlobal();
  data.AddAddress({}, {u"Main St"}, {u"St"}, {u"02138"});
  RequestRater rater;
  ASSERT_EQ(S_OK, rater.Load(properties.Get(), {{u"Canada", {}}, {u"Chile", {}}}));
  // A fixed seed gives the same bytes in every run, so a failure can be repeated.
  std::mt19937 random(20);
  const auto scramble = [&](void* place, size_t size) {
    for (size_t i = 0; i < size; ++i) static_cast<uint8_t*>(place)[i] = random() & 255;
  };
  const auto ratings = std::make_unique<SharedRatingsRow>();
  const auto tokens = std::make_unique<SharedTokensRow>();
  for (int i = 0; i < 60; ++i) {
    SharedRequestRow request;
    scramble(&request, sizeof request);
    // A random kind would hardly ever be one that the rater knows, so it is set to 0 to 6.
    request.kind = i % 7;
    if (i % 2) request.distance = 0;
    // Every third round keeps its random text. Of the others, odd rounds get a real address and
    // even ones 1024 letters without an end: round 1 has the address, round 2 the letters.
    if (i % 3) request.SetText(i % 2 ? u"12 Main St, Guelph" : String(1024, u'M'));
    RankingServer::Answer answer;
    // To refuse a request is fine. What counts is that the rater returns from it.
    if (Failed(rater.Rate(request, &answer))) continue;
    EXPECT_LE(answer.ratings.size(), 2u);
    scramble(ratings.get(), sizeof *ratings);
    // Even rounds change no byte of the tokens and set their count to 0, odd ones read one random
    // token.
    scramble(tokens.get(), i % 2 ? sizeof *tokens : 0);
    ratings->count = i;
    tokens->count = i % 2;
    RatingDetailList details;
    // Up to 59 ratings must be accepted whatever bytes they hold. For the tokens only the return
    // from Get matters, so its result is not looked at.
    EXPECT_TRUE(ratings->Get(&answer.ratings));
    tokens->Get(&details);
  }
  std::vector<uint8_t> memory(RequestTable::kSize);
  // Only the first 512 bytes are random. The rest stays zero, as the vector made it.
  scramble(memory.data(), 512);
  RequestTable table(memory.data());
  GUID owner;
  scramble(&owner, sizeof owner);
  // Takes places until the table has none left. Random bytes in it must not keep this from ending.
  while (table.Claim(owner, {})) {
  }
  table.FreeLost([&](const GUID& each) { return each == owner; });
  int others = 0;
  table.TakeAll([&](const GUID&, const SharedRequestRow&) { ++others; });
  // Some requests must be left to take, but not an endless number of them.
  EXPECT_GT(others, 0);
  EXPECT_LT(others, 512);
}

TEST_F(BrokerMatcherTest, StartsWithGoodPropertiesAfterBadOnes) {
  // Changes a copy, so that each call has just one value that differs and properties itself stays
  // good.
  const auto with = [&](const char16_t* name, const Variant& value) {
    ComPtr<IPropertySet> changed;
    CopyPropertySet(properties.Get(), changed.Out());
    changed->SetProperty(name, value);
    return matcher->SetProperties(changed.Get());
  };
  EXPECT_EQ(E_INVALIDARG, matcher->SetProperties(nullptr));
  // One more than the 32 that a matcher can rank.
  EXPECT_TRUE(Failed(with(u"RankedLocatorsLimit", Variant(33))));
  EXPECT_TRUE(Failed(with(u"BrokerDataFolder", Variant(u"missing"))));
  EXPECT_EQ(E_INVALIDARG, with(u"BrokerDataFolder", Variant(u"")));
  EXPECT_EQ(E_INVALIDARG, with(u"InputTableName", Variant(u"")));
  // The reason must name the missing property, not just fail, since whoever sets up the service
  // has to find it.
  EXPECT_EQ(u"The property ServedLocatorName is missing.",
            ReasonOf(with(u"UseRemoteLocatorCache", Variant(1))));
  // The same object starts after all these failures, so none of them may leave it half set up.
  EXPECT_EQ(S_OK, matcher->SetProperties(properties.Get()));
  EXPECT_EQ(S_OK, with(u"CL.Canada.Name", Variant(u"\"Canada\"")));  // as brokers read it

  // From here on properties itself changes. A locator that cannot be opened stops the start,
  // unless it is disabled, as in the next step, or bad locators are to be skipped.
  properties->SetProperty(u"CL.Locator", StringArrayToSafeArray({u"Canada", u"Missing", u"Chile"}));
  EXPECT_TRUE(Failed(matcher->SetProperties(properties.Get())));
  EXPECT_EQ(S_OK, with(u"CL.Missing.Enabled", Variant(u"False")));
  properties->SetProperty(u"CL.SkipBadLocators", Variant(true));
  std::ofstream(ToUtf8(folder / u"matcher.log")).close();
  properties->SetProperty(u"BrokerIsLogged", Variant(true));
  properties->SetProperty(u"BrokerLogPath", Variant(folder / u"matcher.log"));
  EXPECT_EQ(S_OK, matcher->SetProperties(properties.Get()));
  const StringArray lines = LogLines(folder / u"matcher.log");
  // MissingLine returns an empty text if it finds all the lines. For Canada the test wants the
  // opposite, as only Missing may be reported with a fault.
  EXPECT_EQ("", MissingLine(lines, {"BrokerMatcher::_ExtractLocatorInfo  -->>",
                                    "BrokerMatcher::_CreateWorkingLocator  -->>",
                                    "Creating temporary WL for Canada",
                                    "BrokerMatcher::_CreateWorkingLocator  <<--",
                                    "Creating temporary WL for Missing",
                                    "\"Missing\" locator fault code -"}));
  EXPECT_NE("", MissingLine(lines, {"\"Canada\" locator fault"}));

  // The thread that answers has a log of its own.
  EXPECT_EQ(S_OK, matcher->SetProperties(properties.Get()));  // ends the first one
  // The lines about closing come from a thread that ends, so the log can only be read after the
  // new start above.
  EXPECT_EQ("",
            MissingLine(LogLines(folder / u"matcher.log_thread"),
                        {"BrokerMatcher::CMatcherThread::_InitInTable  -->>",
                         "Creating memory mapped file \"", "Creating semaphore \"",
                         "Creating mutex \"", "BrokerMatcher::CMatcherThread::_InitInTable  <<--",
                         "BrokerMatcher::CMatcherThread::_InitOutTable  -->>",
                         "Creating memory mapped file \"", "Creating memory mapped file \"",
                         "Creating mutex \"", "BrokerMatcher::CMatcherThread::_InitOutTable  <<--",
                         "Creating broker matcher...", "Initializing input table ...",
                         "Initializing output tables...",
                         "Creating event notifying about procesing started...",
                         "BrokerMatcher::CMatcherThread::_CloseInTable  -->>",
                         "BrokerMatcher::CMatcherThread::_CloseInTable  <<--",
                         "BrokerMatcher::CMatcherThread::_CloseOutTable  -->>",
                         "BrokerMatcher::CMatcherThread::_CloseOutTable  <<--"}));
  // Looked for separately, so its place among the lines above does not matter.
  EXPECT_EQ("", MissingLine(LogLines(folder / u"matcher.log_thread"),
                            {"BrokerMatcher::CMatcherThread::Interrupt  -->>"}));
}

// The client gets no properties here, yet it must already show its interfaces and fields to a host
// that asks.
TEST(ServiceDefinitionMinimalLocator, IsALocatorThatCannotBeCopied) {
  const auto client = MakeObject<BrokerClient>();
  ComPtr<IFields> fields;
  // Starts at -1, so that the 0 below can only come from GetCount.
  int32_t count = -1;
  IUnknown* const object = client->Identity();
  EXPECT_FALSE(QueryFor<IClone>(object));
  EXPECT_FALSE(QueryFor<ILocatorEvents>(object));
  EXPECT_TRUE(QueryFor<ILocatorImpl>(object));
  EXPECT_EQ(S_OK, QueryFor<IAddressInputs>(object)->GetAddressFields(fields.Out()));
  EXPECT_EQ(S_OK, fields->GetCount(&count));
  EXPECT_EQ(0, count);
  EXPECT_EQ(S_OK, QueryFor<IAddressGeocoding>(object)->GetMatchFields(fields.Out()));
  // Shape and Status stand at the beginning, in this order.
  EXPECT_EQ(0, FindField(fields.Get(), u"Shape"));
  EXPECT_EQ(1, FindField(fields.Get(), u"Status"));
}

}  // namespace

}  // namespace Vrel
