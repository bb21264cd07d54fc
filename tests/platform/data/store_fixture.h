// A GeoPackage in a folder of its own, and short ways to fill and read its tables.
#ifndef TESTS_PLATFORM_DATA_STORE_FIXTURE_H_
#define TESTS_PLATFORM_DATA_STORE_FIXTURE_H_

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <initializer_list>
#include <string>
#include <vector>

#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/geometry/geometry.h"
#include "temp_folder.h"

namespace Vrel {

struct FieldRow {
  const char16_t* name;
  int32_t type;
  int32_t length = 0;
};

inline ComPtr<IFields> MakeFields(std::initializer_list<FieldRow> rows) {
  ComPtr<IFieldsEdit> fields = NewFields();
  for (const FieldRow& row : rows) {
    const ComPtr<IFieldEdit> field =
        row.type == kFieldGeometry
            ? NewShapeField(row.name, IGeometry::kPoint, MakeSpatialReference(kWgs84Text).Get())
            : NewField(row.name, row.type, row.length);
    fields->AddField(field.Get());
  }
  return fields;
}

// The values of a new row, in field order from `first` on.
inline HRESULT Insert(ICursor* cursor, ITable* table, std::initializer_list<Variant> values,
                      int32_t first = 0) {
  ComPtr<IRowBuffer> row;
  HRESULT hr = table->NewRowBuffer(row.Out());
  for (const Variant& value : values) {
    if (Succeeded(hr)) hr = row->SetValue(first++, value);
  }
  return Succeeded(hr) ? cursor->InsertRow(row.Get(), nullptr) : hr;
}

inline HRESULT InsertNames(ITable* table, std::initializer_list<const char16_t*> names,
                           int32_t column = 1) {
  ComPtr<ICursor> cursor;
  HRESULT hr = table->OpenInsertCursor(VARIANT_TRUE, cursor.Out());
  for (const char16_t* name : names) {
    if (Succeeded(hr)) hr = Insert(cursor.Get(), table, {Variant(name)}, column);
  }
  return Succeeded(hr) ? cursor->Flush() : hr;
}

inline ComPtr<IQueryFilter> Where(const char16_t* condition) {
  auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  filter->PutWhere(condition);
  return filter;
}

// One column of all rows as texts. A failure gives one item that says so.
inline StringArray ReadColumn(ICursor* cursor, int32_t column) {
  StringArray texts;
  ComPtr<IRow> row;
  HRESULT hr;
  while ((hr = cursor->NextRow(row.Out())) == S_OK) {
    Variant value;
    if (Failed(row->GetValue(column, value.Out()))) return {u"failed to read a value"};
    texts.push_back(ToText(value));
  }
  return hr == S_FALSE ? texts : StringArray{u"failed to read a row"};
}
inline StringArray ReadColumn(ITable* table, int32_t column, const char16_t* condition = nullptr) {
  ComPtr<ICursor> cursor;
  HRESULT hr = table->OpenCursor(Where(condition).Get(), VARIANT_TRUE, cursor.Out());
  return Failed(hr) ? StringArray{u"refused"} : ReadColumn(cursor.Get(), column);
}

// The sentence about the last failure of the thread.
inline std::string ReasonOfFailure() {
  ComPtr<IErrorInfo> error;
  BString text;
  if (GetErrorInfo(error.Out()) == S_OK) error->GetDescription(text.Out());
  return ToUtf8(text);
}

class StoreTest : public testing::Test {
 protected:
  static constexpr const char16_t* kFile = u"town.gpkg";

  void SetUp() override { ASSERT_EQ(S_OK, CreateWorkspaceFile((folder_ / kFile).c_str())); }

  ComPtr<IWorkspace> Open(const String& path, const GUID& factory = kFileWorkspaceFactoryClass) {
    ComPtr<IWorkspace> workspace;
    CreateObject<IWorkspaceFactory>(factory)->OpenFromPath(path.c_str(), 0, workspace.Out());
    return workspace;
  }
  ComPtr<IWorkspace> Open() { return Open(folder_ / kFile); }

  // Id, Name and, for a feature class, Shape.
  ComPtr<ITable> Create(IWorkspace* workspace, const char16_t* name, bool shapes = false) {
    ComPtr<IFields> fields =
        shapes ? MakeFields({{u"Id", kFieldIdentifier},
                             {u"Name", kFieldText, 40},
                             {u"Shape", kFieldGeometry}})
               : MakeFields({{u"Id", kFieldIdentifier}, {u"Name", kFieldText, 40}});
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, QueryFor<ITableStore>(workspace)->CreateTable(name, fields.Get(), nullptr,
                                                                  nullptr, nullptr, table.Out()));
    return table;
  }
  ComPtr<ITable> OpenTable(IWorkspace* workspace, const char16_t* name) {
    ComPtr<ITable> table;
    QueryFor<ITableStore>(workspace)->OpenTable(name, table.Out());
    return table;
  }

  // What another process sees and does: a connection of its own. The result is the first column of
  // the last statement, one row a line; an error is its message.
  std::string Sql(const std::string& statements, const char16_t* file = kFile) {
    sqlite3* db = nullptr;
    sqlite3_open(ToUtf8(folder_ / file).c_str(), &db);
    std::string result;
    auto collect = [](void* out, int, char** values, char**) {
      auto& text = *static_cast<std::string*>(out);
      text += (text.empty() ? "" : "\n") + std::string(values[0] ? values[0] : "null");
      return 0;
    };
    char* error = nullptr;
    if (sqlite3_exec(db, statements.c_str(), collect, &result, &error) != SQLITE_OK) result = error;
    sqlite3_free(error);
    sqlite3_close(db);
    return result;
  }

  // From now on such rows roll everything back, as a full disk does.
  void FillDisk(const std::string& table, const std::string& rows) {
    EXPECT_EQ("", Sql("ALTER TABLE " + table + " ADD COLUMN full AS (iif(" + rows +
                      ", NULL, 1)) NOT NULL ON CONFLICT ROLLBACK"));
  }

  TempFolder folder_;
};

}  // namespace Vrel

#endif  // TESTS_PLATFORM_DATA_STORE_FIXTURE_H_
