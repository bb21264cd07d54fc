/*
 * Runs BatchLocateInfo against small stored tables, host-supplied rows and scratch sinks, with a
 * stub in place of a real address search. The usual path is Init, which binds columns;
 * NextInputRows, which pairs an input row with an output buffer; GetRequest; SetResult;
 * WriteOutputRow; and FlushOutput at the end. The fixture's Run walks that path for one row at a
 * time, while some tests take several rows at once, write them out of order or share the batch
 * among threads. Results are checked by reading the tables back, and progress by the text that the
 * event sink has gathered.
 */
#include "locators/batch/batch_locate_info.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <set>
#include <thread>

#include "locators/batch/batch_request.h"
#include "locators/batch/host_rows.h"
#include "module/values/variants.h"
#include "new_set.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Stands in for the host's progress dialog: it never cancels, and it keeps what it is told as one
// string, so that a test can check the content and order of events in a single comparison.
class Events final : public ComObject<ITrackCancel, IBatchEvents> {
 public:
  std::string heard;
  HRESULT put_Progressor(IUnknown*) override { return S_OK; }
  HRESULT get_Progressor(IUnknown** out) override { return *out = nullptr, S_OK; }
  HRESULT Cancel() override { return S_OK; }
  HRESULT Reset() override { return S_OK; }
  HRESULT Continue(VARIANT_BOOL* go_on) override { return *go_on = VARIANT_TRUE, S_OK; }
  HRESULT Begin(int32_t) override { return S_OK; }
  HRESULT OnEvent(int32_t code, const char16_t* text) override {
    // Written rows are joined without a gap and other events get a space before them. A row "M",
    // an event "Towns" and a row "U" thus read "M TownsU".
    heard += (code == kRowWritten ? "" : " ") + ToUtf8(text);
    return S_OK;
  }
  HRESULT End() override { return S_OK; }
};

