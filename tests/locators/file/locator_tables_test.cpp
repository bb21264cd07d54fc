// Tables of addresses that a file-based locator matches, or takes apart.
#include <chrono>
#include <filesystem>
#include <map>
#include <random>
#include <thread>

#include "full_disk.h"
#include "in_child.h"
#include "interfaces/locators/simple_standardization.h"
#include "locators/batch/batch_locate_info.h"
#include "locators/batch/host_rows.h"
#include "locators/file/file_locator_test.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"
#include "platform/data/store_fixture.h"
#include "platform/progress/host_tracker.h"
#include "stop_at.h"
#include "suggest/completer.h"
#include "workspaces/folder/suggestion_words.h"

namespace Vrel {

namespace {

using Rows = std::vector<std::string>;

// The names stand for the inputs by position, so the four empty ones say that these inputs have no
// column.
constexpr const char16_t* kLineOnly = u",,,,Line";  // the fifth input of the locator
constexpr const char16_t* kAnswers = u"Status,Score,Match_addr,Ref_ID,Shape";

// Each test gets a street table, a locator built from it and opened once, and a separate file for
// the tables to be matched. The helpers all work on that one locator, so threads, settings and
// presorting stay in force until a test changes them or puts another locator in its place.
class LocatorTables : public FileLocatorTest {
 protected:
  // Two streets OAK ST have the same numbers.
  void SetUp() override {
    std::vector<Street> streets(std::begin(kStreets), std::end(kStreets));
    // They differ only in their longitude, so a number on Oak St has two equally good places and
    // is tied.
    for (const double x : {-72.60, -72.61}) {
      streets.push_back({u"OAK ST", u"", u"OAK", u"ST", 2, 98, 0, 0, {x, 42.10, x, 42.11}});
    }
    CreateStreetTable(folder / u"town.gpkg", u"Streets", streets);
    AddStreets();
    ASSERT_EQ(S_OK, CreateWorkspaceFile((folder / u"work.gpkg").c_str()));
    store_ = OpenStreetFile(folder / u"work.gpkg");
    locator_ = Open();
  }

  template <class I = IBatchGeocoding2>
  ComPtr<I> Locator() {
    return locator_.As<I>();
  }
  void UseThreads(int32_t count) {
    EXPECT_EQ(S_OK, Locator<ILocatorPerformancePropertiesImpl>()->SetNumThreads(count));
  }

  // Rows are matched in the order of their streets from now on, fifty at a time.
  void Presort() {
    // The properties are fetched, changed and set again, so the settings that are not named here
    // keep their values.
    ComPtr<IPropertySet> properties;
    ASSERT_EQ(S_OK, Locator<ILocatorImpl>()->GetProperties(properties.Out()));
    properties->SetProperty(u"BatchPresortInputs", Variant(u"Street"));
    properties->SetProperty(u"BatchPresortCacheSize", Variant(50));
    ASSERT_EQ(S_OK, Locator<ILocatorImpl>()->SetProperties(properties.Get()));
  }

