/*
 * Stores locators in two tables of a geodatabase: a row for each locator in GDB_Locators and a row
 * for each of its properties in GDB_LocatorProperties, joined by the locator's name and not by an
 * ID. PGDBLocInfo changes both tables within one edit operation and encrypts secrets on the way
 * in. ReadEntries reads both tables, joins them in memory and decrypts. The tables are created by
 * the first write; until then, reading gives an empty list.
 */
#include "workspaces/database/pgdb_locator_workspace.h"

#include <algorithm>
#include <map>

#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/values/properties.h"
#include "module/values/secrets.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "platform/core/create.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"

namespace Vrel {

namespace {

constexpr uint32_t kNotInDatabasesMessage = 1200;
constexpr HRESULT kNoSuchField = static_cast<HRESULT>(0x80040653);
// Equals the length of the Name and LocName columns below; the three have to change together.
constexpr int32_t kLongestName = 32;

// ---- The tables --------------------------------------------------------------------------------

struct Column {
  const char16_t* name;
  int32_t type;
  // Stays 0 for columns that are not text.
  int32_t length = 0;
};
struct TableForm {
  const char16_t* name;
  std::vector<Column> columns;
  const char16_t* unique_index = nullptr;  // over "Name"
};
// Name is the key that LocName in the other table refers to, hence the unique index: two locators
// with one name would share their properties.
const TableForm kLocatorsTable = {u"GDB_Locators",
                                  {{u"ID", kFieldIdentifier},
                                   {u"Name", kFieldText, 32},
                                   {u"Category", kFieldText, 32},
                                   {u"Type", kFieldInt32},
                                   {u"Description", kFieldText, 64}},
                                  u"LocatorsLocNameUnique_uc1"};
// Has no unique index, since a locator has as many rows here as it has properties. PropOrdNo keeps
// their order, which the rows themselves do not guarantee.
const TableForm kPropertiesTable = {u"GDB_LocatorProperties",
                                    {{u"PropId", kFieldIdentifier},
                                     {u"LocName", kFieldText, 32},
                                     {u"PropName", kFieldText, 32},
                                     {u"PropValue", kFieldText, 255},
                                     {u"PropOrdNo", kFieldInt32}}};

// Null when there is none.
ComPtr<ITable> OpenTable(IWorkspace* workspace, const TableForm& form) {
  const auto tables = QueryFor<ITableStore>(workspace);
  if (!tables) throw StatusError{E_NOINTERFACE};
  ComPtr<ITable> table;
  const HRESULT hr = tables->OpenTable(form.name, table.Out());
  // Only a missing table becomes null. Any other failure throws, so that OpenOrCreateTable does
  // not try to create a table that exists but cannot be opened.
  if (hr != kTableNotFound) Check(hr);
  // Clears the error details that a failed open may have left on the thread, so that they are not
  // mistaken for those of a later error.
  SetErrorInfo(nullptr);
  return table;
}

ComPtr<ITable> OpenOrCreateTable(IWorkspace* workspace, const TableForm& form) {
  if (ComPtr<ITable> table = OpenTable(workspace, form)) return table;
  const auto fields = NewFields();
  for (const Column& column : form.columns) {
    Check(fields->AddField(NewField(column.name, column.type, column.length).Get()));
  }
  ComPtr<ITable> table;
  // The interface is known to be there: OpenTable above would have thrown without it.
  Check(QueryFor<ITableStore>(workspace)->CreateTable(form.name, fields.Get(), nullptr, nullptr,
                                                      nullptr, table.Out()));
  if (form.unique_index) {
    ComPtr<IIndexEdit> index;
    // An index takes its columns as a field collection, so this one holds a single field that only
    // names the column.
    const auto name = NewFields();
    Check(CreateInstance(kIndexClass, index.Out()));
    Check(name->AddField(NewField(u"Name", kFieldText).Get()));
    Check(index->PutName(form.unique_index));
    Check(index->PutUnique(VARIANT_TRUE));
    Check(index->PutFields(name.Get()));
    Check(table->AddIndex(index.Get()));
  }
  return table;
}

// Calls visit(value of a column) for each row. "Name" and "LocName" are required.
template <class Visit>
void ForEachRow(ITable* table, Visit visit) {
  ComPtr<ICursor> cursor;
  Check(table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
  const auto index_of = [&](const char16_t* name) {
    int32_t index = -1;
    Check(cursor->FindField(name, &index));
    return index;
  };
  ComPtr<IRow> row;
  while (IsThere(cursor->NextRow(row.Out()))) {
    // The visitor gets a function that fetches a column by name, so only the columns it asks for
    // are read. That function refers to the current row and cursor and may be called only during
    // the visit.
    visit([&](const char16_t* name) {
      const int32_t index = index_of(name);
      // The index starts at -1 and stays negative for an unknown column, which must not reach
      // GetValue.
      if (index < 0) throw StatusError{kNoSuchField};
      Variant value;
      Check(row->GetValue(index, value.Out()));
      return value;
    });
  }
}

void Insert(ITable* table, std::initializer_list<std::pair<const char16_t*, Variant>> values) {
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  Check(table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  Check(table->NewRowBuffer(row.Out()));
  for (const auto& [name, value] : values) {
    int32_t index = -1;
    Check(table->FindField(name, &index));
    if (index < 0) throw StatusError{kNoSuchField};
    Check(row->SetValue(index, value));
  }
  Check(cursor->InsertRow(row.Get(), nullptr));
  // Writes out the buffered row while a failure can still be thrown; releasing the cursor could
  // not report one.
  Check(cursor->Flush());
}

void DeleteRows(IWorkspace* workspace, const TableForm& form, const char16_t* column,
                const String& name) {
  const ComPtr<ITable> table = OpenTable(workspace, form);
  // Nothing was ever stored without the table, so there is nothing to delete. This lets Remove run
  // on a new database.
  if (!table) return;
  ComPtr<IQueryFilter> filter;
  String condition = String(column) + u" = '";
  // Quotes are doubled so that they stay part of the text: O'Hara in column Name gives Name =
  // 'O''Hara'. A single quote would end the literal early.
  for (char16_t unit : name) condition.append(unit == u'\'' ? 2 : 1, unit);
  Check(CreateInstance(kQueryFilterClass, filter.Out()));
  Check(filter->PutWhere((condition + u"'").c_str()));
  Check(table->DeleteRows(filter.Get()));
}

// Runs the body as one edit operation, which a failure aborts.
template <class Body>
void Edit(IWorkspace* workspace, Body body) {
  const auto session = QueryFor<IEditSession>(workspace);
  if (!session) throw StatusError{E_NOINTERFACE};
  // An edit session that is already open is joined and left open for whoever started it. Only a
  // session started here is stopped here.
  VARIANT_BOOL is_editing = VARIANT_FALSE;
  Check(session->IsEditing(&is_editing));
  if (!is_editing) Check(session->StartEditing(VARIANT_FALSE));
  HRESULT hr = session->StartOperation();
  if (Succeeded(hr)) {
    // Guard turns an exception into a status, so the operation and the session are closed before
    // Check at the end throws it again.
    hr = Guard(body);
    const HRESULT stopped = Failed(hr) ? session->AbortOperation() : session->StopOperation();
    // The first failure is the one kept: a status from closing counts only if everything before it
    // succeeded.
    if (Succeeded(hr)) hr = stopped;
  }
  if (!is_editing) {
    // Edits are saved only if the body and the end of the operation both succeeded; otherwise the
    // session is closed without saving.
    const HRESULT stopped = session->StopEditing(Failed(hr) ? VARIANT_FALSE : VARIANT_TRUE);
    if (Succeeded(hr)) hr = stopped;
  }
  Check(hr);
}

}  // namespace

// ---- The entry ---------------------------------------------------------------------------------

class PGDBLocatorWorkspace::PGDBLocInfo final : public LocInfoBase {
 public:
  explicit PGDBLocInfo(PGDBLocatorWorkspace* workspace)
      : LocInfoBase(workspace), workspace_(workspace) {}

  IPropertySet* Stored() const { return Properties().Get(); }
  // Has no owner part, unlike in the enterprise database, so an owner set on the entry does not
  // affect the stored name.
  String GetSafeName(const String& name) const override { return MakeValidName(name); }

  void Create() override {
    // Tested before the edit begins, so that a name in use gives the proper error and not a
    // violation of the unique index.
    if (workspace_->Exists(GetName(), nullptr)) workspace_->FailForExisting();
    Edit(workspace_->workspace_.Get(), [&] { Write(); });
  }
  void Save() override {
    // Replaces the rows instead of updating them. Both steps share one operation, so if Write
    // fails, the abort brings the removed rows back.
    Edit(workspace_->workspace_.Get(), [&] {
      Remove();
      Write();
    });
  }
  void Delete() override {
    Edit(workspace_->workspace_.Get(), [&] { Remove(); });
  }

 protected:
  String GetWorkspaceDescription() const override { return DescribeDatabase(workspace_); }
  String GetDefaultPath() const override {
    BString file;
    Check(workspace_->workspace_->GetPathName(file.Out()));
    return file.Str();
  }

 private:
  void Write() {
    IWorkspace* const workspace = workspace_->workspace_.Get();
    ComPtr<IPropertySet> stored;
    std::vector<NameValuePair> pairs;
    // Secrets are encrypted in a copy, because the entry's own properties must stay readable after
    // it is saved.
    Check(CopyPropertySet(Stored(), stored.Out()));
    Check(EncryptSecrets(stored.Get()));
    Check(PropertySetToNameValuePairs(stored.Get(), &pairs));
    Insert(OpenOrCreateTable(workspace, kLocatorsTable).Get(), {{u"Name", GetName()},
                                                                {u"Category", GetCategory()},
                                                                {u"Description", GetDescription()},
                                                                {u"Type", GetType()}});
    const ComPtr<ITable> properties = OpenOrCreateTable(workspace, kPropertiesTable);
    // Numbers the pairs from 0, so three properties get 0, 1 and 2. ReadEntries sorts by this
    // number to restore the order.
    int32_t order = 0;
    for (const auto& [name, value] : pairs) {
      Insert(properties.Get(), {{u"LocName", GetName()},
                                {u"PropName", name},
                                {u"PropValue", value},
                                {u"PropOrdNo", order++}});
    }
  }
  void Remove() {
    DeleteRows(workspace_->workspace_.Get(), kPropertiesTable, u"LocName", GetName());
    DeleteRows(workspace_->workspace_.Get(), kLocatorsTable, u"Name", GetName());
  }

  PGDBLocatorWorkspace* const workspace_;
};

// ---- The workspace -----------------------------------------------------------------------------

LocWks::Entry PGDBLocatorWorkspace::NewEntry() { return std::make_unique<PGDBLocInfo>(this); }

// Locators without any property are left out: they could not be opened.
LocWks::Entries PGDBLocatorWorkspace::ReadEntries(int32_t kind, std::u16string_view category) {
  Entries entries;
  const ComPtr<ITable> locators = OpenTable(workspace_.Get(), kLocatorsTable);
  const ComPtr<ITable> properties = OpenTable(workspace_.Get(), kPropertiesTable);
  // Both tables are needed, since a locator is useless without its properties. A database that
  // never held locators ends here with an empty list.
  if (!locators || !properties) return entries;
  std::map<String, std::map<int32_t, NameValuePair>>
      by_locator;  // a later row replaces an equal one
  // The properties are collected first because the pass over the locators looks them up by name.
  // The inner map sorts by PropOrdNo, so rows met as 2, 0, 1 come out as 0, 1, 2.
  ForEachRow(properties.Get(), [&](auto value) {
    const int32_t order = ToKind(value(u"PropOrdNo"), VT_I4).lVal;
    by_locator[VariantToText(value(u"LocName"))][order] = {VariantToText(value(u"PropName")),
                                                           VariantToText(value(u"PropValue"))};
  });
  ForEachRow(locators.Get(), [&](auto value) {
    const int32_t type = ToKind(value(u"Type"), VT_I4).lVal;
    const String its_category = VariantToText(value(u"Category"));
    // Types other than 0 and 1 are ignored. Asking for kind 1 skips a row of type 0, and kBoth
    // lets either pass. The return leaves only this row; the walk goes on with the next.
    if (type < 0 || type > 1 || (kind != kBoth && kind != type)) return;
    // An empty category matches every row; otherwise the match is exact, including case.
    if (!category.empty() && its_category != category) return;
    const auto found = by_locator.find(VariantToText(value(u"Name")));
    if (found == by_locator.end()) return;
    auto entry = std::make_unique<PGDBLocInfo>(this);
    entry->SetName(found->first);
    entry->SetCategory(its_category);
    entry->SetDescription(VariantToText(value(u"Description")));
    entry->SetType(type);
    std::vector<NameValuePair> pairs;
    for (const auto& [order, pair] : found->second) pairs.push_back(pair);
    Check(PropertySetFromNameValuePairs(pairs, entry->Stored()));
    // Undoes the encryption made in Write, and has to wait until all pairs are in the set.
    Check(DecryptSecrets(entry->Stored()));
    entries.push_back(std::move(entry));
  });
  return entries;
}

StringArray PGDBLocatorWorkspace::ListIndexTables() {
  // The two tables of the store come first and are listed without a look at whether they exist.
  // The list is therefore never empty here, and GetIndexTableNames always has an enumerator to
  // give.
  StringArray tables = {kLocatorsTable.name, kPropertiesTable.name};
  for (String& table : DatabaseWks::ListIndexTables()) tables.push_back(std::move(table));
  return tables;
}

// Throws on every call, whatever the state of the database.
void PGDBLocatorWorkspace::CheckCanModify() { Fail(E_FAIL, kNotInDatabasesMessage); }

HRESULT PGDBLocatorWorkspace::GetIndexTableNameForLocator(const char16_t* name, BSTR* out) {
  if (!name) return E_INVALIDARG;
  // The name is made valid before the table name is built from it, in the same way as GetSafeName
  // does for a stored entry, so both lead to the same table.
  return GetIndexTableName(MakeValidName(name).c_str(), out);
}

HRESULT PGDBLocatorWorkspace::GetMaxNameLength(int32_t* units) {
  return HandOut(kLongestName, units);
}

}  // namespace Vrel
