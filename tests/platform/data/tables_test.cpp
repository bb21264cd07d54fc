/*
 * Runs tables, cursors, rows, queries and edit sessions against a GeoPackage that is made anew for
 * each test, and checks them from two sides: through the interfaces, and through Sql, a connection
 * of its own that sees what has been committed. Rows of an insert cursor wait in a shared
 * transaction until Flush or the end of the session, so that comes before Sql looks for them. Sql
 * also plays the other program that changes the file in between. Reasons of failures are kept for
 * each thread and are read right after the call that failed.
 */
#include "platform/data/tables.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <future>
#include <thread>

#include "platform/com/com_object.h"
#include "platform/data/arrays.h"
#include "platform/data/class_extensions.h"
#include "platform/data/metadata.h"
#include "platform/data/names.h"
#include "platform/progress/cancel_scope.h"
#include "stop_at.h"
#include "store_fixture.h"

namespace Vrel {

namespace {

using TablesTest = StoreTest;

// ---- Plain tables ------------------------------------------------------------------------------

TEST_F(TablesTest, KeepsBlocksOfBytesByTwoNumbers) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<IFields> fields =
      MakeFields({{u"FILEID", kFieldInt32}, {u"SEGID", kFieldInt32}, {u"DATA", kFieldBinary}});
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, workspace.As<ITableStore>()->CreateTable(u"town_lox", fields.Get(), nullptr,
                                                           nullptr, u"", table.Out()));
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  // The 12 bytes take in a zero in the middle, the byte 0377 and the closing zero of the literal,
  // so a blob that was cut at a zero or treated as text would differ below.
  const char kBytes[] = "ab\0cd\377efghi";
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(),
                         {Variant(-1), Variant(0), Variant(NewMemoryBlob(kBytes, 12))}));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(7), Variant(0), Variant()}));
  ASSERT_EQ(S_OK, cursor->Flush());

  ASSERT_EQ(S_OK, table->OpenCursor(Where(u"FILEID = -1 and SEGID = 0").Get(), VARIANT_TRUE,
                                    cursor.Out()));
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
  Variant value;
  ASSERT_EQ(S_OK, row->GetValue(0, value.Out()));
  EXPECT_TRUE(value == Variant(-1));
  ASSERT_EQ(S_OK, row->GetValue(1, value.Out()));
  EXPECT_TRUE(value == Variant(0));
  ASSERT_EQ(S_OK, row->GetValue(2, value.Out()));
  const uint8_t* bytes = nullptr;
  uint32_t count = 0;
  ASSERT_EQ(VT_UNKNOWN, value.Kind());
  ASSERT_EQ(S_OK, QueryFor<IMemoryBlob>(value.Get().punkVal)->GetBytes(&bytes, &count));
  EXPECT_EQ(std::string(kBytes, 12), std::string(reinterpret_cast<const char*>(bytes), count));
  // The table has three fields, so 3 is the first index that is out of range. The refusal leaves
  // the cursor usable.
  EXPECT_EQ(E_INVALIDARG, row->GetValue(3, value.Out()));
  EXPECT_EQ(S_FALSE, cursor->NextRow(row.Out()));
  // The end is lasting: asking again gives S_FALSE again, and the pointer that held the last row
  // is empty.
  EXPECT_EQ(S_FALSE, cursor->NextRow(row.Out()));
  EXPECT_FALSE(row);

  ASSERT_EQ(S_OK, table->DeleteRows(Where(u"FILEID = -1").Get()));
  // The second deletion finds no row, and that is a success too. The row with FILEID 7 is the one
  // left below.
  ASSERT_EQ(S_OK, table->DeleteRows(Where(u"FILEID = -1").Get()));
  int32_t left = 0;
  ASSERT_EQ(S_OK, table->CountRows(nullptr, &left));
  EXPECT_EQ(1, left);
}

// Each value comes back as the column's kind, whatever was written, or is refused.
TEST_F(TablesTest, ConvertsToTheColumnsType) {
  struct Case {
    int32_t type;
    Variant written;
    Variant read;  // VT_ERROR: refused
  };
  // A VARIANT of kind VT_ERROR marks the cases that must be refused. None of the other expected
  // values is of this kind, so the two cannot be mixed up.
  const Variant kRefused = [] {
    VARIANT error{};
    error.vt = VT_ERROR;
    return Variant::Attach(error);
  }();
  const double kNoon = 45351.5;  // 2024-02-29
  // Units that are not valid UTF-16 together: a zero, a high surrogate without its partner, a
  // proper pair, and a low surrogate on its own at the end. The text must come back unit for unit,
  // which a strict conversion to UTF-8 and back would not do.
  const String kUnits = {u'a', 0, 0xD8A0, u'é', 0xD83D, 0xDE00, 0xDC01};
  // Blanks around a number are passed over, but "12-14" is no number, and 70000 is beyond the
  // 32767 of a 16-bit column. The fraction of 2.5 is dropped in an integer column. An empty text
  // stays an empty text, while an empty variant comes back as Null. The position of a case is the
  // number of its table, which the check after the loop relies on.
  const Case kCases[] = {
      {kFieldInt16, Variant(u" 12 "), Variant(int16_t{12})},
      {kFieldInt16, Variant(70'000), kRefused},
      {kFieldInt32, Variant(2.5), Variant(2)},
      {kFieldInt32, Variant(u"12-14"), kRefused},
      {kFieldFloat, Variant(0.25), Variant(0.25f)},
      {kFieldDouble, Variant(u"1.5"), Variant(1.5)},
      {kFieldText, Variant(17), Variant(u"17")},
      {kFieldText, Variant(kUnits), Variant(kUnits)},
      {kFieldText, Variant(u""), Variant(u"")},
      {kFieldText, Variant(), Variant::Null()},
      {kFieldDate, Variant::Date(kNoon), Variant::Date(kNoon)},
      {kFieldDate, Variant(u"2024-02-29 12:00:00"), Variant::Date(kNoon)},
      {kFieldIdentifierText, Variant(u"{1}"), Variant(u"{1}")},
      {kFieldBinary, Variant(1), kRefused},
  };
  ComPtr<ITableStore> store = Open().As<ITableStore>();
  int number = 0;
  for (const Case& row : kCases) {
    SCOPED_TRACE(number);
    String name = Format(u"T%d", number++);
    ComPtr<ITable> table;
    ASSERT_EQ(S_OK, store->CreateTable(name.c_str(), MakeFields({{u"V", row.type}}).Get(), nullptr,
                                       nullptr, nullptr, table.Out()));
    ComPtr<ICursor> cursor;
    ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    HRESULT hr = Insert(cursor.Get(), table.Get(), {row.written});
    // A refused row does not spoil the cursor. Flush still succeeds, and the reader then meets the
    // end at once, since nothing of the row was kept.
    ASSERT_EQ(S_OK, cursor->Flush());
    EXPECT_EQ(row.read == kRefused, Failed(hr));
    ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
    ComPtr<IRow> fetched;
    ASSERT_EQ(Failed(hr) ? S_FALSE : S_OK, cursor->NextRow(fetched.Out()));
    if (Failed(hr)) continue;
    Variant value;
    ASSERT_EQ(S_OK, fetched->GetValue(0, value.Out()));
    EXPECT_TRUE(value == row.read);
  }
  // T10 belongs to the eleventh case, the date 45351.5: day 45351 is 2024-02-29, and the half is
  // noon. A case that is added before it moves the number.
  EXPECT_EQ("2024-02-29T12:00:00.000Z", Sql("SELECT V FROM T10"));
}

// A reader gives the rows that were there when it was opened. Each row read adds one here, so a
// reader that also took the new ones would never come to its end.
TEST_F(TablesTest, RowsAddedWhileReadingDoNotAppear) {
  constexpr int kRows = 2000;
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ComPtr<ICursor> insert, read;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, insert.Out()));
  for (int i = 0; i < kRows; ++i) {
    ASSERT_EQ(S_OK, Insert(insert.Get(), table.Get(), {Variant(i)}, 1));
  }
  // The insert cursor has not been flushed, yet a reader of the same table must already find all
  // of its 2000 rows.
  ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, read.Out()));
  ComPtr<IRow> row;
  int count = 0;
  for (; read->NextRow(row.Out()) == S_OK; ++count) {
    Variant name;
    ASSERT_EQ(S_OK, row->GetValue(1, name.Out()));
    // The names are the numbers from 0 on in order of insertion, so the running count is also the
    // name to expect.
    EXPECT_EQ(count, ToNumber<int32_t>(std::u16string_view(ToText(name))));
    ASSERT_EQ(S_OK, Insert(insert.Get(), table.Get(), {Variant(u"new")}, 1));
  }
  EXPECT_EQ(kRows, count);
  ASSERT_EQ(S_OK, insert->Flush());
  EXPECT_EQ("4000", Sql("SELECT count(*) FROM T"));
}

