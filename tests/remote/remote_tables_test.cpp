// Tables of addresses that a web service matches, row by row, into a real GeoPackage.
#include <atomic>

#include "full_disk.h"
#include "locators/batch/host_rows.h"
#include "platform/com/failure.h"
#include "platform/data/store_fixture.h"
#include "platform/progress/host_tracker.h"
#include "remote_test.h"
#include "stop_at.h"

namespace Vrel {

namespace {

// Numbers run from 0 to 499, so the remainders 0 and 1 by 3 come up 167 times each and 2 comes up
// 166 times; the progress test counts on this.
constexpr int32_t kCount = 500;
// Matched to the locator's address fields by position: the empty second entry leaves that field
// without a column, and Town falls to the third.
constexpr const char16_t* kColumns = u"Road,,Town";
constexpr const char16_t* kAnswers = u"Status,Match_addr,Shape";

class RemoteTables : public testing::TestWithParam<Service> {
 protected:
  // Of the roads "0 Elm St", "1 Elm St" …, every third is found, found twice, unknown.
  static std::string Find(int number) {
    const std::string label = std::to_string(number) + " ELM ST";
    // Remainder 0 gives one place, 1 gives two equal ones, 2 gives none: row 3 is matched, row 4
    // tied, row 5 unmatched. The places point into `label`, which lives until FoundBy has built
    // the text.
    std::vector<Place> places(number % 3 == 2 ? 0 : number % 3 + 1,
                              Place{label.c_str(), 10 + number / 1000.0, 48});
    return HttpServer::Answer(200, FoundBy(GetParam(), places));
  }
  static std::string StatusOf(int32_t number) { return std::string(1, "MTU"[number % 3]); }

  void SetUp() override {
    ASSERT_EQ(S_OK, CreateWorkspaceFile((web_.folder / u"work.gpkg").c_str()));
    store_ = OpenStreetFile(web_.folder / u"work.gpkg");
    input_ = NewTable(u"Addresses", {{u"Id", kFieldIdentifier},
                                     {u"Number", kFieldInt32},
                                     {u"Road", kFieldText, 40},
                                     {u"Town", kFieldText, 40},
                                     {u"Status", kFieldText, 1}});
    ComPtr<ICursor> cursor;
    ASSERT_EQ(S_OK, input_->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    for (int32_t i = 0; i < kCount; ++i) {
      // Status is left without a value, so a test can see later which rows were written to.
      ASSERT_EQ(S_OK, Insert(cursor.Get(), input_.Get(), {i, Road(i), u"Ulm"}, 1));
    }
    ASSERT_EQ(S_OK, cursor->Flush());
    const auto locator = web_.OpenService(GetParam());
    geocoding_ = locator.As<IAddressGeocoding>();
    batches_ = locator.As<IBatchGeocoding>();
  }
  static String Road(int32_t number) { return Format(u"%d Elm St", number); }

  ComPtr<ITable> NewTable(const char16_t* name, std::initializer_list<FieldRow> fields) {
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, store_->CreateTable(name, MakeFields(fields).Get(), nullptr, nullptr, nullptr,
                                        table.Out()));
    return table;
  }
  ComPtr<ITable> NewAnswers() {
    return NewTable(Format(u"Answers%d", ++tables_).c_str(), {{u"Id", kFieldIdentifier},
                                                              {u"Number", kFieldInt32},
                                                              {u"Status", kFieldText, 1},
                                                              {u"Match_addr", kFieldText, 40},
                                                              {u"Shape", kFieldGeometry}});
  }
  // The null filter leaves no row out. The request copies Number into the output, without which
  // ExpectAnswers could not tell the rows apart.
  HRESULT Match(ITable* output, ITrackCancel* tracker = nullptr) {
    return geocoding_->MatchTable(input_.Get(), kColumns, nullptr, output, kAnswers,
                                  NewRequest({{u"Number", u"Number"}}).Get(), tracker);
  }
  // The rows in their order, each "number status address".
  static void ExpectAnswers(ITable* output, int32_t count, int32_t answered = kCount) {
    const StringArray numbers = ReadColumn(output, FindField(output, u"Number"));
    const StringArray statuses = ReadColumn(output, FindField(output, u"Status"));
    const StringArray addresses = ReadColumn(output, FindField(output, u"Match_addr"));
    ASSERT_EQ(static_cast<size_t>(count), numbers.size());
    for (int32_t i = 0; i < count; ++i) {
      // Rows from `answered` on must be unmatched whatever their number: with 300, row 300 would
      // be M by its remainder but has to be U with an empty address.
      const std::string status = i < answered ? StatusOf(i) : "U";
      EXPECT_EQ(ToWide(std::to_string(i)), numbers[i]);
      EXPECT_EQ(ToWide(status), statuses[i]) << i;
      EXPECT_EQ(status == "U" ? String() : Format(u"%d ELM ST", i), addresses[i]) << i;
    }
  }

