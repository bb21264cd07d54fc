/*
 * Reads descriptions of tables and their fields from XML and offers them through the same kind of
 * interface as a locator's reference data. The choices of a host stay in memory here, in the role
 * that each object holds, and no property set is involved. ReadTableRoles creates the tables with
 * their fields; a later SetDataset on a table resolves the dataset, lets each field look for its
 * column and then stores the result. Members that change after reading are written under the
 * object's lock.
 */
#include "styles/table_role_info.h"

#include "module/core/basic_enumerator.h"
#include "module/values/class_texts.h"
#include "module/values/objects.h"
#include "module/values/variants.h"
#include "module/xml/xml.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"
#include "platform/data/tables.h"
#include "styles/dataset_name.h"

namespace Vrel {

namespace LE {

// ---- Fields ------------------------------------------------------------------------------------

HRESULT FieldRoleInfo::AssignField(ITable* table) {
  // If no column fits, the call still succeeds and the earlier field name stays.
  BString name;
  const HRESULT hr = FindColumn(table, role_.is_geometry, role_.preferred_names, &name);
  if (Succeeded(hr) && !name.IsEmpty()) PutFieldName(name.View());
  return hr;
}

void FieldRoleInfo::PutFieldName(std::u16string_view name) {
  const std::lock_guard guard(lock_);
  role_.field_name = name;
}

HRESULT FieldRoleInfo::DisplayName(BSTR* out) { return HandOut(role_.display_name, out); }
HRESULT FieldRoleInfo::Name(BSTR* out) { return HandOut(role_.name, out); }
HRESULT FieldRoleInfo::IsID(VARIANT_BOOL* out) { return HandOut(false, out); }
HRESULT FieldRoleInfo::IsGeometry(VARIANT_BOOL* out) { return HandOut(role_.is_geometry, out); }
// Goes through Role() because the field name can change at any time; the neighbouring methods read
// `role_` directly, as nothing here changes those members after construction.
HRESULT FieldRoleInfo::FieldName(BSTR* out) { return HandOut(Role().field_name, out); }
HRESULT FieldRoleInfo::Required(VARIANT_BOOL* out) { return HandOut(role_.required, out); }

HRESULT FieldRoleInfo::PreferredNames(VARIANT* out) {
  if (!out) return E_POINTER;
  // Done before the guarded part, so the caller has a valid empty variant even if the conversion
  // fails.
  VariantInit(out);
  return Guard([&] { *out = StringArrayToSafeArray(role_.preferred_names).Detach(); });
}

HRESULT FieldRoleInfo::SetFieldName(const char16_t* name) {
  return Guard([&] { PutFieldName(Trim(ViewOf(name))); });
}

// ---- Tables ------------------------------------------------------------------------------------

HRESULT TableRoleInfo::DisplayName(BSTR* out) { return HandOut(role_.display_name, out); }
HRESULT TableRoleInfo::Dataset(IUnknown** out) { return Role().dataset.CopyTo(out); }
HRESULT TableRoleInfo::Required(VARIANT_BOOL* out) { return HandOut(role_.required, out); }

HRESULT TableRoleInfo::Fields(IEnumReferenceDataField** out) {
  return HandOutItems(role_.fields, out);
}

// Table roles have no indexes. That is reported as success with a null enumerator, so callers have
// to test the pointer.
HRESULT TableRoleInfo::Indexes(IEnumReferenceDataIndex** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return S_OK;
}

HRESULT TableRoleInfo::Filters(IArray** out) { return GetFilter(/*class_only=*/false, out); }
HRESULT TableRoleInfo::FilterClassIDs(IArray** out) { return GetFilter(/*class_only=*/true, out); }

// The one filter that shows only datasets of the right kind, or its class identifier.
HRESULT TableRoleInfo::GetFilter(bool class_only, IArray** out) {
  return GuardOut(out, [&] {
    // Which class is taken depends on `has_shapes`: after reading it says whether some field role
    // is a geometry, and after SetDataset whether the chosen dataset is a feature class.
    GUID filter_class;
    Check(ClsidFromProgIdOrString(
        Role().has_shapes ? u"vrelMorvex.GxFilterFeatureClasses" : u"vrelMorvex.GxFilterTables",
        &filter_class));
    ComPtr<IUnknown> filter;
    if (class_only) {
      // Wraps the identifier in an object, as the array holds objects; the filter itself is not
      // created.
      filter = NewClassIdentifier(filter_class);
    } else {
      Check(HmCreateInstance(filter_class, nullptr, kAnyContext, IUnknown::kIid,
                             reinterpret_cast<void**>(filter.Out())));
    }
    const ComPtr<IArray> filters = NewArray();
    Check(filters->Add(filter.Get()));
    return filters.CopyTo(out);
  });
}

HRESULT TableRoleInfo::SetDataset(IUnknown* dataset) {
  // Null is accepted and ignored: the present dataset stays, unlike in
  // ReferenceDataTable::SetDataset, where null clears the choice.
  if (!dataset) return S_OK;
  return Guard([&] {
    ComPtr<ITableName> name;
    ComPtr<ITable> table;
    String table_name;
    HRESULT hr = GetDatasetName(dataset, name.Out());
    if (Succeeded(hr)) hr = OpenName(name.Get(), table.Out());
    // Failing to name the dataset and failing to open it are reported alike, with a text that
    // tells the user what kind of data is expected.
    if (Failed(hr)) {
      throw StatusError{ExplainFailure(hr, u"Reference data have to be a table in a file.")};
    }
    Check(GetNameInWorkspace(name.Get(), &table_name));
    // The status is left aside on purpose of the flow: a role without a fitting column does not
    // refuse the dataset. This runs before the table's lock is taken, and each field locks itself
    // while its name is stored.
    for (const auto& field : role_.fields) field->AssignField(table.Get());
    // The three members change under one lock, so that a reader holding it sees no new dataset
    // with an old table name. `name` is declared before the guard and is therefore destroyed after
    // it.
    const std::lock_guard guard(lock_);
    std::swap(role_.dataset, name);  // the old one is released outside the lock
    role_.table_name = std::move(table_name);
    role_.has_shapes = static_cast<bool>(table.As<IFeatureClass>());
  });
}

// ---- Reading -----------------------------------------------------------------------------------

namespace {

// The children of that name below the one list element of the parent.
HRESULT ForEachListed(IXMLDOMNode* parent, const char16_t* list_name, const char16_t* name,
                      const std::function<HRESULT(IXMLDOMNode*)>& body) {
  ComPtr<IXMLDOMNode> list;
  // The list element itself is mandatory, but it may be empty: no children of that name is a
  // success.
  if (FindChildElement(parent, list_name, list.Out()) != S_OK) return E_FAIL;
  const HRESULT hr = ForEachChildElement(list.Get(), name, body);
  return Failed(hr) ? hr : S_OK;
}

// Reports failures by throwing through Check, so it must run inside a Guard, which ReadTableRoles
// provides. Only the name is demanded.
ComPtr<FieldRoleInfo> ReadFieldRole(IXMLDOMNode* element) {
  FieldRole role;
  Check(GetXmlAttributeText(element, u"name", &role.name, /*required=*/true));
  Check(GetXmlAttributeBool(element, u"is_geometry", &role.is_geometry));
  Check(GetXmlAttributeBool(element, u"required", &role.required));
  Check(GetXmlChildText(element, u"display_name", &role.display_name));
  Check(GetXmlChildTexts(element, u"preferred_name", &role.preferred_names));
  Check(GetXmlChildText(element, u"field_name", &role.field_name));
  return MakeObject<FieldRoleInfo>(std::move(role));
}

ComPtr<TableRoleInfo> ReadTableRole(IXMLDOMNode* element) {
  TableRole role;
  Check(GetXmlAttributeText(element, u"name", &role.name, /*required=*/true));
  Check(GetXmlAttributeBool(element, u"required", &role.required));
  Check(GetXmlChildText(element, u"display_name", &role.display_name));
  Check(GetXmlChildText(element, u"table_name", &role.table_name));
  // Hosts thus have something to show for each table; a field role gets no such substitute.
  if (role.display_name.empty()) role.display_name = role.name;
  Check(ForEachListed(element, u"field_roles", u"field_role", [&](IXMLDOMNode* field) {
    role.fields.push_back(ReadFieldRole(field));
    // One geometry role is enough: false, true, false over three fields gives true.
    role.has_shapes |= role.fields.back()->Role().is_geometry;
    return S_OK;
  }));
  return MakeObject<TableRoleInfo>(std::move(role));
}

}  // namespace

HRESULT ReadTableRoles(IXMLDOMNode* parent, std::vector<ComPtr<TableRoleInfo>>* out) {
  return Guard([&] {
    return ForEachListed(parent, u"table_roles", u"table_role", [&](IXMLDOMNode* table) {
      // Appends without clearing `out`. Tables read before a damaged one remain in it, so the
      // status has to be checked before the list is used.
      out->push_back(ReadTableRole(table));
      return S_OK;
    });
  });
}

}  // namespace LE

}  // namespace Vrel