// An index that finds rows in another order must not change theirs, nor make pages lose or repeat
// some.
TEST_F(TablesTest, ReadsInTheOrderOfInsertionThroughAnyIndex) {
  constexpr int kRows = 3000;
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ComPtr<ICursor> insert;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, insert.Out()));
  StringArray expected;
  for (int i = 0; i < kRows; ++i) {
    // 7 and 1000 have no common factor, so each thousand rows use each of the 1000 names once, and
    // each name occurs three times in all. The wanted names first come as 700 (i = 100), 001 (i =
    // 143) and 005 (i = 715), while an index on the name would give 001, 005, 700.
    String name = Format(u"%03d", i * 7 % 1000);
    ASSERT_EQ(S_OK, Insert(insert.Get(), table.Get(), {Variant(name)}, 1));
    if (name == u"005" || name == u"700" || name == u"001") expected.push_back(name);
  }
  ASSERT_EQ(S_OK, insert->Flush());
  auto index = CreateObject<IIndexEdit>(kIndexClass);
  // The quotes around the name of the index are accepted, and the field "name" in another case
  // still finds the column Name.
  index->PutName(u"\"by_name\"");
  index->PutFields(MakeFields({{u"name", kFieldText}}).Get());
  ASSERT_EQ(S_OK, table->AddIndex(index.Get()));
  EXPECT_TRUE(Failed(table->AddIndex(index.Get())));  // taken
  EXPECT_EQ(expected, ReadColumn(table.Get(), 1, u"Name IN ('700', '001', '005')"));
  // All names are three digits, so the condition holds for each row. A page that lost or repeated
  // rows would change the count.
  EXPECT_EQ(kRows, static_cast<int>(ReadColumn(table.Get(), 1, u"Name >= '000'").size()));
}

// So many rows in another order that the index is given up on the way.
TEST_F(TablesTest, ReadsLongRowsInOrderThroughAnIndex) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  // hex turns 20000 zero bytes into 40000 characters, so the 300 rows hold about 12 million. The
  // names go round in turn: 97 + i % 3 is the letter a, b or c. Column and index come from another
  // connection, which is why the table is opened again for the reading.
  Sql("ALTER TABLE T ADD COLUMN Note TEXT; CREATE INDEX by_name ON T (Name);"
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 300)"
      "INSERT INTO T SELECT i, char(97 + i % 3), hex(zeroblob(20000)) FROM n");
  StringArray ids = ReadColumn(OpenTable(workspace.Get(), u"T").Get(), 0, u"Name IN ('c', 'a')");
  StringArray expected;
  for (int i = 1; i <= 300; ++i) {
    // A remainder of 1 is the name b, the one that the condition leaves out. So the result is 2,
    // 3, 5, 6 and so on, 200 rows in the order of their numbers and not all of a before all of c.
    if (i % 3 != 1) expected.push_back(Format(u"%d", i));
  }
  EXPECT_EQ(expected, ids);
}

// Rows outlive the cursor and the table object that gave them, and may be changed and written on
// another thread through another table object. Only fields that were set are written.
TEST_F(TablesTest, ThreadsUpdateOnlyWhatWasSet) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<IFields> fields =
      MakeFields({{u"Id", kFieldIdentifier}, {u"Name", kFieldText}, {u"Zip", kFieldText}});
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, workspace.As<ITableStore>()->CreateTable(u"T", fields.Get(), nullptr, nullptr,
                                                           nullptr, table.Out()));
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(u"Elm"), Variant(u"1")}, 1));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(u"Oak"), Variant(u"2")}, 1));
  ASSERT_EQ(S_OK, cursor->Flush());

  auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  // Zip is not asked for, so it reads as empty in these rows although the file has a value. An
  // update that wrote all fields would wipe it out; the "1 Ash 1" below shows that it stays.
  filter->PutSubFields(u"Name");
  ASSERT_EQ(S_OK, table->OpenCursor(filter.Get(), VARIANT_FALSE, cursor.Out()));
  ComPtr<IRow> first, second;
  ASSERT_EQ(S_OK, cursor->NextRow(first.Out()));
  ASSERT_EQ(S_OK, cursor->NextRow(second.Out()));
  // From here on the rows and the workspace are all that is held, so nothing that the thread does
  // can lean on the first cursor or table.
  cursor.Reset();
  table.Reset();
  std::thread([&] {
    ComPtr<ICursor> update;
    Variant zip;
    ComPtr<ITable> other = OpenTable(workspace.Get(), u"T");
    ASSERT_EQ(S_OK, other->OpenUpdateCursor(nullptr, VARIANT_FALSE, update.Out()));
    EXPECT_EQ(S_OK, first->GetValue(2, zip.Out()));
    EXPECT_EQ(VT_EMPTY, zip.Kind());
    EXPECT_TRUE(Failed(first->SetValue(0, Variant(9))));  // the identifier
    EXPECT_EQ(S_OK, first->SetValue(1, Variant(u"Ash")));
    EXPECT_EQ(S_OK, update->UpdateRow(first.Get()));
  }).join();
  Variant name;
  EXPECT_EQ(S_OK, second->GetValue(1, name.Out()));
  EXPECT_EQ(u"Oak", ToText(name));
  EXPECT_EQ("1 Ash 1\n2 Oak 2", Sql("SELECT Id || ' ' || Name || ' ' || Zip FROM T"));

  // A row that is gone fails, also when others came after it.
  table = OpenTable(workspace.Get(), u"T");
  // Row 2 has the highest number, and SQLite gives such a number out again after a deletion unless
  // the column is AUTOINCREMENT. An old row object that was written by number alone could then
  // overwrite Fir.
  ASSERT_EQ(S_OK, table->DeleteRows(Where(u"Id = 2").Get()));
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"Fir"}));
  ASSERT_EQ(S_OK, table->OpenUpdateCursor(nullptr, VARIANT_FALSE, cursor.Out()));
  EXPECT_EQ(S_OK, second->SetValue(1, Variant(u"lost")));
  EXPECT_TRUE(Failed(cursor->UpdateRow(second.Get())));
  EXPECT_EQ("Ash\nFir", Sql("SELECT Name FROM T"));
}

// Within a session a refused row takes nothing else with it: the first Elm is still there when the
// session is saved, and the session can still be ended.
TEST_F(TablesTest, UniqueIndexRefusesTheSecondAndKeepsTheFirst) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  auto index = CreateObject<IIndexEdit>(kIndexClass);
  index->PutName(u"names_once");
  index->PutUnique(VARIANT_TRUE);
  index->PutFields(MakeFields({{u"Name", kFieldText}}).Get());
  ASSERT_EQ(S_OK, table->AddIndex(index.Get()));
  ComPtr<IEditSession> session = workspace.As<IEditSession>();
  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  EXPECT_EQ(S_OK, InsertNames(table.Get(), {u"Elm"}));
  // The failure may come at the insertion or at Flush. InsertNames returns whichever comes first.
  EXPECT_TRUE(Failed(InsertNames(table.Get(), {u"Elm"})));
  ASSERT_EQ(S_OK, session->StopEditing(VARIANT_TRUE));
  EXPECT_EQ("Elm", Sql("SELECT Name FROM T"));
}

// A new name must reach the entries that the GeoPackage keeps about the table, and the table
// object that is already open must go on working under it. Deleting must clear the same entries.
TEST_F(TablesTest, RenamesAndDeletesWithAllThatBelongsToIt) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"Roads", true);
  Create(workspace.Get(), u"Taken");
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"Elm"}));
  ComPtr<IDataset> dataset = table.As<IDataset>();
  // Names are compared without regard to case, so TAKEN clashes with the table Taken.
  EXPECT_TRUE(Failed(dataset->Rename(u"TAKEN")));
  // gpkg_contents2 is no table of the GeoPackage standard: the way a name begins can be enough to
  // refuse it.
  for (const char16_t* of_system : {u"gpkg_contents2", u"VREL_metadata", u"layer_styles"}) {
    EXPECT_TRUE(Failed(dataset->Rename(of_system)));
  }
  ASSERT_EQ(S_OK, dataset->Rename(u"STREETS"));
  // A change of case alone is no clash of the table with itself, and the new spelling is what the
  // file then holds.
  ASSERT_EQ(S_OK, dataset->Rename(u"Streets"));
  EXPECT_FALSE(OpenTable(workspace.Get(), u"Roads"));
  // The workspace finds the object that was opened under the old name, so there are not two
  // objects for one table.
  EXPECT_TRUE(IsSameObject(table.Get(), OpenTable(workspace.Get(), u"streets").Get()));
  EXPECT_EQ((StringArray{u"Elm"}), ReadColumn(table.Get(), 1));
  EXPECT_EQ("Streets", Sql("SELECT table_name FROM gpkg_geometry_columns"));
  ASSERT_EQ(S_OK, dataset->Delete());
  EXPECT_FALSE(OpenTable(workspace.Get(), u"Streets"));
  EXPECT_EQ("Taken", Sql("SELECT table_name FROM gpkg_contents"));
  // The object is still held here, but its table is gone: reading must be refused and not give an
  // empty result.
  EXPECT_EQ(StringArray{u"refused"}, ReadColumn(table.Get(), 1));
}

