/*
 * Checks that looking up rows by two key columns does not cost a reading of the whole table each
 * time. The test fills a table with 1000 rows and wraps it in LargeTable, which passes calls on
 * but counts and slows the cursors opened with a condition that does not name Id. It then finds
 * every row through RowsByKey, from the last to the first, and compares the count with the number
 * of lookups.
 */
#include "locators/batch/rows_by_key.h"

#include <gtest/gtest.h>

#include <thread>

#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/store_fixture.h"

namespace Vrel {

namespace {

// A table without an index, which takes its time to read all rows for a condition.
class LargeTable final : public ComObject<ITable> {
 public:
  explicit LargeTable(ComPtr<ITable> table) : table_(std::move(table)) {}
  int whole_readings = 0;

  HRESULT OpenUpdateCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    BString condition;
    filter->GetWhere(condition.Out());
    // A condition that names Id fetches rows by identifier and costs little. Without it every row
    // has to be compared.
    if (condition.Str().find(u"Id") == String::npos) {
      ++whole_readings;
      // At two milliseconds each, one reading per lookup would add two seconds to the test.
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    return table_->OpenUpdateCursor(filter, recycling, out);
  }
  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return table_->FindField(name, out);
  }
  HRESULT get_Fields(IFields** out) override { return table_->get_Fields(out); }
  HRESULT GetIdentifierFieldName(BSTR* out) override { return table_->GetIdentifierFieldName(out); }
  HRESULT OpenCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    return table_->OpenCursor(filter, recycling, out);
  }
  // These answer E_NOTIMPL, so the lookup has to manage with the fields and the cursors above.
  HRESULT AddField(IField*) override { return E_NOTIMPL; }
  HRESULT AddIndex(IIndex*) override { return E_NOTIMPL; }
  HRESULT HasIdentifierField(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT NewRowBuffer(IRowBuffer**) override { return E_NOTIMPL; }
  HRESULT CreateRow(IRow**) override { return E_NOTIMPL; }
  HRESULT DeleteRows(IQueryFilter*) override { return E_NOTIMPL; }
  HRESULT CountRows(IQueryFilter*, int32_t*) override { return E_NOTIMPL; }
  HRESULT OpenInsertCursor(VARIANT_BOOL, ICursor**) override { return E_NOTIMPL; }

 private:
  const ComPtr<ITable> table_;
};

class RowsByKeyTest : public StoreTest {};

TEST_F(RowsByKeyTest, ReadsALargeTableOnceAndNotForEachRow) {
  constexpr int kCount = 1000;
  ComPtr<ITable> table;
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, Open().As<ITableStore>()->CreateTable(u"Answers",
                                                        MakeFields({{u"Id", kFieldIdentifier},
                                                                    {u"Town", kFieldText, 20},
                                                                    {u"Number", kFieldDouble}})
                                                            .Get(),
                                                        nullptr, nullptr, nullptr, table.Out()));
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  for (int i = 0; i < kCount; ++i) {
    ComPtr<IRowBuffer> row;
    ASSERT_EQ(S_OK, table->NewRowBuffer(row.Out()));
    // Each number occurs twice, once per town: row 14 is Rome 7 and row 15 is Ulm 7. Only both
    // columns together name one row.
    row->SetValue(1, Variant(i % 2 ? u"Ulm" : u"Rome"));
    row->SetValue(2, Variant(static_cast<double>(i / 2)));
    ASSERT_EQ(S_OK, cursor->InsertRow(row.Get(), nullptr));
  }
  ASSERT_EQ(S_OK, cursor->Flush());

  const auto large = MakeObject<LargeTable>(table);
  RowsByKey rows(ComPtr<ITable>(large.Get()), {u"Town", u"Number"});
  const auto find = [&](const char16_t* town, const Variant& number) {
    ComPtr<IRow> row;
    Variant identifier;
    const HRESULT hr = rows.Find({Variant(town), number}, cursor.Out(), row.Out());
    if (Failed(hr)) return String(u"none");
    row->GetValue(0, identifier.Out());
    return VariantToText(identifier);
  };
  // Runs from 999 down to 0, against the order of the table. The number is passed as an integer
  // though the column holds doubles, and identifiers start at 1, hence i + 1.
  for (int i = kCount; i-- > 0;) {
    ASSERT_EQ(find(i % 2 ? u"Ulm" : u"Rome", Variant(i / 2)), Format(u"%d", i + 1));
  }
  EXPECT_LT(large->whole_readings, kCount / 2);
  // The text "7.00" must equal the stored 7. Ulm 7 is row 15, whose identifier is 16.
  EXPECT_EQ(find(u"Ulm", Variant(u"7.00")), u"16") << "as equal as before";
  EXPECT_EQ(find(u"Bonn", Variant(7)), u"none");
}

}  // namespace

}  // namespace Vrel
