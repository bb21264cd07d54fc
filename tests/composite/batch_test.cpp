// Whole tables, row by row and on many threads: every address gets one answer, the one that a
// single request gives, whatever a participant or the host does.
#include <atomic>
#include <filesystem>
#include <future>
#include <set>

#include "composite/answered.h"
#include "composite/composite_test.h"
#include "full_disk.h"
#include "locators/batch/host_rows.h"
#include "module/values/field_names.h"
#include "platform/com/failure.h"
#include "platform/data/server_connection.h"
#include "platform/progress/host_tracker.h"
#include "stop_at.h"

namespace Vrel {

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::SizeIs;

// Runs a composite over tables and batches of rows and compares the rows written with what
// GeocodeAddress gives for the same address. TableTest scripts three participants, feeds numbered
// addresses from HostRows and collects texts in Answered; Expected makes the same text from a
// single request. The tests then change a script, the output, the tracker or the settings and
// check which rows arrive. The suite's parameter sets `use_threads`, so tests run on threads and
// row by row, though some return early without threads. The composite has to be defined, by
// DefineAll or Use, before it is asked.
constexpr const char16_t* kMercator = u"EPSG:3857";

// Addresses "0" to "n-1". The participants Points, Streets and Codes match those that leave 0, 1
// and 2 when divided by 4; nobody matches the others.
class TableTest : public CompositeTest, public testing::WithParamInterface<bool> {
 protected:
  // The order counts: the place of a name here is the remainder that its participant takes.
  static inline const StringArray kNames = {u"Points", u"Streets", u"Codes"};

  TableTest() {
    use_threads = GetParam();
    for (int i = 0; i < 3; ++i) {
      Script& script = At(kNames[i].c_str());
      script.output = {NewField(u"Status", kFieldText, 1), NewField(u"House", kFieldText, 100)};
      script.find = [=](IPropertySet* request) {
        const String street = TextOf(request, u"Street");
        // "-" is what a request without a street gives, and it must not get to ToNumber. For the
        // others the remainder decides: "6" leaves 2 and belongs to Codes, "3" leaves 3 and finds
        // nobody.
        if (street == u"-" || ToNumber<int>(street) % 4 != i) return Answers();
        // Streets alone answers in metres, so its rows show whether the composite turns places
        // into its own coordinates: 1e6, 6e6 has to arrive as 8.983153 47.353705.
        const auto point = i == 1 ? NewPoint(1e6, 6e6, kMercator) : NewPoint(10, 48);
        return Answers{NewSet({{u"House", Variant(street + u", " + TextOf(request, u"City"))},
                               {u"Status", Variant(u"M")},
                               {u"Score", Variant(100.0)},
                               {u"Shape", Variant(point)}})};
      };
    }
    At(u"Streets").reference = kMercator;
  }
  void DefineAll(const char16_t* taken = u"") {  // the condition for what the participants take
    const ComPtr<IPropertySet> definition = Definition(kNames);
    for (const String& name : kNames) {
      // The participants call their address House, and the alias makes it the Match_addr of the
      // composite.
      definition->SetProperty((u"CL." + name + u".OutputAlias").c_str(),
                              StringArrayToSafeArray({u"House, Match_addr"}));
      definition->SetProperty((u"CL." + name + u".Select").c_str(), Variant(taken));
    }
    Use(definition.Get());
  }

  // Gives the participant's locator a workspace name with a server connection, which makes the
  // composite treat it as one on a server. The script goes on answering. The locator is looked up
  // in the composite, so this comes after DefineAll.
  void PutOnServer(const char16_t* participant) {
    const auto place = MakeObject<LocatorWorkspaceName>();
    const auto connection = CreateObject<IServerConnection>(kServerConnectionClass);
    connection->PutProperties(NewSet({{u"URL", Variant(u"https://localhost/services")}}).Get());
    ASSERT_EQ(S_OK, place->SetServerConnection(connection.Get()));
    ComPtr<ILocator> locator;
    ASSERT_EQ(S_OK, composite->FindParticipantLocator(participant, locator.Out()));
    ASSERT_EQ(S_OK, locator.As<ILocatorDatasetImpl>()->SetLocatorWorkspaceName(place.Get()));
  }