// Batches compare input and output, so a table that another process has changed is one object too,
// though not the one that was opened before.
TEST_F(TablesTest, ChangedTableIsOneObjectAgain) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> before = Create(workspace.Get(), u"T");
  Sql("ALTER TABLE T ADD COLUMN Zip TEXT");
  ComPtr<ITable> after = OpenTable(workspace.Get(), u"T");
  // Id and Name are 0 and 1, so the added column is 2. Opening again must notice what the other
  // connection did to the table.
  EXPECT_EQ(2, FindField(after.Get(), u"Zip"));
  Sql("INSERT INTO T (Name) VALUES ('Elm'); ALTER TABLE T DROP COLUMN Name");
  // SQLite takes a quoted name that fits no column for a text. The old object still lists the
  // dropped column, so without a check the row of Elm would give the word Name as its value.
  EXPECT_EQ(StringArray{u"refused"}, ReadColumn(before.Get(), 1));  // not a text "Name"
  after = OpenTable(workspace.Get(), u"T");
  EXPECT_TRUE(IsSameObject(after.Get(), OpenTable(workspace.Get(), u"T").Get()));
}

// ---- Conditions --------------------------------------------------------------------------------

TEST_F(TablesTest, ConditionsChooseAndDoNothingElse) {
  ComPtr<IWorkspace> workspace = Open();
  // T is there as something to destroy: several conditions try to drop it, and it is opened again
  // after the loop.
  ASSERT_EQ(S_OK, InsertNames(Create(workspace.Get(), u"T").Get(), {u"A"}));
  ComPtr<ITable> table = Create(workspace.Get(), u"My Streets");
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"O'Hara", u"A", u"B"}));
  const StringArray kAll{u"O'Hara", u"A", u"B"}, kRefused{u"refused"};
  struct Case {
    const char16_t* condition;
    StringArray names;
  };
  // Columns may be written bare, in any case, or with the table before them, in quotes or
  // brackets. Comments that end and subqueries are let through. A bracket without its partner, a
  // second statement, a text or comment that stays open, a parameter and an unknown column are
  // refused.
  const Case kCases[] = {
      {nullptr, kAll},
      {u"  ", kAll},
      {u"Name = 'O''Hara'", {u"O'Hara"}},
      {u"\"My Streets.Name\" = 'A'", {u"A"}},
      {u"\"My Streets\".\"name\" = 'A' or [My Streets].Name = 'B'", {u"A", u"B"}},
      {u"Name = 'A' -- the first", {u"A"}},
      {u"Name IN (SELECT \"Name\" FROM T) /* of both */ AND 1.5e0 < 2", {u"A"}},
      {u"1=1); drop table T; --", kRefused},
      {u"1=1) UNION SELECT 1, 'x' --", kRefused},
      {u"1=1) /*", kRefused},
      {u"1=1; drop table T", kRefused},
      {u"(1=1", kRefused},
      {u"Name = 'A", kRefused},
      {u"Id = ?1", kRefused},
      {u"Name = \"A\"", kRefused},  // names no column
      {u"Missing = 1", kRefused},
  };
  for (const Case& row : kCases) {
    SCOPED_TRACE(ToUtf8(ViewOf(row.condition)));
    EXPECT_EQ(row.names, ReadColumn(table.Get(), 1, row.condition));
    if (row.names == kRefused) {
      // A deletion must refuse the same conditions. If it took one of them for no condition, all
      // rows would go, and the readings after it would show that.
      EXPECT_TRUE(Failed(table->DeleteRows(Where(row.condition).Get())));
      ComPtr<ICursor> rows;
      EXPECT_EQ(E_FAIL, table->OpenCursor(Where(row.condition).Get(), VARIANT_TRUE, rows.Out()));
      std::string shown = ToUtf8(row.condition);
      // The message shows the condition with double quotes turned into backquotes, so the expected
      // text gets the same change before it is looked for.
      std::ranges::replace(shown, '"', '`');
      EXPECT_NE(std::string::npos, ReasonOfFailure().find(shown));
    }
  }
  EXPECT_TRUE(OpenTable(workspace.Get(), u"T"));
  int32_t count = 0;
  // O'Hara sorts behind C, which leaves A and B.
  ASSERT_EQ(S_OK, table->CountRows(Where(u"Name < 'C'").Get(), &count));
  EXPECT_EQ(2, count);
}

// ---- Feature classes ---------------------------------------------------------------------------

TEST_F(TablesTest, KeepsTheExtentInTheFile) {
  // The workspace pointer is a temporary and gone after this statement; the table keeps working
  // without it.
  ComPtr<ITable> table = Create(Open().Get(), u"Places", true);
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(MakePoint(1, 2))}, 2));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(MakePoint(5, 0))}, 2));
  // A row without a shape must leave the bounds alone. Those of the points (1, 2) and (5, 0) are 1
  // to 5 in x and 0 to 2 in y.
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant::Null()}, 2));
  ASSERT_EQ(S_OK, cursor->Flush());
  cursor.Reset();
  table.Reset();
  EXPECT_EQ("1.0 5.0 0.0 2.0",
            Sql("SELECT min_x || ' ' || max_x || ' ' || min_y || ' ' || max_y FROM gpkg_contents"));

  // GetExtent also succeeds for a table without any shape; it is then the envelope that refuses to
  // give bounds, shown here as "empty". The numbers are in the order of the SQL above: both x
  // first, then both y.
  auto extent = [&](ITable* places) {
    ComPtr<IEnvelope> envelope;
    double x_min = 0, y_min = 0, x_max = 0, y_max = 0;
    EXPECT_EQ(S_OK, QueryFor<ITableExtent>(places)->GetExtent(envelope.Out()));
    if (Failed(envelope->GetBounds(&x_min, &y_min, &x_max, &y_max))) return std::string("empty");
    return ToUtf8(Format(u"%g %g %g %g", x_min, x_max, y_min, y_max));
  };
  ComPtr<IWorkspace> workspace = Open();
  table = OpenTable(workspace.Get(), u"Places");
  EXPECT_EQ("1 5 0 2", extent(table.Get()));
  // Within a session too, and it goes back with it.
  ComPtr<IEditSession> session = workspace.As<IEditSession>();
  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(MakePoint(9, 9))}, 2));
  // The row has not been flushed, yet its point already counts: (9, 9) moves both upper bounds.
  // Ending the session without saving must bring the old ones back.
  EXPECT_EQ("1 9 0 9", extent(table.Get()));
  ASSERT_EQ(S_OK, session->StopEditing(VARIANT_FALSE));
  EXPECT_EQ("1 5 0 2", extent(table.Get()));
  // Another tool has left it out, or did not keep it.
  Sql("UPDATE gpkg_contents SET max_x = 2");
  // The file now says 2 for max_x, but the point with x = 5 is still in the table. The stored
  // numbers must therefore not be taken on trust after another program has written.
  EXPECT_EQ("1 5 0 2", extent(table.Get()));
  Sql("UPDATE gpkg_contents SET min_x = NULL");
  EXPECT_EQ("1 5 0 2", extent(table.Get()));
  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  // Without (5, 0) only the point (1, 2) is left, so the bounds shrink to 1 1 2 2. Widening alone
  // could never get there, and the discarded session must restore the wider ones.
  ASSERT_EQ(S_OK, table->DeleteRows(Where(u"Id = 2").Get()));
  EXPECT_EQ("1 1 2 2", extent(table.Get()));
  ASSERT_EQ(S_OK, session->StopEditing(VARIANT_FALSE));
  EXPECT_EQ("1 5 0 2", extent(table.Get()));
  ASSERT_EQ(S_OK, table->DeleteRows(nullptr));
  EXPECT_EQ("empty", extent(table.Get()));

  // Nor may shapes count that the file had to give up, here as on a full disk.
  FillDisk("Places", "Name = 'full'");
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  // This point is accepted and waits in the transaction. The next row breaks the constraint that
  // FillDisk has added, which rolls back the whole transaction and the point with it, so (7, 7)
  // must vanish from the extent as well.
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(MakePoint(7, 7))}, 2));
  EXPECT_TRUE(Failed(Insert(cursor.Get(), table.Get(), {Variant(u"full")}, 1)));
  EXPECT_EQ("empty", extent(table.Get()));
  EXPECT_EQ("null", Sql("SELECT min_x FROM gpkg_contents"));
  // The cursor had taken a row that is now lost, so its Flush must not report success.
  EXPECT_TRUE(Failed(cursor->Flush()));
}