  // The order of the fields matters to callers, since ReadColumn and RowsOf go by position.
  ComPtr<ITable> CreateTable(const char16_t* name, std::initializer_list<FieldRow> fields) {
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, store_->CreateTable(name, MakeFields(fields).Get(), nullptr, nullptr, nullptr,
                                        table.Out()));
    return table;
  }
  // Every fourth line is found, found twice, a crossing, unknown.
  static String LineOf(int32_t number) {
    // Even house numbers from 100 to 198. The remainder is taken before the sum, so row 4 gets 108
    // and row 50 gets 100 again.
    const int32_t house = 100 + number * 2 % 100;
    switch (number % 4) {
      case 0:
        return Format(u"%d N Main St, Springfield", house);
      case 1:
        // Runs from 2 to 90 and so stays within the numbers 2 to 98 of both Oak streets: row 1
        // gets 4.
        return Format(u"%d Oak St", 2 + number * 2 % 90);
      case 2:
        return u"Main St & Elm St";
      default:
        return Format(u"%d Nowhere Rd", house);
    }
  }
  ComPtr<ITable> CreateAddresses(int32_t count) {
    const ComPtr<ITable> table = CreateTable(u"Addresses", {{u"Id", kFieldIdentifier},
                                                            {u"Number", kFieldInt32},
                                                            {u"Line", kFieldText, 80},
                                                            {u"Status", kFieldText, 1},
                                                            {u"Match_addr", kFieldText, 80}});
    ComPtr<ICursor> cursor;
    EXPECT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    for (int32_t i = 0; i < count; ++i) {
      // Values go in from column 1 on, which leaves the identifier to the table. The "?" and
      // "mine" are marks that show later whether a run has written to a cell.
      EXPECT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {i, LineOf(i), u"?", u"mine"}, 1));
    }
    EXPECT_EQ(S_OK, cursor->Flush());
    return table;
  }
  ComPtr<ITable> CreateAnswers(const char16_t* name) {
    return CreateTable(name, {{u"Id", kFieldIdentifier},
                              {u"Number", kFieldInt32},
                              {u"Status", kFieldText, 1},
                              {u"Score", kFieldDouble},
                              {u"Match_addr", kFieldText, 80},
                              {u"Ref_ID", kFieldInt32},
                              {u"Shape", kFieldGeometry}});
  }
  // All values but the identifier, the rows in the order of their numbers.
  static Rows RowsOf(ITable* table) {
    // Sorting by number lets tables be compared whatever the order of their rows. A test that
    // cares for the order reads the column itself.
    std::map<int32_t, std::string> rows;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ComPtr<IFields> fields;
    int32_t count = 0;
    EXPECT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
    EXPECT_EQ(S_OK, cursor->GetFields(fields.Out()));
    EXPECT_EQ(S_OK, fields->GetCount(&count));
    const int32_t number = FindField(table, u"Number");
    while (cursor->NextRow(row.Out()) == S_OK) {
      std::string text;
      Variant value;
      // Starts behind the identifier, which differs between tables with the same answers.
      for (int32_t i = 1; i < count; ++i) {
        EXPECT_EQ(S_OK, row->GetValue(i, value.Out()));
        double x = 0, y = 0;
        if (const ComPtr<IPoint> point = ObjectOf<IPoint>(value)) {
          point->GetXY(&x, &y);
          // Six decimals hide the small differences that come from converting coordinates.
          value = Format(u"(%.6f %.6f)", x, y);
        }
        text += ToUtf8(ToText(value)) + "|";
      }
      row->GetValue(number, value.Out());
      // A number that occurs twice is reported here, so a row written by two threads cannot go
      // unnoticed.
      EXPECT_TRUE(rows.emplace(value.Get().lVal, text).second) << text;
    }
    Rows all;
    for (auto& [key, text] : rows) all.push_back(std::move(text));
    return all;
  }
  // Carries each row's number over to its answer, by which RowsOf brings the two together again.
  static ComPtr<IPropertySet> CopyNumber() { return NewRequest({{u"Number", u"Number"}}); }

  HRESULT Match(ITable* input, ITable* output, ITrackCancel* tracker = nullptr,
                IPropertySet* options = nullptr, const char16_t* address_fields = kLineOnly) {
    return Locator()->MatchTable2(input, address_fields, options, nullptr, output, kAnswers,
                                  CopyNumber().Get(), tracker);
  }

  ComPtr<ITableStore> store_;
  ComPtr<ILocator> locator_;
};

TEST_F(LocatorTables, GiveTheSameRowsOnAnyNumberOfThreads) {
  constexpr int32_t kCount = 202;
  const ComPtr<ITable> input = CreateAddresses(kCount);
  // The run on one thread is the reference. The first rows are checked by hand below, and the
  // later runs only have to equal it.
  UseThreads(1);
  const ComPtr<ITable> expected = CreateAnswers(u"Expected");
  ASSERT_EQ(S_OK, Match(input.Get(), expected.Get()));
  const Rows rows = RowsOf(expected.Get());
  ASSERT_EQ(size_t{kCount}, rows.size());
  EXPECT_EQ("0|M|100|100 N MAIN ST, Springfield, MA 01101|-1|(-72.589800 42.100090)|", rows[0]);
  EXPECT_EQ(0u, rows[1].find("1|T|100|4 OAK ST"));
  EXPECT_EQ(0u, rows[2].find("2|M|"));
  EXPECT_EQ("3|U||||", rows[3].substr(0, 4) + "|||");

  for (const bool presorts : {false, true}) {
    // The setting is not taken back, so the host's rows at the end are matched with it as well.
    if (presorts) Presort();
    const auto progress = MakeObject<HostProgress>(nullptr);
    const auto tracker = MakeObject<HostTracker>(progress.As<IStepProgressor>().Get());
    UseThreads(4);
    const ComPtr<ITable> output = CreateAnswers(presorts ? u"Sorted" : u"Threads");
    // A whole address may also stand in the first field, by which the rows are sorted.
    ASSERT_EQ(S_OK, Match(input.Get(), output.Get(), tracker.Get(), nullptr,
                          presorts ? u"Line" : kLineOnly));
    EXPECT_EQ(rows, RowsOf(output.Get()));
    EXPECT_EQ(ReadColumn(input.Get(), 1), ReadColumn(output.Get(), 1));  // in the same order
    const ProgressState state = progress->State();
    EXPECT_EQ(kCount, state.row_count);
    // Of the rows 0 to 201, 51 have remainder 0, 51 have 1, 50 have 2 and 50 have 3. Addresses and
    // crossings give 51 + 50 = 101 matches, the Oak streets 51 ties and the unknown road 50
    // misses.
    EXPECT_EQ(101, state.matched);
    EXPECT_EQ(51, state.tied);
    EXPECT_EQ(50, state.unmatched);
  }

  // The rows of a host, which shows them all in one object.
  std::vector<HostRows::Row> lines;
  // The cursor recycles its row object by default, so a thread or a cache that keeps a row has to
  // copy it before the next one is read.
  for (int32_t i = 0; i < kCount; ++i) lines.push_back({i, LineOf(i)});
  const auto sink = CreateObject<IRowSink>(kScratchTableClass);
  ASSERT_EQ(S_OK, QueryFor<ITableCreation>(sink.Get())
                      ->Create([&] {
                        ComPtr<IFields> fields;
                        // The scratch table takes the columns of the reference table, so its rows
                        // can be compared text for text.
                        expected->get_Fields(fields.Out());
                        return fields;
                      }()
                                   .Get()));
  const auto host_rows = MakeObject<HostRows>(
      MakeFields({{u"Number", kFieldInt32}, {u"Line", kFieldText, 80}}), std::move(lines));
  ASSERT_EQ(S_OK, Locator()->MatchRowBatch(host_rows.Get(), kLineOnly, sink.Get(), kAnswers,
                                           CopyNumber().Get(), nullptr));
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, sink->GetTable(table.Out()));
  EXPECT_EQ(rows, RowsOf(table.Get()));
}