// Gives each test a fresh workspace with a three-row input table, a locator, an event recorder and
// a batch that is not yet initialized. A test makes its own output, calls Init and then either Run
// or the single steps.
class Batch : public StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    workspace_ = Open();
    // The identifier must be column 0, because Fill and RowsOf both skip that column.
    input_ = CreateTable(u"Addresses", {{u"Id", kFieldIdentifier},
                                        {u"Road", kFieldText, 40},
                                        {u"Town", kFieldText, 40},
                                        {u"Number", kFieldDouble},
                                        {u"Asked", kFieldDate},
                                        {u"City", kFieldText, 40},
                                        {u"Status", kFieldText, 1}});
    // Later expectations rest on these values: the apostrophe has to survive a search by key, 1e-7
    // prints as 1e-07, and the dates 45351, 45351.5 and 45353 are 2024-02-29, noon of that day and
    // 2024-03-02.
    Fill(input_.Get(), {{u"Elm St", u"O'Hara", 0.1, Variant::Date(45351), u"mine", u"?"},
                        {u"Oak St", u"Ulm", 1e-7, Variant::Date(45351.5), u"mine", u"?"},
                        {u"Fir St", u"Köln", 3.0, Variant::Date(45353), u"mine", u"?"}});
  }

  ComPtr<ITable> CreateTable(const char16_t* name, std::initializer_list<FieldRow> fields) {
    ComPtr<ITable> table;
    // This is EXPECT because ASSERT returns without a value and can't be used in a function that
    // returns one. After a failure the caller goes on with whatever the pointer holds.
    EXPECT_EQ(S_OK, workspace_.As<ITableStore>()->CreateTable(
                        name, MakeFields(fields).Get(), nullptr, nullptr, nullptr, table.Out()));
    return table;
  }
  // Appends rows whose values are given in column order without the identifier. A failed ASSERT
  // leaves only this method, and the calling test continues.
  void Fill(ITable* table, const std::vector<std::vector<Variant>>& rows) {
    ComPtr<ICursor> cursor;
    ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    for (const std::vector<Variant>& values : rows) {
      ComPtr<IRowBuffer> row;
      ASSERT_EQ(S_OK, table->NewRowBuffer(row.Out()));
      int32_t column = 0;
      // The increment comes first, so the first value goes to column 1 and the identifier in
      // column 0 is left alone.
      for (const Variant& value : values) ASSERT_EQ(S_OK, row->SetValue(++column, value));
      ASSERT_EQ(S_OK, cursor->InsertRow(row.Get(), nullptr));
    }
    ASSERT_EQ(S_OK, cursor->Flush());
  }
  // Every row with all its values but the first, which is the identifier.
  std::vector<std::string> RowsOf(ITable* table) {
    std::vector<std::string> rows;
    ComPtr<ICursor> cursor;
    table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out());
    ComPtr<IFields> fields;
    cursor->GetFields(fields.Out());
    int32_t count = 0;
    fields->GetCount(&count);
    // Any result but S_OK ends the loop, so a read error shows up as a list that is too short.
    for (ComPtr<IRow> row; cursor->NextRow(row.Out()) == S_OK;) {
      std::string text;
      for (int32_t i = 1; i < count; ++i) {
        Variant value;
        row->GetValue(i, value.Out());
        // The separator depends on the column and not on the text, so empty values keep their
        // place, as in "U||-1||A|Ulm".
        text += (i > 1 ? "|" : "") + ToUtf8(VariantToText(value));
      }
      rows.push_back(text);
    }
    return rows;
  }
  // Binds the fixture's input, locator and events to the given output. Road and Town are matched
  // by position to the locator's first two fields, Street and City, which is why Run can ask the
  // request for those names.
  HRESULT Init(const ComPtr<ITable>& output, const char16_t* output_fields,
               const ComPtr<IPropertySet>& copies, bool separate) {
    return batch_.Init(locator_->Identity(), {.input = input_.Get(),
                                              .address_fields = u"Road,Town",
                                              .output = output.Get(),
                                              .output_fields = output_fields,
                                              .fields_to_copy = copies.Get(),
                                              .separate_output = separate,
                                              .tracker = events_.Get()});
  }
  // Finds all but "Ulm", each at the city that was asked for.
  HRESULT Run() {
    // Plays the part of the search and stops at the first failure. Rows are taken singly, so each
    // is written before the next is asked for.
    HRESULT hr;
    std::vector<BatchLocateInfo::Row> rows;
    while ((hr = batch_.NextInputRows(1, &rows)) == S_OK) {
      // These are references into rows, so they are good only until the next call of NextInputRows
      // refills the vector.
      const auto& [input, output, number] = rows[0];
      const ComPtr<IPropertySet> request = NewPropertySet();
      if (hr = batch_.GetRequest(input.Get(), request.Get()); Failed(hr)) return hr;
      Variant street, city;
      request->GetProperty(u"Street", street.Out());
      request->GetProperty(u"City", city.Out());
      // Keeps the order in which rows were handed out, which can differ from the order in which
      // the table holds them.
      asked_ += ToUtf8(ToText(city)) + ";";
      const bool is_found = ToText(city) != u"Ulm";
      // A miss carries nothing but its status, so the other result columns of that row show what
      // the batch writes without a value.
      const auto result = is_found ? NewSet({{u"Status", u"M"},
                                             {u"Match_addr", ToText(street) + u", " + ToText(city)},
                                             {u"City", city},
                                             {u"Loc_name", u"Towns"}})
                                   : NewSet({{u"Status", u"U"}});
      hr = batch_.SetResult(output.Get(), result.Get());
      if (Succeeded(hr)) hr = batch_.WriteOutputRow(output.Get());
      if (Failed(hr)) return hr;
      batch_.ReportProgress();
    }
    // The loop also ends on S_FALSE, which means that no rows are left and is no failure. Only
    // then is the output flushed; an error is returned as it is.
    return Failed(hr) ? hr : batch_.FlushOutput();
  }

  ComPtr<IWorkspace> workspace_;
  ComPtr<ITable> input_;
  const ComPtr<BatchLocator> locator_ = MakeObject<BatchLocator>();
  const ComPtr<Events> events_ = MakeObject<Events>();
  std::string asked_;
  // Declared last and so destroyed first, while the tables, locator and events it was given are
  // still there. Several tests call Init on it more than once.
  BatchLocateInfo batch_;
};
using BatchThreads = Batch;