// The cursors share a transaction. A host has one on each thread, and asks the first that fails.
TEST_F(TablesTest, TellEveryCursorWhyItsRowsAreLost) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"Places");
  FillDisk("Places", "Name = 'full'");
  ComPtr<ICursor> cursor, other;
  // After this loop each cursor has one row waiting, and neither has been flushed.
  for (auto* each : {&cursor, &other}) {
    ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, each->Out()));
    ASSERT_EQ(S_OK, Insert(each->Get(), table.Get(), {Variant(u"Elm")}, 1));
  }
  // Its conflict rule rolls back the transaction, which loses both waiting rows, also that of the
  // cursor that did nothing wrong.
  EXPECT_TRUE(Failed(Insert(cursor.Get(), table.Get(), {Variant(u"full")}, 1)));
  EXPECT_EQ("SQLite says \"NOT NULL constraint failed: Places.full\".", ReasonOfFailure());
  std::thread([&] {
    // The other cursor must not quietly begin a new transaction, or its caller would never learn
    // that the first Elm is gone. It fails with the reason of the first cursor, which has to be
    // set again on this thread, since each thread has an error of its own.
    EXPECT_TRUE(Failed(Insert(other.Get(), table.Get(), {Variant(u"Oak")}, 1)));
    EXPECT_EQ("SQLite says \"NOT NULL constraint failed: Places.full\".", ReasonOfFailure());
    EXPECT_TRUE(Failed(other->Flush()));
    EXPECT_EQ("SQLite says \"NOT NULL constraint failed: Places.full\".", ReasonOfFailure());
  }).join();
  // The first cursor keeps the reason as well: other calls have failed in the meantime, and Flush
  // still names the cause.
  EXPECT_TRUE(Failed(cursor->Flush()));
  EXPECT_EQ("SQLite says \"NOT NULL constraint failed: Places.full\".", ReasonOfFailure());

  // A session ends so, too, with all that was to be done in it.
  const ComPtr<IEditSession> session = workspace.As<IEditSession>();
  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  EXPECT_TRUE(Failed(InsertNames(table.Get(), {u"full"})));
  // Once a session has lost its transaction, each of these calls must fail for the same reason,
  // also the one that ends it with saving. A success would let the host believe that its edits
  // were kept.
  const std::function<HRESULT()> calls[] = {[&] { return InsertNames(table.Get(), {u"Elm"}); },
                                            [&] { return table->DeleteRows(nullptr); },
                                            [&] { return session->StartOperation(); },
                                            [&] { return session->StopEditing(VARIANT_TRUE); }};
  for (const auto& call : calls) {
    // Reading the error also takes it away, so this clears what the call before has left. The text
    // found below is then that of the call in this round.
    ReasonOfFailure();
    EXPECT_EQ(E_FAIL, call());
    EXPECT_EQ("SQLite says \"NOT NULL constraint failed: Places.full\".", ReasonOfFailure());
  }
}

TEST_F(TablesTest, SaysWhyARowIsRefused) {
  Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Name TEXT UNIQUE);"
      "INSERT INTO gpkg_contents (table_name, data_type) VALUES ('T', 'attributes')");
  ComPtr<ITable> table = OpenTable(Open().Get(), u"T");
  // InsertNames releases its cursor before it returns. What happens on release must not replace
  // the reason that the failed row left behind.
  EXPECT_TRUE(Failed(InsertNames(table.Get(), {u"Elm", u"Elm"})));
  EXPECT_EQ("SQLite says \"UNIQUE constraint failed: T.Name\".", ReasonOfFailure());
}

// A batch that is still open belongs to the table, not to the name that it had.
TEST_F(TablesTest, ExtentGoesAlongWithARenamedTable) {
  ComPtr<ITable> table = Create(Open().Get(), u"Places", true);
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(MakePoint(1, 1))}, 2));
  ASSERT_EQ(S_OK, cursor->Flush());
  // This row is still waiting when the table gets its new name. The Flush after it has to widen
  // the entry of Spots; if the batch went by the name Places, max_x would stay at 1.
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(MakePoint(9, 9))}, 2));
  ASSERT_EQ(S_OK, table.As<IDataset>()->Rename(u"Spots"));
  ASSERT_EQ(S_OK, cursor->Flush());
  EXPECT_EQ("9.0", Sql("SELECT max_x FROM gpkg_contents"));
}

TEST_F(TablesTest, PutsRowsInTheirPlaces) {
  ComPtr<ITable> table = Create(Open().Get(), u"Places");
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"old"}));
  ComPtr<ICursor> cursor, other;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, other.Out()));
  const auto insert = [&](const ComPtr<ICursor>& into, const char16_t* name, int32_t place) {
    ComPtr<IRowBuffer> row;
    ASSERT_EQ(S_OK, table->NewRowBuffer(row.Out()));
    ASSERT_EQ(S_OK, row->SetValue(FindField(table.Get(), u"Name"), Variant(name)));
    // Zero stands for a row without a place, for which SetPlace is not called.
    if (place > 0) {
      ASSERT_EQ(S_OK, row.As<IPlacedRow>()->SetPlace(place));
    }
    ASSERT_EQ(S_OK, into->InsertRow(row.Get(), nullptr));
  };
  // Place 1 is the first one behind the rows that were there before, here behind "old". So rows
  // that are handed in as 3, 1, 2 are read as 1, 2, 3. The row a has no place and goes behind
  // those, to where the fourth place would be, and 4 therefore comes after it.
  insert(cursor, u"3", 3);
  insert(cursor, u"1", 1);
  insert(other, u"a", 0);  // behind all that are there
  insert(cursor, u"2", 2);
  insert(cursor, u"4", 4);  // its place is taken
  ASSERT_EQ(S_OK, cursor->Flush());
  ASSERT_EQ(S_OK, other->Flush());
  EXPECT_EQ(ReadColumn(table.Get(), FindField(table.Get(), u"Name")),
            (StringArray{u"old", u"1", u"2", u"3", u"a", u"4"}));

  // Nothing comes into the second place.
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  insert(cursor, u"7", 3);
  insert(cursor, u"5", 1);
  insert(other, u"b", 0);
  insert(cursor, u"8", 4);
  ASSERT_EQ(S_OK, cursor->Flush());
  ASSERT_EQ(S_OK, other->Flush());
  // Neither 7 nor 8, whose places lie behind the empty one, is expected in the table, though their
  // insertions and Flush succeed. The row b of the other cursor is there.
  EXPECT_EQ(ReadColumn(table.Get(), FindField(table.Get(), u"Name")),
            (StringArray{u"old", u"1", u"2", u"3", u"a", u"4", u"5", u"b"}));
}

TEST_F(TablesTest, ShowsAllFieldsWhateverIsAskedFor) {
  ComPtr<ITable> table = Create(Open().Get(), u"Places", true);
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"Elm"}));
  auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  // Naming a column that does not exist is no error. The cursor still lists all fields of the
  // table at their usual places, with the shape at 2 and its geometry definition, so a host can
  // use the indexes of the table for the cursor too.
  filter->PutSubFields(u"Name, Missing");
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenCursor(filter.Get(), VARIANT_TRUE, cursor.Out()));
  ComPtr<IFields> fields;
  ComPtr<IField> shape;
  ComPtr<IGeometryDefinition> definition;
  ASSERT_EQ(S_OK, cursor->GetFields(fields.Out()));
  EXPECT_EQ(2, FindField(cursor.Get(), u"SHAPE"));
  EXPECT_EQ(-1, FindField(cursor.Get(), u"Missing"));
  ASSERT_EQ(S_OK, fields->GetField(2, shape.Out()));
  ASSERT_EQ(S_OK, shape->GetGeometryDefinition(definition.Out()));
  ASSERT_TRUE(definition);
  ComPtr<ISpatialReference> reference;
  int32_t code = 0;
  ASSERT_EQ(S_OK, definition->GetSpatialReference(reference.Out()));
  EXPECT_EQ(S_OK, reference->GetFactoryCode(&code));
  EXPECT_EQ(4326, code);
}

// What a shape column holds is of its type and in its reference, whatever is handed in.
TEST_F(TablesTest, FitsShapesToTheirColumn) {
  ComPtr<IFieldsEdit> fields = NewFields();
  const auto wgs84 = MakeSpatialReference(kWgs84Text),
             mercator = MakeSpatialReference(u"EPSG:3857");
  fields->AddField(NewShapeField(u"Shape", IGeometry::kPolygon, mercator.Get()).Get());
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, workspace.As<ITableStore>()->CreateTable(u"Areas", fields.Get(), nullptr, nullptr,
                                                           nullptr, table.Out()));
  // No identifier was among the fields, so the table gets a primary key of that name. It does not
  // shift the fields: the shape is still written at index 0.
  EXPECT_EQ("OBJECTID", Sql("SELECT name FROM pragma_table_info('Areas') WHERE pk"));
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  auto area = CreateObject<IPointCollection>(kPolygonClass);
  // One part that begins at vertex 0, with four vertices; the last repeats the first and so closes
  // the ring.
  const uint32_t first = 0;
  const double xy[] = {0, 0, 0, 50, 10, 50, 0, 0};
  ASSERT_EQ(S_OK, area->SetPoints(1, &first, 4, xy, nullptr, nullptr));
  area->SetSpatialReference(wgs84.Get());
  area->SetHasZ(VARIANT_TRUE);
  EXPECT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(area)}));
  // An empty shape fits any column and is turned into an empty polygon, though it came as a point.
  // A point with coordinates cannot become a polygon and is refused.
  EXPECT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(CreateObject<IPoint>(kPointClass))}));
  EXPECT_TRUE(Failed(Insert(cursor.Get(), table.Get(), {Variant(MakePoint(1, 1))})));
  ASSERT_EQ(S_OK, cursor->Flush());

  // The area was given in degrees and is kept in the metres of the column. For x that is 6378137 *
  // pi * 10 / 180, about 1113194; y comes from the latitude of 50 degrees.
  EXPECT_EQ("1113194 6446275",
            Sql("SELECT cast(max_x AS INT) || ' ' || cast(max_y AS INT) FROM gpkg_contents"));
  ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
  // The rows come in the order of insertion, first the area and then the empty shape. Both must be
  // areas without Z, since the column was made without it.
  for (bool empty : {false, true}) {
    ComPtr<IRow> row;
    ComPtr<IGeometry> shape;
    VARIANT_BOOL flag = VARIANT_FALSE;
    ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
    ASSERT_EQ(S_OK, row.As<IFeatureBuffer>()->GetShape(shape.Out()));
    EXPECT_TRUE(shape.As<IArea>());
    EXPECT_EQ(S_OK, shape->IsEmpty(&flag));
    EXPECT_EQ(empty, flag != VARIANT_FALSE);
    EXPECT_EQ(S_OK, shape->GetHasZ(&flag));
    EXPECT_FALSE(flag);
    EXPECT_EQ(S_OK, area->GetHasZ(&flag));  // the caller's own has not changed
    EXPECT_TRUE(flag);
  }
}