// Each thread reads the definition, where two systems are named.
TEST_F(LocatorTables, HavePlacesInTheCoordinatesOfTheOutput) {
  AddStreets(u"Meters", [](String* definition) {
    const size_t reverse = definition->find(u"<reverse_geocoding>");
    // The part for reverse geocoding is cut off first, because each part is given another system
    // and the first replacement would otherwise change both.
    String behind = definition->substr(reverse);
    definition->erase(reverse);
    ReplaceAll(definition, u"type=\"geometry\"",
               u"type=\"geometry\" spatial_ref_string=\"EPSG:3857\"");
    ReplaceAll(&behind, u"type=\"geometry\"",
               u"type=\"geometry\" spatial_ref_string=\"EPSG:4326\"");
    *definition += behind;
  });
  const ComPtr<ITable> input = CreateAddresses(400), output = CreateAnswers(u"Answers");
  // The reference run still uses the locator in degrees, before locator_ is replaced.
  ASSERT_EQ(S_OK, Match(input.Get(), output.Get()));
  locator_ = Open(u"Meters");
  UseThreads(4);
  const ComPtr<ITable> projected = CreateAnswers(u"Projected");  // the column is in degrees
  ASSERT_EQ(S_OK, Match(input.Get(), projected.Get()));
  // Places found in metres must be turned back into the degrees of the column, and agree to six
  // decimals.
  EXPECT_EQ(RowsOf(output.Get()), RowsOf(projected.Get()));
}

TEST_F(LocatorTables, TakeAnswersInTheirOwnRows) {
  const ComPtr<ITable> input = CreateAddresses(8);
  for (const int32_t threads : {1, 4}) {
    UseThreads(threads);
    // A field that is not listed stays the host's.
    ASSERT_EQ(S_OK,
              Locator()->MatchTable2(input.Get(), kLineOnly, nullptr, u"Number < 4", input.Get(),
                                     u"Status", NewPropertySet().Get(), nullptr));
    const Rows rows = RowsOf(input.Get());
    EXPECT_EQ("0|100 N Main St, Springfield|M|mine|", rows[0]);
    EXPECT_EQ("1|4 Oak St|T|mine|", rows[1]);
    // Row 4 lies outside the condition, so its "?" is left in place.
    EXPECT_EQ("4|108 N Main St, Springfield|?|mine|", rows[4]);
  }
  // Into the rows of another table with the same numbers.
  const ComPtr<ITable> output = CreateAnswers(u"Answers");
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, output->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  // The order differs from that of the input, so answers must find their rows by number and not by
  // position. Number 99 has no partner in the input.
  for (const int32_t number : {2, 1, 0, 99}) {
    ASSERT_EQ(S_OK, Insert(cursor.Get(), output.Get(), {number, u"?"}, 1));
  }
  ASSERT_EQ(S_OK, cursor->Flush());
  const auto match = [&](const char16_t* where) {
    return Locator()->MatchRecordBatch(input.Get(), kLineOnly, u"Number", output.Get(),
                                       u"Status,Match_addr", u"Number", where, nullptr);
  };
  ASSERT_EQ(S_OK, match(u"Number < 3"));
  const Rows rows = RowsOf(output.Get());
  ASSERT_EQ(4u, rows.size());
  // Score is not among the listed fields, so it stays empty between the status and the address.
  EXPECT_EQ(0u, rows[0].find("0|M||100 N MAIN ST"));
  EXPECT_EQ(0u, rows[1].find("1|T||4 OAK ST"));
  // Sorted by number, 99 is the fourth row. It still has the mark it was inserted with.
  EXPECT_EQ(0u, rows[3].find("99|?|"));
  EXPECT_EQ(E_FAIL, match(u"Number = 5"));  // no row waits for it
}