TEST_F(Batch, WritesNewRowsWithTheFieldsToCopy) {
  // A table without shapes will do.
  const auto output = CreateTable(u"Answers", {{u"Id", kFieldIdentifier},
                                               {u"Status", kFieldText, 1},
                                               {u"Match_addr", kFieldText, 8},
                                               {u"Ref_ID", kFieldInt32},
                                               {u"Loc_name", kFieldText, 20},
                                               {u"Match_type", kFieldText, 2},
                                               {u"Key", kFieldText, 3}});
  // In a set of fields to copy, the name is the output column and the value is the input column,
  // so Key receives Town. Loc_name and Match_type aren't listed here, yet a separate output gets
  // them filled too.
  ASSERT_EQ(S_OK, Init(output, u"Status,Match_addr,Ref_ID", NewSet({{u"Key", u"Town"}}), true));
  EXPECT_EQ(S_OK, Run());
  // Texts are cut to the width of their column: "Elm St, O'Hara" becomes the eight characters "Elm
  // St, ", and "O'Hara" becomes "O'H" in the three of Key.
  EXPECT_THAT(RowsOf(output.Get()), ElementsAre("M|Elm St, |-1|Towns|A|O'H", "U||-1||A|Ulm",
                                                "M|Fir St, |-1|Towns|A|Köl"));
  EXPECT_EQ(events_->heard, "M TownsUM Towns");
}

// The output has two status columns. Status takes the "?" copied from the input, while vrel_Status
// takes the locator's answer, and the reported letters must come from the latter.
TEST_F(Batch, CountsByTheStatusThatItWrites) {
  const auto output = CreateTable(u"Answers", {{u"Id", kFieldIdentifier},
                                               {u"Status", kFieldText, 1},
                                               {u"vrel_Status", kFieldText, 1},
                                               {u"vrel_Loc_name", kFieldText, 20},
                                               {u"Match_time", kFieldText, 9},
                                               {u"Ref_ID", kFieldText, 9}});
  ASSERT_EQ(S_OK, Init(output, u"vrel_Status,vrel_Loc_name,Match_time,Ref_ID",
                       NewSet({{u"Status", u"Status"}}), true));
  // Comes after Init, because it matches the listed output columns with the names used in the
  // locator's results. Without a match vrel_Status would find no value under its own name.
  batch_.NameResults({u"Status", u"Loc_name", u"Match_addr", u"City"});
  EXPECT_EQ(S_OK, Run());
  EXPECT_THAT(RowsOf(output.Get()), ElementsAre("?|M|Towns||-1", "?|U|||-1", "?|M|Towns||-1"));
  EXPECT_EQ(events_->heard, "M TownsUM Towns");
}

TEST_F(Batch, WritesIntoTheInputOnlyWhatIsListed) {
  // With the input as its own output each row is its own place, so no key is needed. The result
  // also holds City, but that column keeps "mine" because only Status is listed.
  ASSERT_EQ(S_OK, Init(input_, u"Status", nullptr, false));
  EXPECT_EQ(S_OK, Run());
  EXPECT_THAT(RowsOf(input_.Get()), ElementsAre("Elm St|O'Hara|0.1|2024-02-29T00:00:00|mine|M",
                                                "Oak St|Ulm|1e-07|2024-02-29T12:00:00|mine|U",
                                                "Fir St|Köln|3|2024-03-02T00:00:00|mine|M"));
}

// Tries a text, a number and a date as the key, in columns whose names hold quotes and a space,
// are a reserved word of SQL, or begin with a digit. A lookup that doesn't quote names or compares
// numbers as rounded text would miss rows.
TEST_F(Batch, FindsTheRowsOfAnotherTableByTheirKey) {
  const struct {
    const char16_t *input, *output;
  } keys[] = {{u"Town", u"its \"town\""}, {u"Number", u"Order"}, {u"Asked", u"1st day"}};
  for (const auto& key : keys) {
    const String name = u"By_" + String(key.input);
    const auto output = CreateTable(name.c_str(), {{u"Id", kFieldIdentifier},
                                                   {u"its \"town\"", kFieldText, 40},
                                                   {u"Order", kFieldDouble},
                                                   {u"1st day", kFieldDate},
                                                   {u"Status", kFieldText, 1}});
    // The order differs from the input, so writing by position would put the answers in the wrong
    // rows. Rome has no counterpart in the input and must keep its "?".
    Fill(output.Get(), {{u"Ulm", 1e-7, Variant::Date(45351.5), u"?"},
                        {u"Köln", 3.0, Variant::Date(45353), u"?"},
                        {u"Rome", 0.2, Variant::Date(45352), u"?"},
                        {u"O'Hara", 0.1, Variant::Date(45351), u"?"}});
    // When the output is an existing table and not separate, the pair names the key by which rows
    // are found.
    ASSERT_EQ(S_OK, Init(output, u"Status", NewSet({{key.output, key.input}}), false));
    EXPECT_EQ(S_OK, Run()) << ToUtf8(name);
    // Column 4 is Status, counted from the identifier at 0. Ulm is the row that Run doesn't find,
    // hence U in first place.
    EXPECT_EQ(ReadColumn(output.Get(), 4), (StringArray{u"U", u"M", u"?", u"M"})) << ToUtf8(name);
  }
}

