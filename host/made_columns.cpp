#include "made_columns.h"

#include <memory>

#include "platform/com/com_object.h"
#include "platform/data/rows.h"

namespace Host {

namespace {

struct Columns {
  std::vector<MadeColumn> made;
  std::vector<std::vector<int32_t>> from;  // places in the table
  int32_t first = 0;                       // place of the first made one
  ComPtr<IFieldsEdit> fields = NewFields();
};
using SharedColumns = std::shared_ptr<const Columns>;

class Row final : public ComObject<IRow> {
 public:
  Row(const SharedColumns& columns, ComPtr<IRow> row) : columns_(columns), row_(std::move(row)) {
    for (size_t i = 0; i < columns->made.size(); ++i) {
      StringArray texts;
      for (const int32_t place : columns->from[i]) {
        Variant value;
        Check(row_->GetValue(place, value.Out()));
        texts.push_back(TextIn(value));
      }
      made_.emplace_back(columns->made[i].make(texts));
    }
  }
  HRESULT GetValue(int32_t index, VARIANT* out) override {
    const auto made = static_cast<size_t>(index - columns_->first);
    return made < made_.size() ? made_[made].CopyTo(out) : row_->GetValue(index, out);
  }
  HRESULT SetValue(int32_t, const VARIANT&) override { return E_NOTIMPL; }
  HRESULT GetFields(IFields** out) override { return columns_->fields.CopyTo(out); }

 private:
  const SharedColumns columns_;
  const ComPtr<IRow> row_;
  std::vector<Variant> made_;
};

class Cursor final : public ComObject<ICursor> {
 public:
  Cursor(const SharedColumns& columns, ComPtr<ICursor> rows)
      : columns_(columns), rows_(std::move(rows)) {}
  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return columns_->fields->FindField(name, out);
  }
  HRESULT GetFields(IFields** out) override { return columns_->fields.CopyTo(out); }
  HRESULT NextRow(IRow** out) override {
    return GuardOut(out, [&] {
      ComPtr<IRow> row;
      const HRESULT hr = rows_->NextRow(row.Out());
      if (hr == S_OK) *out = MakeObject<Row>(columns_, std::move(row)).Detach();
      return hr;
    });
  }
  HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Flush() override { return S_OK; }

 private:
  const SharedColumns columns_;
  const ComPtr<ICursor> rows_;
};

// ITableCreation tells that all rows are there: then they are read in blocks.
class Table final : public ComObject<ITable, ITableCreation> {
 public:
  Table(const ComPtr<ITable>& table, SharedColumns columns)
      : table_(table), columns_(std::move(columns)) {}
  HRESULT Create(IFields*) override { return E_UNEXPECTED; }
  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return columns_->fields->FindField(name, out);
  }
  HRESULT get_Fields(IFields** out) override { return columns_->fields.CopyTo(out); }
  HRESULT HasIdentifierField(VARIANT_BOOL* out) override { return table_->HasIdentifierField(out); }
  HRESULT GetIdentifierFieldName(BSTR* out) override { return table_->GetIdentifierFieldName(out); }
  HRESULT CountRows(IQueryFilter* filter, int32_t* out) override {
    return table_->CountRows(filter, out);
  }
  HRESULT OpenCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    return GuardOut(out, [&] {
      BString names, where;
      const auto with_sources = CreateObject<IQueryFilter>(kQueryFilterClass);
      if (filter) {
        Check(filter->GetSubFields(names.Out()));
        Check(filter->GetWhere(where.Out()));
      }
      Check(with_sources->PutWhere(where.c_str()));
      if (!names.IsEmpty()) {
        Check(with_sources->PutSubFields(names.c_str()));
        for (const MadeColumn& column : columns_->made) {
          for (const String& name : column.from) Check(with_sources->AddSubField(name.c_str()));
        }
      }
      ComPtr<ICursor> rows;
      Check(table_->OpenCursor(with_sources.Get(), recycling, rows.Out()));
      *out = MakeObject<Cursor>(columns_, std::move(rows)).Detach();
      return S_OK;
    });
  }

  HRESULT AddField(IField*) override { return E_NOTIMPL; }
  HRESULT AddIndex(IIndex*) override { return E_NOTIMPL; }
  HRESULT CreateRow(IRow**) override { return E_NOTIMPL; }
  HRESULT NewRowBuffer(IRowBuffer**) override { return E_NOTIMPL; }
  HRESULT DeleteRows(IQueryFilter*) override { return E_NOTIMPL; }
  HRESULT OpenUpdateCursor(IQueryFilter*, VARIANT_BOOL, ICursor**) override { return E_NOTIMPL; }
  HRESULT OpenInsertCursor(VARIANT_BOOL, ICursor**) override { return E_NOTIMPL; }

 private:
  const ComPtr<ITable> table_;
  const SharedColumns columns_;
};

}  // namespace

ComPtr<ITable> WithMadeColumns(const ComPtr<ITable>& table, std::vector<MadeColumn> columns) {
  const auto all = std::make_shared<Columns>();
  ForEachField(table.Get(), [&](IField* field, const String&, int32_t) {
    all->fields->AddField(field);
    ++all->first;
  });
  for (const MadeColumn& column : columns) {
    all->fields->AddField(NewField(column.name.c_str(), kFieldText).Get());
    std::vector<int32_t>& from = all->from.emplace_back();
    for (const String& name : column.from) from.push_back(FindField(table.Get(), name.c_str()));
  }
  all->made = std::move(columns);
  return MakeObject<Table>(table, all);
}

}  // namespace Host