// The file as another tool makes it: a table of any shapes with a spatial index that triggers keep,
// and types of its own.
TEST_F(TablesTest, WorksOnTheTablesOfOtherTools) {
  // The order of the statements matters. Row 4 goes in before the trigger is there, because the
  // trigger calls ST_ functions that a plain SQLite connection does not have. So row 4 is missing
  // from the spatial index, and the one entry found there later must come from the insertion
  // through the table.
  ASSERT_EQ("", Sql(R"sql(
    INSERT INTO gpkg_contents (table_name, data_type, srs_id) VALUES ('places', 'features', 4326);
    CREATE TABLE places (fid INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, geom GEOMETRY,
      big INTEGER, yes BOOLEAN, day DATE, note VARCHAR(20) NOT NULL);
    INSERT INTO gpkg_geometry_columns VALUES ('places', 'geom', 'GEOMETRY', 4326, 0, 0);
    CREATE VIRTUAL TABLE rtree_places_geom USING rtree(id, minx, maxx, miny, maxy);
    INSERT INTO places VALUES (4, X'47500001E61000000101000000000000000000F03F0000000000000040',
      5000000000, 1, '2024-02-29', 'a');
    CREATE TRIGGER rtree_places_geom_insert AFTER INSERT ON places
      WHEN NEW.geom NOT NULL AND NOT ST_IsEmpty(NEW.geom) BEGIN INSERT OR REPLACE INTO
      rtree_places_geom VALUES (NEW.fid, ST_MinX(NEW.geom), ST_MaxX(NEW.geom), ST_MinY(NEW.geom),
      ST_MaxY(NEW.geom)); END;
    CREATE VIEW notes AS SELECT note, big FROM places;)sql"));
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = OpenTable(workspace.Get(), u"Places");
  ASSERT_TRUE(table);
  // The value needs more than 32 bits and must not be cut. The declared types that follow, BOOLEAN
  // and DATE, are not those that this library writes by itself.
  EXPECT_EQ((StringArray{u"5000000000"}), ReadColumn(table.Get(), 2));
  EXPECT_EQ((StringArray{u"1"}), ReadColumn(table.Get(), 3));
  EXPECT_EQ((StringArray{u"2024-02-29T00:00:00"}), ReadColumn(table.Get(), 4));
  EXPECT_EQ((StringArray{u"a"}),
            ReadColumn(OpenTable(workspace.Get(), u"notes").Get(), 0, u"big > 1"));
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
  ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
  ComPtr<IGeometry> shape;
  ASSERT_EQ(S_OK, row.As<IFeatureBuffer>()->GetShape(shape.Out()));
  double x = 0, y = 0;
  ASSERT_EQ(S_OK, shape.As<IPoint>()->GetXY(&x, &y));
  EXPECT_EQ(1, x);
  EXPECT_EQ(2, y);

  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  // Field 1 is the shape, followed by big and yes. The column note gets no value although it may
  // not be null.
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(),
                         {Variant(MakePoint(7, 8)), Variant(int64_t{1} << 40), Variant(true)}, 1));
  ASSERT_EQ(S_OK, cursor->Flush());
  // The new row is number 5, and its point (7, 8) gives 7 for minx and 8 for maxy. Row 4 must not
  // turn up by accident.
  EXPECT_EQ("5 7.0 8.0", Sql("SELECT id || ' ' || minx || ' ' || maxy FROM rtree_places_geom"));
  // 1 << 40 is 1099511627776. Nothing stands between the last blank and the bar: the note that was
  // not set has become an empty text, so the row could be stored.
  EXPECT_EQ("1099511627776 1 |", Sql("SELECT big || ' ' || yes || ' ' || note || '|' FROM places"
                                     " WHERE fid = 5"));
  ASSERT_EQ(S_OK, table.As<IDataset>()->Rename(u"spots"));
  ASSERT_EQ(S_OK, table.As<IDataset>()->Delete());
  // The index, the tables behind it and the trigger all carry the old name of the table. None of
  // them may stay behind after renaming and deleting.
  EXPECT_EQ("0", Sql("SELECT count(*) FROM sqlite_schema WHERE name LIKE '%places%'"));
}

// However a row is written. Their triggers may do anything, and do not run for it.
TEST_F(TablesTest, KeepsTheIndexesOfOtherTools) {
  const ComPtr<IWorkspace> workspace = Open();
  const ComPtr<ITable> table = Create(workspace.Get(), u"Places", true);
  ASSERT_EQ("",
            Sql("CREATE VIRTUAL TABLE rtree_Places_Shape USING rtree(id, minx, maxx, miny, maxy);"
                "CREATE TABLE gpkg_ogr_contents (table_name TEXT, feature_count INTEGER);"
                "INSERT INTO gpkg_ogr_contents VALUES ('places', 0), ('other', 7);"
                "CREATE TABLE junk (a);"
                "CREATE TRIGGER a AFTER INSERT ON Places BEGIN INSERT INTO junk VALUES (1); END;"
                "CREATE TRIGGER b AFTER UPDATE ON Places BEGIN INSERT INTO junk VALUES (2); END;"
                "CREATE TRIGGER c AFTER DELETE ON Places BEGIN INSERT INTO junk VALUES (3); END"));
  const auto session = workspace.As<IEditSession>();
  const auto metadata = CreateObject<IPropertySet>(kXmlPropertySetClass);
  constexpr int32_t kName = 1, kShape = 2;
  // The same steps run first on their own and then within a session. The first round leaves rows 1
  // and 3, so the three insertions of the second become 4, 5 and 6.
  for (const bool is_session : {false, true}) {
    if (is_session) ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
    ComPtr<ICursor> cursor, reader;
    ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    for (const double x : {1, 2, 3}) {
      ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(MakePoint(x, 0))}, kShape));
      // Metadata is written while the cursor has rows waiting. The entries of those rows in the
      // index must survive that.
      EXPECT_EQ(S_OK, table.As<IMetadata>()->PutMetadata(metadata.Get()));
    }
    ASSERT_EQ(S_OK, cursor->Flush());
    // The absolute value of the smallest 64-bit integer overflows, so the statement is well formed
    // but fails when it runs. Neither rows nor index entries may be gone after it.
    EXPECT_TRUE(Failed(table->DeleteRows(Where(u"Name = abs(-9223372036854775808)").Get())));
    const auto change = [&](const char16_t* which, int32_t field, const Variant& value) {
      ASSERT_EQ(S_OK, table->OpenUpdateCursor(Where(which).Get(), VARIANT_FALSE, reader.Out()));
      ComPtr<IRow> row;
      ASSERT_EQ(S_OK, reader->NextRow(row.Out()));
      ASSERT_EQ(S_OK, row->SetValue(field, value));
      ASSERT_EQ(S_OK, reader->UpdateRow(row.Get()));
    };
    const char16_t* const first = is_session ? u"Id = 4" : u"Id = 1";
    // A new shape must move the index entry from 1 to 5. The change of the name that follows must
    // leave that entry as it is.
    change(first, kShape, Variant(MakePoint(5, 0)));
    change(first, kName, Variant(u"Elm"));
    ASSERT_EQ(S_OK, table->DeleteRows(Where(is_session ? u"Id = 5" : u"Id = 2").Get()));
    if (is_session) ASSERT_EQ(S_OK, session->StopEditing(VARIANT_TRUE));
  }
  // In each round the first row was moved to 5, the second was deleted and the third stayed at 3,
  // which gives rows 1 and 3, then 4 and 6.
  EXPECT_EQ("1 5.0\n3 3.0\n4 5.0\n6 3.0",
            Sql("SELECT id || ' ' || minx FROM rtree_Places_Shape ORDER BY id"));
  // The count of the changed table is emptied and not left at a number that is no longer true. It
  // is found although it is entered as "places"; the entry of the other table keeps its 7.
  EXPECT_EQ("null\n7", Sql("SELECT feature_count FROM gpkg_ogr_contents"));
  EXPECT_EQ("0", Sql("SELECT count(*) FROM junk"));
}

TEST_F(TablesTest, EndsAViewWithoutAnEndWhenItIsCancelled) {
  ComPtr<IWorkspace> workspace = Open();
  // The first view gives rows without end. The second searches them for a negative number and
  // never gives one, so a check between two rows would not be enough: the cancelling has to take
  // hold while SQLite looks for the first row.
  ASSERT_EQ("", Sql("CREATE VIEW rows AS WITH RECURSIVE n(a) AS (SELECT 1 UNION ALL SELECT a + 1 "
                    "FROM n) SELECT a FROM n; CREATE VIEW none AS SELECT a FROM rows WHERE a < 0"));
  for (const char16_t* name : {u"rows", u"none"}) {
    ComPtr<ITable> view = OpenTable(workspace.Get(), name);
    ASSERT_TRUE(view);
    const auto tracker = MakeObject<StopAt>(3);
    const CancelScope scope(tracker.Get());
    ComPtr<ICursor> cursor;
    int32_t count;
    EXPECT_EQ(E_ABORT, view->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out())) << ToUtf8(name);
    EXPECT_EQ(E_ABORT, view->CountRows(nullptr, &count)) << ToUtf8(name);
  }
  // An exception of the host's tracker ends it, too, and leaves nothing locked for other threads.
  const auto tracker = MakeObject<StopAt>(3, [] { throw std::runtime_error("stop"); });
  ComPtr<ITable> view = OpenTable(workspace.Get(), u"none");
  {
    // The scope ends with this block, so the tracker that throws is out of force before the next
    // table is opened.
    const CancelScope scope(tracker.Get());
    int32_t count;
    EXPECT_EQ(E_ABORT, view->CountRows(nullptr, &count));
  }
  // This runs on another thread because a lock that was left behind need not stop the thread that
  // took it.
  std::thread([&] { EXPECT_TRUE(OpenTable(workspace.Get(), u"rows")); }).join();
}