TEST_F(LocatorTables, ObeySettingsAndCategories) {
  const ComPtr<ITable> input =
      CreateTable(u"Addresses",
                  {{u"Id", kFieldIdentifier}, {u"Number", kFieldInt32}, {u"Line", kFieldText, 80}});
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, input->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  for (int32_t i = 0; i < 40; ++i) {
    ASSERT_EQ(S_OK, Insert(cursor.Get(), input.Get(), {i, u"120 Mian Street"}, 1));  // 76
  }
  ASSERT_EQ(S_OK, cursor->Flush());
  UseThreads(4);
  int runs = 0;
  const auto statuses = [&](IPropertySet* options) {
    // A new table for each run, so a status can only come from the settings of that run.
    const ComPtr<ITable> output = CreateAnswers(Format(u"Run%d", ++runs).c_str());
    EXPECT_EQ(S_OK, Match(input.Get(), output.Get(), nullptr, options));
    std::string all;
    // One letter per row. A thread that worked with other settings than the rest would show up as
    // a wrong letter among the 40.
    for (const String& status : ReadColumn(output.Get(), 2)) all += ToUtf8(status);
    return all;
  };
  const std::string matched(40, 'M'), unmatched(40, 'U');
  EXPECT_EQ(matched, statuses(nullptr));
  const auto settings = Locator<IGeocodingProperties2>();
  // The misspelt line scores 76, so it fails a minimum of 80 and passes one of 70.
  ASSERT_EQ(S_OK, settings->SetMinimumMatchScore(80));
  EXPECT_EQ(unmatched, statuses(nullptr));
  ASSERT_EQ(S_OK, settings->SetMinimumMatchScore(70));
  EXPECT_EQ(matched, statuses(NewRequest({{u"category", u"Address"}}).Get()));

  // Each row tells how long it took, found or not.
  AddStreets(u"Timed", [](String* definition) {
    definition->insert(definition->find(u"</properties>"),
                       u"<prop name=\"ShowElapsedTime\">true</prop>");
  });
  // At 70 every row is found and at 80 none is, and both must have a time in each row.
  for (const int32_t score : {70, 80}) {
    locator_ = Open(u"Timed");
    ASSERT_EQ(S_OK, Locator<IGeocodingProperties2>()->SetMinimumMatchScore(score));
    const ComPtr<ITable> times = CreateTable(
        Format(u"Times%d", score).c_str(),
        {{u"Id", kFieldIdentifier}, {u"Number", kFieldInt32}, {u"Match_time", kFieldDouble}});
    ASSERT_EQ(S_OK, Locator()->MatchTable2(input.Get(), kLineOnly, nullptr, nullptr, times.Get(),
                                           u"Match_time", CopyNumber().Get(), nullptr));
    EXPECT_THAT(ReadColumn(times.Get(), 2), testing::Each(testing::Not(String())));
  }
}

TEST_F(LocatorTables, EndWithTheFirstFailure) {
  const ComPtr<ITable> output = CreateAnswers(u"Answers");
  for (const int32_t threads : {1, 4}) {
    UseThreads(threads);
    std::vector<HostRows::Row> lines;
    for (int32_t i = 0; i < 30; ++i) lines.push_back({i, LineOf(i)});
    const auto rows = MakeObject<HostRows>(
        MakeFields({{u"Number", kFieldInt32}, {u"Line", kFieldText, 80}}), std::move(lines));
    // The host fails only after it has given its 30 rows, and the batch has to pass on exactly
    // this code.
    rows->end = E_ACCESSDENIED;
    const auto sink = CreateObject<IRowSink>(kScratchTableClass);
    ComPtr<IFields> fields;
    output->get_Fields(fields.Out());
    ASSERT_EQ(S_OK, QueryFor<ITableCreation>(sink.Get())->Create(fields.Get()));
    EXPECT_EQ(E_ACCESSDENIED, Locator()->MatchRowBatch(rows.Get(), kLineOnly, sink.Get(), kAnswers,
                                                       CopyNumber().Get(), nullptr));
    // Once one thread has heard the failure, no other thread may ask the host for another row.
    EXPECT_EQ(0, rows->questions_after_end);
  }
  // Nothing stays of a run that the disk had no room for.
  const ComPtr<ITable> input = CreateAddresses(300);
  for (const int32_t threads : {1, 4}) {
    UseThreads(threads);
    {
      // The file may grow by 4096 bytes, which is too little for 300 answers. The limit lasts to
      // the closing brace, so the table is read afterwards without it.
      const FullDisk disk(std::filesystem::file_size(NativePath(folder / u"work.gpkg")) + 4096);
      EXPECT_TRUE(Failed(Match(input.Get(), output.Get()))) << threads;
      EXPECT_THAT(ToUtf8(TakeErrorText()), testing::ContainsRegex(FullDisk::kSentence)) << threads;
    }
    // Rows that were written before the disk was full have to be taken back, too.
    EXPECT_TRUE(RowsOf(output.Get()).empty()) << threads;
  }
  // The same locator works again as soon as there is room.
  EXPECT_EQ(S_OK, Match(input.Get(), CreateAnswers(u"Others").Get()));
  // A field that the output lacks is noticed before anything is written.
  EXPECT_EQ(kBatchFieldMissing,
            Locator()->MatchTable2(input.Get(), kLineOnly, nullptr, nullptr, output.Get(),
                                   u"Status,Nothing", CopyNumber().Get(), nullptr));
  EXPECT_TRUE(RowsOf(output.Get()).empty());
  // A null set for the fields to copy is refused, whereas an empty one means that nothing is
  // copied.
  EXPECT_EQ(E_INVALIDARG, Locator()->MatchTable2(input.Get(), kLineOnly, nullptr, nullptr,
                                                 output.Get(), kAnswers, nullptr, nullptr));
}