  static ComPtr<HostRows> Addresses(int count) {
    std::vector<HostRows::Row> rows;
    for (int i = 0; i < count; ++i) rows.push_back({Variant(Format(u"%d", i)), Variant(u"Ulm")});
    // The columns are named otherwise than the composite's Street and City. They are matched by
    // their order in the list "Road,Town".
    return MakeObject<HostRows>(MakeFields({{u"Road", kFieldText, 20}, {u"Town", kFieldText, 20}}),
                                std::move(rows));
  }
  // The columns by which a host knows the composite's matches. "Match_addr" is one of its own.
  static inline const std::map<String, String> kColumns = {{u"Status", u"Status"},
                                                           {u"Loc_name", u"Who"},
                                                           {u"Match_addr", u"Found"},
                                                           {u"Addr_type", u"Type"},
                                                           {u"Shape", u"Place"}};
  // The first column belongs to the host and gets a copy of Road, so that each row can be told by
  // its number. The order has to agree with the text that Expected builds, and Place must be last
  // because Answered shows the last value as a place.
  static inline const std::initializer_list<FieldRow> kOutput = {{u"Match_addr", kFieldText, 20},
                                                                 {u"Status", kFieldText, 1},
                                                                 {u"Who", kFieldText, 40},
                                                                 {u"Found", kFieldText, 100},
                                                                 {u"Place", kFieldGeometry}};
  String OutputFields() {
    ComPtr<IFields> fields;
    // The n-th name in the list takes the n-th match field, so the list follows the composite's
    // own order. at() throws for a match field that kColumns does not know, such as one that a
    // test has added without a column.
    composite->GetMatchFields(fields.Out());
    const StringArray names = ListFieldNames(fields.Get());
    String list;
    for (const String& name : names) list += (list.empty() ? u"" : u",") + kColumns.at(name);
    return list;
  }
  HRESULT Run(const ComPtr<HostRows>& rows, const ComPtr<Answered>& answered,
              ITrackCancel* tracker = nullptr) {
    // The host's column Match_addr has the name of a match field but is to receive the input's
    // Road. The check after the batch shows that the caller's set is left as it was.
    const ComPtr<IPropertySet> copies = NewSet({{u"Match_addr", Variant(u"Road")}});
    const HRESULT hr = composite->MatchRowBatch(rows.Get(), u"Road,Town", answered.Get(),
                                                OutputFields().c_str(), copies.Get(), tracker);
    EXPECT_EQ(Show(copies.Get()), "Match_addr=Road");
    // Nobody holds what is the host's.
    for (IUnknown* object : {rows->Identity(), answered->Identity()}) {
      // Release returns the count that is left after AddRef. It is 1 when nobody but the test
      // refers to the object any more, so a thread that outlived the batch with a reference would
      // show.
      object->AddRef();
      EXPECT_EQ(object->Release(), 1u);
    }
    return hr;
  }
  // What a single request gives.
  std::string Expected(int i) {
    const String key = Format(u"%d", i);
    ComPtr<IPropertySet> match;
    // Uses the same town as Addresses, and the settings that the composite has at this moment. A
    // test that changes a script therefore has to choose whether it asks before or after the
    // change.
    composite->GeocodeAddress(NewSet({{u"Street", Variant(key)}, {u"City", Variant(u"Ulm")}}).Get(),
                              match.Out());
    const auto text = [&](const char16_t* name) {
      Variant value;
      match->GetProperty(name, value.Out());
      return VariantToText(value);
    };
    Variant shape;
    match->GetProperty(u"Shape", shape.Out());
    return ToUtf8(key + u"|" + text(u"Status") + u"|" + text(u"Loc_name") + u"|" +
                  text(u"Match_addr") + u"|") +
           ShowPlace(shape);
  }
};
INSTANTIATE_TEST_SUITE_P(Roads, TableTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "OnThreads" : "RowByRow"; });

TEST_P(TableTest, EachAddressGetsTheAnswerOfASingleRequest) {
  constexpr int kCount = 2000;
  DefineAll();
  const auto answered = MakeObject<Answered>(MakeFields(kOutput));
  ASSERT_EQ(S_OK, Run(Addresses(kCount), answered));
  // Threads may finish in any order, so the order is not compared. A multiset still shows a row
  // that is lost or written twice.
  std::multiset<std::string> expected;
  for (int i = 0; i < kCount; ++i) expected.insert(Expected(i));
  EXPECT_EQ(expected, std::multiset<std::string>(answered->rows.begin(), answered->rows.end()));
  // Both sides above come from the composite and could be wrong alike, so one answer is spelled
  // out. 1 leaves the remainder 1, which belongs to Streets.
  EXPECT_EQ(Expected(1), "1|M|Streets|1, Ulm|8.983153 47.353705");
}

// A request for each row would take many times as long.
TEST_P(TableTest, AServerGetsManyRowsAtOnce) {
  if (!GetParam()) return;
  constexpr int kCount = 400;
  DefineAll();
  std::multiset<std::string> expected;
  // Asked for while the participant is still local and quick, before it goes to the server and
  // gets slower.
  for (int i = 0; i < kCount; ++i) expected.insert(Expected(i));
  PutOnServer(u"Streets");
  At(u"Streets").find = [find = At(u"Streets").find](IPropertySet* request) {
    // Gives each address a cost, so that rows have time to gather while a request is under way.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return find(request);
  };
  const auto answered = MakeObject<Answered>(MakeFields(kOutput));
  ASSERT_EQ(S_OK, Run(Addresses(kCount), answered));
  EXPECT_EQ(expected, std::multiset<std::string>(answered->rows.begin(), answered->rows.end()));
  EXPECT_GT(At(u"Streets").tables, 0);
  // Fewer than 40 tables for 400 rows, which is possible only if many rows go in one request.
  EXPECT_LT(At(u"Streets").tables, kCount / 10);
}

