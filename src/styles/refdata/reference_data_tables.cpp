/*
 * Builds the list of a locator's tables from its properties, tells whether the choices made in it
 * are complete, and copies field choices from another list. Init comes first and gives its tables
 * one shared context; the other methods walk the tables it made. A separate function defines a
 * locator while a configuration keyword is set for the time of the call.
 */
#include "styles/refdata/reference_data_tables.h"

#include "module/core/basic_enumerator.h"
#include "platform/data/workspace.h"
#include "styles/refdata/reference_data_table.h"

namespace Vrel {

// Defined here because the header only declares ReferenceDataTable, and destroying the vector of
// pointers needs the complete type.
ReferenceDataTables::ReferenceDataTables() = default;
ReferenceDataTables::~ReferenceDataTables() = default;

HRESULT ReferenceDataTables::Init(IPropertySet* properties, ILocatorLib* library, bool editable,
                                  IWorkspace* workspace) {
  // Emptied first and filled only after every entry has been read, so a failed Init leaves no
  // tables and a null list.
  tables_.clear();
  list_.Reset();
  return Guard([&] {
    const PropertyValue entries = GetPropertyVariant(properties, u"RD.Table");
    Check(entries.status);
    auto context = std::make_shared<ReferenceDataTablesContext>();
    context->properties = ComPtr<IPropertySet>(properties);
    context->library = ComPtr<ILocatorLib>(library);
    context->editable = editable;
    // With the name set here, OpenWorkspace never reads RD.WorkspaceString. The status is not
    // checked: without a name the property is used.
    if (workspace) workspace->GetWorkspaceName(context->workspace.Out());

    std::vector<ComPtr<ReferenceDataTable>> tables;
    auto list = MakeObject<LE::BasicEnumerator<IEnumReferenceDataTable>>();
    for (const String& entry : entries.texts) {
      tables.push_back(MakeObject<ReferenceDataTable>(context));
      Check(tables.back()->Init(entry));
      list->Add(ComPtr<IReferenceDataTable>(tables.back()->Face()));
    }
    tables_ = std::move(tables);
    list_ = std::move(list);
  });
}

// An incomplete choice is S_OK with VARIANT_FALSE. A dataset that cannot be named counts as
// missing, whereas a failure to read a field's name is returned as an error. Without tables the
// answer is VARIANT_TRUE.
HRESULT ReferenceDataTables::IsComplete(VARIANT_BOOL* out) {
  if (!out) return E_POINTER;
  *out = VARIANT_FALSE;
  for (const auto& table : tables_) {
    ComPtr<IUnknown> dataset;
    if (Failed(table->Dataset(dataset.Out())) || !dataset) return S_OK;
    for (const auto& field : table->FieldObjects()) {
      if (!field->IsRequired()) continue;
      BString name;
      if (HRESULT hr = field->FieldName(name.Out()); Failed(hr)) return hr;
      if (name.IsEmpty()) return S_OK;
    }
  }
  *out = VARIANT_TRUE;
  return S_OK;
}

// Tables and fields are matched by position, and names are not compared. The other side may have
// fewer of them, in which case the rest here stay as they are, but more give E_FAIL.
HRESULT ReferenceDataTables::CopyFrom(IEnumReferenceDataTable* other) {
  if (!other) return E_POINTER;
  return Guard([&] {
    ComPtr<IReferenceDataTable> other_table;
    ComPtr<IEnumReferenceDataField> other_fields;
    ComPtr<IReferenceDataField> other_field;
    HRESULT hr = S_OK;
    Check(other->Reset());
    for (size_t i = 0; (hr = other->Next(other_table.Out())) == S_OK; ++i) {
      Check(other_table->Fields(other_fields.Out()));
      if (!other_fields || i >= tables_.size()) return E_FAIL;
      if (!tables_[i]->IsEditable()) return E_UNEXPECTED;
      const auto& fields = tables_[i]->FieldObjects();
      // Needed because a table's field list may stand behind its geometry role, and the roles
      // before it would be skipped.
      Check(other_fields->Reset());
      for (size_t j = 0; (hr = other_fields->Next(other_field.Out())) == S_OK; ++j) {
        const auto source = other_field.As<IReferenceDataFieldEdit>();
        if (!source || j >= fields.size()) return E_FAIL;
        Check(fields[j]->CopyFrom(source.Get()));
      }
      Check(hr);
    }
    // The loop ends with S_FALSE at the end of the list, which callers should see as S_OK.
    return Failed(hr) ? hr : S_OK;
  });
}

HRESULT DefineWithConfigKeyword(ILocatorLib* library, IPropertySet* properties,
                                VARIANT_BOOL refresh, const char16_t* name, const char16_t* keyword,
                                ITrackCancel* tracker) {
  if (!library) return E_UNEXPECTED;
  // Without a keyword the properties are not touched, so a ConfigKeyword already among them still
  // applies.
  if (ViewOf(keyword).empty()) return library->DefineLocator(properties, refresh, name, tracker);
  Variant old;
  const bool had_one = properties->GetProperty(u"ConfigKeyword", old.Out()) == S_OK;
  if (HRESULT hr = SetConfigKeyword(properties, keyword); Failed(hr)) return hr;
  const HRESULT hr = library->DefineLocator(properties, refresh, name, tracker);
  // Runs whether or not the definition succeeded, and the caller gets the status of the
  // definition, not of this step. A keyword that was absent before is removed, not left empty.
  had_one ? properties->SetProperty(u"ConfigKeyword", old)
          : properties->RemoveProperty(u"ConfigKeyword");
  return hr;
}

}  // namespace Vrel
