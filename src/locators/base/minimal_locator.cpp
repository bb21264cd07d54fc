#include "locators/base/minimal_locator.h"

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/core/create.h"
#include "platform/data/workspace.h"
#include "platform/geoprocessing/host_objects.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

namespace {

constexpr size_t kLongestDescription = 63;
constexpr HRESULT kNoSuchUserInterface = static_cast<HRESULT>(0x80040202);

}  // namespace

MinimalLocator::MinimalLocator(IUnknown* outer) : WithFaces(outer), properties_(NewPropertySet()) {}

MinimalLocator::MinimalLocator(const MinimalLocator& other) : MinimalLocator() {
  const Turn turn(other.lock_);
  TakeOver(other);
  display_name_.clear();
  owner_name_ = other.owner_name_;
}

HRESULT MinimalLocator::InternalQueryInterface(const GUID& iid, void** out) {
  const bool is_of_database =
      iid == IRulLocator::kIid || iid == IRulLocatorImpl::kIid || iid == ISQLPrivilege::kIid;
  if (!out || !is_of_database || LiesInDatabase()) {
    return WithFaces::InternalQueryInterface(iid, out);
  }
  *out = nullptr;
  return E_NOINTERFACE;
}

bool MinimalLocator::IsInRemoteDatabase() const {
  const Turn turn(lock_);
  int32_t kind = ILocatorWorkspaceName::kNothing;
  return workspace_name_ && Succeeded(workspace_name_->GetKind(&kind)) &&
         kind == ILocatorWorkspaceName::kEnterpriseDatabase;
}

// ---- Copying and comparing ---------------------------------------------------------------------

HRESULT MinimalLocator::Assign(IUnknown* source) {
  if (!source) return Refused(E_POINTER);
  const auto locator = QueryFor<ILocator>(source);
  const auto implementation = QueryFor<ILocatorImpl>(source);
  if (!locator || !implementation) return Refused(E_INVALIDARG);
  return Guard([&] {
    ComPtr<IPropertySet> properties;
    Check(implementation->GetProperties(properties.Out()));
    CopyIdentity(locator.Get());
    return SetProperties(properties.Get());
  });
}

HRESULT MinimalLocator::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  if (!other || !out) return E_POINTER;
  *out = VARIANT_FALSE;
  const auto locator = QueryFor<ILocator>(other);
  const auto implementation = QueryFor<ILocatorImpl>(other);
  if (!locator || !implementation) return E_INVALIDARG;
  return Guard([&] {
    BString name, description, category;
    Check(locator->GetName(name.Out()));
    Check(locator->GetDescription(description.Out()));
    Check(locator->GetCategory(category.Out()));
    {
      const Turn turn(lock_);  // not while the other one is asked: it may be comparing as well
      if (name.View() != name_ || description.View() != description_ ||
          category.View() != category_) {
        return S_OK;
      }
    }
    // Both sets come from GetProperties, which writes the performance settings into them.
    ComPtr<IPropertySet> mine, others;
    Check(GetProperties(mine.Out()));
    Check(implementation->GetProperties(others.Out()));
    if (IsSameObject(mine.Get(), others.Get())) {
      *out = VARIANT_TRUE;
      return S_OK;
    }
    const auto clone = mine.As<IClone>();
    return clone && others ? clone->IsEqual(others.Get(), out) : S_OK;
  });
}

HRESULT MinimalLocator::IsIdentical(IUnknown* other, VARIANT_BOOL* out) {
  if (!other || !out) return E_POINTER;
  const bool is_same = IsSameObject(Identity(), other);
  *out = ToVariantBool(is_same);
  return is_same ? S_OK : S_FALSE;
}

// ---- Who it is ---------------------------------------------------------------------------------

HRESULT MinimalLocator::SetDescription(const char16_t* text) {
  const Turn turn(lock_);
  if (!text) return E_POINTER;
  return Guard([&] { description_ = ViewOf(text).substr(0, kLongestDescription); });
}

HRESULT MinimalLocator::CreateUserInterface(IUnknown** out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  GUID clsid;
  if (Succeeded(GetPropertyClsid(properties_.Get(), u"UICLSID", &clsid))) {
    if (const auto window = CreateObject<ILocatorUserInterface>(clsid)) {
      return window.CopyTo<IUnknown>(out);
    }
  }
  return SetError(kNoSuchUserInterface, 1013, ILocator::kIid);
}