// Rows that go there together do not fail together.
TEST_P(TableTest, AServerThatFailsForARowAnswersTheOthers) {
  constexpr int kCount = 400;
  DefineAll();
  At(u"Streets").find = [find = At(u"Streets").find](IPropertySet* request) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // 201 leaves the remainder 1, so it is a row that Streets would match.
    if (TextOf(request, u"Street") == u"201") throw StatusError{E_FAIL};
    return find(request);
  };
  // Taken after the script has changed, so for 201 this is what a single request gives when
  // Streets fails. The rows that went to the server together with it must have their usual
  // answers.
  std::multiset<std::string> expected;
  for (int i = 0; i < kCount; ++i) expected.insert(Expected(i));
  PutOnServer(u"Streets");
  const auto answered = MakeObject<Answered>(MakeFields(kOutput));
  ASSERT_EQ(S_OK, Run(Addresses(kCount), answered));
  EXPECT_EQ(expected, std::multiset<std::string>(answered->rows.begin(), answered->rows.end()));
}

// Without its answers to the last ones, which nobody has looked for.
TEST_P(TableTest, ACancelEndsARequestToAServer) {
  if (!GetParam()) return;
  constexpr int kCount = 1000;
  const auto tracker = MakeObject<HostTracker>(nullptr);
  DefineAll();
  std::set<std::string> expected;
  for (int i = 0; i < kCount; ++i) expected.insert(Expected(i));
  PutOnServer(u"Points");
  std::atomic<int> asked = 0;
  At(u"Points").find = [&, find = At(u"Points").find](IPropertySet* request) {
    // The hundredth address cancels. From then on each takes 700 ms, longer than the half second
    // between two questions to the host, and ends with E_ABORT as a request does that has been
    // broken off.
    if (++asked == 100) tracker->Cancel();
    std::this_thread::sleep_for(std::chrono::milliseconds(asked < 100 ? 2 : 700));
    if (asked >= 100) throw StatusError{E_ABORT};  // the host is asked twice a second
    return find(request);
  };
  const auto answered = MakeObject<Answered>(MakeFields(kOutput));
  ASSERT_EQ(S_OK, Run(Addresses(kCount), answered, tracker.Get()));
  // Without the cancel Points would be asked for up to 1000 rows. The margin of 50 is for requests
  // that are already on their way.
  EXPECT_LT(asked, 150);
  // Rows may be missing after a cancel, but none may be wrong. An address whose request was
  // aborted must not be written as unmatched, since `expected` has no such text for it.
  for (const std::string& row : answered->rows) EXPECT_TRUE(expected.contains(row)) << row;
}

// The text names neither town, so nobody knows which house is meant. A third one is not looked for.
TEST_P(TableTest, AHouseInTheTownsOfTwoParticipantsIsATie) {
  for (const auto& [name, town, x] :
       {std::tuple(u"Points", u", Senden", 10.0), {u"Streets", u", Erbach", 10.1}}) {
    // These scripts take any number, so both participants match "0" with the same score, in
    // different towns and at different places.
    At(name).find = [=](IPropertySet* request) {
      return Answers{NewSet({{u"House", Variant(TextOf(request, u"Street") + town)},
                             {u"Status", Variant(u"M")},
                             {u"Score", Variant(100.0)},
                             {u"Shape", Variant(NewPoint(x, 48))}})};
    };
  }
  DefineAll();
  const auto answered = MakeObject<Answered>(MakeFields(kOutput));
  ASSERT_EQ(S_OK, Run(Addresses(1), answered));
  // T is the status of the tie, and the row shows the answer of the first participant, Points. The
  // single request has to agree.
  EXPECT_THAT(answered->rows, ElementsAre("0|T|Points|0, Senden|10.000000 48.000000"));
  EXPECT_EQ(Expected(0), answered->rows[0]);
  // Two answers settle that it is a tie. Codes comes third and must not be asked, neither for the
  // table nor for the single request.
  EXPECT_TRUE(At(u"Codes").requests.empty());
}

TEST_P(TableTest, AMatchOfATypeThatIsNotAllowedIsNone) {
  for (const String& name : kNames) {
    At(name.c_str()).output.push_back(NewField(u"Addr_type", kFieldText, 20));
    // Wraps the earlier script and gives each match its participant's name as type. Allowing the
    // type "Points" then allows the matches of that participant alone.
    At(name.c_str()).find = [find = At(name.c_str()).find, name](IPropertySet* request) {
      const Answers found = find(request);
      for (const auto& match : found) match->SetProperty(u"Addr_type", Variant(name));
      return found;
    };
  }
  DefineAll();
  ASSERT_EQ(S_OK, composite->SetAllowedAddressTypes(u"Points"));
  // Addr_type is now one of the match fields, so the output needs the column Type for it, which
  // kOutput does not have.
  const auto answered = MakeObject<Answered>(MakeFields({{u"Match_addr", kFieldText, 20},
                                                         {u"Status", kFieldText, 1},
                                                         {u"Who", kFieldText, 40},
                                                         {u"Found", kFieldText, 100},
                                                         {u"Type", kFieldText, 20},
                                                         {u"Place", kFieldGeometry}}));
  ASSERT_EQ(S_OK, Run(Addresses(3), answered));
  // Streets has found 1 and Codes has found 2, but their types are not allowed. The rows are
  // written all the same, with U and nothing else.
  EXPECT_THAT(answered->rows,
              testing::UnorderedElementsAre("0|M|Points|0, Ulm|Points|10.000000 48.000000",
                                            "1|U||||", "2|U||||"));
}

