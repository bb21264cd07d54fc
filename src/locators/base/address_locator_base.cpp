/*
 * Carries out the requests of a classic locator by handing them to a library object, which
 * SetProperties picks by the property "CLSID". SetProperties has to come first: it stores a copy
 * of the properties and derives from it the library, the reference data tables and, for a database
 * locator, the workspace. Standardizing runs through WithMatchMode, which holds the lock during
 * the library's call, while the index events run through ChangeIndex, which works on a copy with
 * the lock released. The accessors for reference files and place names work on the stored
 * properties directly.
 */
#include "locators/base/address_locator_base.h"

#include "module/values/class_texts.h"
#include "module/values/objects.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "module/workspaces/workspace_description.h"
#include "module/workspaces/workspaces.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"
#include "platform/data/tables.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

// What "CLSID" names.
constexpr GUID kLocalLocator = Uuid("B5D3AB87-EED1-11D3-9F76-00C04F8ED1C4");
constexpr GUID kDatabaseLocator = Uuid("04FCADCF-ED3B-11D2-9F48-00C04F8ED1C4");

// Name and workspace of the alias table are stored apart but belong together: SetAliasTable writes
// or removes both, and GetAliasTable gives E_FAIL when the name is there but its workspace cannot
// be found.
constexpr char16_t kAliasTable[] = u"PlacenameAlias.Table";
constexpr char16_t kAliasWorkspace[] = u"PlacenameAlias.WorkspaceString";
constexpr char16_t kAliasColumn[] = u"PlacenameAlias.AliasColumn";
constexpr char16_t kAddressColumns[] = u"PlacenameAlias.AddressColumns";
constexpr char16_t kDefaultFieldNames[] = u"PlacenameAlias.DefaultFieldNames";
constexpr char16_t kReferenceFile[] = u"Ref.File";

}  // namespace