// Other programs write the same time in other ways.
TEST_F(Batch, FindsRowsByTimesInAnyForm) {
  int tables = 0;
  // Spelling out the pair once fixes the element type as two pointers, so the braced entries after
  // it may hold texts of other lengths.
  for (const auto& [noon, day] : {std::pair{u"2024-02-29T12:00:00Z", u"2024-03-02"},
                                  {u"2024-02-29 12:00:00", u"2024-03-02T00:00Z"},
                                  {u"2024-02-29T12:00", u"2024-03-02 00:00:00.000Z"},
                                  {u"2024-02-29T12:00:00.25Z", u"2024-03-02T00:00:00"}}) {
    const auto output = CreateTable(
        Format(u"Times%d", ++tables).c_str(),
        {{u"Id", kFieldIdentifier}, {u"Time", kFieldText, 30}, {u"Status", kFieldText, 1}});
    // The input asks for midnight of 29 February, noon of that day and midnight of 2 March. The
    // bare "2024-02-29" must count as midnight and not match noon, and the 28th must match
    // nothing. One of the noon texts is a quarter of a second late and still has to match.
    Fill(output.Get(), {{u"2024-02-28", u"?"}, {u"2024-02-29", u"?"}, {noon, u"?"}, {day, u"?"}});
    ASSERT_EQ(S_OK, Init(output, u"Status", NewSet({{u"Time", u"Asked"}}), false));
    EXPECT_EQ(S_OK, Run()) << ToUtf8(noon);
    EXPECT_EQ(ReadColumn(output.Get(), 2), (StringArray{u"?", u"M", u"U", u"M"})) << ToUtf8(noon);
  }
}

TEST_F(Batch, FailsForARowWithoutItsPlace) {
  const auto output = CreateTable(
      u"Answers",
      {{u"Id", kFieldIdentifier}, {u"Key", kFieldText, 40}, {u"Status", kFieldText, 1}});
  // Only Ulm has a row, but O'Hara comes first in the input, so the run ends before it reaches Ulm
  // and the "?" stays.
  Fill(output.Get(), {{u"Ulm", u"?"}});
  ASSERT_EQ(S_OK, Init(output, u"Status", NewSet({{u"Key", u"Town"}}), false));
  EXPECT_EQ(E_FAIL, Run());
  ComPtr<IErrorInfo> reason;
  BString sentence;
  // S_OK matters here, since GetErrorInfo gives S_FALSE and no object when nothing was reported,
  // and the next line uses the object.
  ASSERT_EQ(S_OK, GetErrorInfo(reason.Out()));
  reason->GetDescription(sentence.Out());
  EXPECT_EQ(sentence, u"No row of the output has \"Key\" = \"O'Hara\".");
  // Init accepts a foreign table without a key; the failure comes only when a row has to be found.
  ASSERT_EQ(S_OK, Init(output, u"Status", nullptr, false));
  EXPECT_EQ(E_FAIL, Run());  // no key
  EXPECT_EQ(ReadColumn(output.Get(), 2), StringArray{u"?"});

  // Init itself refuses an unknown listed column, an unknown source column and an unknown target
  // column. A source that is a number and not a name is a different error, and so is an output
  // object that is no table.
  EXPECT_EQ(kBatchFieldMissing, Init(output, u"Status,Score", nullptr, true));
  EXPECT_EQ(kBatchFieldMissing, Init(output, u"Status", NewSet({{u"Key", u"Nothing"}}), true));
  EXPECT_EQ(kBatchFieldMissing, Init(output, u"Status", NewSet({{u"Nothing", u"Town"}}), true));
  EXPECT_EQ(E_FAIL, Init(output, u"Status", NewSet({{u"Key", 7}}), true));
  EXPECT_EQ(E_INVALIDARG, batch_.Init(locator_->Identity(), {.input = input_.Get(),
                                                             .address_fields = u"",
                                                             .output = locator_->Identity(),
                                                             .output_fields = u""}));
}