// Tables of a database: into another one, into the rows of another one, and into the input itself.
TEST_P(TableTest, TablesGetTheirAnswersInPlaceByKeyAndAnew) {
  DefineAll();
  // Score becomes a match field through the participants' output below, and here it gets the last
  // place in the list of columns.
  const String fields = OutputFields() + u",Score";
  for (const String& name : kNames) {
    At(name.c_str()).output.push_back(NewField(u"Score", kFieldDouble));
  }
  const String file = folder / u"town.gpkg";
  ASSERT_EQ(S_OK, CreateWorkspaceFile(file.c_str()));
  ComPtr<IWorkspace> workspace;
  CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass)
      ->OpenFromPath(file.c_str(), 0, workspace.Out());
  const auto create = [&](const char16_t* name, int rows) {
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    EXPECT_EQ(S_OK,
              workspace.As<ITableStore>()->CreateTable(name,
                                                       MakeFields({{u"Id", kFieldIdentifier},
                                                                   {u"Road", kFieldText, 20},
                                                                   {u"Status", kFieldText, 1},
                                                                   {u"Who", kFieldText, 40},
                                                                   {u"Found", kFieldText, 100},
                                                                   {u"Score", kFieldDouble},
                                                                   {u"Place", kFieldGeometry}})
                                                           .Get(),
                                                       nullptr, nullptr, nullptr, table.Out()));
    table->OpenInsertCursor(VARIANT_FALSE, cursor.Out());
    for (int i = 0; i < rows; ++i) Insert(cursor.Get(), table.Get(), {Format(u"%d", i)}, 1);
    EXPECT_EQ(S_OK, cursor->Flush());
    return table;
  };
  // Makes "road:found:score" of columns 1, 4 and 5 and sorts the texts, so that tables whose rows
  // have another order can be compared.
  const auto found = [](const ComPtr<ITable>& table) {
    StringArray roads = ReadColumn(table.Get(), 1), texts = ReadColumn(table.Get(), 4),
                scores = ReadColumn(table.Get(), 5);
    for (size_t i = 0; i < texts.size(); ++i) {
      texts[i] = roads[i] + u":" + texts[i] + u":" + scores[i];
    }
    std::ranges::sort(texts);
    return texts;
  };
  // The "-" stands for the town, as only Road is given. Nobody takes 3, so its row has no address
  // and the score 0.
  const StringArray all = {u"0:0, -:100", u"1:1, -:100", u"2:2, -:100", u"3::0", u"4:4, -:100"};
  const auto input = create(u"Addresses", 5), fresh = create(u"Fresh", 0),
             keyed = create(u"Keyed", 5);
  const ComPtr<IPropertySet> copies = NewSet({{u"Road", Variant(u"Road")}});
  DefineAll();  // a table may be the first that a composite is asked for
  // Fresh is empty and gets a new row for each address, with Road copied from the input.
  EXPECT_EQ(S_OK, composite->MatchTable(input.Get(), u"Road", nullptr, fresh.Get(), fields.c_str(),
                                        copies.Get(), nullptr));
  EXPECT_EQ(found(fresh), all);
  // Keyed has its rows already, and the answers go to those with the same Id. The condition Id < 3
  // covers the first two, "0" and "1"; the others keep their empty columns and do not even get a
  // score.
  EXPECT_EQ(S_OK, composite->MatchRecordBatch(input.Get(), u"Road", nullptr, keyed.Get(),
                                              fields.c_str(), nullptr, u"Id < 3", nullptr));
  EXPECT_EQ(found(keyed), (StringArray{u"0:0, -:100", u"1:1, -:100", u"2::", u"3::", u"4::"}));
  // Input and output are one table, so the answers go into the rows that are being read. There
  // must still be five afterwards.
  EXPECT_EQ(S_OK, composite->MatchTable(input.Get(), u"Road", nullptr, input.Get(), fields.c_str(),
                                        copies.Get(), nullptr));
  EXPECT_EQ(found(input), all);

  // The same call with `copies` went well above. Without it a table other than the input is
  // refused.
  EXPECT_EQ(E_INVALIDARG, composite->MatchTable(input.Get(), u"Road", nullptr, fresh.Get(),
                                                fields.c_str(), nullptr, nullptr));

  const auto many = create(u"Many", 3000);
  {
    // The file may grow by 20000 bytes, too little for 3000 answers, so writing fails part of the
    // way. The disk is full only within this block, and the table is read after it.
    const FullDisk disk(std::filesystem::file_size(ToUtf8(file)) + 20000);
    EXPECT_TRUE(Failed(composite->MatchTable(many.Get(), u"Road", nullptr, fresh.Get(),
                                             fields.c_str(), copies.Get(), nullptr)));
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::ContainsRegex(FullDisk::kSentence));
  }
  EXPECT_EQ(found(fresh), all) << "a table gets all answers or none";
}