// Nobody may be there to cancel it: a service answers by a locator that somebody has sent.
TEST_F(TablesTest, EndsAViewThatGivesMoreThanItsFileCouldHold) {
  // Each row has 1000 characters that are stored nowhere, and no tracker is in force here, so the
  // E_ABORT below has to come from a limit on the amount of data.
  ASSERT_EQ("", Sql("CREATE VIEW rows AS WITH RECURSIVE n(a) AS (SELECT 1 UNION ALL SELECT a + 1 "
                    "FROM n) SELECT a, hex(zeroblob(500)) b FROM n"));
  // Nor does a hole at its end make it larger.
  std::filesystem::resize_file(ToUtf8(folder_ / kFile), uint64_t{1} << 40);
  // By its length the file now has 2 to the power of 40 bytes. A limit that was taken from that
  // length would let the endless view run on for a very long time.
  const ComPtr<ITable> view = OpenTable(Open().Get(), u"rows");
  ComPtr<ICursor> cursor;
  EXPECT_EQ(E_ABORT, view->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
}

// A table is read in its own order, page by page.
TEST_F(TablesTest, EndsATableThatComputesMoreThanItsFileCouldHold) {
  // The column a is computed on each reading and not stored: one million characters a row, 200
  // million for the table, from a file that holds little more than the numbers.
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, a AS (hex(zeroblob(500000))));"
                    "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 200)"
                    " INSERT INTO T SELECT i FROM n"));
  const ComPtr<ITable> table = OpenTable(Open().Get(), u"T");
  // The failure comes from NextRow and not from opening the cursor, so the rows of earlier pages
  // may already have been handed out. ReadColumn drops them and reports the failure.
  EXPECT_EQ(StringArray{u"failed to read a row"}, ReadColumn(table.Get(), 1));
  // A quarter of the rows, some 50 million characters, is still within the limit. Computed columns
  // as such are not refused.
  EXPECT_EQ(50u, ReadColumn(table.Get(), 1, u"Id <= 50").size());
}

// The border of a country is read with each of its names.
TEST_F(TablesTest, ReadsALongRowAsOftenAsItIsJoined) {
  // The border has one million characters and is stored once, but the join gives it 100 times.
  // That is many times the size of the file and still an honest result, so a limit must not
  // compare the two alone.
  ASSERT_EQ("", Sql("CREATE TABLE places (id INTEGER PRIMARY KEY, border TEXT);"
                    "INSERT INTO places VALUES (1, hex(zeroblob(500000)));"
                    "CREATE TABLE names (id INTEGER PRIMARY KEY, place INTEGER);"
                    "WITH RECURSIVE n(a) AS (SELECT 1 UNION ALL SELECT a + 1 FROM n WHERE a < 100)"
                    "INSERT INTO names SELECT a, 1 FROM n"));
  ComPtr<IQueryDefinition> query;
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, Open().As<ITableStore>()->CreateQuery(query.Out()));
  query->PutTables(u"places, names");
  query->PutFields(u"places.border");
  query->PutWhere(u"names.place = places.id");
  EXPECT_EQ(S_OK, query->Evaluate(cursor.Out()));
}

// SQLite lets texts stand in double quotes, and others have written so.
TEST_F(TablesTest, WorksWithViewsAndTriggersThatQuoteTextsAsNames) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ASSERT_EQ("",
            Sql("CREATE VIEW v AS SELECT Name FROM T WHERE Name <> \"Oak\"; CREATE TABLE log (a);"
                "CREATE TRIGGER t AFTER INSERT ON T BEGIN INSERT INTO log VALUES (\"new\"); END"));
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"Elm", u"Oak"}));
  ComPtr<ITable> view = OpenTable(workspace.Get(), u"v");
  ASSERT_TRUE(view);
  EXPECT_EQ(StringArray{u"Elm"}, ReadColumn(view.Get(), 0));
}

// Tools that are strict about the declared type show no multi forms there.
TEST_F(TablesTest, WritesSingleFormsWhereTheColumnSaysSo) {
  Sql("CREATE TABLE ways (fid INTEGER PRIMARY KEY, geom LINESTRING);"
      "INSERT INTO gpkg_contents (table_name, data_type) VALUES ('ways', 'features');"
      "INSERT INTO gpkg_geometry_columns VALUES ('ways', 'geom', 'LINESTRING', 4326, 0, 0)");
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = OpenTable(workspace.Get(), u"ways");
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  // The parts begin at vertices 0 and 2. With one part only the first two vertices are handed
  // over, with two parts all four.
  const uint32_t first[] = {0, 2};
  const double xy[] = {0, 0, 1, 1, 5, 5, 6, 6};
  for (uint32_t parts : {1, 2}) {
    auto line = CreateObject<IPointCollection>(kLineClass);
    ASSERT_EQ(S_OK, line->SetPoints(parts, first, 2 * parts, xy, nullptr, nullptr));
    // Two separate parts do not fit into a single line, so the row is refused as a whole and no
    // part is dropped.
    EXPECT_EQ(parts == 1 ? S_OK : E_INVALIDARG,
              Insert(cursor.Get(), table.Get(), {Variant(line)}, 1));
  }
  ASSERT_EQ(S_OK, cursor->Flush());
  // In a GeoPackage shape a header of 8 bytes and bounds of 32 come before the geometry, which so
  // begins at byte 41. It starts with the byte order and the type, here 2 for a single line.
  EXPECT_EQ("0102000000", Sql("SELECT hex(substr(geom, 41, 5)) FROM ways"));
  // Others have written multi forms all the same.
  const std::string line = "010200000002000000" + std::string(64, '0');
  ASSERT_EQ("", Sql("INSERT INTO ways VALUES (2, X'4750000100000000010500000002000000" + line +
                    line + "')"));
  ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_FALSE, cursor.Out()));
  // Reading is more generous than writing: the second row has two parts in spite of the declared
  // type, and both come back.
  for (uint32_t expected : {1, 2}) {
    ComPtr<IRow> row;
    ComPtr<IGeometry> shape;
    uint32_t parts = 0, vertices = 0;
    ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
    ASSERT_EQ(S_OK, row.As<IFeatureBuffer>()->GetShape(shape.Out()));
    ASSERT_EQ(S_OK, shape.As<IPointCollection>()->GetCounts(&parts, &vertices));
    EXPECT_EQ(expected, parts);
  }
}

// The identifier is a title that other tools let the user choose. Only names must differ.
TEST_F(TablesTest, TakesANameThatIsTheTitleOfAnotherTable) {
  // The GeoPackage standard lets each identifier occur once. If the name of the new table were
  // simply entered as its identifier too, the title of t would make the creation fail.
  Sql("CREATE TABLE t (fid INTEGER PRIMARY KEY); INSERT INTO gpkg_contents"
      " (table_name, data_type, identifier) VALUES ('t', 'attributes', 'Roads')");
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"Roads");
  ASSERT_TRUE(table);
  Create(workspace.Get(), u"Ways");
  Sql("UPDATE gpkg_contents SET identifier = 'Streets' WHERE table_name = 't'");
  // Renaming meets the same clash, here with a title that was changed by another connection after
  // Ways had been made.
  EXPECT_EQ(S_OK, OpenTable(workspace.Get(), u"Ways").As<IDataset>()->Rename(u"Streets"));
  // The three are t, Roads, and Ways under its new name.
  EXPECT_EQ("3", Sql("SELECT count(*) FROM gpkg_contents"));
}

// Other tools make names that hold what quotes a name elsewhere.
TEST_F(TablesTest, TakesBracketsInNamesAsTheyStand) {
  Sql("CREATE TABLE \"Roads [2024]\" (Id INTEGER PRIMARY KEY, \"[a] b\" TEXT, \"Length [m]\" TEXT,"
      " \"[name]\" TEXT); INSERT INTO \"Roads [2024]\" VALUES (1, 'x', '5', 'y')");
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = OpenTable(workspace.Get(), u"Roads [2024]");
  ASSERT_TRUE(table);
  // Quotes around the name and another case lead to the same object.
  EXPECT_TRUE(IsSameObject(table.Get(), OpenTable(workspace.Get(), u"\"roads [2024]\"").Get()));
  auto filter = Where(u"\"Roads [2024].Length [m]\" = '5'");
  // Brackets belong to these names and do not quote them. The last item is the table, a dot and
  // the column "[name]", so the list has to be split with the real names at hand and not by its
  // signs alone.
  filter->PutSubFields(u"Length [m], [a] b, Roads [2024].[name]");
  ComPtr<ICursor> cursor;
  for (int32_t column : {1, 2, 3}) {
    ASSERT_EQ(S_OK, table->OpenCursor(filter.Get(), VARIANT_TRUE, cursor.Out()));
    // The letters stand at the indexes of their columns: x for 1, 5 for 2 and y for 3. The blank
    // fills the place of Id.
    EXPECT_EQ(StringArray{String(1, u" x5y"[column])}, ReadColumn(cursor.Get(), column));
  }
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  ASSERT_EQ(S_OK, table.As<IDataset>()->GetFullName(name.Out()));
  // The name object has to find the table again by what it keeps, brackets included.
  ASSERT_EQ(S_OK, name->Open(opened.Out()));
  EXPECT_TRUE(IsSameObject(table.Get(), opened.Get()));
}