// More rows may always come, so only the host ends this table.
TEST_F(LocatorTables, EndWhenTheHostsTrackerThrows) {
  const auto rows =
      MakeObject<HostRows>(MakeFields({{u"Number", kFieldInt32}, {u"Line", kFieldText, 80}}),
                           std::vector<HostRows::Row>{{1, LineOf(1)}});
  // After its only row the cursor answers E_PENDING each time, so the run never gets to an end by
  // itself.
  rows->end = E_PENDING;
  UseThreads(4);
  const auto sink = CreateObject<IRowSink>(kScratchTableClass);
  ComPtr<IFields> fields;
  CreateAnswers(u"Answers")->get_Fields(fields.Out());
  ASSERT_EQ(S_OK, QueryFor<ITableCreation>(sink.Get())->Create(fields.Get()));
  // Throws at the first question. The exception must not get out through the interface, so the
  // caller sees E_FAIL.
  const auto tracker = MakeObject<StopAt>(0, [] { throw std::runtime_error("stop"); });
  EXPECT_EQ(E_FAIL, Locator()->MatchRowBatch(rows.Get(), kLineOnly, sink.Get(), kAnswers,
                                             CopyNumber().Get(), tracker.Get()));
}

// Each cancel comes at another moment, the last ones perhaps after the end.
TEST_F(LocatorTables, ThreadsEndWithACancelOfTheirOwnRun) {
  constexpr int32_t kCount = 300;
  const ComPtr<ITable> input = CreateAddresses(kCount);
  UseThreads(4);
  // The fixed seed gives the same waits in every execution of the test, between 0 and 299
  // milliseconds.
  std::mt19937 random(7);
  for (int run = 0; run < 6; ++run) {
    const auto tracker = MakeObject<HostTracker>(nullptr);
    // The wait is drawn on this thread when the lambda is made, so the generator is never used by
    // two threads.
    std::thread host([&, wait = std::chrono::milliseconds(random() % 300)] {
      std::this_thread::sleep_for(wait);
      tracker->Cancel();
    });
    const ComPtr<ITable> some = CreateAnswers(Format(u"Some%d", run).c_str());
    // A cancel is no failure: the run answers S_OK and keeps the rows it has finished.
    EXPECT_EQ(S_OK, Match(input.Get(), some.Get(), tracker.Get()));
    host.join();
    const StringArray numbers = ReadColumn(some.Get(), 1);
    // Whatever was written has to be an unbroken beginning of the input, 0, 1, 2 and so on, though
    // four threads finish their rows in any order.
    for (size_t i = 0; i < numbers.size(); ++i) ASSERT_EQ(Format(u"%u", i), numbers[i]);
    // After the runs 0 and 3 a full run follows on the same locator, which shows that a cancel
    // does not reach beyond its own run.
    if (run % 3) continue;
    const ComPtr<ITable> all = CreateAnswers(Format(u"All%d", run).c_str());
    EXPECT_EQ(S_OK, Match(input.Get(), all.Get()));
    EXPECT_EQ(size_t{kCount}, RowsOf(all.Get()).size());
  }
  const auto tracker = MakeObject<HostTracker>(nullptr);
  const ComPtr<ITable> none = CreateAnswers(u"None");
  // Cancelled before the start, so not a single row may be written.
  tracker->Cancel();
  EXPECT_EQ(S_OK, Match(input.Get(), none.Get(), tracker.Get()));
  EXPECT_TRUE(RowsOf(none.Get()).empty());
}

TEST_F(LocatorTables, GoOnBehindTheLastRowAfterACancel) {
  constexpr int32_t kCount = 120;
  const ComPtr<ITable> input = CreateAddresses(kCount), output = CreateAnswers(u"Answers");
  Presort();
  UseThreads(1);
  const auto match = [&](const String& where, ITrackCancel* tracker) {
    return Locator()->MatchTable2(input.Get(), u"Line", nullptr, where.c_str(), output.Get(),
                                  kAnswers, CopyNumber().Get(), tracker);
  };
  // In the middle of the second fifty.
  ASSERT_EQ(S_OK, match(u"", MakeObject<StopAt>(70).Get()));
  const StringArray done = ReadColumn(output.Get(), 1);
  // The first block of fifty is there in full. Of the second, at most the rows up to the first gap
  // may be written.
  ASSERT_GE(done.size(), 50u);
  ASSERT_LT(done.size(), 70u);
  // A host goes on like this, behind the last number it sees. That is right only if no earlier row
  // is missing.
  ASSERT_EQ(S_OK, match(u"Number > " + done.back(), nullptr));
  // Both runs together give each row once and in the order of the input.
  EXPECT_EQ(ReadColumn(input.Get(), 1), ReadColumn(output.Get(), 1));
}