// ---- Things that happen ------------------------------------------------------------------------

// What a participant, the input, the output or the host does at one row, and what comes of it.
struct Incident {
  const char* name;
  HRESULT result;
  // With kAll each row must have been written in spite of the incident. With kSome rows may be
  // missing, but those that are there have to be right and must not occur twice.
  enum Rows { kAll, kSome } rows;
  // Gets the row at which it happens.
  std::function<void(HostRows*, Answered*, ITrackCancel*, int at)> arrange;
};

class Incidents : public TableTest {};
INSTANTIATE_TEST_SUITE_P(Roads, Incidents, testing::Bool(),
                         [](const auto& info) { return info.param ? "OnThreads" : "RowByRow"; });

TEST_P(Incidents, LoseNoRowAndDoubleNone) {
  constexpr int kCount = 400;
  const Incident incidents[] = {
      {"the host cancels", S_OK, Incident::kSome,
       [](auto*, Answered* answered, ITrackCancel* tracker, int at) {
         // Holds a plain pointer, because the function is stored in the object that it points to.
         // A counted reference would keep that object alive for good.
         answered->on_row = [=] {
           // The row is in `rows` by the time this runs, so a size of at + 1 means that the row
           // with the index `at` has just been written.
           if (answered->rows.size() == static_cast<size_t>(at) + 1) tracker->Cancel();
         };
       }},
      {"the input breaks off", E_ACCESSDENIED, Incident::kSome,
       [](HostRows* rows, auto*, auto*, int) { rows->end = E_ACCESSDENIED; }},
      {"the output refuses a row", E_ACCESSDENIED, Incident::kSome,
       [](auto*, Answered* answered, auto*, int at) { answered->refuse_at = at; }},
      {"the last flush fails", E_ACCESSDENIED, Incident::kAll,
       [](auto*, Answered* answered, auto*, int) { answered->flush = E_ACCESSDENIED; }},
      {"there was nothing to flush", S_OK, Incident::kAll,
       [](auto*, Answered* answered, auto*, int) {
         // A failure code by its sign, which must nevertheless not fail the batch.
         answered->flush = static_cast<HRESULT>(0x80041051);
       }},
      {"a participant cannot be read", E_ACCESSDENIED, Incident::kSome,
       [](auto*, auto*, auto*, int at) {
         Script& script = ScriptedLocator::scripts[u"Streets"];
         script.find = [=, find = script.find](IPropertySet* request) {
           // Rounds to a number that belongs to Streets: 0 gives 1, 50 gives 49 and 99 gives 97.
           // Unlike E_FAIL for a single row, E_ACCESSDENIED has to end the whole batch.
           if (TextOf(request, u"Street") == Format(u"%d", at / 4 * 4 + 1))
             throw StatusError{E_ACCESSDENIED};
           return find(request);
         };
       }},
  };
  DefineAll();
  std::vector<std::string> expected;
  for (int i = 0; i < kCount; ++i) expected.push_back(Expected(i));
  // Kept because an incident may replace the script, and each one has to start from the usual one.
  const auto usual = At(u"Streets").find;
  for (const Incident& incident : incidents) {
    // Rows 0, 50 and 99, so that incidents meet the batch at its start as well as when it is well
    // under way.
    for (const int at : {0, kCount / 8, kCount / 4 - 1}) {
      SCOPED_TRACE(std::string(incident.name) + " at row " + std::to_string(at));
      const auto rows = Addresses(kCount);
      const auto answered = MakeObject<Answered>(MakeFields(kOutput));
      const auto tracker = MakeObject<HostTracker>(nullptr);
      incident.arrange(rows.Get(), answered.Get(), tracker.Get(), at);
      EXPECT_EQ(incident.result, Run(rows, answered, tracker.Get()));
      std::set<std::string> keys;
      for (const std::string& row : answered->rows) {
        const std::string key = row.substr(0, row.find('|'));
        EXPECT_TRUE(keys.insert(key).second) << "twice: " << row;
        // The text up to the first bar is the number of the address, by which the answer of the
        // single request is found.
        EXPECT_EQ(expected[std::stoi(key)], row);
      }
      if (incident.rows == Incident::kAll) EXPECT_EQ(kCount, static_cast<int>(keys.size()));

      At(u"Streets").find = usual;
      const auto next = MakeObject<Answered>(MakeFields(kOutput));
      // A failed or cancelled batch must leave nothing behind: the same composite answers eight
      // more rows completely.
      EXPECT_EQ(S_OK, Run(Addresses(8), next));
      EXPECT_EQ(8u, next->rows.size());
    }
  }
}