TEST_F(Batch, SortsItsRowsWhenTheLocatorAsksForIt) {
  const auto output = CreateTable(u"Answers", {{u"Id", kFieldIdentifier}, {u"Key", kFieldText, 9}});
  // Set before Init. The property names the locator's field City, which the input supplies from
  // its Town column.
  locator_->properties->SetProperty(u"BatchPresortInputs", Variant(u"City"));
  ASSERT_EQ(S_OK, Init(output, u"", NewSet({{u"Key", u"Town"}}), true));
  EXPECT_EQ(S_OK, Run());
  // Rows are handed out by city, so Köln comes first although it is last in the table.
  EXPECT_EQ(asked_, "Köln;O'Hara;Ulm;");
  EXPECT_THAT(RowsOf(output.Get()), ElementsAre("O'Hara", "Ulm", "Köln"));  // as in the input
}

TEST_F(Batch, GivesManyRowsOfStoredTablesAtOnce) {
  const auto output = CreateTable(
      u"Answers", {{u"Id", kFieldIdentifier}, {u"Status", kFieldText, 1}, {u"Key", kFieldText, 9}});
  // A row that is already there must stay in front, as a separate output is appended to and not
  // replaced.
  Fill(output.Get(), {{u"-", u"old"}});
  ASSERT_EQ(S_OK, Init(output, u"Status", NewSet({{u"Key", u"Town"}}), true));
  std::vector<BatchLocateInfo::Row> first, second;
  ASSERT_EQ(S_OK, batch_.NextInputRows(2, &first));
  // Taken before anything of the first call is written. Three rows in portions of two leave one
  // for this call.
  ASSERT_EQ(S_OK, batch_.NextInputRows(2, &second));
  EXPECT_EQ(first.size(), 2u);
  EXPECT_EQ(second.size(), 1u);
  // Whoever is done first writes first; the table has the rows in the order of the input.
  for (const auto* rows : {&second, &first}) {
    for (const BatchLocateInfo::Row& row : *rows) {
      EXPECT_EQ(S_OK, batch_.SetResult(row.output.Get(), NewSet({{u"Status", u"M"}}).Get()));
    }
    EXPECT_EQ(S_OK, batch_.WriteOutputRows(*rows));
  }
  EXPECT_EQ(S_FALSE, batch_.NextInputRows(2, &first));
  // One call reports all rows written since the last report. The results name no locator, so the
  // letters stand without "Towns".
  batch_.ReportProgress();
  EXPECT_EQ(S_OK, batch_.FlushOutput());
  EXPECT_EQ(events_->heard, "MMM");
  EXPECT_THAT(RowsOf(output.Get()), ElementsAre("-|old", "M|O'Hara", "M|Ulm", "M|Köln"));

  // Of a host's rows the next one may only come when the last one is written.
  const auto rows = MakeObject<HostRows>(MakeFields({{u"Road", kFieldText}}),
                                         std::vector<HostRows::Row>{{u"Elm"}, {u"Oak"}});
  const auto sink = CreateObject<IRowSink>(kScratchTableClass);
  ASSERT_EQ(S_OK,
            sink.As<ITableCreation>()->Create(MakeFields({{u"Status", kFieldText, 1}}).Get()));
  ASSERT_EQ(S_OK, batch_.Init(locator_->Identity(), {.rows = rows.Get(),
                                                     .address_fields = u"Road",
                                                     .sink = sink.Get(),
                                                     .output_fields = u"Status"}));
  // Asks for two rows and must get one, unlike with the stored table above.
  ASSERT_EQ(S_OK, batch_.NextInputRows(2, &first));
  EXPECT_EQ(first.size(), 1u);
}

// ---- Columns -----------------------------------------------------------------------------------