  // Row numbers end at 499, so the start value gives no row the bad answer. This and `bad_answer_`
  // are declared before `web_` so that they outlive the server whose handler reads them.
  std::atomic<int> bad_from_ = kCount;  // the first row that gets the bad answer
  std::string bad_answer_;
  RemoteLocators web_{[this](const std::string& path) {
    // The search for a digit starts at the first '=', because the credential in a Tarnwell path
    // holds a digit too. From "queryStr=Ulm499+Elm+St" atoi reads 499 and stops at the plus sign.
    const int number = std::atoi(path.c_str() + path.find_first_of("0123456789", path.find('=')));
    return number < bad_from_ ? Find(number) : bad_answer_;
  }};
  ComPtr<ITableStore> store_;
  ComPtr<ITable> input_;
  ComPtr<IAddressGeocoding> geocoding_;
  ComPtr<IBatchGeocoding> batches_;
  int tables_ = 0;
};

INSTANTIATE_TEST_SUITE_P(Of, RemoteTables, testing::Values(Service::kNAVTEQ, Service::kTarnwell),
                         [](const auto& info) { return NameOf(info.param); });

TEST_P(RemoteTables, GetTheAnswersOfSingleRequests) {
  const auto progress = MakeObject<HostProgress>(nullptr);
  const auto tracker = MakeObject<HostTracker>(progress.As<IStepProgressor>().Get());
  const auto output = NewAnswers();
  ASSERT_EQ(S_OK, Match(output.Get(), tracker.Get()));
  ExpectAnswers(output.Get(), kCount);
  const ProgressState state = progress->State();
  EXPECT_EQ(kCount, state.row_count);
  EXPECT_EQ(167, state.matched);
  EXPECT_EQ(167, state.tied);
  EXPECT_EQ(166, state.unmatched);
  EXPECT_EQ(1u, web_.server.ConnectionCount());
  // The last request is that of row 499. One service takes the town as a parameter of its own, the
  // other takes one text with the town set straight before the road.
  EXPECT_EQ(GetParam() == Service::kNAVTEQ ? "/find.xml?searchText=499+Elm+St&City=Ulm&token=s3cret"
                                           : "/s3cret/single?queryStr=Ulm499+Elm+St",
            web_.LastPath());

  // Into its own rows, and into those of another table with the same numbers.
  ASSERT_EQ(S_OK, geocoding_->MatchTable(input_.Get(), kColumns, u"Number < 3", input_.Get(),
                                         u"Status", NewPropertySet().Get(), nullptr));
  // Reads one row past the filter: row 3 would be M if it were matched, so its empty Status shows
  // that the filter held.
  EXPECT_EQ((StringArray{u"M", u"T", u"U", u""}),
            ReadColumn(input_.Get(), FindField(input_.Get(), u"Status"), u"Number < 4"));
  const auto keyed = NewAnswers();
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, keyed->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  for (const int32_t number : {0, 1, 2}) {
    ASSERT_EQ(S_OK, Insert(cursor.Get(), keyed.Get(), {number}, 1));
  }
  ASSERT_EQ(S_OK, cursor->Flush());
  // Rows are paired by Number on both sides. The table must still hold three rows afterwards;
  // appended answers would make six.
  ASSERT_EQ(S_OK, batches_->MatchRecordBatch(input_.Get(), kColumns, u"Number", keyed.Get(),
                                             kAnswers, u"Number", u"Number < 3", nullptr));
  ExpectAnswers(keyed.Get(), 3);

  // Columns with other names take the match fields in their order.
  const auto named = NewTable(
      u"Named",
      {{u"Id", kFieldIdentifier}, {u"How_well", kFieldDouble}, {u"Where", kFieldText, 40}});
  ASSERT_EQ(S_OK, geocoding_->MatchTable(input_.Get(), kColumns, u"Number = 3", named.Get(),
                                         u"How_well,Where", NewPropertySet().Get(), nullptr));
  EXPECT_EQ(StringArray{u"100"}, ReadColumn(named.Get(), 1));
  EXPECT_EQ(StringArray{u"3 ELM ST"}, ReadColumn(named.Get(), 2));
}

TEST_P(RemoteTables, KeepWhatIsDoneWhenTheHostStops) {
  const auto output = NewAnswers();
  // A stop by the host is no failure: the call returns S_OK, and rows 0 to 99 stay in the output.
  EXPECT_EQ(S_OK, Match(output.Get(), MakeObject<StopAt>(99).Get()));
  ExpectAnswers(output.Get(), 100);
}

// Whenever the tracker is asked while the server is silent, the locator must be free.
TEST_P(RemoteTables, LetTheHostsTrackerAskTheSameLocator) {
  // Row 0 keeps its good answer, because the tracker asks for "0 Elm St" in the middle of the run.
  bad_from_ = 1;
  // The member is replaced so that Match and the callback use the same locator, with a timeout
  // that keeps the wait short.
  geocoding_ = web_.OpenService(GetParam(), /*seconds=*/2).As<IAddressGeocoding>();
  ComPtr<IPropertySet> match;
  const auto tracker = MakeObject<StopAt>(1, [&] {
    const auto request = NewRequest({{u"Address", u"0 Elm St"}, {u"City", u"Ulm"}});
    EXPECT_EQ(S_OK, geocoding_->GeocodeAddress(request.Get(), match.Out()));
  });
  EXPECT_EQ(S_OK, Match(NewAnswers().Get(), tracker.Get()));
  // Set in the callback alone, so this also proves that the tracker was asked during the run.
  ASSERT_TRUE(match);
  EXPECT_EQ(u"0 ELM ST", TextOf(match.Get(), u"Match_addr"));
}

TEST_P(RemoteTables, GoOnWithoutTheService) {
  bad_from_ = 300;
  for (const std::string& answer :
       {HttpServer::Answer(503, "<html><body>Sorry</body></html>"), std::string("x")}) {
    bad_answer_ = answer;
    const auto output = NewAnswers();
    // Neither an error page nor text that is no HTTP ends the run: all 500 rows are written, those
    // from 300 on as unmatched.
    EXPECT_EQ(S_OK, Match(output.Get()));
    ExpectAnswers(output.Get(), kCount, 300);
  }
}

TEST_P(RemoteTables, ResultsWithoutAPlaceAreNoMatch) {
  const Place nowhere = {"nowhere", 1, 1}, there = {"there", 1, 1, "0.9"};
  const std::string tag = GetParam() == Service::kNAVTEQ ? "<Longitude>" : "<longitude>";
  const std::string end = GetParam() == Service::kNAVTEQ ? "</Result>" : "</result>";
  bad_from_ = 0;
  for (const bool has_other : {false, true}) {
    std::string answer =
        FoundBy(GetParam(), has_other ? std::vector{nowhere, there} : std::vector{nowhere});
    // Changes the first result alone: its longitude becomes "unknown 1.000000", which does not
    // start with a number.
    answer.insert(answer.find(tag) + tag.size(), "unknown ");
    // A Shape element sent by the service must not be taken for the missing position.
    answer.insert(answer.find(end), "<Shape>POINT (1 1)</Shape>");
    bad_answer_ = HttpServer::Answer(200, answer);
    const auto output = NewAnswers();
    ASSERT_EQ(S_OK, Match(output.Get()));
    const auto column = [&](const char16_t* name) {
      return ReadColumn(output.Get(), FindField(output.Get(), name));
    };
    // Alone, the first result still gives its address, but with Status U. Next to a usable one it
    // drops out, although its relevance of 1.0 is above the other's 0.9, and it causes no tie.
    EXPECT_EQ(StringArray(kCount, has_other ? u"there" : u"nowhere"), column(u"Match_addr"));
    EXPECT_EQ(StringArray(kCount, has_other ? u"M" : u"U"), column(u"Status"));
  }
}

TEST_P(RemoteTables, EndWithTheFirstFailure) {
  // Matches into the same table again, now with good answers. Were the seven rows before the bad
  // answer still there, the count would be 507 and not 500.
  const auto expect_nothing_left = [&](ITable* output) {
    VARIANT_BOOL is_editing = VARIANT_TRUE;
    const auto session = store_.As<IEditSession>();
    EXPECT_TRUE(session && session->IsEditing(&is_editing) == S_OK && !is_editing);
    bad_from_ = kCount;
    EXPECT_EQ(S_OK, Match(output));
    ExpectAnswers(output, kCount);
  };
  // A result without what the service always gives.
  std::string wrong = FoundBy(GetParam(), {{"a", 1, 1}});
  const std::string name = GetParam() == Service::kNAVTEQ ? "Relevance>" : "cityname>";
  // The first call renames the opening tag and the second the closing one, so the XML stays well
  // formed and just lacks the element.
  wrong.replace(wrong.find(name), name.size(), "wrong>");
  wrong.replace(wrong.find(name), name.size(), "wrong>");
  bad_answer_ = HttpServer::Answer(200, wrong);
  bad_from_ = 7;
  const auto output = NewAnswers();
  // An answer that arrives without a required element ends the run, unlike a service that is down,
  // which leaves rows unmatched.
  EXPECT_EQ(E_FAIL, Match(output.Get()));
  expect_nothing_left(output.Get());

  const auto full = NewAnswers();
  {
    // The limit is 4096 bytes above the present size, too little for 500 rows. `disk` must go at
    // the end of the block, since the next run needs the room.
    const FullDisk disk(std::filesystem::file_size(web_.folder.Native() + "/work.gpkg") + 4096);
    EXPECT_TRUE(Failed(Match(full.Get())));
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::ContainsRegex(FullDisk::kSentence));
  }
  expect_nothing_left(full.Get());