TEST_P(TableTest, AFailedRequestLeavesOnlyItsOwnRowUnmatched) {
  DefineAll();
  At(u"Streets").find = [find = At(u"Streets").find](IPropertySet* request) {
    if (TextOf(request, u"Street") == u"1") throw StatusError{E_FAIL};
    return find(request);
  };
  // The participant fails in two ways, with and without `throws`, and the outcome has to be the
  // same.
  for (const bool throws : {false, true}) {
    At(u"Streets").throws = throws;
    const auto answered = MakeObject<Answered>(MakeFields(kOutput));
    EXPECT_EQ(S_OK, Run(Addresses(6), answered));
    // Row 1 is written as unmatched, while 5, which belongs to Streets too, gets its answer. One
    // E_FAIL is therefore no reason to give the participant or the batch up.
    EXPECT_THAT(answered->rows,
                testing::UnorderedElementsAre("0|M|Points|0, Ulm|10.000000 48.000000", "1|U|||",
                                              "2|M|Codes|2, Ulm|10.000000 48.000000", "3|U|||",
                                              "4|M|Points|4, Ulm|10.000000 48.000000",
                                              "5|M|Streets|5, Ulm|8.983153 47.353705"));
  }
}

// As a server that has gone: rows written as unmatched would say that nobody knows the addresses.
TEST_P(TableTest, AParticipantThatFailsForRowAfterRowFailsTheTable) {
  for (const bool is_on_server : {false, true}) {
    DefineAll();
    if (is_on_server) PutOnServer(u"Streets");
    // Here each request to Streets fails, not just one as in the test above. The batch then has to
    // return the failure, and the error text has to name the participant.
    At(u"Streets").status = E_FAIL;
    EXPECT_EQ(E_FAIL, Run(Addresses(400), MakeObject<Answered>(MakeFields(kOutput))));
    EXPECT_THAT(ErrorText(), testing::HasSubstr("The participant Streets has failed"));
    At(u"Streets").status = S_OK;
  }
}

TEST_P(TableTest, ColumnsNamedLikeTheAnswersFieldsGetThese) {
  DefineAll();
  const auto answered = MakeObject<Answered>(MakeFields({{u"match_addr", kFieldText, 100},
                                                         {u"Status", kFieldText, 1},
                                                         {u"Note", kFieldText, 100},
                                                         {u"Shape", kFieldGeometry}}));
  const auto match = [&](const char16_t* columns) {
    answered->rows.clear();
    // These lists are shorter than the match fields or in another order, so place in the list
    // cannot decide which field a column gets. The name does, and match_addr for Match_addr shows
    // that case does not count.
    EXPECT_EQ(S_OK, composite->MatchRowBatch(Addresses(2).Get(), u"Road,Town", answered.Get(),
                                             columns, NewPropertySet().Get(), nullptr));
    return answered->rows;
  };
  // Status is a column of the output but not in the list, so it stays empty, as Note does.
  EXPECT_THAT(
      match(u"match_addr,Shape"),
      testing::UnorderedElementsAre("0, Ulm|||10.000000 48.000000", "1, Ulm|||8.983153 47.353705"));
  // The composite does not know what a note is.
  EXPECT_THAT(
      match(u"Shape,match_addr,Note"),
      testing::UnorderedElementsAre("0, Ulm|||10.000000 48.000000", "1, Ulm|||8.983153 47.353705"));
}

TEST_P(TableTest, AddressesThatNobodyTakesAreWrittenAsUnmatched) {
  // All rows are from Ulm, so the condition keeps each of them from all three participants.
  DefineAll(u"City = 'Bonn'");
  const auto answered = MakeObject<Answered>(MakeFields(kOutput));
  const auto run = [&](const char16_t* address_fields, const char16_t* output_fields) {
    return composite->MatchRowBatch(Addresses(2).Get(), address_fields, answered.Get(),
                                    output_fields,
                                    NewSet({{u"Match_addr", Variant(u"Road")}}).Get(), nullptr);
  };
  const String fields = OutputFields();
  EXPECT_EQ(S_OK, run(u"Road,Town", fields.c_str()));
  EXPECT_THAT(answered->rows, testing::UnorderedElementsAre("0|U|||", "1|U|||"));
  // A field without a name is none, and neither are addresses without a column.
  EXPECT_EQ(kBatchFieldMissing, run(u"Road", (u',' + fields).c_str()));
  EXPECT_EQ(kBatchFieldMissing, run(u",", fields.c_str()));
  // Still the two rows of the first run: a batch with a missing field fails before it writes
  // anything.
  EXPECT_EQ(2u, answered->rows.size());
}