TEST_F(Batch, TakesColumnsWithAnyName) {
  // Holds a comma, a leading space and quotes, each of which a plain split of a comma-separated
  // list would get wrong.
  constexpr const char16_t* kNames[] = {u"Road, no.", u" Town", u"\"Old\" name", u"a,\"b\",c"};
  const auto input = CreateTable(u"Odd", {{u"Id", kFieldIdentifier},
                                          {kNames[0], kFieldText, 40},
                                          {kNames[1], kFieldText, 40},
                                          {kNames[2], kFieldText, 40}});
  Fill(input.Get(), {{u"Elm St", u"Ulm", u"mine"}});
  const auto output = CreateTable(
      u"Odd answers",
      {{u"Id", kFieldIdentifier}, {kNames[3], kFieldText, 40}, {kNames[0], kFieldText, 40}});
  // ListedName puts a name into the form that the comma-separated lists accept.
  const String address = ListedName(kNames[0]) + u"," + ListedName(kNames[1]);
  ASSERT_EQ(S_OK, batch_.Init(locator_->Identity(),
                              {.input = input.Get(),
                               .address_fields = address.c_str(),
                               .output = output.Get(),
                               .output_fields = ListedName(kNames[3]).c_str(),
                               .fields_to_copy = NewSet({{kNames[0], kNames[2]}}).Get()}));
  std::vector<BatchLocateInfo::Row> rows;
  ASSERT_EQ(S_OK, batch_.NextInputRows(1, &rows));
  const ComPtr<IPropertySet> request = NewPropertySet();
  ASSERT_EQ(S_OK, batch_.GetRequest(rows[0].input.Get(), request.Get()));
  Variant street, city;
  request->GetProperty(u"Street", street.Out());
  request->GetProperty(u"City", city.Out());
  EXPECT_EQ(ToText(street) + ToText(city), u"Elm StUlm");
  ASSERT_EQ(S_OK, batch_.SetResult(rows[0].output.Get(), NewSet({{kNames[3], u"found"}}).Get()));
  ASSERT_EQ(S_OK, batch_.WriteOutputRows(rows));
  ASSERT_EQ(S_OK, batch_.FlushOutput());
  EXPECT_THAT(RowsOf(output.Get()), ElementsAre("found|mine"));
}

// One usable address column is enough for Init. When there is none, the message must say whether
// names were unknown or no column stood at the place of a locator field.
TEST_F(Batch, NeedsAColumnWithAddresses) {
  const auto output = CreateTable(u"Answers", {{u"Id", kFieldIdentifier}, {u"Key", kFieldText, 9}});
  const auto init = [&](const char16_t* address) {
    // Clears what an earlier call left behind, so that the sentence read afterwards belongs to
    // this Init.
    SetErrorInfo(nullptr);
    return batch_.Init(locator_->Identity(), {.input = input_.Get(),
                                              .address_fields = address,
                                              .output = output.Get(),
                                              .output_fields = u""});
  };
  EXPECT_EQ(S_OK, init(u"Raod,Town"));
  EXPECT_EQ(S_OK, init(u"Road, Town"));
  // Looks at the last Init only. A -1 would mean a column that wasn't found, so the space after
  // the comma in "Road, Town" did no harm.
  EXPECT_EQ(0, std::ranges::count(batch_.address_columns(), -1));
  const char16_t* const kNoneFits =
      u"No column of the input belongs to a field of the locator. In their order, the fields are "
      u"Street, City, SingleLine.";
  // The blank in "Raod,,Twon" isn't reported as a missing name. In ",,,Road" the name exists, but
  // it stands fourth and the locator has only three fields.
  for (const auto& [columns, said] : std::initializer_list<std::pair<String, String>>{
           {u"Raod,,Twon", u"The input has no field Raod or Twon."},
           {u",,", kNoneFits},
           {u",,,Road", kNoneFits}}) {
    EXPECT_EQ(kBatchFieldMissing, init(columns.c_str()));
    ComPtr<IErrorInfo> reason;
    BString sentence;
    ASSERT_EQ(S_OK, GetErrorInfo(reason.Out()));
    reason->GetDescription(sentence.Out());
    EXPECT_EQ(sentence.Str(), said);
  }
}

TEST_F(Batch, GivesColumnsTheFieldThatTheyAreNamedAfter) {
  const auto output = CreateTable(u"Answers", {{u"Id", kFieldIdentifier}});
  // A column named like a result takes that result, whatever its case. If no column matches, names
  // go by position, and a surplus column such as e keeps its own. In the last case there are as
  // many columns as names, so d takes Side, while Where keeps its name because Shape belongs to
  // the second column.
  const struct {
    const char16_t* columns;
    StringArray names;
  } cases[] = {
      {u"status,Country", {u"Status", u"Country"}},
      {u"Where,How,Score", {u"Where", u"How", u"Score"}},
      {u"Where,How", {u"Shape", u"Status"}},  // only other names
      {u"a,b,c,d,e", {u"Shape", u"Status", u"Score", u"Side", u"e"}},
      {u"Where,Shape,Score,d", {u"Where", u"Shape", u"Score", u"Side"}},  // one for each
  };
  for (const auto& each : cases) {
    // The output has none of the listed columns. Without may_lack_columns Init would fail with
    // kBatchFieldMissing.
    ASSERT_EQ(S_OK, batch_.Init(locator_->Identity(), {.input = input_.Get(),
                                                       .address_fields = u"Road,Town",
                                                       .output = output.Get(),
                                                       .output_fields = each.columns,
                                                       .may_lack_columns = true}));
    batch_.NameResults({u"Shape", u"Status", u"Score", u"Side"});
    EXPECT_EQ(batch_.output_names(), each.names);
  }
}