  // Rows of a host that end with a failure are no short table.
  for (const HRESULT end : {S_FALSE, E_ACCESSDENIED}) {
    std::vector<HostRows::Row> lines;
    for (int32_t i = 0; i < 3; ++i) lines.push_back({i, Road(i)});
    const auto rows = MakeObject<HostRows>(
        MakeFields({{u"Number", kFieldInt32}, {u"Line", kFieldText, 80}}), std::move(lines));
    // S_FALSE is the plain end of the rows and gives S_OK; the other code must come back
    // unchanged, so that a broken source is not taken for a complete one.
    rows->end = end;
    const auto sink = CreateObject<IRowSink>(kScratchTableClass);
    ComPtr<IFields> fields;
    output->get_Fields(fields.Out());
    ASSERT_EQ(S_OK, QueryFor<ITableCreation>(sink.Get())->Create(fields.Get()));
    EXPECT_EQ(end == S_FALSE ? S_OK : end,
              batches_->MatchRowBatch(rows.Get(), u",,,,,,,,Line", sink.Get(), kAnswers,
                                      NewRequest({{u"Number", u"Number"}}).Get(), nullptr));
    ComPtr<ITable> table;
    ASSERT_EQ(S_OK, sink->GetTable(table.Out()));
    if (end == S_FALSE) ExpectAnswers(table.Get(), 3);
  }
}

}  // namespace

}  // namespace Vrel