HRESULT MinimalLocator::GetRebuildStartTime(VARIANT* out) {
  return InTurn(out, [&] {
    const String text = RequiredText(properties_.Get(), u"RebuildStartTime");
    std::u16string_view rest;
    const int64_t time = ToNumber<int64_t>(text, &rest);
    double date;
    if (text.empty() || !rest.empty() || !DateFromFileTime(time, &date)) return E_FAIL;
    return Variant::Date(date).CopyTo(out);
  });
}

// ---- Properties --------------------------------------------------------------------------------

// Writes only what has changed: other threads may be reading the set.
void MinimalLocator::WritePerformanceSettings(IPropertySet* properties) const {
  const auto put = [&](const char16_t* name, const Variant& value) {
    Variant old;
    const bool is_there = properties->GetProperty(name, old.Out()) == S_OK;
    if (value.Kind() == VT_EMPTY) {
      if (is_there) Check(properties->RemoveProperty(name));
    } else if (!is_there || !(old == value)) {
      Check(properties->SetProperty(name, value));
    }
  };
  const auto count = [](int32_t value) { return value >= 0 ? Variant(value) : Variant(); };
  put(u"UseMultithreading", Variant(use_multithreading_ ? u"True" : u"False"));
  put(u"NumThreads", count(num_threads_));
  put(u"BatchPresortCacheSize", count(batch_presort_cache_size_));
}

HRESULT MinimalLocator::GetProperties(IPropertySet** out) {
  return InTurn(out, [&] {
    WritePerformanceSettings(properties_.Get());
    CountSettingChange();  // the caller may write into it
    return properties_.CopyTo(out);
  });
}

HRESULT MinimalLocator::CopySettings(IPropertySet** out) {
  const Turn turn(lock_);
  ComPtr<IPropertySet> own;
  const HRESULT hr = GetProperties(own.Out());
  return Failed(hr) ? hr : CopyPropertySet(own.Get(), out);
}

HRESULT MinimalLocator::SetProperties(IPropertySet* properties) {
  const Turn turn(lock_);
  if (!properties) return E_INVALIDARG;
  return Guard([&] {  // an absent setting is no failure
    bool use_threads = true;
    GetPropertyAsBool(properties, u"UseMultithreading", &use_threads, /*absent=*/true);
    use_multithreading_ = use_threads;
    for (const auto& [name, setting] : {std::pair(u"NumThreads", &num_threads_),
                                        {u"BatchPresortCacheSize", &batch_presort_cache_size_}}) {
      int32_t value = *setting;
      GetPropertyAsLong(properties, name, &value, /*absent=*/value);
      *setting = value;
    }
    CountSettingChange();
  });
}

HRESULT MinimalLocator::GetTextProperty(const char16_t* name, BSTR* out) const {
  return InTurn(out, [&] {
    Variant value;
    if (properties_->GetProperty(name, value.Out()) != S_OK || value.Kind() != VT_BSTR) return S_OK;
    return HandOut(ViewOfText(value.Get().bstrVal), out);
  });
}

HRESULT MinimalLocator::SetTextProperty(const char16_t* name, const char16_t* text) {
  return InTurn([&] {
    return ViewOf(text).empty() ? properties_->RemoveProperty(name)
                                : properties_->SetProperty(name, Variant(text));
  });
}

HRESULT MinimalLocator::GetStringArrayProperty(const char16_t* name, VARIANT* out) const {
  return GuardOut(out, [&] {
    Variant value;
    if (properties_->GetProperty(name, value.Out()) != S_OK) return E_FAIL;
    StringArray texts;
    Check(GetBstrArrayFromVariant(value, &texts));
    if (!(value.Kind() & VT_ARRAY)) {
      if (texts.empty() || texts[0].empty()) return S_OK;
      value = StringArrayToSafeArray(texts);
    }
    return value.CopyTo(out);
  });
}

// ---- What belongs to it in a database ----------------------------------------------------------