// Cut and changed shapes fail as values; the row and its other values stay readable.
TEST_F(TablesTest, DamagedShapesFailCleanly) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"Places", true);
  const std::string kPoint = "47500001E61000000101000000000000000000F03F0000000000000040";
  std::string rows;
  size_t cut = 0, changed = 0;
  // Two digits are one byte, so the blob is cut after each whole byte, beginning with nothing at
  // all. The 58 digits give 29 cut shapes here and 58 changed ones below, 87 rows together.
  for (; cut < kPoint.size(); cut += 2) rows += ", ('cut', X'" + kPoint.substr(0, cut) + "')";
  for (size_t i = 0; i < kPoint.size(); ++i, ++changed) {
    std::string other = kPoint;
    // The new digit always differs from the old one: F becomes 0, and everything else becomes F.
    other[i] = other[i] == 'F' ? '0' : 'F';
    rows += ", ('changed', X'" + other + "')";
  }
  ASSERT_EQ("", Sql("INSERT INTO Places (Name, Shape) VALUES " + rows.substr(2)));
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
  size_t count = 0;
  for (; cursor->NextRow(row.Out()) == S_OK; ++count) {
    ComPtr<IGeometry> shape;
    HRESULT hr = row.As<IFeatureBuffer>()->GetShape(shape.Out());
    EXPECT_EQ(Succeeded(hr), static_cast<bool>(shape));
    // The cut shapes come first and must all fail. A changed digit may still give a readable
    // shape, perhaps at another spot, so for those it is only required that success and a shape
    // come together.
    EXPECT_TRUE(Failed(hr) || count >= cut / 2) << count;
    // The reason is looked at for the first row alone. It must name the row and the table, so that
    // a user can find the shape.
    if (count > 0) continue;
    ComPtr<IErrorInfo> error;
    BString reason;
    ASSERT_EQ(S_OK, GetErrorInfo(error.Out()));
    error->GetDescription(reason.Out());
    EXPECT_EQ(u"The shape in row 1 of the table Places is damaged.", reason.Str());
  }
  EXPECT_EQ(cut / 2 + changed, count);
  ComPtr<IEnvelope> extent;
  // Shapes that cannot be read must not make the extent of the whole table fail.
  EXPECT_EQ(S_OK, table.As<ITableExtent>()->GetExtent(extent.Out()));
}

TEST_F(TablesTest, IdentifierBeyond32BitsFailsItsRow) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  Sql("INSERT INTO T VALUES (1, 'a'), (2, 'a'), (3, 'a'), (3000000000, 'b')");
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
  // The three good rows are given first. The fourth has the number 3000000000, above the
  // 2147483647 that a 32-bit identifier can hold, and is reported as a failure and not as the end.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(S_OK, cursor->NextRow(row.Out()));
  EXPECT_TRUE(Failed(cursor->NextRow(row.Out())));
  EXPECT_TRUE(Failed(cursor->NextRow(row.Out())));  // never an end that looks complete
  // A new row would be numbered behind 3000000000 and be out of range as well. It must be refused
  // before it is in the file, so the count stays at 4.
  EXPECT_TRUE(Failed(InsertNames(table.Get(), {u"c"})));
  EXPECT_EQ("4", Sql("SELECT count(*) FROM T"));
}

// Its rows have no numbers: an insertion handed out that of another row.
TEST_F(TablesTest, TableWithoutRowNumbersIsReadAndRefusesRows) {
  Sql("CREATE TABLE t (k TEXT PRIMARY KEY, v TEXT) WITHOUT ROWID; INSERT INTO t VALUES ('a', 'b')");
  ComPtr<ITable> table = OpenTable(Open().Get(), u"t");
  ASSERT_TRUE(table);
  EXPECT_EQ(StringArray{u"b"}, ReadColumn(table.Get(), 1, u"k = 'a'"));
  // The value goes to column 0, the key, and v may be null, so SQLite itself would accept this
  // row. The refusal is due to the kind of table.
  EXPECT_EQ(E_ACCESSDENIED, InsertNames(table.Get(), {u"c"}, 0));
}

// ---- Row objects -------------------------------------------------------------------------------

TEST_F(TablesTest, CreatedRowIsInTheTableOnceStored) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->CreateRow(row.Out()));
  ASSERT_EQ(S_OK, row->SetValue(1, Variant(u"Elm")));
  // CreateRow puts nothing into the file; a row that is never stored leaves no trace.
  EXPECT_EQ("0", Sql("SELECT count(*) FROM T"));
  VARIANT_BOOL changed = VARIANT_FALSE;
  ComPtr<IRowChanges> changes = row.As<IRowChanges>();
  EXPECT_EQ(S_OK, changes->HasValueChanged(1, &changed));
  EXPECT_TRUE(changed);
  ComPtr<IStoredObject> stored = row.As<IStoredObject>();
  ASSERT_EQ(S_OK, stored->Store());
  Variant id;
  EXPECT_EQ(S_OK, row->GetValue(0, id.Out()));
  // Storing gives the row its number, and its values no longer count as changed.
  EXPECT_TRUE(id == Variant(1));
  EXPECT_EQ(S_OK, changes->HasValueChanged(1, &changed));
  EXPECT_FALSE(changed);
  ASSERT_EQ(S_OK, row->SetValue(1, Variant(u"Oak")));
  // The second Store writes to the same row. Had it added another, the query below would give two
  // lines.
  ASSERT_EQ(S_OK, stored->Store());
  EXPECT_EQ("Oak", Sql("SELECT Name FROM T"));
  ComPtr<IObjectClass> object_class;
  ASSERT_EQ(S_OK, stored->GetClass(object_class.Out()));
  EXPECT_TRUE(IsSameObject(table.Get(), object_class.Get()));

  ComPtr<IRowBuffer> buffer;
  ASSERT_EQ(S_OK, table->NewRowBuffer(buffer.Out()));
  // A buffer answers for shapes although this table has no shape column. It is no IRow, since it
  // does not stand for a row of the table.
  EXPECT_TRUE(buffer.As<IFeatureBuffer>());
  EXPECT_FALSE(buffer.As<IRow>());
}

// A row class of a host: it wraps the layer's row and answers one interface itself.
class WrappingRow final : public ComObject<IRelatedObjectEvents> {
 public:
  // This is COM aggregation: the wrapper passes its own identity as the outer object, so that the
  // inner row shares it. COM allows only IUnknown to be asked for in such a call.
  WrappingRow() {
    CoCreateInstance(kPlainRowClass, Identity(), IUnknown::kIid,
                     reinterpret_cast<void**>(inner_.Out()));
  }
  HRESULT OnRelatedObjectChanged(IRelationshipClass*, IRow*) override { return ++told, S_OK; }
  int told = 0;

 private:
  // Passes on requests for other interfaces to the inner row. An interface of an aggregated object
  // counts its references on the outer one, so the inner QueryInterface has already added one to
  // the wrapper. It is taken back here; otherwise there would be one too many and the wrapper
  // would never be freed. An interface that the inner row lacks stays null.
  void* QueryMore(const GUID& iid) override {
    void* face = nullptr;
    inner_->QueryInterface(iid, &face);
    if (face) Release();  // the caller counts it
    return face;
  }
  ComPtr<IUnknown> inner_;
};