TEST_F(Batch, FitsValuesIntoTheirFields) {
  ComPtr<IFields> fields = MakeFields({{u"Short", kFieldText, 3},
                                       {u"Long", kFieldText},
                                       {u"Number", kFieldInt32},
                                       {u"Needed", kFieldText, 3}});
  ComPtr<IField> needed;
  fields->GetField(3, needed.Out());
  // Has to be done before the sink is created from these fields, so that the sink knows that the
  // column refuses null.
  needed.As<IFieldEdit>()->PutNullable(VARIANT_FALSE);
  const auto sink = CreateObject<IRowSink>(kScratchTableClass);
  ASSERT_EQ(S_OK, sink.As<ITableCreation>()->Create(fields.Get()));
  const auto rows = MakeObject<HostRows>(MakeFields({{u"Road", kFieldText}}),
                                         std::vector<HostRows::Row>{{u"Elm"}});
  // The input has only Road. The blank, the unknown names and the fifth entry don't matter,
  // because the first entry fits a field.
  ASSERT_EQ(S_OK, batch_.Init(locator_->Identity(), {.rows = rows.Get(),
                                                     .address_fields = u"Road,,Town,City,Road",
                                                     .sink = sink.Get(),
                                                     .output_fields = u"Short,Long"}));
  std::vector<BatchLocateInfo::Row> taken;
  ASSERT_EQ(S_OK, batch_.NextInputRows(1, &taken));
  const ComPtr<IRowBuffer> output = taken[0].output;
  // Texts are cut only where the column has a width. The house sign takes two UTF-16 units, so
  // "Ul" with it is four units long; cutting at three would leave half a character, and the text
  // ends at two. An empty text becomes null in a number column, while "17" is passed on as text. A
  // null for the column that refuses it leaves the value unset.
  const struct {
    int32_t column;
    Variant value, stored;
  } cases[] = {
      {0, u"Ulmer", u"Ulm"},
      {0, u"Ul\U0001F3E0", u"Ul"},  // a pair is not cut in two
      {1, u"Ulmer", u"Ulmer"},
      {2, u"", Variant::Null()},
      {2, u"17", u"17"},
      {0, Variant::Null(), Variant::Null()},
      {3, Variant::Null(), Variant()},
  };
  for (const auto& [column, value, stored] : cases) {
    EXPECT_EQ(S_OK, batch_.SetOutputValue(output.Get(), column, value));
    Variant read;
    EXPECT_EQ(S_OK, output->GetValue(column, read.Out()));
    EXPECT_EQ(read, stored) << column << " " << ToUtf8(ToText(value));
  }
  // The two wrong columns differ: -1 stands for a column that wasn't found, while 4 is one past
  // the last of the four.
  EXPECT_EQ(kBatchColumnMissing, batch_.SetOutputValue(output.Get(), -1, Variant()));
  EXPECT_EQ(E_INVALIDARG, batch_.SetOutputValue(output.Get(), 4, Variant()));
}

// ---- Threads -----------------------------------------------------------------------------------

