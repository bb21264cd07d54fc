// Filters, descriptions of indexes, queries over several tables.
#include <algorithm>

#include "platform/com/class_table.h"
#include "platform/com/value_object.h"
#include "platform/core/values.h"
#include "platform/data/cursors.h"
#include "platform/data/fields.h"
#include "platform/data/stored_workspace.h"

namespace Vrel {

namespace {

class CQueryFilter final : public ComObject<IQueryFilter> {
 public:
  HRESULT PutSubFields(const char16_t* names) override { return TakeIn(names, &sub_fields_); }
  HRESULT AddSubField(const char16_t* name) override {
    return Guard([&] {
      if (!sub_fields_.empty()) sub_fields_ += u',';
      sub_fields_ += ListedName(ViewOf(name));
    });
  }
  HRESULT GetSubFields(BSTR* out) override { return HandOut(sub_fields_, out); }
  HRESULT PutWhere(const char16_t* condition) override { return TakeIn(condition, &where_); }
  HRESULT GetWhere(BSTR* out) override { return HandOut(where_, out); }

 private:
  String sub_fields_;
  String where_;
};

class CIndex final : public ComObject<IIndexEdit> {
 public:
  HRESULT GetName(BSTR* out) override { return HandOut(name_, out); }
  HRESULT GetUnique(VARIANT_BOOL* out) override { return HandOut(unique_, out); }
  HRESULT GetAscending(VARIANT_BOOL* out) override { return HandOut(ascending_, out); }
  HRESULT GetFields(IFields** out) override { return fields_.CopyTo(out); }
  HRESULT PutName(const char16_t* name) override {
    return Guard([&] { name_ = WithoutQuotes(ViewOf(name)); });
  }
  HRESULT PutUnique(VARIANT_BOOL unique) override { return TakeIn(unique, &unique_); }
  HRESULT PutAscending(VARIANT_BOOL ascending) override { return TakeIn(ascending, &ascending_); }
  HRESULT PutFields(IFields* fields) override { return TakeIn(fields, &fields_); }

 private:
  String name_;
  ComPtr<IFields> fields_;
  bool unique_ = false;
  bool ascending_ = true;
};

class CQueryDefinition final : public ComObject<IQueryDefinition> {
 public:
  explicit CQueryDefinition(CWorkspace* workspace) : workspace_(workspace) {}

  HRESULT PutTables(const char16_t* names) override { return TakeIn(names, &tables_); }
  HRESULT PutFields(const char16_t* names) override { return TakeIn(names, &fields_); }
  HRESULT PutWhere(const char16_t* condition) override { return TakeIn(condition, &where_); }
  HRESULT Evaluate(ICursor** out) override;

 private:
  ComPtr<CWorkspace> workspace_;
  String tables_;
  String fields_ = u"*";
  String where_;
};

HRESULT CQueryDefinition::Evaluate(ICursor** out) {
  return GuardOut(out, [&] {
    std::vector<ComPtr<CTable>> opened;
    bool in_one_file = true;
    for (const String& name : DelimitedList(tables_, u",", true, true)) {
      ComPtr<CTable> table = workspace_->FindTable(name);
      // One that is named twice is read once: no condition could tell its rows apart.
      if (std::find(opened.begin(), opened.end(), table) != opened.end()) continue;
      opened.push_back(std::move(table));
      in_one_file = in_one_file && &opened.back()->store() == &opened.front()->store();
    }
    if (opened.empty()) return E_INVALIDARG;
    // The tables of a folder lie in files of their own, which a connection of its own brings
    // together.
    std::shared_ptr<Store> source =
        in_one_file ? opened.front()->shared_store() : Store::OpenTemporary();
    StoreLock lock(*source);
    std::vector<NamedTable> tables;
    std::string from;
    for (const ComPtr<CTable>& table : opened) {
      NamedTable named = table->Named();
      // Names the table, and its file too, as long as the statement needs them.
      std::string alias = QuoteName(std::to_string(tables.size()));
      from += from.empty() ? " FROM " : ", ";
      if (!in_one_file) {
        source->Attach(table->store(), std::to_string(tables.size()));
        from += alias + ".";
      }
      from += named.info->quoted + " AS " + alias;
      named.prefix = alias + ".";
      tables.push_back(std::move(named));
    }

    std::string select;
    std::vector<Column> columns;
    auto add = [&](const std::string& sql, Column column, const String& name) {
      select += (select.empty() ? "SELECT " : ", ") + sql;
      column.name = name;
      columns.push_back(std::move(column));
    };
    if (Trim(fields_) == u"*") {
      for (const NamedTable& table : tables) {
        for (const Column& column : table.info->columns) {
          add(table.prefix + column.quoted, column, table.info->name + u'.' + column.name);
        }
      }
    } else {
      for (const String& name : DelimitedList(fields_, u",", true, true)) {
        const Column* column = nullptr;
        std::string sql = FindColumn(name, tables, &column);
        if (!column) return E_FAIL;
        add(sql, *column, WithoutQuotes(name));
      }
    }
    if (columns.empty()) return E_INVALIDARG;
    select += from + " WHERE " + ConditionAsSql(where_, tables);
    *out = ReadQuery(*source, select, std::move(columns), true, false).Detach();
    return S_OK;
  });
}

}  // namespace

ComPtr<IQueryDefinition> NewQueryDefinition(CWorkspace* workspace) {
  return MakeObject<CQueryDefinition>(workspace);
}

static const ClassRows class_rows = {{kQueryFilterClass, CreateComponent<CQueryFilter>},
                                     {kIndexClass, CreateComponent<CIndex>}};

}  // namespace Vrel