TEST_F(TablesTest, WrappedRowIsOneObjectWithItsWrapper) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"Elm"}));
  ComPtr<WrappingRow> wrapper = MakeObject<WrappingRow>();
  ComPtr<IRow> row = wrapper.As<IRow>();
  ASSERT_TRUE(row);
  EXPECT_TRUE(IsSameObject(row.Get(), wrapper.Get()));
  // The row belongs to no table before Bind, so it has no fields to set. A Bind to row 7, which
  // does not exist, fails and still allows a later one.
  EXPECT_TRUE(Failed(row->SetValue(1, Variant(u"early"))));
  ComPtr<IRowBinding> binding = row.As<IRowBinding>();
  EXPECT_TRUE(Failed(binding->Bind(table.Get(), 7)));
  ASSERT_EQ(S_OK, binding->Bind(table.Get(), 1));
  Variant name;
  ASSERT_EQ(S_OK, row->GetValue(1, name.Out()));
  EXPECT_EQ(u"Elm", ToText(name));
  row.As<IRelatedObjectEvents>()->OnRelatedObjectChanged(nullptr, nullptr);
  EXPECT_EQ(1, wrapper->told);

  // Cursors take the wrapper for the row that it wraps.
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenUpdateCursor(nullptr, VARIANT_FALSE, cursor.Out()));
  ASSERT_EQ(S_OK, row->SetValue(1, Variant(u"Oak")));
  ASSERT_EQ(S_OK, cursor->UpdateRow(row.Get()));
  // The number -1 stands for a new row, so the next Store adds Ash and leaves row 1 as it is. That
  // does not hold for all negative numbers: -3 below is a real row and is bound as such.
  ASSERT_EQ(S_OK, binding->Bind(table.Get(), -1));
  ASSERT_EQ(S_OK, row->SetValue(1, Variant(u"Ash")));
  ASSERT_EQ(S_OK, row.As<IStoredObject>()->Store());
  EXPECT_EQ("Oak\nAsh", Sql("SELECT Name FROM T"));
  ASSERT_EQ("", Sql("INSERT INTO T VALUES (-3, 'Yew')"));  // of another program
  ASSERT_EQ(S_OK, binding->Bind(table.Get(), -3));
  ASSERT_EQ(S_OK, row->GetValue(1, name.Out()));
  EXPECT_EQ(u"Yew", ToText(name));
}

// A row of the library: its values are computed when they are asked for, here by another thread
// from the table itself.
class ComputedRow final : public ComObject<IRowBuffer> {
 public:
  // The pointer is not counted, so the table must outlive the row. In the test the row is a
  // temporary within a single statement.
  explicit ComputedRow(ITable* table) : table_(table) {}
  // GetValue may give up while its thread is still running. Destroying a std::thread that was not
  // joined ends the process, so the rest is waited for here, when InsertRow has returned and the
  // reader can go on.
  ~ComputedRow() override {
    if (reader_.joinable()) reader_.join();
  }
  // Gives the number of rows in the table, counted on a second thread. If InsertRow held a lock
  // that readers need while it asks for a value, that thread could not finish. The limit of a
  // minute turns such a deadlock into E_ABORT, which then shows as a failed insertion.
  HRESULT GetValue(int32_t, VARIANT* out) override {
    std::promise<size_t> promise;
    std::future<size_t> count = promise.get_future();
    reader_ = std::thread([this, promise = std::move(promise)]() mutable {
      promise.set_value(ReadColumn(table_, 1).size());
    });
    if (count.wait_for(std::chrono::minutes(1)) != std::future_status::ready) return E_ABORT;
    reader_.join();
    return Variant(static_cast<int32_t>(count.get())).CopyTo(out);
  }
  HRESULT SetValue(int32_t, const VARIANT&) override { return E_NOTIMPL; }
  HRESULT GetFields(IFields** out) override { return table_->get_Fields(out); }

 private:
  ITable* table_;
  std::thread reader_;
};

TEST_F(TablesTest, ThreadsMayReadTheTableForARowThatIsInserted) {
  ComPtr<ITable> table = Create(Open().Get(), u"T");
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(S_OK, cursor->InsertRow(MakeObject<ComputedRow>(table.Get()).Get(), nullptr));
  }
  // Each row holds the number of rows before it, so the readers also saw the rows that had not
  // been flushed yet.
  EXPECT_EQ((StringArray{u"0", u"1", u"2"}), ReadColumn(table.Get(), 1));
}

// ---- Several tables, scratch tables ------------------------------------------------------------

TEST_F(TablesTest, JoinsTables) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITableStore> store = workspace.As<ITableStore>();
  ASSERT_EQ(S_OK, InsertNames(Create(workspace.Get(), u"A", true).Get(), {u"x", u"y"}));
  ComPtr<ITable> values;
  ComPtr<IFields> fields = MakeFields({{u"LocName", kFieldText}, {u"Value", kFieldInt16}});
  ASSERT_EQ(S_OK, store->CreateTable(u"B", fields.Get(), nullptr, nullptr, nullptr, values.Out()));
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, values->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), values.Get(), {Variant(u"y"), Variant(7)}));
  ASSERT_EQ(S_OK, cursor->Flush());

  ComPtr<IQueryDefinition> query;
  ASSERT_EQ(S_OK, store->CreateQuery(query.Out()));
  query->PutTables(u"A, B");
  query->PutFields(u"A.ID,B.Value");
  query->PutWhere(u"A.Name = B.LocName");
  ASSERT_EQ(S_OK, query->Evaluate(cursor.Out()));
  // A column of the result is found by its full name as well as by the bare one.
  EXPECT_EQ(1, FindField(cursor.Get(), u"B.Value"));
  EXPECT_EQ(1, FindField(cursor.Get(), u"Value"));
  EXPECT_EQ(-1, FindField(cursor.Get(), u"Other"));
  ComPtr<IRow> row;
  Variant id, value;
  ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
  ASSERT_EQ(S_OK, row->GetValue(0, id.Out()));
  ASSERT_EQ(S_OK, row->GetValue(1, value.Out()));
  // The y is row 2 of A and meets the 7 in B. The x has no partner and is left out.
  EXPECT_TRUE(id == Variant(2));
  EXPECT_TRUE(value == Variant(int16_t{7}));
  EXPECT_EQ(S_FALSE, cursor->NextRow(row.Out()));

  // A table joined to itself is read once.
  query->PutTables(u"A, A");
  query->PutFields(u"A.ID");
  query->PutWhere(u"A.ID = A.ID");
  ASSERT_EQ(S_OK, query->Evaluate(cursor.Out()));
  int rows = 0;
  while (cursor->NextRow(row.Out()) == S_OK) ++rows;
  // A full product of A with itself would give four rows.
  EXPECT_EQ(2, rows);

  query->PutTables(u"A, B");
  query->PutFields(u"*");
  query->PutWhere(u"A.Name = B.LocName");
  ASSERT_EQ(S_OK, query->Evaluate(cursor.Out()));
  // The star lists the columns of A first, which are Id, Name and Shape, so the shape is at 2.
  EXPECT_EQ(2, FindField(cursor.Get(), u"A.Shape"));
  query->PutFields(u"A.Missing");
  EXPECT_TRUE(Failed(query->Evaluate(cursor.Out())));
  // The list of fields goes into a statement too, so it must be refused like a condition when it
  // carries a second one.
  query->PutFields(u"A.Id; drop table A");
  EXPECT_TRUE(Failed(query->Evaluate(cursor.Out())));
}

TEST_F(TablesTest, ScratchTableKeepsOrderAndLeavesNothing) {
  constexpr int kRows = 5000;
  auto scratch = CreateObject<ITable>(kScratchTableClass);
  ASSERT_TRUE(scratch);
  ComPtr<IRowBuffer> early;
  // The object exists before it has any fields. Calls that need them must fail with a reason that
  // tells the host what to do first.
  EXPECT_TRUE(Failed(scratch->NewRowBuffer(early.Out())));
  EXPECT_EQ("The table has no fields yet: call Create first.", ReasonOfFailure());
  EXPECT_EQ(E_INVALIDARG, scratch.As<ITableCreation>()->Create(MakeFields({}).Get()));
  EXPECT_EQ("A table needs a field.", ReasonOfFailure());
  ComPtr<IFields> fields = MakeFields(
      {{u"tempID", kFieldIdentifier}, {u"T.Name", kFieldText}, {u"Shape", kFieldGeometry}});
  ASSERT_EQ(S_OK, scratch.As<ITableCreation>()->Create(fields.Get()));
  // The fields can be set once; a second Create must not replace a table that may already have
  // rows.
  EXPECT_TRUE(Failed(scratch.As<ITableCreation>()->Create(fields.Get())));
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, scratch.As<IRowSink>()->OpenInsertCursor(cursor.Out()));
  const String rest(1000, u'.');  // more than is kept in memory
  // The 5000 names have more than 1000 characters each, over five million together, which makes
  // the table move from memory to a file.
  for (int i = 0; i < kRows; ++i) {
    Variant name(Format(u"%d", i) + rest);
    ASSERT_EQ(S_OK, Insert(cursor.Get(), scratch.Get(), {name, Variant(MakePoint(i, 1))}, 1));
  }
  ASSERT_EQ(S_OK, cursor->Flush());
  StringArray names = ReadColumn(scratch.Get(), 1);
  ASSERT_EQ(static_cast<size_t>(kRows), names.size());
  for (int i = 0; i < kRows; ++i) ASSERT_EQ(Format(u"%d", i) + rest, names[i]);
  // Its file has no name any more, so it goes even when the process is killed.
  int temporary = 0;
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
    // The descriptor of the listing itself is among the entries and others may close meanwhile.
    // With an error code a link that cannot be read gives an empty path, which is skipped, and not
    // an exception.
    std::error_code error;
    std::string path = std::filesystem::read_symlink(file, error).string();
    if (path.find("etilqs") == std::string::npos) continue;  // how SQLite calls them
    EXPECT_TRUE(path.ends_with("(deleted)")) << path;
    ++temporary;
  }
  // Without a temporary file the loop would have checked nothing and passed all the same.
  EXPECT_LT(0, temporary);
  EXPECT_TRUE(scratch.As<IFeatureClass>());
  // With a shape column it answers as a feature class, but it is no dataset and so offers neither
  // Rename nor Delete.
  EXPECT_FALSE(scratch.As<IDataset>());
}

}  // namespace

}  // namespace Vrel
