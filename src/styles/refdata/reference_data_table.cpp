/*
 * Serves one table of a locator's reference data out of the locator's property set and writes a
 * host's choice of dataset back into it. Init parses the table's entry, then builds its fields and
 * indexes from further properties whose keys contain the table's name, so it has to succeed before
 * anything else is called. SetDataset works out its new values as a list of changes first and
 * updates the members only after that list has been written. The tables of a locator share one
 * context, through which a workspace opened or chosen for one table serves the others too.
 */
#include "styles/refdata/reference_data_table.h"

#include "module/core/basic_enumerator.h"
#include "module/values/class_texts.h"
#include "module/values/objects.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "module/workspaces/workspace_description.h"
#include "platform/data/arrays.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "styles/dataset_name.h"

namespace Vrel {

namespace {

constexpr HRESULT kNotRegistered = static_cast<HRESULT>(0x80040201);
constexpr const char16_t* kWorkspaceString = u"RD.WorkspaceString";

// Sets all of them, or none when one fails.
HRESULT ApplyChanges(IPropertySet* set, const PropertyChanges& changes) {
  // The old values are fetched before the first write, so when they cannot be read the set is left
  // untouched.
  Variant names, values;
  HRESULT hr = set->GetAllProperties(names.Out(), values.Out());
  if (Failed(hr)) return hr;
  for (const auto& [name, value] : changes) {
    if (hr = set->SetProperty(name.c_str(), value); Failed(hr)) {
      set->SetProperties(names, values);
      return hr;
    }
  }
  return S_OK;
}

}  // namespace

HRESULT GetTextProperty(IPropertySet* set, const String& name, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  Variant value;
  // A property of another type counts as absent: nothing is converted to text.
  if (Failed(set->GetProperty(name.c_str(), value.Out())) || value.Kind() != VT_BSTR) return E_FAIL;
  *out = value.Detach().bstrVal;
  // Detach gave the string away, so the caller now owns it and has to free it.
  return S_OK;
}

// For `Zone,"ZIP code",x,false` the comma at 4 gives the name Zone, and the quotes at 5 and 14
// give the eight characters of ZIP code; `end` becomes 14, so a caller can go on reading behind
// the display name. For `ID,Table1.ID` both names are ID and `end` is 2. With neither comma nor
// quote the whole entry is the name and `end` is npos.
HRESULT ReadEntry(const String& entry, String* name, String* display_name, size_t* end) {
  size_t at = entry.find(u',');
  *name = *display_name = entry.substr(0, at);
  if (const size_t quote = entry.find(u'"'); quote != String::npos) {
    at = entry.find(u'"', quote + 1);
    // Both names have been overwritten by now, so a caller must not use them after a failure.
    if (at == String::npos) return E_FAIL;
    *display_name = entry.substr(quote + 1, at - quote - 1);
  }
  if (end) *end = at;
  return S_OK;
}

// The first call that succeeds keeps the workspace name in the context, and later calls from any
// table get that one without reading the property again. SetDataset replaces it.
HRESULT ReferenceDataTablesContext::OpenWorkspace(IWorkspaceName** out) {
  if (!workspace) {
    Variant description;
    String folder;
    if (properties->GetProperty(kWorkspaceString, description.Out()) != S_OK) return E_UNEXPECTED;
    GetPropertyAsString(properties.Get(), u"DefaultPath", &folder);
    // `file` was captured when the context was created, and whatever is current at this later
    // moment may differ. `by` lives to the end of this block and so covers the opening.
    const OnBehalfOf by(file);
    HRESULT hr = OpenWorkspaceFromVariant(description, folder, workspace.Out());
    if (Failed(hr)) return hr;
  }
  return workspace.CopyTo(out);
}

// ---- Reading the properties --------------------------------------------------------------------

HRESULT ReferenceDataTable::Init(const String& entry) {
  // The order matters: the name read here is part of the keys that ReadFields and ReadIndexes look
  // up, and FindGeometryRole walks the fields that ReadFields made.
  if (HRESULT hr = ReadEntry(entry, &name_, &display_name_); Failed(hr)) return hr;
  if (entry.find(u'"') == String::npos) display_name_ = entry;  // also what stands behind the name
  if (HRESULT hr = ReadFields(); Failed(hr)) return hr;
  if (HRESULT hr = ReadIndexes(); Failed(hr)) return hr;
  FindGeometryRole();
  return S_OK;
}

// Each text of a property such as RD.Table1.Column becomes one field, and a single bad text fails
// the whole table. `fields_` and `field_list_` hold the same objects in the same order, which
// FindGeometryRole relies on.
HRESULT ReferenceDataTable::ReadFields() {
  const PropertyValue entries =
      GetPropertyVariant(context_->properties.Get(), (u"RD." + name_ + u".Column").c_str());
  if (Failed(entries.status)) return entries.status;
  auto list = MakeObject<LE::BasicEnumerator<IEnumReferenceDataField>>();
  for (const String& entry : entries.texts) {
    auto field = MakeObject<ReferenceDataField>(context_, name_);
    if (HRESULT hr = field->Init(entry); Failed(hr)) return hr;
    list->Add(field);
    fields_.push_back(std::move(field));
  }
  field_list_ = std::move(list);
  return S_OK;
}

// Attribute indexes win: RD.IndexFile counts only when RD.IdxTable is absent. The kind of the
// value is tested before the status because having neither property is no error; the table then
// gets an empty list.
HRESULT ReferenceDataTable::ReadIndexes() {
  IPropertySet* properties = context_->properties.Get();
  const PropertyValue tables = GetPropertyVariant(properties, u"RD.IdxTable");
  const PropertyValue files = GetPropertyVariant(properties, u"RD.IndexFile");
  if (tables.value.Kind() != VT_EMPTY) {
    if (Failed(tables.status)) return tables.status;
    for (const String& entry : tables.texts) {
      const size_t comma = entry.find(u',');
      // The part before the comma is needed for the next key: `IdxTable1,…` leads to
      // RD.IdxTable1.IdxColumn.
      if (comma == String::npos || comma == 0) return E_FAIL;
      const String key = u"RD." + entry.substr(0, comma) + u".IdxColumn";
      const PropertyValue columns = GetPropertyVariant(properties, key.c_str());
      if (Failed(columns.status)) return columns.status;
      for (const String& column : columns.texts) {
        if (column.find(name_) == String::npos) continue;
        if (HRESULT hr = AddIndex(ReferenceDataIndex::kAttribute, entry); Failed(hr)) return hr;
        // One matching column is enough; going on would add the same index again for an index over
        // several columns of this table.
        break;
      }
    }
  } else if (files.value.Kind() != VT_EMPTY) {
    if (Failed(files.status)) return files.status;
    for (const String& entry : files.texts) {
      // A main index entry names no table, so every table of the locator gets all of them.
      if (HRESULT hr = AddIndex(ReferenceDataIndex::kMain, entry); Failed(hr)) return hr;
    }
  }
  auto list = MakeObject<LE::BasicEnumerator<IEnumReferenceDataIndex>>();
  for (const auto& index : indexes_) list->Add(index);
  index_list_ = std::move(list);
  return S_OK;
}

HRESULT ReferenceDataTable::AddIndex(ReferenceDataIndex::Kind kind, const String& entry) {
  auto index = MakeObject<ReferenceDataIndex>(context_, kind);
  if (HRESULT hr = index->Init(entry); Failed(hr)) return hr;
  indexes_.push_back(std::move(index));
  return S_OK;
}

// Hosts get the list of fields positioned behind the geometry role, or at its end.
void ReferenceDataTable::FindGeometryRole() {
  // Only takes what Next hands out. One call per field keeps the enumerator in step with the loop:
  // with the roles ID, Shape, Zone it is called twice, and a host's first Next then yields Zone.
  ComPtr<IReferenceDataField> passed;
  for (const auto& field : fields_) {
    field_list_->Next(passed.Out());
    if (!field->IsShape()) continue;
    has_shapes_ = true;
    shape_field_name_ = field->Role();
    return;
  }
}

// ---- For hosts ---------------------------------------------------------------------------------

HRESULT ReferenceDataTable::DisplayName(BSTR* out) { return HandOut(display_name_, out); }
// Every caller gets the same enumerator and thus shares its position; whoever needs all fields has
// to call Reset first.
HRESULT ReferenceDataTable::Fields(IEnumReferenceDataField** out) {
  return field_list_.CopyTo(out);
}
HRESULT ReferenceDataTable::Indexes(IEnumReferenceDataIndex** out) {
  return index_list_.CopyTo(out);
}
// Reads the same property as FilterClassIDs; only the flag differs.
HRESULT ReferenceDataTable::Filters(IArray** out) {
  return CreateObjectFromClassText(context_->properties.Get(),
                                   (u"RD." + name_ + u".Filter").c_str(),
                                   /*create_objects=*/true, out);
}
HRESULT ReferenceDataTable::FilterClassIDs(IArray** out) {
  return CreateObjectFromClassText(context_->properties.Get(),
                                   (u"RD." + name_ + u".Filter").c_str(),
                                   /*create_objects=*/false, out);
}

HRESULT ReferenceDataTable::Dataset(IUnknown** out) {
  return GuardOut(out, [&] {
    BString text;
    GetTextProperty(context_->properties.Get(), u"RD.Val." + name_, text.Out());
    // No dataset is a success without an object, so callers have to test the pointer as well as
    // the status.
    if (text.IsEmpty()) return S_OK;
    ComPtr<IWorkspaceName> workspace;
    Check(context_->OpenWorkspace(workspace.Out()));
    ComPtr<ITableName> name;
    Check(CreateDatasetName(workspace.Get(), text, has_shapes_, name.Out()));
    // Only the name of a feature class has a shape field to fill in; for a plain table As gives
    // null and this is skipped.
    if (const auto shapes = name.As<IFeatureClassName>()) {
      Check(shapes->PutShapeFieldName(shape_field_name_.c_str()));
    }
    *out = name.Detach();
    return S_OK;
  });
}

// ---- Choosing a dataset ------------------------------------------------------------------------

HRESULT ReferenceDataTable::SetDataset(IUnknown* dataset) {
  return Guard([&] {
    IPropertySet* properties = context_->properties.Get();
    PropertyChanges changes;
    if (!dataset) {
      // The keys of the roles stay, with an empty text, while the key of the dataset is removed,
      // which Dataset and AnotherTableHasDataset both take as having none.
      for (const auto& field : fields_) changes.emplace_back(field->Key(), Variant(BString()));
      Check(ApplyChanges(properties, changes));
      return properties->RemoveProperty((u"RD.Val." + name_).c_str());
    }
    String dataset_name;
    ComPtr<ITableName> name;
    ComPtr<IWorkspaceName> workspace;
    ComPtr<IObjectClass> registered;
    Check(GetDatasetName(dataset, name.Out()));
    Check(name->GetWorkspaceName(workspace.Out()));
    if (!workspace) return E_POINTER;
    // From here to ApplyChanges the steps only collect changes, so a dataset can be refused at any
    // of them with properties and members still as they were.
    Check(DescribeWorkspace(workspace.Get(), &changes));
    Check(GetNameInWorkspace(name.Get(), &dataset_name));
    changes.emplace_back(u"RD.Val." + name_, Variant(dataset_name));
    HRESULT hr = OpenName(name.Get(), registered.Out());
    const ComPtr<ITable> table = registered.As<ITable>();
    // Tested before the general check so that an object that opens but is no object class or no
    // table gets its own error code and message. Other failures to open are passed on unchanged
    // below.
    if (hr == E_NOINTERFACE || (Succeeded(hr) && !table)) {
      return SetError(kNotRegistered, 1014, IReferenceDataTable::kIid);
    }
    Check(hr);
    Check(ChooseFields(table.Get(), &changes));
    Check(NameIndexes(name.Get(), table.Get(), &changes));
    BString shape_field;
    const ComPtr<IFeatureClass> shapes = table.As<IFeatureClass>();
    if (shapes) Check(shapes->GetShapeFieldName(shape_field.Out()));

    // The list grows while nothing has been written, so that push_back below needs no reallocation
    // once the properties have changed. The erase before it keeps each name in the list once.
    context_->assigned.reserve(context_->assigned.size() + 1);
    Check(ApplyChanges(properties, changes));
    context_->workspace = std::move(workspace);
    std::erase(context_->assigned, name_);
    context_->assigned.push_back(name_);
    // Until now these two came from the roles; from here on they describe the chosen dataset, and
    // Dataset builds its name from them.
    has_shapes_ = static_cast<bool>(shapes);
    if (shapes) shape_field_name_ = shape_field.View();
    return S_OK;
  });
}

HRESULT ReferenceDataTable::DescribeWorkspace(IWorkspaceName* workspace, PropertyChanges* changes) {
  IPropertySet* properties = context_->properties.Get();
  String folder, relative, description;
  GetPropertyAsString(properties, u"DefaultPath", &folder);
  GetPropertyAsString(properties, u"UseRelativePaths", &relative);
  // The folder is passed on only if UseRelativePaths reads "true", in upper or lower case.
  const bool is_relative = CompareNoCase(relative, u"true") == 0;
  if (Failed(GetWorkspaceDescription(workspace, is_relative ? folder : u"", &description))) {
    return E_FAIL;
  }
  // All tables of a locator lie in one workspace.
  Variant stored;
  ComPtr<IWorkspace> old_one, new_one;
  // The comparison is made only if another table was given a dataset through this context. So
  // Table1 alone may move to a different workspace, but once Table2 has a dataset from the old
  // one, the move is refused. A stored workspace that no longer opens does not block the change
  // either.
  if (context_->editable && AnotherTableHasDataset() &&
      properties->GetProperty(kWorkspaceString, stored.Out()) == S_OK &&
      Succeeded(OpenWorkspaceFromVariant(stored, folder, old_one.Out()))) {
    OpenWorkspaceFromDescription(description, folder, new_one.Out());
    if (!IsSameObject(old_one.Get(), new_one.Get())) return E_FAIL;
  }
  changes->emplace_back(kWorkspaceString, StringToVariantChunked(description));
  return S_OK;
}

bool ReferenceDataTable::AnotherTableHasDataset() const {
  for (const String& other : context_->assigned) {
    BString dataset;
    GetTextProperty(context_->properties.Get(), u"RD.Val." + other, dataset.Out());
    // A name stays in `assigned` after its dataset has been taken away, so the property has to be
    // looked at too.
    if (other != name_ && !dataset.IsEmpty()) return true;
  }
  return false;
}

HRESULT ReferenceDataTable::ChooseFields(ITable* table, PropertyChanges* changes) {
  for (const auto& field : fields_) {
    BString name;
    if (HRESULT hr = field->FindIn(table, &name); Failed(hr)) return hr;
    // Written even if no field was found, since otherwise the key would keep the field of the
    // previous dataset.
    changes->emplace_back(field->Key(), Variant(name));
  }
  return S_OK;
}

HRESULT ReferenceDataTable::NameIndexes(ITableName* dataset, ITable* table,
                                        PropertyChanges* changes) {
  // Stays negative if the object class reports no number. The suffix is then made from the
  // dataset's name; a number of 12 gives "12".
  int32_t number = -1;
  BString name;
  HRESULT hr = QueryFor<IObjectClass>(table)->GetRegistrationNumber(&number);
  if (Succeeded(hr)) hr = dataset->GetName(name.Out());
  if (Failed(hr)) return hr;
  const String suffix = MakeValidName(number >= 0 ? Format(u"%d", number) : name.Str());
  for (const auto& index : indexes_) {
    String index_name;
    if (HRESULT hr = index->NameFor(dataset, suffix, &index_name); Failed(hr)) return hr;
    changes->emplace_back(index->Key(), Variant(index_name));
  }
  return S_OK;
}

}  // namespace Vrel