TEST_P(TableTest, ACancelAtAnyMomentLeavesWholeRows) {
  DefineAll();
  std::vector<std::string> expected;
  for (int i = 0; i < 300; ++i) expected.push_back(Expected(i));
  for (int moment = 0; moment < 30; ++moment) {
    const auto answered = MakeObject<Answered>(MakeFields(kOutput));
    const auto tracker = MakeObject<HostTracker>(nullptr);
    std::thread host([&] {
      // The pause grows with the square, from 0 to 29 * 29 * 50 = 42050 microseconds. Most of the
      // moments thus lie close to the start, when the batch is just getting under way.
      std::this_thread::sleep_for(std::chrono::microseconds(moment * moment * 50));
      tracker->Cancel();
    });
    // A cancel is no failure, so the result is S_OK however few rows were written.
    EXPECT_EQ(S_OK, Run(Addresses(300), answered, tracker.Get()));
    host.join();
    std::set<std::string> rows(answered->rows.begin(), answered->rows.end());
    // A set drops doubles, so equal sizes mean that no row was written twice.
    EXPECT_EQ(rows.size(), answered->rows.size());
    for (const std::string& row : rows) EXPECT_EQ(expected[std::stoi(row)], row);
  }
}

// Others have done later rows when the host cancels.
TEST_P(TableTest, ACancelledTableHasEachRowUpToItsLastOne) {
  DefineAll();
  const auto tracker = MakeObject<HostTracker>(nullptr);
  At(u"Streets").find = [find = At(u"Streets").find, &tracker](IPropertySet* request) {
    if (TextOf(request, u"Street") == u"5") {
      // 5 belongs to Streets. While it is held up for 50 ms, other threads can finish rows far
      // behind it, and only then does the cancel come.
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      tracker->Cancel();
    }
    return find(request);
  };
  // A real table takes the rows here, so that the order in which they were stored can be read
  // back.
  const auto output = CreateObject<IRowSink>(kScratchTableClass);
  ASSERT_EQ(S_OK, QueryFor<ITableCreation>(output.Get())->Create(MakeFields(kOutput).Get()));
  EXPECT_EQ(S_OK, composite->MatchRowBatch(
                      Addresses(40'000).Get(), u"Road,Town", output.Get(), OutputFields().c_str(),
                      NewSet({{u"Match_addr", Variant(u"Road")}}).Get(), tracker.Get()));
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, output->GetTable(table.Out()));
  const StringArray numbers = ReadColumn(table.Get(), 0);
  EXPECT_FALSE(numbers.empty());  // a slow row takes all behind it with it
  EXPECT_LT(numbers.size(), 40'000u);
  // Row i must hold the number i. A gap would mean that a later row was kept although one before
  // it never got its answer.
  for (size_t i = 0; i < numbers.size(); ++i) ASSERT_EQ(Format(u"%u", i), numbers[i]);
}

TEST_P(TableTest, EndsWhenTheHostsTrackerThrows) {
  DefineAll();
  const ComPtr<HostRows> rows = Addresses(1);
  // The input never says that it has ended, so nothing but the tracker can end this batch.
  rows->end = E_PENDING;  // more may always come
  const auto tracker = MakeObject<StopAt>(0, [] { throw std::runtime_error("stop"); });
  // The exception must not leave MatchRowBatch or stop at one of its threads. It comes back as
  // E_FAIL.
  EXPECT_EQ(E_FAIL, Run(rows, MakeObject<Answered>(MakeFields(kOutput)), tracker.Get()));
}

// One long table does not stop a server.
TEST_P(TableTest, OtherThreadsUseTheCompositeMeanwhile) {
  constexpr int kCount = 100;
  DefineAll();
  std::multiset<std::string> expected;
  for (int i = 0; i < kCount; ++i) expected.insert(Expected(i));
  const auto rows_of = [](const ComPtr<Answered>& answered) {
    return std::multiset<std::string>(answered->rows.begin(), answered->rows.end());
  };
  // Does everything that another host may do while a table is being matched: single requests, a
  // list of candidates and a whole table of its own. Only changes of settings are refused, since
  // rows of one table would otherwise be matched by different rules.
  const auto other_host = [&] {
    std::multiset<std::string> single;
    for (int i = 0; i < kCount; ++i) single.insert(Expected(i));
    EXPECT_EQ(expected, single);
    ComPtr<IArray> candidates;
    EXPECT_EQ(S_OK, composite->FindCandidates(NewSet({{u"Street", Variant(u"2")}}).Get(),
                                              candidates.Out()));
    EXPECT_EQ(1, CountOf(candidates.Get()));
    const auto answered = MakeObject<Answered>(MakeFields(kOutput));
    EXPECT_EQ(S_OK, Run(Addresses(kCount), answered));
    EXPECT_EQ(expected, rows_of(answered));
    EXPECT_EQ(E_ACCESSDENIED, composite->SetReverseDistance(99));
    EXPECT_THAT(ErrorText(), testing::HasSubstr("is matching a table"));
    EXPECT_EQ(E_ACCESSDENIED, composite->SetAllowedAddressTypes(u"Postal"));
  };
  const auto answered = MakeObject<Answered>(MakeFields(kOutput));
  answered->on_row = [&] {
    // Only at the first row, and joined on the spot: the outer batch stands still inside InsertRow
    // until the other host is done. If it held a lock that the other needs, neither would go on.
    if (answered->rows.size() == 1) std::thread(other_host).join();
  };
  EXPECT_EQ(S_OK, Run(Addresses(kCount), answered));
  EXPECT_EQ(expected, rows_of(answered));
  // The same call was refused during the batch, so the refusal must end with it.
  EXPECT_EQ(S_OK, composite->SetReverseDistance(99));
}

TEST_P(TableTest, ALongRequestDoesNotHoldATableUp) {
  constexpr size_t kCount = 100;
  DefineAll();
  HmEvent begins(/*manual_reset=*/true), is_done(/*manual_reset=*/true);
  At(u"Points").find = [&, find = At(u"Points").find](IPropertySet* request) {
    // 1000 leaves the remainder 0 and so belongs to Points, and it is not one of the table's
    // numbers 0 to 99. Only the single request is held up here.
    if (TextOf(request, u"Street") == u"1000") {
      begins.Set();
      // The request waits until the table is complete. If the table waited for the request in
      // turn, this would time out after a minute and fail instead of hanging.
      EXPECT_EQ(0, HmKernel::Wait(is_done, 60000));
    }
    return find(request);
  };
  const auto answered = MakeObject<Answered>(MakeFields(kOutput));
  std::thread other;
  answered->on_row = [&] {
    if (answered->rows.size() == 1) {
      other = std::thread([&] { Expected(1000); });
      // The table goes on only when the request is known to be inside Points. Otherwise it might
      // be complete before the request has begun.
      HmKernel::Wait(begins, HmKernel::kInfinite);
    }
    if (answered->rows.size() == kCount) is_done.Set();
  };
  EXPECT_EQ(S_OK, Run(Addresses(kCount), answered));
  other.join();
}

// A participant that is a composite itself runs its threads within those of the outer one.
TEST_P(TableTest, CompositesWithinCompositesFailAndRecoverAsOne) {
  constexpr int kCount = 300;
  // Inner is a composite of Points and Streets, and the outer one asks it as a single participant
  // beside Codes. Its address is called Match_addr already, so only Codes needs an alias in the
  // outer definition.
  const ComPtr<IPropertySet> inner = Definition({u"Points", u"Streets"});
  for (const char16_t* key : {u"CL.Points.OutputAlias", u"CL.Streets.OutputAlias"}) {
    inner->SetProperty(key, StringArrayToSafeArray({u"House, Match_addr"}));
  }
  Store(u"Inner", inner.Get());
  const ComPtr<IPropertySet> outer = Definition({u"Inner", u"Codes"});
  outer->SetProperty(u"CL.Inner.Input", StringArrayToSafeArray({u"Street", u"City"}));
  outer->SetProperty(u"CL.Codes.OutputAlias", StringArrayToSafeArray({u"House, Match_addr"}));
  Use(outer.Get());
  std::multiset<std::string> expected;
  for (int i = 0; i < kCount; ++i) expected.insert(Expected(i));
  // The name of the participant shows the way through both composites.
  EXPECT_EQ(Expected(1), "1|M|Inner.Streets|1, Ulm|8.983153 47.353705");

  // A good run follows the failed one, to show that neither the inner nor the outer composite
  // keeps the failure.
  for (const HRESULT status : {S_OK, E_ACCESSDENIED, S_OK}) {
    At(u"Streets").status = status;
    const auto answered = MakeObject<Answered>(MakeFields(kOutput));
    EXPECT_EQ(status, Run(Addresses(kCount), answered));
    if (Failed(status)) {
      // The text names the participant that really failed, and says so once, though the failure
      // has passed through two composites.
      EXPECT_EQ(ErrorText(),
                "The participant Streets has failed: Not allowed, or locked by another program.");
      continue;
    }
    EXPECT_EQ(expected, std::multiset<std::string>(answered->rows.begin(), answered->rows.end()));
  }
}

// The host can cancel meanwhile.
TEST_P(TableTest, ASlowOutputHoldsTheInputBack) {
  if (!GetParam()) return;
  DefineAll(u"City = 'Bonn'");  // nobody takes the rows
  const auto rows = Addresses(60'000);
  const auto answered = MakeObject<Answered>(MakeFields(kOutput));
  const auto tracker = MakeObject<HostTracker>(nullptr);
  answered->on_row = [&] {
    if (answered->rows.size() == 1) {
      // Waits until the input has stood still for 300 ms while the first row is held here. What
      // has been read by then is all that the batch takes in ahead of a slow output.
      for (size_t read = 0; read != rows->next;) {
        read = rows->next;
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
      }
      // At most 1000 of 60000 rows, so the memory that a batch needs does not grow with the length
      // of its input.
      EXPECT_LE(rows->next, 1'000u);
      tracker->Cancel();
    }
    // Keeps the output slow for the rows that still come after the cancel.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  EXPECT_EQ(S_OK, Run(rows, answered, tracker.Get()));
  // The cancel has to stop the reading too, before the input is at its end.
  EXPECT_LT(rows->next, 60'000u);
}

}  // namespace

}  // namespace Vrel