TEST_F(LocatorTables, ThreadsShareALocator) {
  constexpr int32_t kCount = 60;
  // Registers the completer's class for the length of this test, before a locator needs it for
  // suggestions.
  const ClassForTest<Completer, kCompleterClass> completers;
  const ComPtr<ITable> input = CreateAddresses(kCount), answers = CreateAnswers(u"Answers");
  // The expected answers come from the first locator, before any threads run and before locator_
  // is replaced.
  ASSERT_EQ(S_OK, Match(input.Get(), answers.Get()));
  const Rows expected = RowsOf(answers.Get());
  ComPtr<IFields> columns;
  ASSERT_EQ(S_OK, answers->get_Fields(columns.Out()));
  AddStreets(u"Typing", AddSuggestionWords);
  ASSERT_EQ(S_OK, workspace->BuildSuggestions(u"Typing"));
  locator_ = Open(u"Typing");  // nobody has asked it anything yet

  const auto find = [&] {
    EXPECT_EQ(
        u"120 N MAIN ST, Springfield, MA 01101",
        TextOf(Geocode(Locator<IAddressGeocoding>().Get(), u"120 N Main St").Get(), u"Match_addr"));
  };
  const auto reverse = [&] {
    ComPtr<IPropertySet> answer;
    EXPECT_EQ(S_OK, Locator<IReverseGeocoding>()->ReverseGeocode(
                        NewPoint(-72.589473, 42.1001).Get(), VARIANT_FALSE, answer.Out()));
    // Position 0 means that the address begins with this text.
    EXPECT_EQ(0u, TextOf(answer.Get(), u"Match_addr").find(u"120 N MAIN ST"));
  };
  const auto suggest = [&] {
    ComPtr<IArray> rows;
    EXPECT_EQ(S_OK, Locator<ICompleter>()->Suggest(NewRequest({{u"text", u"120 n ma"}}).Get(),
                                                   rows.Out()));
    EXPECT_EQ(1, CountOf(rows.Get()));
  };
  const auto set = [&] {
    ComPtr<IPropertySet> properties;
    EXPECT_EQ(S_OK, Locator<ILocatorImpl>()->GetProperties(properties.Out()));
    // Both are refused while a table runs.
    const HRESULT stored = Locator<ILocatorImpl>()->SetProperties(properties.Get());
    EXPECT_TRUE(stored == S_OK || stored == E_ACCESSDENIED) << stored;
    const HRESULT changed = Locator<IGeocodingProperties2>()->SetSideOffset(20.0 + rand() % 2);
    EXPECT_TRUE(changed == S_OK || changed == E_ACCESSDENIED) << changed;
  };
  const auto match = [&] {
    std::vector<HostRows::Row> lines;
    for (int32_t i = 0; i < kCount; ++i) lines.push_back({i, LineOf(i)});
    const auto sink = CreateObject<IRowSink>(kScratchTableClass);
    EXPECT_EQ(S_OK, QueryFor<ITableCreation>(sink.Get())->Create(columns.Get()));
    const auto rows = MakeObject<HostRows>(
        MakeFields({{u"Number", kFieldInt32}, {u"Line", kFieldText, 80}}), std::move(lines));
    // Each call has its own rows and its own scratch table, so the locator is the only thing the
    // threads share.
    EXPECT_EQ(S_OK, Locator()->MatchRowBatch(rows.Get(), kLineOnly, sink.Get(), u"Status",
                                             CopyNumber().Get(), nullptr));
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, sink->GetTable(table.Out()));
    const Rows found = RowsOf(table.Get());
    EXPECT_EQ(expected.size(), found.size());
    // The shorter length bounds the loop, so a missing row is reported by the line above and not
    // read past the end.
    for (size_t i = 0; i < std::min(found.size(), expected.size()); ++i) {
      // Four characters reach to the status for numbers of one or two digits, as in "7|U|" and
      // "12|M", and kCount stays below 100. The other columns were not asked for and are empty.
      EXPECT_EQ(expected[i].substr(0, 4), found[i].substr(0, 4));
    }
  };
  const std::function<void()> calls[] = {find, reverse, suggest, set, match};
  std::vector<std::thread> threads;
  for (size_t first = 0; first < 4; ++first) {
    // `first` is copied because it changes while the threads run. The calls are taken by reference
    // and outlive the threads, which are joined below.
    threads.emplace_back([&, first] {
      // Each thread starts with another call and goes round the five of them twice, so that
      // different calls meet.
      for (size_t i = 0; i < 10; ++i) calls[(first + i) % std::size(calls)]();
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// The tracker of a host that does more than it should.
class BusyTracker final : public ComObject<ITrackCancel> {
 public:
  explicit BusyTracker(std::function<void()> work) : work_(std::move(work)) {}
  HRESULT put_Progressor(IUnknown*) override { return S_OK; }
  HRESULT get_Progressor(IUnknown** out) override { return *out = nullptr, S_OK; }
  HRESULT Cancel() override { return S_OK; }
  HRESULT Reset() override { return S_OK; }
  HRESULT Continue(VARIANT_BOOL* go_on) override {
    *go_on = VARIANT_TRUE;
    // Runs inside the question of the batch, on the thread that asks it, and the batch waits until
    // the work is done.
    work_();
    return S_OK;
  }

 private:
  const std::function<void()> work_;
};

// While a table runs, a host may ask the locator and wait for a thread that does.
TEST_F(LocatorTables, ThreadsOfAHostUseTheLocatorMeanwhile) {
  const ComPtr<ITable> input = CreateAddresses(10), output = CreateAnswers(u"Output");
  const auto settings = Locator<IGeocodingProperties2>();
  UseThreads(1);
  const auto ask = [&] {
    EXPECT_EQ(u"M", TextOf(Geocode(Locator<IAddressGeocoding>().Get(), u"120 N Main St").Get(),
                           u"Status"));
  };
  const auto tracker = MakeObject<BusyTracker>([&] {
    ask();
    // The batch stands still until this other thread has its answer. If it held a lock on the
    // locator while asking its tracker, neither would ever go on.
    std::thread(ask).join();
    // Questions are allowed during a run, but settings are not, since the rows of one table must
    // all be matched by the same ones.
    EXPECT_EQ(E_ACCESSDENIED, settings->SetMinimumMatchScore(95));
  });
  EXPECT_EQ(S_OK, Match(input.Get(), output.Get(), tracker.Get()));
  EXPECT_EQ(10u, RowsOf(output.Get()).size());
  // The same change is accepted once the run is over.
  EXPECT_EQ(S_OK, settings->SetMinimumMatchScore(95));
}

// The rows are more than the database holds back in memory.
TEST_F(LocatorTables, AreNeverSeenHalfMatched) {
  constexpr int32_t kCount = 150;
  const std::initializer_list<FieldRow> fields = {{u"Id", kFieldIdentifier},
                                                  {u"Number", kFieldInt32},
                                                  {u"Line", kFieldText, 80},
                                                  {u"Note", kFieldText, 20000}};
  {
    // The tables and the cursor are released at the closing brace, before the store itself, so
    // that this process does not keep the file open.
    const ComPtr<ITable> input = CreateTable(u"Notes", fields),
                         output = CreateTable(u"Done", fields);
    ComPtr<ICursor> cursor;
    ASSERT_EQ(S_OK, output->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    // The row that was there before. A count of 1 later means that nothing of a run can be seen.
    ASSERT_EQ(S_OK, Insert(cursor.Get(), output.Get(), {-1, u"old", u""}, 1));
    ASSERT_EQ(S_OK, cursor->Flush());
    ASSERT_EQ(S_OK, input->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    for (int32_t i = 0; i < kCount; ++i) {
      // 150 notes of 20000 letters make three million letters, which forces the database to write
      // before the run is complete.
      const String note(20000, u'a' + i % 26);
      ASSERT_EQ(S_OK, Insert(cursor.Get(), input.Get(), {i, LineOf(i), note}, 1));
    }
    ASSERT_EQ(S_OK, cursor->Flush());
  }
  store_.Reset();  // each process opens the file itself
  UseThreads(1);
  // Runs in a child and calls near_the_end once during the run. Its result becomes the exit code,
  // 0 only if the run succeeded and the call was made.
  const auto match = [&](const std::function<void()>& near_the_end) {
    const ComPtr<ITableStore> tables = OpenStreetFile(folder / u"work.gpkg");
    ComPtr<ITable> input, output;
    tables->OpenTable(u"Notes", input.Out());
    tables->OpenTable(u"Done", output.Out());
    bool is_told = false;
    const auto progress = MakeObject<HostProgress>([&](const ProgressState& now) {
      // Waits until 140 of the 150 rows are counted, so most of the work is done but the run is
      // not yet complete.
      if (now.matched + now.tied + now.unmatched < kCount - 10 || is_told) return;
      is_told = true;
      near_the_end();
    });
    const HRESULT hr = Locator()->MatchTable2(
        input.Get(), kLineOnly, nullptr, nullptr, output.Get(), u"",
        NewRequest({{u"Number", u"Number"}, {u"Line", u"Line"}, {u"Note", u"Note"}}).Get(),
        MakeObject<HostTracker>(progress.As<IStepProgressor>().Get()).Get());
    return hr == S_OK && is_told ? 0 : 1;
  };
  // Opens the file anew each time, to see what any other process would see. A file that cannot be
  // opened counts as E_ACCESSDENIED.
  const auto count_rows = [&](int32_t* count) {
    const ComPtr<ITableStore> tables = OpenStreetFile(folder / u"work.gpkg");
    ComPtr<ITable> output;
    const HRESULT hr = tables ? tables->OpenTable(u"Done", output.Out()) : E_ACCESSDENIED;
    return Failed(hr) ? hr : output->CountRows(nullptr, count);
  };
  int32_t count = 0;
  // The child dies with 140 rows matched, and the next opening must find only the old row.
  EXPECT_EQ(7, InChild(false, [&] { return match([] { _exit(7); }); }));
  EXPECT_EQ(S_OK, count_rows(&count));
  EXPECT_EQ(1, count);

  // One pipe tells this process that the child is near its end, the other tells the child to go
  // on.
  int told[2], go_on[2];
  ASSERT_EQ(0, pipe(told) + pipe(go_on));
  char byte = 0;
  // InChild waits for the child, so it has a thread of its own while this one looks at the file.
  std::thread other([&] {
    EXPECT_EQ(0, InChild(false, [&] {
                return match([&] {
                  if (write(told[1], &byte, 1) != 1 || read(go_on[0], &byte, 1) != 1) _exit(8);
                });
              }));
  });
  // Blocks until the child has counted its 140 rows and stands still in its callback.
  EXPECT_EQ(1, read(told[0], &byte, 1));
  const HRESULT hr = count_rows(&count);
  // While the other process writes, the file may be refused or show the old state, but never a
  // part of the new rows.
  EXPECT_TRUE(hr == E_ACCESSDENIED || (hr == S_OK && count == 1)) << hr << " " << count;
  EXPECT_EQ(1, write(go_on[1], &byte, 1));
  // The child must have ended before the rows are counted, which are then the old one and all 150
  // new ones.
  other.join();
  EXPECT_EQ(S_OK, count_rows(&count));
  EXPECT_EQ(kCount + 1, count);
  for (const int file : {told[0], told[1], go_on[0], go_on[1]}) close(file);
}

TEST_F(LocatorTables, AreTakenApart) {
  AddStreets(u"Tool", [](String* definition) {
    const size_t begin = definition->find(u"<build>"), end = definition->find(u"</build>");
    // 7 is the length of "<build>", so this is what stands between the tags. The 8 below is the
    // length of "</build>" and puts the copy right behind it.
    const String parser = definition->substr(begin + 7, end - begin - 7);
    definition->insert(end + 8, u"<tool>" + parser + u"</tool>");
  });
  const auto locator = OpenAs<ISimpleStandardization>(u"Tool");
  const ComPtr<ITable> streets = CreateTable(u"Names", {{u"Id", kFieldIdentifier},
                                                        {u"Number", kFieldInt32},
                                                        {u"Dir", kFieldText, 10},
                                                        {u"Rest", kFieldText, 40},
                                                        {u"Name", kFieldText, 40},
                                                        {u"Type2", kFieldText, 40}});
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, streets->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  // The first two rows differ only in their case and must give the same parts. The last has
  // nothing to take apart.
  const std::initializer_list<Variant> rows[] = {{1, u"North", u"Main Street"},
                                                 {2, u"NORTH", u"main street"},
                                                 {3, u"", u"Elm St"},
                                                 {4, u"", u""}};
  for (const auto& row : rows) ASSERT_EQ(S_OK, Insert(cursor.Get(), streets.Get(), row, 1));
  ASSERT_EQ(S_OK, cursor->Flush());

  const ComPtr<ITable> parts = CreateTable(u"Parts", {{u"Id", kFieldIdentifier},
                                                      {u"Number", kFieldInt32},
                                                      {u"Dir1", kFieldText, 9},
                                                      {u"Name", kFieldText, 99},
                                                      {u"Type2", kFieldText, 20}});
  // Two input columns give three parts, which go into the listed fields in their order.
  ASSERT_EQ(S_OK, locator->StandardizeTable(streets.Get(), u"Dir,Rest", nullptr, parts.Get(),
                                            u"Dir1,Name,Type2", CopyNumber().Get(), nullptr));
  // The empty row is written as well, with empty parts, so that each input row has its answer.
  EXPECT_EQ((Rows{"1|N|Main|St|", "2|N|Main|St|", "3||Elm|St|", "4||||"}), RowsOf(parts.Get()));

  EXPECT_EQ(S_FALSE,
            locator->StandardizeTable(streets.Get(), u"Dir,Rest", u"Number = 1", streets.Get(),
                                      u"Name,Type2", NewPropertySet().Get(), nullptr));
  // The parts went into the row they came from even though the answer was S_FALSE, and the columns
  // that were not listed keep their text.
  EXPECT_EQ("1|North|Main Street|Main|St|", RowsOf(streets.Get())[0]);
}

}  // namespace

}  // namespace Vrel
