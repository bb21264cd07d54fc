// The rating of locators by another process. The processes here are real ones, and they are killed
// at the worst moments.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <chrono>
#include <cstdlib>
#include <future>
#include <thread>

#include "broker/service/broker_client.h"
#include "broker/service/other_process.h"
#include "broker/service/ranking_client.h"
#include "broker/service/ranking_server.h"
#include "in_child.h"
#include "log_lines.h"
#include "module/diag/logger.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"
#include "platform/data/store_fixture.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// ---- The tables --------------------------------------------------------------------------------

TEST(SlotTable, LaysItsRowsOutAsItsPeersExpect) {
  std::vector<uint8_t> memory(RequestTable::kSize);
  RequestTable table(memory.data());
  table.WriteLowestBits();
  // The first 256 bytes give the lowest clear bit of each byte value: bit 7 for 127, bit 0 for
  // 254, and 8 for 255, which has none.
  EXPECT_EQ(memory[127], 7);
  EXPECT_EQ(memory[254], 0);
  EXPECT_EQ(memory[255], 8);
  // The bits of used rows begin at 256. The first eight rows are taken here, and 5 takes rows 8
  // and 10, so the lowest free one is row 9. Claiming it adds bit 1, which makes 7.
  memory[256] = 255;
  memory[257] = 5;
  const GUID client = Uuid("01020304-0506-0708-090A-0B0C0D0E0F10");
  SharedRequestRow request{.kind = SharedRequestRow::kRank, .distance = 1.5};
  request.SetText(String(1100, u'x'));
  EXPECT_TRUE(table.Claim(client, request));  // row 9
  EXPECT_EQ(memory[257], 7);
  // 512 bits fill 64 bytes, so the owners begin at 320 with 16 bytes each: 320 + 9 * 16 = 464. The
  // rows follow at 320 + 512 * 16 = 8512 with 2160 bytes each: 8512 + 9 * 2160 = 27952.
  EXPECT_EQ(0, std::memcmp(&memory[464], &client, 16));
  EXPECT_EQ(0, std::memcmp(&memory[27'952], &client, 16));
  EXPECT_EQ(memory[27'952 + 16], 3);
  // The last of the 1024 characters that fit; the other 76 of the 1100 are cut off.
  EXPECT_EQ(memory[27'952 + 20 + 2046], u'x');
  EXPECT_EQ(memory[27'952 + 2068], 0);
  // The highest byte of the distance, 1.5, which ends the row in little-endian order.
  EXPECT_EQ(memory[27'952 + 2159], 0x3F);

  SharedRequestRow read;
  EXPECT_TRUE(table.Take(client, &read));
  EXPECT_EQ(String(1024, u'x'), read.GetText());
  EXPECT_FALSE(table.Take(client, &read));  // what is left of it does not count

  int taken = 0;
  table.TakeAll([&](const GUID&, const SharedRequestRow&) { ++taken; });
  // Eight bits of the full byte and two of the 5; row 9 has been taken already. The table is empty
  // after this, so exactly 512 claims succeed.
  EXPECT_EQ(10, taken);  // those of the two bytes above
  for (int i = 0; i < 512; ++i) ASSERT_TRUE(table.Claim(client, request)) << i;
  EXPECT_FALSE(table.Claim(client, request));

  std::vector<uint8_t> small(TokensTable::kSize);
  const auto tokens = std::make_unique<SharedTokensRow>();
  // A new table object for each claim, since all that a table knows lies in the memory it is
  // given.
  for (int i = 0; i < 8; ++i) EXPECT_TRUE(TokensTable(small.data()).Claim(client, *tokens)) << i;
  EXPECT_FALSE(TokensTable(small.data()).Claim(client, *tokens));
}

TEST(RankingTables, TakeNoCountOnTrust) {
  const auto ratings = std::make_unique<SharedRatingsRow>();
  const auto tokens = std::make_unique<SharedTokensRow>();
  LocatorRatingList list;
  RatingDetailList details;
  // A ratings row holds 320 entries, so 321 is the first count too high, and -1 must not pass as a
  // small number. Other processes write these rows, and a wrong count would lead Get() out of the
  // row.
  for (const int32_t count : {-1, 321, INT32_MAX}) {
    ratings->count = count;
    EXPECT_FALSE(ratings->Get(&list));
  }
  tokens->count = 129;
  EXPECT_FALSE(tokens->Get(&details));
  tokens->count = 1;
  tokens->tokens[0].count = ~uint64_t{0};
  EXPECT_FALSE(tokens->Get(&details));

  // Every measure is beyond what a row holds. Set() cuts instead of failing: 200 tokens to 128,
  // 400 shares to 320, 2000 characters to 1024.
  details.assign(200, {String(2000, u'x'), std::vector<LocatorShare>(400, {1, 2, 3})});
  tokens->Set(details);
  ASSERT_TRUE(tokens->Get(&details));
  EXPECT_EQ(128u, details.size());
  EXPECT_EQ(320u, details[127].shares.size());
  EXPECT_EQ(3u, details[127].shares[319].percent);
  EXPECT_EQ(1024u, details[127].text.size());
}

// ---- Processes ---------------------------------------------------------------------------------

ComPtr<IPropertySet> NamesOf(const std::string& test) {
  // Both sides build the six names from the same text, so a test and its processes meet in the
  // same objects, and tests with other texts do not.
  const ComPtr<IPropertySet> names = NewPropertySet();
  for (const char16_t* name :
       {u"InputTableName", u"InputTableAccessSeparatorName", u"InputTableContentIndicatorName",
        u"OutputTableName", u"OutputTableNameForTokens", u"OutputTablesAccessSeparatorName"}) {
    names->SetProperty(name, Variant(Format(u"%s %s", name, test)));
  }
  return names;
}

SharedRequestRow Request(std::u16string_view text, uint32_t kind = SharedRequestRow::kRank) {
  SharedRequestRow request{.kind = kind};
  request.SetText(text);
  return request;
}

// This program once more, in one of the roles below.
class Process : public OtherProcess {
 public:
  // The names travel in the environment, and the role turns them back into properties with
  // NamesOf().
  Process(const char* role, const std::string& names)
      : OtherProcess("DISABLED_Role.Play", {{"VREL_ROLE", role}, {"VREL_NAMES", names}}) {}
};

// Rates every text by its length.
HRESULT RateByLength(const SharedRequestRow& request, RankingServer::Answer* answer) {
  // Some texts are orders to this function: to fail, to give a rating of 0 among others, to take
  // 300 ms, or to give 330 ratings, which is more than the 320 of a row. The text is the one that
  // came through the table, so its length shows what was cut on the way.
  const String text = request.GetText();
  if (text == u"bad") return E_FAIL;
  if (text == u"mixed") {
    answer->ratings = {{u"A", 12}, {u"B", 0}, {u"C", 5}};
    return S_OK;
  }
  if (text == u"slow") std::this_thread::sleep_for(std::chrono::milliseconds(300));
  answer->ratings.assign(text == u"many" ? 330 : 1, {text, static_cast<int32_t>(text.size())});
  if (request.kind == SharedRequestRow::kRateWithWords) answer->details = {{text, {{1, 2, 3}}}};
  return S_OK;
}

TEST(DISABLED_Role, Play) {
  const char* const role_text = getenv("VREL_ROLE");
  // Also reached when somebody runs all disabled tests by hand, without a role.
  if (!role_text) GTEST_SKIP() << "only for the tests below";
  EndWithParent();
  const std::string role = role_text;
  const ComPtr<IPropertySet> properties = NamesOf(getenv("VREL_NAMES"));
  RankingTableNames names;
  ASSERT_EQ(S_OK, RankingTableNames::Read(properties.Get(), &names));
  if (role == "serve") {
    RankingServer server;
    ASSERT_EQ(S_OK, server.Open(names));
    // Said after Open(), so whoever hears it can count on the tables. Serve() then goes on until
    // the process is killed.
    Say("ready");
    server.Serve(RateByLength);
    return;
  }
  RankingClient client;
  LocatorRatingList ratings;
  ASSERT_EQ(S_OK, client.SetTables(properties.Get()));
  // Every client is connected and answered once before it plays its part. A role that gets as far
  // as its first line has thereby shown that the service still works.
  ASSERT_EQ(RankingClient::kAnswered, client.Ask(Request(u"Elm"), &ratings));
  if (role == "ask") {
    for (int i = 0; i < 300; ++i) {
      // The number and the process id make each text unique, so an answer meant for another client
      // or an earlier request is noticed. The text stays within the 16 characters that a name
      // keeps.
      const String text = Format(u"%d %d", i, getpid());
      if (client.Ask(Request(text), &ratings) != RankingClient::kAnswered || ratings.size() != 1 ||
          ratings[0].name != text) {
        return Say("wrong");
      }
      // Tells the test that this client is in the middle of its requests, with 299 still to come.
      if (i == 0) Say("begun");
    }
    return Say("right");
  }
  // The others are killed in the middle of something.
  SharedMemory input(names.input_table.c_str());
  HmMutex input_mutex(names.input_mutex.c_str()), output_mutex(names.output_mutex.c_str());
  if (role == "write a row") {
    GUID identity;
    CoCreateGuid(&identity);
    HmKernel::Wait(input_mutex, HmKernel::kInfinite);
    // The row is left behind for an owner that will never fetch an answer. The semaphore is not
    // raised, so nothing tells the server of it.
    RequestTable(input.Memory()).Claim(identity, Request(u"lost"));
    input_mutex.Release();
  } else if (role == "hold the input") {
    // Never released: the process dies as the owner of the mutex.
    HmKernel::Wait(input_mutex, HmKernel::kInfinite);
  } else if (role == "hold the output") {
    HmKernel::Wait(output_mutex, HmKernel::kInfinite);
  } else if (role == "wait") {
    // Asks on a thread of its own, as the main one has to report and be killed while the server
    // still works on the answer. The references stay valid because the loop at the end never
    // returns.
    std::thread([&] { client.Ask(Request(u"slow"), &ratings); }).detach();
  }
  Say("ready");
  for (;;) pause();
}

class RankingServiceTest : public testing::Test {
 protected:
  // All these tests share the event that tells clients of the service.
  RankingServiceTest() { HmKernel::Wait(in_turn_, HmKernel::kInfinite); }

  RankingClient::Outcome Ask(RankingClient* client, std::u16string_view text) {
    return client->Ask(Request(text), &ratings);
  }

  // A named mutex, so it also keeps out other runs of this program. It is held until the fixture
  // is destroyed.
  HmMutex in_turn_{u"vrelLocation tests of the broker service"};
  // The process id keeps the tables of runs at the same time apart.
  const std::string names = std::to_string(getpid());
  const ComPtr<IPropertySet> properties = NamesOf(names);
  LocatorRatingList ratings;
};

TEST_F(RankingServiceTest, AnswersEveryKindOfRequest) {
  Process server("serve", names);
  RankingClient client;
  // Without tables there is nothing to connect to, though a server is starting.
  EXPECT_EQ(RankingClient::kNoService, Ask(&client, u"Elm"));
  ASSERT_EQ(S_OK, client.SetTables(properties.Get()));
  EXPECT_EQ(RankingClient::kAnswered, Ask(&client, String(1100, u'x')));
  ASSERT_EQ(1u, ratings.size());
  // The name in an answer keeps 16 characters, while the rating of 1024 shows how much of the text
  // reached the server.
  EXPECT_EQ(String(16, u'x'), ratings[0].name);
  EXPECT_EQ(1024, ratings[0].rating);
  EXPECT_EQ(RankingClient::kAnswered, Ask(&client, u"many"));
  EXPECT_EQ(320u, ratings.size());
  EXPECT_EQ(RankingClient::kNoAnswer, Ask(&client, u"bad"));
  // A failed request also empties the list that the one before has filled.
  EXPECT_EQ(0u, ratings.size());
  Process other("ask", names);  // is not kept out of the table by that
  EXPECT_EQ("begun", other.Hear());
  EXPECT_EQ("right", other.Hear());
  RatingDetailList details;
  EXPECT_EQ(RankingClient::kAnswered,
            client.Ask(Request(u"Elm", SharedRequestRow::kRateWithWords), &ratings, &details));
  ASSERT_EQ(1u, details.size());
  EXPECT_EQ(u"Elm", details[0].text);
  EXPECT_EQ(2u, details[0].shares.at(0).frequency);
}

// All services of a user share the event that tells of them.
TEST_F(RankingServiceTest, WaitsForItsOwnServiceBesideThatOfAnother) {
  Process stranger("serve", names + " of another broker");
  // Manual reset, so that waiting here does not use up the signal for the clients.
  HmEvent started(/*manual_reset=*/true, false, kServiceStartedEvent);
  ASSERT_EQ(0, HmKernel::Wait(started, HmKernel::kInfinite));
  RankingClient hasty({.for_service = 100}), client;
  for (RankingClient* each : {&hasty, &client}) {
    ASSERT_EQ(S_OK, each->SetTables(properties.Get()));
  }
  // The event is set, but by the stranger, and the tables with these names are not there within
  // 100 ms.
  EXPECT_EQ(RankingClient::kOtherService, Ask(&hasty, u"Elm"));
  // Asked before its service is started, so this request has to wait on although the event is set
  // already.
  std::future<RankingClient::Outcome> asked =
      std::async(std::launch::async, [&] { return Ask(&client, u"Elm"); });
  Process server("serve", names);
  EXPECT_EQ(RankingClient::kAnswered, asked.get());

  // Waiting does not help against names that belong to something else.
  const auto begin = std::chrono::steady_clock::now();
  // The name is now that of a mutex, so no table can be opened under it.
  HmMutex mutex(u"no table");
  properties->SetProperty(u"InputTableName", Variant(u"no table"));
  EXPECT_EQ(S_OK, client.SetTables(properties.Get()));
  EXPECT_EQ(RankingClient::kCannotConnect, Ask(&client, u"Elm"));
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::minutes(4));
}

// Whoever makes the user's folder in the shared memory first keeps him out.
TEST_F(RankingServiceTest, NamesTheFolderThatIsSomebodyElses) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be another user";
  constexpr uid_t kUser = 1'234'567;
  const std::string folder = "/dev/shm/vrel-" + std::to_string(kUser);
  // Made by root with no rights for others, so the user below can neither use nor replace it.
  ASSERT_EQ(0, mkdir(folder.c_str(), 0700));
  // In a child, because a process that has given up root by setuid() cannot take it back. The
  // child's failures do not reach this process by themselves, so the exit code carries them: 1 for
  // setuid(), 2 for an expectation.
  EXPECT_EQ(0, InChild(false, [&] {
              if (setuid(kUser) != 0) return 1;
              RankingClient client;
              EXPECT_EQ(S_OK, client.SetTables(properties.Get()));
              EXPECT_EQ(RankingClient::kCannotConnect, Ask(&client, u"Elm"));
              // Called for the reason it leaves behind, which ReasonOfFailure() then reads.
              RankingClient::StatusOf(RankingClient::kCannotConnect);
              EXPECT_THAT(ReasonOfFailure(),
                          testing::HasSubstr(folder + " belongs to the user root"));
              return HasFailure() ? 2 : 0;
            }));
  // Left in place it would make the mkdir() of the next run fail.
  rmdir(folder.c_str());
}

TEST_F(RankingServiceTest, TheFirstRequestWaitsForTheService) {
  constexpr std::chrono::milliseconds kPatience(500);
  RankingClient hasty({.for_service = kPatience.count()}), client;
  LocatorRatingList ratings;
  TempFolder folder;
  RankingLog log;
  ASSERT_TRUE(Geocoding::GetLogger(folder / u"broker.log", Geocoding::kLogLow, &log));
  // Only this client writes to the log, so the lines checked at the end are all its own.
  EXPECT_EQ(S_OK, hasty.SetTables(properties.Get(), log));
  EXPECT_EQ(S_OK, client.SetTables(properties.Get()));
  EXPECT_EQ(RankingClient::kNoService, hasty.Ask(Request(u"Elm"), &ratings));
  EXPECT_EQ(E_FAIL, RankingClient::StatusOf(RankingClient::kNoService));
  EXPECT_NE(ReasonOfFailure(), "");
  const auto begin = std::chrono::steady_clock::now();
  // If each of the 20 waited its 500 ms, they would take 10 seconds, twice the limit of 5.
  for (int i = 0; i < 20; ++i) EXPECT_EQ(RankingClient::kNoService, Ask(&hasty, u"Elm"));
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 10 * kPatience) << "only the first one waits";

  std::future<RankingClient::Outcome> answered =
      std::async(std::launch::async, [&] { return client.Ask(Request(u"Elm"), &ratings); });
  Process server("serve", names);
  EXPECT_EQ(RankingClient::kAnswered, answered.get());
  EXPECT_EQ(RankingClient::kAnswered, Ask(&hasty, u"Elm")) << "a later request tries again";
  // One wait that failed, then another that led to the six objects of NamesOf(): table, semaphore
  // and mutex for the input, two tables and a mutex for the output.
  EXPECT_EQ("", MissingLine(LogLines(folder / u"broker.log"),
                            {"Waiting for separate broker is ready to process.",
                             "Separate broker isn't ready to process. Wait failed",
                             "Waiting for separate broker is ready to process.",
                             "Creating memory mapped file \"", "Creating semaphore \"",
                             "Creating mutex \"", "Creating memory mapped file \"",
                             "Creating memory mapped file \"", "Creating mutex \""}));
}

TEST_F(RankingServiceTest, ShowsItsAnswersAsTexts) {
  Process server("serve", names);
  const auto client = MakeObject<BrokerClient>();
  ASSERT_EQ(S_OK, client->SetProperties(properties.Get()));
  // B is missing from the first text because its rating is 0. A request that fails is shown as a
  // number.
  for (const auto& [text, shown] : {std::pair(u"mixed", u"A(12), C(5)"), {u"bad", u"-51"}}) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    request->SetProperty(u"Single Line Input", Variant(text));
    ComPtr<IArray> found;
    ComPtr<IUnknown> candidate;
    Variant answer;
    ASSERT_EQ(S_OK, client->FindCandidates(request.Get(), found.Out()));
    ASSERT_EQ(S_OK, found->Element(0, candidate.Out()));
    candidate.As<IPropertySet>()->GetProperty(u"Match_addr", answer.Out());
    EXPECT_EQ(answer, Variant(shown));
  }
}

TEST_F(RankingServiceTest, NoKilledClientHarmsTheOthers) {
  Process server("serve", names);
  std::vector<std::unique_ptr<Process>> clients;
  for (int i = 0; i < 5; ++i) clients.push_back(std::make_unique<Process>("ask", names));
  // All five must be at work before the first process is killed, or the harm could go unnoticed.
  for (const auto& client : clients) EXPECT_EQ("begun", client->Hear());
  for (const char* role : {"write a row", "hold the input", "wait", "hold the output"}) {
    // Killed at the end of each turn, right after it has reported. The next role has to be
    // answered before it reports, so it also tests what the last one left behind.
    Process killed(role, names);
    EXPECT_EQ("ready", killed.Hear()) << role;
  }
  const auto begin = std::chrono::steady_clock::now();
  for (const auto& client : clients) EXPECT_EQ("right", client->Hear());
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(50));
}

// As when a server opens its locators and then forks.
TEST_F(RankingServiceTest, AForkedProcessGetsItsOwnAnswers) {
  Process server("serve", names);
  // The client connects before the fork, so both processes go on with copies of one connection.
  // Their texts differ, which shows when one gets the other's answer.
  RankingClient client({.for_service = 60'000, .for_table = 60'000, .for_answer = 10'000});
  ASSERT_EQ(S_OK, client.SetTables(properties.Get()));
  ASSERT_EQ(RankingClient::kAnswered, Ask(&client, u"Elm"));
  const auto gets_its_own = [&](const char16_t* who) {
    for (int i = 0; i < 300; ++i) {
      const String text = Format(u"%s %d", who, i);
      if (Ask(&client, text) != RankingClient::kAnswered || ratings.size() != 1 ||
          ratings[0].name != text) {
        return false;
      }
    }
    return true;
  };
  const pid_t child = fork();
  // Leaves without destructors: that of the server object would kill the server that the parent
  // still uses.
  if (child == 0) _exit(gets_its_own(u"child") ? 0 : 1);
  EXPECT_TRUE(gets_its_own(u"parent"));
  // Not 0, so a waitpid() that fails is not taken for success.
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(0, status);
}

TEST_F(RankingServiceTest, AnswersThatNobodyTookMakeRoom) {
  Process server("serve", names);
  RankingClient client;
  ASSERT_EQ(S_OK, client.SetTables(properties.Get()));
  // Connects first, so that the tables exist when they are opened below.
  ASSERT_EQ(RankingClient::kAnswered, Ask(&client, u"Elm"));
  RankingTableNames table_names;
  RankingTableNames::Read(properties.Get(), &table_names);
  SharedMemory output(table_names.output_table.c_str()), tokens(table_names.token_table.c_str());
  const auto token_row = std::make_unique<SharedTokensRow>();
  // Claims rows until none is free, each for a new id that no living client has.
  const auto fill = [&](auto table, const auto& record) {
    GUID lost;
    do {
      CoCreateGuid(&lost);
    } while (table.Claim(lost, record));
  };
  fill(RatingsTable(output.Memory()), SharedRatingsRow());
  fill(TokensTable(tokens.Memory()), *token_row);
  RatingDetailList details;
  // Both tables are full, so this answer only arrives if the server clears rows whose owners are
  // gone.
  EXPECT_EQ(RankingClient::kAnswered,
            client.Ask(Request(u"Elm", SharedRequestRow::kRateWithWords), &ratings, &details));
  EXPECT_EQ(1u, details.size());

  // With clients that still live there is no room, and this one learns so at once.
  HmEvent other(/*manual_reset=*/false, false, GuidToText(kFieldClass).c_str());
  while (TokensTable(tokens.Memory()).Claim(kFieldClass, *token_row)) {
  }
  EXPECT_EQ(RankingClient::kNoAnswer,
            client.Ask(Request(u"Elm", SharedRequestRow::kRateWithWords), &ratings, &details));
  // Only the table of tokens is full, and a request without words needs no row there.
  EXPECT_EQ(RankingClient::kAnswered, Ask(&client, u"Elm"));
}

TEST_F(RankingServiceTest, SaysSoWhenTooManyRequestsWait) {
  Process server("serve", names);
  RankingClient client;
  ASSERT_EQ(S_OK, client.SetTables(properties.Get()));
  ASSERT_EQ(RankingClient::kAnswered, Ask(&client, u"Elm"));
  RankingTableNames table_names;
  RankingTableNames::Read(properties.Get(), &table_names);
  // A stopped server takes no rows out, so the table stays full for the check.
  server.Signal(SIGSTOP);
  SharedMemory input(table_names.input_table.c_str());
  while (RequestTable(input.Memory()).Claim(kFieldClass, {})) {
  }
  EXPECT_EQ(RankingClient::kTableIsFull, Ask(&client, u"Elm"));
  server.Signal(SIGCONT);
  // The rows above were claimed without raising the semaphore, so the server does not know of
  // them. One count is enough to make it look into the table.
  HmSemaphore(0, 512, table_names.input_semaphore.c_str()).Release(1);
  RankingClient::Outcome outcome;
  // The server needs a moment to empty the table. Any other outcome ends the loop and is checked
  // below.
  while ((outcome = Ask(&client, u"Elm")) == RankingClient::kTableIsFull) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(RankingClient::kAnswered, outcome);
}

TEST_F(RankingServiceTest, TheNextServerGoesOnWithTheClientsOfAKilledOne) {
  auto server = std::make_unique<Process>("serve", names);
  // Gives up on an answer after 500 ms, so that a frozen server is noticed soon; the patient one
  // keeps its usual limits.
  RankingClient client({.for_service = 60'000, .for_table = 60'000, .for_answer = 500});
  RankingClient patient;
  for (RankingClient* each : {&client, &patient}) {
    ASSERT_EQ(S_OK, each->SetTables(properties.Get()));
  }
  ASSERT_EQ(RankingClient::kAnswered, Ask(&patient, u"Elm"));
  // On a busy machine any answer may come too late.
  const auto ask_until_answered = [&](std::u16string_view text) {
    RankingClient::Outcome outcome;
    // Tries again only after a late answer, so every other failure still reaches the test.
    while ((outcome = Ask(&client, text)) == RankingClient::kNoAnswerInTime) {
    }
    return outcome;
  };
  // Once it has put all away that it needed for its last answer: the system's lock on the names of
  // events would be frozen, too.
  const auto freeze = [&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    server->Signal(SIGSTOP);
  };
  EXPECT_EQ(RankingClient::kAnswered, ask_until_answered(u"Elm"));

  // A frozen one: the late answer to the old text is not taken for that to the next one.
  freeze();
  EXPECT_EQ(RankingClient::kNoAnswerInTime, Ask(&client, u"old"));
  // Now the server answers the old text, for which nobody waits any more.
  server->Signal(SIGCONT);
  EXPECT_EQ(RankingClient::kAnswered, ask_until_answered(u"new"));
  EXPECT_EQ(u"new", ratings[0].name);

  // One that is killed before it has read the request.
  freeze();
  std::future<std::string> answer = std::async(std::launch::async, [&] {
    LocatorRatingList list;
    return patient.Ask(Request(u"later"), &list) == RankingClient::kAnswered ? ToUtf8(list[0].name)
                                                                             : "none";
  });
  // Time for the request to get into the table before the server dies.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  server->Kill();
  // Kill() has waited for the end of the old process, so the new one starts alone. It finds the
  // request in the shared memory, which outlived its server.
  server = std::make_unique<Process>("serve", names);
  EXPECT_EQ("later", answer.get());
  EXPECT_EQ("ready", server->Hear());
  EXPECT_EQ(RankingClient::kAnswered, ask_until_answered(u"Elm"));
}

TEST_F(RankingServiceTest, StopsThoughAFrozenClientHoldsATable) {
  RankingTableNames table_names;
  RankingTableNames::Read(properties.Get(), &table_names);
  RankingServer server;
  ASSERT_EQ(S_OK, server.Open(table_names));
  std::thread thread([&] { server.Serve(RateByLength); });
  // The server runs on a thread of this process and must answer the role once before that takes
  // the mutex and keeps it.
  Process frozen("hold the input", names);
  EXPECT_EQ("ready", frozen.Hear());
  RankingClient client({.for_table = 100, .for_answer = 100});
  ASSERT_EQ(S_OK, client.SetTables(properties.Get()));
  EXPECT_EQ(RankingClient::kInputIsLocked, Ask(&client, u"Elm"));
  HmSemaphore requests(0, 512, table_names.input_semaphore.c_str());
  requests.Release(1);  // now the server waits for the table, too
  // Gives the server time to wake and get stuck at the mutex, the place from which Stop() has to
  // free it. Otherwise join() would never return.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  server.Stop();
  thread.join();

  table_names.input_table = u"";
  EXPECT_EQ(E_INVALIDARG, RankingServer().Open(table_names));
}

// As when a host starts the next one before it ends the old one.
TEST_F(RankingServiceTest, StopsThoughOthersServeTheSameTables) {
  RankingTableNames table_names;
  RankingTableNames::Read(properties.Get(), &table_names);
  RankingServer servers[3];
  std::future<void> ends[3];
  for (int i : {0, 1, 2}) {
    ASSERT_EQ(S_OK, servers[i].Open(table_names));
    // Takes i by value, as the loop changes it while the thread runs.
    ends[i] = std::async(std::launch::async, [&, i] { servers[i].Serve(RateByLength); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
  // The servers wait on the same objects, so a signal to stop one may wake another. Each has to
  // end although the rest still serve.
  for (int i : {2, 1, 0}) {
    servers[i].Stop();
    EXPECT_EQ(std::future_status::ready, ends[i].wait_for(std::chrono::minutes(1))) << i;
  }
  // Reached with nothing to do when all have ended. A future from std::async blocks in its
  // destructor until its thread ends, so a server that missed its signal is stopped again here.
  for (int i : {2, 1, 0}) {
    while (ends[i].wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
      servers[i].Stop();
    }
  }
}

}  // namespace

}  // namespace Vrel