namespace {

template <class Call>
HRESULT AskStorage(ILocatorWorkspaceName* workspace, IPropertySet* properties, Call call) {
  ComPtr<IDataset> table;
  ComPtr<IName> name;
  HRESULT hr = OpenLocatorWorkspaceItem(workspace, properties, table.Out());
  if (Succeeded(hr)) hr = table->GetFullName(name.Out());
  if (Failed(hr)) return hr;
  const auto privileges = name.As<ISQLPrivilege>();
  return privileges ? call(privileges.Get()) : E_NOINTERFACE;
}

// Whether locators there have their storages in tables.
HRESULT IsDatabase(ILocatorWorkspaceName* workspace, bool* out) {
  int32_t kind = ILocatorWorkspaceName::kNothing;
  const HRESULT hr = workspace ? workspace->GetKind(&kind) : S_OK;
  *out = kind == ILocatorWorkspaceName::kEnterpriseDatabase ||
         kind == ILocatorWorkspaceName::kLocalGeodatabase;
  return kind == ILocatorWorkspaceName::kOther ? S_OK : hr;
}

HRESULT MakeEmptyStorage(ILocatorWorkspaceName* workspace, IPropertySet* properties) {
  return ReplaceLocatorStorage(workspace, properties, [](LE::IFileStorage*) { return S_OK; });
}

}  // namespace

HRESULT MinimalLocator::GetOwnerName(BSTR* out) {
  return InTurn(out, [&] { return HandOut(owner_name_, out); });
}
HRESULT MinimalLocator::SetOwnerName(const char16_t* owner) {
  return InTurn([&] { owner_name_ = ViewOf(owner); });
}
HRESULT MinimalLocator::GetDatabaseWorkspace(IWorkspace** out) {
  return InTurn(out, [&] { return database_workspace_.CopyTo(out); });
}
HRESULT MinimalLocator::SetDatabaseWorkspace(IWorkspace* workspace) {
  return InTurn([&] { database_workspace_ = ComPtr(workspace); });
}

HRESULT MinimalLocator::GetPrivileges(int32_t* out) {
  const Turn turn(lock_);
  return AskStorage(workspace_name_.Get(), properties_.Get(),
                    [&](ISQLPrivilege* table) { return table->GetPrivileges(out); });
}
HRESULT MinimalLocator::Grant(const char16_t* user, int32_t privileges, VARIANT_BOOL with_grant) {
  const Turn turn(lock_);
  return AskStorage(workspace_name_.Get(), properties_.Get(), [&](ISQLPrivilege* table) {
    return table->Grant(user, privileges, with_grant);
  });
}
HRESULT MinimalLocator::Revoke(const char16_t* user, int32_t privileges) {
  const Turn turn(lock_);
  return AskStorage(workspace_name_.Get(), properties_.Get(),
                    [&](ISQLPrivilege* table) { return table->Revoke(user, privileges); });
}

HRESULT MinimalLocator::OnCreate(int32_t, int32_t, const char16_t*, ITrackCancel*) {
  bool is_database;
  const HRESULT hr = IsDatabase(workspace_name_.Get(), &is_database);
  if (Failed(hr) || !is_database) return hr;
  return MakeEmptyStorage(workspace_name_.Get(), properties_.Get());
}

HRESULT MinimalLocator::OnDelete(int32_t) {
  bool is_database;
  const HRESULT hr = IsDatabase(workspace_name_.Get(), &is_database);
  if (Failed(hr) || !is_database) return hr;
  return DeleteLocatorStorageFiles(workspace_name_.Get(), properties_.Get());
}

HRESULT MinimalLocator::OnRename(const char16_t* new_name, int32_t) {
  bool is_database;
  const HRESULT hr = IsDatabase(workspace_name_.Get(), &is_database);
  if (Failed(hr) || !is_database) return hr;
  return RenameLocatorStorageFiles(workspace_name_.Get(), properties_.Get(), new_name);
}

HRESULT MinimalLocator::OnCopy(ILocatorWorkspace* target, const char16_t*, IPropertySet* properties,
                               const char16_t*, ITrackCancel*) {
  if (!target) return E_INVALIDARG;
  ComPtr<ILocatorWorkspaceName> name;
  bool is_database = false;
  HRESULT hr = target->GetLocatorWorkspaceName(name.Out());
  if (Succeeded(hr)) hr = IsDatabase(name.Get(), &is_database);
  if (Failed(hr) || !is_database) return hr;
  return MakeEmptyStorage(name.Get(), properties);
}

}  // namespace Vrel
