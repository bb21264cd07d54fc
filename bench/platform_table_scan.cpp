// A million rows of ten fields through a cursor, beside SQLite's own C interface on the same file.
// Both ask for every value of every row.
#include <sqlite3.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "compare.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"

using namespace Vrel;

namespace {

// Both scans compare the number of rows they read with this, so Fill and the scans have to agree
// on it.
constexpr int kRows = 1'000'000;
// Field 0 is the identifier, 1 to 4 are text, 5 to 7 are integers and 8 and 9 are doubles, in the
// order the constructor adds them. Fill and ScanSqlite rely on these positions.
constexpr int kFields = 10;

// Ends the program: a measurement of half a table means nothing.
void ExitUnless(bool holds) {
  if (holds) return;
  std::fputs("The table could not be made or read.\n", stderr);
  std::exit(1);
}

struct Streets {
  std::string path;
  ComPtr<ITable> table;
  sqlite3* db = nullptr;

  Streets() {
    // A writable array, because mkdtemp puts the final folder name over the X's in place.
    char folder[] = "/tmp/vrel_scan_XXXXXX";
    ExitUnless(mkdtemp(folder));
    path = std::string(folder) + "/streets.gpkg";
    String wide = ToWide(path);
    ExitUnless(CreateWorkspaceFile(wide.c_str()) == S_OK);
    ComPtr<IWorkspace> workspace;
    auto factory = CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass);
    ExitUnless(factory->OpenFromPath(wide.c_str(), 0, workspace.Out()) == S_OK);
    ComPtr<IFieldsEdit> fields = NewFields();
    fields->AddField(NewField(u"ID", kFieldIdentifier).Get());
    for (auto name : {u"NAME", u"TYPE", u"CITY", u"ZIP"}) {
      fields->AddField(NewField(name, kFieldText, 40).Get());
    }
    for (auto name : {u"FROM_NO", u"TO_NO", u"CLASS"}) {
      fields->AddField(NewField(name, kFieldInt32).Get());
    }
    for (auto name : {u"X", u"Y"}) fields->AddField(NewField(name, kFieldDouble).Get());
    ExitUnless(workspace.As<ITableStore>()->CreateTable(u"streets", fields.Get(), nullptr, nullptr,
                                                        nullptr, table.Out()) == S_OK);
    Fill();
    // Opened last, after Fill has flushed its rows, so that both scans read the same finished
    // file.
    ExitUnless(sqlite3_open_v2(path.c_str(), &db, SQLITE_OPEN_READONLY, nullptr) == SQLITE_OK);
  }
  ~Streets() {
    sqlite3_close(db);
    // The member would otherwise be released only after this body, when its file is already
    // deleted.
    table.Reset();
    unlink(path.c_str());
    // Cutting the path at its last slash leaves the folder. rmdir takes only an empty folder, so
    // the file has to go first.
    rmdir(path.substr(0, path.rfind('/')).c_str());
  }

  void Fill() {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    ExitUnless(table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()) == S_OK);
    ExitUnless(table->NewRowBuffer(row.Out()) == S_OK);
    for (int i = 0; i < kRows; ++i) {
      // Remainders make the values repeat at different rates. Row 12345 holds "Example Street
      // 2345", "Ave", "City number 45", "12345", 345, 365, 4, 12.345 and 24.69.
      const Variant values[] = {Variant(Format(u"Example Street %d", i % 5000)),
                                Variant(u"Ave"),
                                Variant(Format(u"City number %d", i % 300)),
                                Variant(Format(u"%05d", i % 90000)),
                                Variant(i % 500),
                                Variant(i % 500 + 20),
                                Variant(i % 7),
                                Variant(i * 0.001),
                                Variant(i * 0.002)};
      // Field 0, the identifier, is left unset, so field k takes values[k - 1]. The one buffer
      // serves all rows, which works because the other nine fields are set again for each.
      for (int32_t k = 1; k < kFields; ++k) ExitUnless(row->SetValue(k, values[k - 1]) == S_OK);
      ExitUnless(cursor->InsertRow(row.Get(), nullptr) == S_OK);
    }
    ExitUnless(cursor->Flush() == S_OK);
  }
};

void ScanCursor(ITable* table, VARIANT_BOOL recycling) {
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  int rows = 0;
  ExitUnless(table->OpenCursor(nullptr, recycling, cursor.Out()) == S_OK);
  // The loop ends on whatever is not S_OK, be it the end of the table or a failure. The count
  // after the loop tells a full scan from one that broke off.
  for (; cursor->NextRow(row.Out()) == S_OK; ++rows) {
    for (int32_t i = 0; i < kFields; ++i) {
      // A new Variant for each value, so that making and releasing it is part of the time.
      Variant value;
      ExitUnless(row->GetValue(i, value.Out()) == S_OK);
      benchmark::DoNotOptimize(value);
    }
  }
  ExitUnless(rows == kRows);
}

void ScanSqlite(sqlite3* db) {
  sqlite3_stmt* select = nullptr;
  int rows = 0;
  ExitUnless(sqlite3_prepare_v2(db, "SELECT * FROM streets", -1, &select, nullptr) == SQLITE_OK);
  for (; sqlite3_step(select) == SQLITE_ROW; ++rows) {
    for (int i = 0; i < kFields; ++i) {
      // Each column is read by the call for its type: text for 1 to 4, double for 8 and 9, int for
      // 0 and 5 to 7. The length is asked for after the text, so it is that of the UTF-8 form just
      // fetched.
      if (i >= 1 && i <= 4) {
        benchmark::DoNotOptimize(sqlite3_column_text(select, i));
        benchmark::DoNotOptimize(sqlite3_column_bytes(select, i));
      } else if (i >= 8) {
        benchmark::DoNotOptimize(sqlite3_column_double(select, i));
      } else {
        benchmark::DoNotOptimize(sqlite3_column_int(select, i));
      }
    }
  }
  sqlite3_finalize(select);
  ExitUnless(rows == kRows);
}

// 1: one row object is used again and again; 0: every row stays valid.
void ScanTable(benchmark::State& state) {
  // Made at the first run and kept for the second, so the rows are written once and before Compare
  // is called.
  static Streets streets;
  Compare(
      state,
      [&] { ScanCursor(streets.table.Get(), state.range(0) ? VARIANT_TRUE : VARIANT_FALSE); },
      [&] { ScanSqlite(streets.db); }, 1);
}
BENCHMARK(ScanTable)->ArgName("recycling")->Arg(1)->Arg(0)->Iterations(10);

}  // namespace

BENCHMARK_MAIN();