TEST_F(BatchThreads, ShareTheRowsOfARecyclingCursor) {
  constexpr int kRows = 2000;
  std::vector<HostRows::Row> made;
  for (int i = 0; i < kRows; ++i) {
    made.push_back({Format(u"%d Elm St", i), i});
    // An empty row makes the host say that nothing is ready yet. This happens 286 times among the
    // 2000 rows, and a thread must not take it for the end.
    if (i % 7 == 0) made.push_back({});  // more to come
  }
  const auto rows = MakeObject<HostRows>(
      MakeFields({{u"Road", kFieldText, 40}, {u"Number", kFieldInt32}}), std::move(made));
  const auto sink = CreateObject<IRowSink>(kScratchTableClass);
  ASSERT_EQ(S_OK, sink.As<ITableCreation>()->Create(MakeFields({{u"Id", kFieldIdentifier},
                                                                {u"Match_addr", kFieldText, 40},
                                                                {u"Number", kFieldInt32}})
                                                        .Get()));
  ASSERT_EQ(S_OK, batch_.Init(locator_->Identity(),
                              {.rows = rows.Get(),
                               .address_fields = u"Road",
                               .sink = sink.Get(),
                               .output_fields = u"Match_addr",
                               .fields_to_copy = NewSet({{u"Number", u"Number"}}).Get(),
                               .tracker = events_.Get()}));
  const auto work = [&] {
    // Each thread has its own vector and request; only the batch is shared.
    std::vector<BatchLocateInfo::Row> taken;
    HRESULT hr;
    while ((hr = batch_.NextInputRows(1, &taken)) == S_OK) {
      const auto& [input, output, number] = taken[0];
      const ComPtr<IPropertySet> request = NewPropertySet();
      EXPECT_EQ(S_OK, batch_.GetRequest(input.Get(), request.Get()));
      Variant street;
      request->GetProperty(u"Street", street.Out());
      EXPECT_EQ(S_OK, batch_.SetResult(output.Get(), NewSet({{u"Match_addr", street}}).Get()));
      EXPECT_EQ(S_OK, batch_.WriteOutputRow(output.Get()));
    }
    // All six threads must see the regular end, not just the one that read the last row.
    EXPECT_EQ(hr, S_FALSE);
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; ++i) threads.emplace_back(work);
  // Nothing below may run earlier: the events, the counter in rows and the sink are read without a
  // lock.
  for (std::thread& thread : threads) thread.join();
  batch_.ReportProgress();
  ASSERT_EQ(S_OK, batch_.FlushOutput());
  // The results carry no status, and such rows are counted as U.
  EXPECT_EQ(events_->heard, std::string(kRows, 'U'));
  // Once the host has said that it is at its end, the other threads must learn this from the batch
  // and not ask the host again.
  EXPECT_EQ(rows->questions_after_end, 0);

  const std::vector<std::string> written = RowsOf(sink.As<ITable>().Get());
  std::set<std::string> expected;
  for (int i = 0; i < kRows; ++i) {
    // Street and number come from the same i, the one through the request and the other through
    // the copied field. A mix-up between threads would give a text such as "5 Elm St|6", which
    // isn't in the set.
    expected.insert(std::to_string(i) + " Elm St|" + std::to_string(i));
  }
  // The set hides duplicates, so the count is compared as well. The order isn't, as it depends on
  // the threads.
  EXPECT_EQ(written.size(), expected.size());
  EXPECT_EQ(std::set(written.begin(), written.end()), expected);
}

// A table that is filled while it is read may never end.
class EndlessRows final : public ComObject<ICursor> {
 public:
  HRESULT FindField(const char16_t*, int32_t* out) override { return *out = 0, S_OK; }
  HRESULT GetFields(IFields** out) override {
    return MakeFields({{u"Road", kFieldText}}).CopyTo(out);
  }
  // Says each time that rows may still come, so a caller that waits for one would wait for good
  // unless something else ends the wait.
  HRESULT NextRow(IRow** out) override { return *out = nullptr, E_PENDING; }
  HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Flush() override { return E_NOTIMPL; }
};

TEST_F(BatchThreads, StopWaitingWhenTheRunHasFailed) {
  const auto sink = CreateObject<IRowSink>(kScratchTableClass);
  ASSERT_EQ(S_OK, sink.As<ITableCreation>()->Create(MakeFields({{u"Status", kFieldText}}).Get()));
  // The temporary pointer to the rows is gone after this statement, so the batch must hold a
  // reference of its own for the threads below.
  ASSERT_EQ(S_OK, batch_.Init(locator_->Identity(), {.rows = MakeObject<EndlessRows>().Get(),
                                                     .address_fields = u"Road",
                                                     .sink = sink.Get(),
                                                     .output_fields = u"Status"}));
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      std::vector<BatchLocateInfo::Row> rows;
      // Holds whether the thread was already waiting when Stop came or calls only afterwards.
      EXPECT_EQ(batch_.NextInputRows(1, &rows), E_ACCESSDENIED);
    });
  }
  // The first code given is the one that the threads get; the S_FALSE after it must not turn the
  // failure into a regular end.
  batch_.Stop(E_ACCESSDENIED);
  batch_.Stop(S_FALSE);  // too late
  // If Stop didn't end the waiting, the test would hang here and not fail.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace

}  // namespace Vrel