// Whether these interfaces are answered depends on the properties, not on the class: the tables
// interface needs tables_, the two file interfaces need the property "Ref.File". A locator with a
// reference file gets no tables, so it never answers both kinds.
HRESULT AddressLocatorBase::InternalQueryInterface(const GUID& iid, void** out) {
  const bool is_of_tables = iid == IReferenceDataTables::kIid;
  if (out &&
      (is_of_tables || iid == IReferenceDataFile::kIid || iid == IReferenceDataFile2::kIid)) {
    const Turn turn(lock_);
    *out = nullptr;
    if (is_of_tables ? !tables_ : !has_reference_file_) return E_NOINTERFACE;
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

// ---- Properties and library --------------------------------------------------------------------

HRESULT AddressLocatorBase::SetProperties(IPropertySet* properties) {
  const Turn turn(lock_);
  if (!properties) return E_POINTER;
  return Guard([&] {
    ComPtr<IPropertySet> copy;
    // The copy is made before anything is changed, so a set that cannot be copied leaves the
    // locator as it was.
    Check(CopyPropertySet(properties, copy.Out()));
    Check(BareboneLocator::SetProperties(properties));
    properties_ = std::move(copy);
    // Tables and workspace belong to the old properties. Without the reset, a folder locator that
    // was a database locator before would hand its old workspace to the new tables.
    tables_.reset();
    database_workspace_.Reset();
    Variant file;
    // Must be known before ChooseLibrary, because MakeReferenceDataTables makes no tables for a
    // locator with a reference file.
    has_reference_file_ = properties_->GetProperty(kReferenceFile, file.Out()) == S_OK;
    Check(ChooseLibrary());
    GetPropertyAsBool(properties_.Get(), u"SupportIntersections", &supports_intersections_);
    return S_OK;
  });
}

// Runs inside the Guard of SetProperties, which catches what Check raises. A folder locator fails
// when its tables cannot be made; a database locator still succeeds, and GetTables then gives
// E_UNEXPECTED.
HRESULT AddressLocatorBase::ChooseLibrary() {
  GUID clsid;
  Check(GetPropertyClsid(properties_.Get(), u"CLSID", &clsid));
  if (clsid != kLocalLocator && clsid != kDatabaseLocator) return E_UNEXPECTED;
  is_database_locator_ = clsid == kDatabaseLocator;
  if (!is_database_locator_) {
    library_ = CreateObject<ILocatorLib>(kLocalLocatorLibClass);
    return MakeReferenceDataTables();
  }
  // A database that cannot be opened now fails the requests, not this call.
  Variant description;
  if (properties_->GetProperty(u"LocatorWorkspaceString", description.Out()) != S_OK) return S_OK;
  ComPtr<IWorkspace> workspace;
  // The library made here gets no connection, and no tables are made. Requests are still passed to
  // it rather than stopped by the null test in WithMatchMode.
  if (Failed(OpenWorkspaceFromVariant(description, {}, workspace.Out()))) {
    library_ = CreateObject<ILocatorLib>(kRulLocatorLibClass);
  } else if (Succeeded(ConnectDatabaseLibrary(workspace.Get()))) {
    MakeReferenceDataTables();
  }
  return S_OK;
}

// The members change only after SetConnection has succeeded, so a refused workspace leaves the
// earlier library and workspace in use together.
HRESULT AddressLocatorBase::ConnectDatabaseLibrary(IWorkspace* workspace) {
  if (!HoldsLocatorRecords(workspace)) return E_INVALIDARG;
  const auto library = CreateObject<IRulLocatorLibrary>(kRulLocatorLibClass);
  if (!library) return E_NOINTERFACE;
  if (HRESULT hr = library->SetConnection(workspace); Failed(hr)) return hr;
  library_ = library.As<ILocatorLib>();
  database_workspace_ = ComPtr(workspace);
  return S_OK;
}

// Reads the properties, the library and the workspace, so it has to run after they are set. The
// new tables are built aside and moved in once Init succeeds; a failed Init leaves tables_ as it
// was.
HRESULT AddressLocatorBase::MakeReferenceDataTables() {
  if (has_reference_file_) return S_OK;
  return Guard([&] {
    auto tables = std::make_unique<ReferenceDataTables>();
    Check(tables->Init(properties_.Get(), library_.Get(), is_style_, database_workspace_.Get()));
    tables_ = std::move(tables);
  });
}

HRESULT AddressLocatorBase::GetDatabaseWorkspace(IWorkspace** out) {
  const Turn turn(lock_);
  const HRESULT hr = database_workspace_.CopyTo(out);
  return Succeeded(hr) && !database_workspace_ ? E_UNEXPECTED : hr;
}

// Connects first and then makes the tables again, since the old ones were made from the former
// library and workspace. If that last step fails, the new connection stays.
HRESULT AddressLocatorBase::SetDatabaseWorkspace(IWorkspace* workspace) {
  const Turn turn(lock_);
  if (!is_database_locator_) return E_UNEXPECTED;
  const HRESULT hr = ConnectDatabaseLibrary(workspace);
  return Failed(hr) ? hr : MakeReferenceDataTables();
}

// ---- Match mode --------------------------------------------------------------------------------

void AddressLocatorBase::SetMatchMode(const MatchMode& mode, ScopedProperties* properties) {
  properties->Set(u"Mode", mode.mode);
  // Unset candidates leave "CandidateMode" as the properties have it; GetStandardizationFields
  // asks in this way.
  if (mode.candidates) {
    properties->Set(u"CandidateMode", *mode.candidates ? u"True" : u"False");
  }
  properties->Set(u"InputAddressType", mode.input_address_type);
}

// ---- Reference data ----------------------------------------------------------------------------

HRESULT AddressLocatorBase::GetTables(IEnumReferenceDataTable** out) {
  return InTurn(out, [&] { return tables_ ? tables_->List().CopyTo(out) : E_UNEXPECTED; });
}

HRESULT AddressLocatorBase::AreTablesComplete(VARIANT_BOOL* out) {
  return InTurn(out, [&] { return tables_ ? tables_->IsComplete(out) : E_UNEXPECTED; });
}

HRESULT AddressLocatorBase::GetReferenceDataFile(BSTR* out) {
  return InTurn(out, [&] {
    if (!has_reference_file_) return E_UNEXPECTED;
    String folder, path = RequiredText(properties_.Get(), kReferenceFile);
    // An empty path is given out as it is, and so is the stored text when "DefaultPath" cannot be
    // read.
    if (!path.empty() &&
        Succeeded(GetPropertyAsString(properties_.Get(), u"DefaultPath", &folder))) {
      path = NormalizeFolderPath(path, folder);
    }
    return HandOut(path, out);
  });
}

HRESULT AddressLocatorBase::SetReferenceDataFile(const char16_t* path) {
  const Turn turn(lock_);
  if (!path) return E_POINTER;
  if (!has_reference_file_) return E_UNEXPECTED;
  return Guard([&] {
    String stored = path;
    VARIANT_BOOL relative = VARIANT_FALSE;
    GetUseRelativePaths(&relative);
    // The counterpart of the getter: with relative paths on, the path is stored relative to
    // "DefaultPath", otherwise as given.
    if (relative) MakeRelativePath(&stored, RequiredText(properties_.Get(), u"DefaultPath"));
    return properties_->SetProperty(kReferenceFile, Variant(stored));
  });
}

HRESULT AddressLocatorBase::GetReferenceDataFilters(IArray** out) {
  return InTurn(out, [&] {
    return has_reference_file_
               ? CreateObjectFromClassText(properties_.Get(), u"Ref.Filter", true, out)
               : E_UNEXPECTED;
  });
}

HRESULT AddressLocatorBase::GetReferenceDataFilterClasses(IArray** out) {
  return InTurn(out, [&] {
    return has_reference_file_
               ? CreateObjectFromClassText(properties_.Get(), u"Ref.Filter", false, out)
               : E_UNEXPECTED;
  });
}

// Having nothing to copy is a success: a source without the tables interface, such as a locator
// with a reference file, changes nothing, and neither does a call on a locator without tables.
HRESULT AddressLocatorBase::CopyReferenceDataTables(IUnknown* source) {
  const auto other = QueryFor<IReferenceDataTables>(source);
  if (!other || !tables_) return S_OK;
  ComPtr<IEnumReferenceDataTable> tables;
  const HRESULT hr = other->GetTables(tables.Out());
  return Failed(hr) ? hr : tables_->CopyFrom(tables.Get());
}

// What cannot be read stays as it is.
HRESULT AddressLocatorBase::ConvertStoredPaths(bool relative, const String& folder) {
  if (has_reference_file_) {
    BString file;
    // This is no idle round trip: the getter applies "DefaultPath", and the setter stores the
    // result by the relative setting, which SetUseRelativePaths has changed just before. Both take
    // the lock again, so Turn must let in the thread that already holds it.
    if (Succeeded(GetReferenceDataFile(file.Out()))) SetReferenceDataFile(file.c_str());
  }
  ConvertStoredWorkspaces(relative, folder, properties_.Get());
  return S_OK;
}

// ---- Place names -------------------------------------------------------------------------------

HRESULT AddressLocatorBase::GetAliasTable(ITableName** out) {
  return InTurn(out, [&] {
    Variant value;
    // Having no alias table is a normal state and gives S_OK with nothing handed out. A name that
    // is empty or no text, or a workspace that cannot be had, gives E_FAIL instead.
    if (properties_->GetProperty(kAliasTable, value.Out()) != S_OK) return S_OK;
    const String name = value.Kind() == VT_BSTR ? VariantToText(value) : String();
    ComPtr<IWorkspaceName> workspace;
    if (name.empty() || Failed(GetPlaceNameAliasWorkspaceName(workspace.Out())) || !workspace) {
      return E_FAIL;
    }
    ComPtr<ITableName> table;
    Check(CreateInstance(kTableNameClass, table.Out()));
    Check(table->PutWorkspaceName(workspace.Get()));
    Check(table->PutName(name.c_str()));
    return table.CopyTo(out);
  });
}

HRESULT AddressLocatorBase::GetPlaceNameAliasWorkspaceName(IWorkspaceName** out) {
  return GuardOut(out, [&] {
    Variant description;
    String folder;
    if (properties_->GetProperty(kAliasWorkspace, description.Out()) != S_OK) return S_OK;
    GetPropertyAsString(properties_.Get(), u"DefaultPath", &folder);
    // The result is dropped, so a workspace that cannot be opened still gives S_OK; callers have
    // to test the pointer as well.
    OpenWorkspaceFromVariant(description, folder, out);
    return S_OK;
  });
}

// Where the table's workspace is, as the locator stores it.
HRESULT AddressLocatorBase::MakeAliasDescription(ITableName* table, String* text) {
  ComPtr<IWorkspaceName> workspace;
  String folder;
  VARIANT_BOOL relative = VARIANT_FALSE;
  if (Failed(table->GetWorkspaceName(workspace.Out())) || !workspace) return E_FAIL;
  GetUseRelativePaths(&relative);
  if (relative) GetPropertyAsString(properties_.Get(), u"DefaultPath", &folder);
  return Failed(GetWorkspaceDescription(workspace.Get(), folder, text)) ? E_FAIL : S_OK;
}

HRESULT AddressLocatorBase::SetAliasTable(ITableName* table) {
  return InTurn([&] {
    if (!table) {
      Check(properties_->RemoveProperty(kAliasWorkspace));
      return properties_->RemoveProperty(kAliasTable);
    }
    BString name;
    String description;
    // Everything is read from the table before the first property is written, so a table whose
    // name or workspace cannot be read leaves the old entry whole.
    Check(MakeAliasDescription(table, &description));
    Check(table->GetName(name.Out()));
    Check(SetPropertyTextChunked(properties_.Get(), kAliasWorkspace, description));
    return properties_->SetProperty(kAliasTable, Variant(name));
  });
}

HRESULT AddressLocatorBase::GetAliasColumn(BSTR* out) { return GetTextProperty(kAliasColumn, out); }
HRESULT AddressLocatorBase::SetAliasColumn(const char16_t* column) {
  return SetTextProperty(kAliasColumn, column);
}

HRESULT AddressLocatorBase::GetAddressColumns(BSTR* out) {
  return InTurn(out, [&] {
    StringArray columns;
    if (Failed(GetPropertyStrings(properties_.Get(), kAddressColumns, &columns))) return S_OK;
    return columns.empty() ? S_OK : HandOut(Join(columns, u", "), out);
  });
}

// Trimmed, so that what the getter gives can be set again.
HRESULT AddressLocatorBase::SetAddressColumns(const char16_t* columns) {
  return InTurn([&] {
    // Empty names between commas are kept: "City,,Zip" becomes three names, the second one empty,
    // so later columns keep their position.
    const StringArray names =
        DelimitedList(ViewOf(columns), u",", /*trim=*/true, /*drop_empty=*/false);
    if (names.empty()) return properties_->RemoveProperty(kAddressColumns);
    return properties_->SetProperty(kAddressColumns, TextsToVariant(names));
  });
}

HRESULT AddressLocatorBase::GetDefaultFieldNames(VARIANT* out) {
  const Turn turn(lock_);
  return GetStringArrayProperty(kDefaultFieldNames, out);
}
HRESULT AddressLocatorBase::SetDefaultFieldNames(const VARIANT& names) {
  const Turn turn(lock_);
  return properties_->SetProperty(kDefaultFieldNames, names);
}

// ---- Standardizing -----------------------------------------------------------------------------

HRESULT AddressLocatorBase::StandardizeTable(ITable* input, const char16_t* address_fields,
                                             const char16_t* filter, IUnknown* output,
                                             const char16_t* output_fields,
                                             IPropertySet* properties, ITrackCancel* tracker) {
  if (!input || !address_fields || !output || !output_fields || !properties) return E_INVALIDARG;
  const MatchMode mode{.mode = MatchMode::kStandardize, .candidates = false};
  return WithMatchMode(mode, [&](ILocatorLib* library, ILocator* locator) {
    // False when the addresses are standardized into the very table they come from, which tells
    // the library that input and output are one.
    const VARIANT_BOOL separate = IsSameObject(input, output) ? VARIANT_FALSE : VARIANT_TRUE;
    return EditTable(output, [&] {
      return library->MatchTable2(locator, input, address_fields, filter, output, output_fields,
                                  properties, separate, VARIANT_TRUE, tracker);
    });
  });
}

HRESULT AddressLocatorBase::GetStandardizationFields(IFields** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return WithMatchMode({.mode = MatchMode::kStandardized, .candidates = {}},
                       [&](ILocatorLib* library, ILocator* locator) {
                         return library->GetAddressInputs(locator, out);
                       });
}

HRESULT AddressLocatorBase::StandardizeAddress(const char16_t* address, IPropertySet** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<IArray> found;
  const HRESULT hr = WithMatchMode(
      {.mode = MatchMode::kStandardize, .candidates = false},
      [&](ILocatorLib* library, ILocator* locator) {
        return library->MatchAddress(locator, address ? Variant(address) : Variant(), found.Out());
      });
  // Finding nothing is no failure: hr is then a success and the result stays null, so callers have
  // to test both.
  if (Failed(hr) || CountOf(found.Get()) == 0) return hr;
  ComPtr<IUnknown> first;
  if (HRESULT taken = found->Element(0, first.Out()); Failed(taken)) return taken;
  return first ? first->QueryInterface(IPropertySet::kIid, reinterpret_cast<void**>(out)) : E_FAIL;
}

// ---- Build options -----------------------------------------------------------------------------

HRESULT AddressLocatorBase::GetGeodatabaseVersion(BSTR* out) {
  return GetTextProperty(kGeodatabaseVersion, out);
}
HRESULT AddressLocatorBase::SetGeodatabaseVersion(const char16_t* version) {
  return SetTextProperty(kGeodatabaseVersion, version);
}

// ---- Events ------------------------------------------------------------------------------------

// The lock is not held meanwhile, so that other threads need not wait for a build.
template <class Change>
HRESULT AddressLocatorBase::ChangeIndex(Change change) {
  // Under the lock this takes its own reference to the library and a copy of the properties.
  // SetProperties on another thread can then replace both without disturbing the running change,
  // and what the library writes into the set does not reach the locator.
  return Guard([&] {
    ComPtr<ILocatorLib> library;
    ComPtr<IPropertySet> properties;
    NamedBy file;
    {
      const Turn turn(lock_);
      file = lock_.file;
      library = library_;
      Check(CopyPropertySet(properties_.Get(), properties.Out()));
    }
    // The file is read under the lock above, and this object has to live until the change has
    // returned.
    const OnBehalfOf by(file);
    return change(library.Get(), properties.Get());
  });
}

HRESULT AddressLocatorBase::OnCreate(int32_t reason, int32_t, const char16_t* keyword,
                                     ITrackCancel* tracker) {
  return ChangeIndex([&](ILocatorLib* library, IPropertySet* properties) {
    return DefineWithConfigKeyword(library, properties, ToVariantBool(reason == kRebuild), nullptr,
                                   keyword, tracker);
  });
}

HRESULT AddressLocatorBase::OnDelete(int32_t) {
  return ChangeIndex([&](ILocatorLib* library, IPropertySet* properties) {
    // ChangeIndex passes the library on untested, unlike WithMatchMode, so the null test is made
    // here.
    return library ? library->DeleteLocator(properties, nullptr) : E_UNEXPECTED;
  });
}

HRESULT AddressLocatorBase::OnRename(const char16_t* new_name, int32_t) {
  return ChangeIndex([&](ILocatorLib* library, IPropertySet* properties) {
    return library ? library->RenameLocator(properties, new_name, nullptr) : E_UNEXPECTED;
  });
}

HRESULT AddressLocatorBase::OnCopy(ILocatorWorkspace*, const char16_t*, IPropertySet* target,
                                   const char16_t* keyword, ITrackCancel* tracker) {
  return ChangeIndex([&](ILocatorLib* library, IPropertySet* properties) {
    // A locator without an index has nothing to copy, so this comes before the test for a library
    // and succeeds even without one.
    if (!HasLocatorIndex(properties)) return S_OK;
    if (!library) return E_UNEXPECTED;
    // The keyword goes into the target's properties before the copy, as CopyLocator takes no
    // keyword of its own.
    Check(SetConfigKeyword(target, keyword));
    return library->CopyLocator(properties, target, tracker);
  });
}

}  // namespace Vrel
