#include "styles/place_name_alias_support.h"

#include <algorithm>

#include "module/diag/locator_log.h"
#include "module/values/field_names.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/workspaces/workspace_properties.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/lock.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "styles/dataset_name.h"

namespace Vrel {

namespace LE {

namespace {

constexpr const char16_t* kAliasTable = u"placename_alias_table";

// The table that the element names. S_FALSE when it names none or says nothing of its workspace.
HRESULT ReadTable(IXMLDOMNode* element, std::u16string_view base_folder, ITableName** out) {
  WorkspaceProperties properties;
  String table;
  if (OpenWorkspaceFromXml(element, &properties) != S_OK) return S_FALSE;
  if (GetXmlChildText(element, u"table", &table) != S_OK) return S_FALSE;
  ComPtr<IWorkspaceName> workspace;
  HRESULT hr = CreateWorkspaceName(properties, base_folder, workspace.Out());
  if (Failed(hr)) return hr;
  const auto name = CreateObject<ITableName>(kTableNameClass);
  if (!name) return E_FAIL;
  hr = name->PutWorkspaceName(workspace.Get());
  if (Succeeded(hr)) hr = name->PutName(table.c_str());
  return Failed(hr) ? hr : name.CopyTo(out);
}

bool AreEqual(ITableName* a, ITableName* b) {
  VARIANT_BOOL equal = VARIANT_FALSE;
  const ComPtr<IClone> clone = QueryFor<IClone>(a);
  return b && clone && Succeeded(clone->IsEqual(b, &equal)) && equal;
}

bool SameNames(const StringArray& a, const StringArray& b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](const String& x, const String& y) { return CompareNoCase(x, y) == 0; });
}

}  // namespace

// ---- The table and its description -------------------------------------------------------------

void PlaceNameAliasSupport::ReadAliasTable(IXMLDOMNode* locator, std::u16string_view base_folder) {
  Reset();
  table_.Reset();
  alias_field_.clear();
  address_fields_.clear();
  default_field_names_ = Variant();

  ComPtr<IXMLDOMNode> element, alias, address;
  StringArray preferred_names, address_fields;
  String alias_field;
  if (FindChildElement(locator, kAliasTable, element.Out()) != S_OK ||
      FindChildElement(element.Get(), u"alias_field", alias.Out()) != S_OK ||
      Failed(GetXmlChildTexts(alias.Get(), u"preferred_name", &preferred_names)) ||
      Failed(GetXmlChildText(alias.Get(), u"field_name", &alias_field)) ||
      FindChildElement(element.Get(), u"address_fields", address.Out()) != S_OK ||
      Failed(GetXmlChildTexts(address.Get(), u"field", &address_fields)) ||
      Failed(ReadTable(element.Get(), base_folder, table_.Out()))) {
    return;
  }
  alias_field_ = std::move(alias_field);
  address_fields_ = std::move(address_fields);
  default_field_names_ = StringArrayToSafeArray(preferred_names);
}

HRESULT PlaceNameAliasSupport::WriteAliasTableXml(IXMLDOMNode* locator,
                                                  std::u16string_view base_folder,
                                                  bool relative_paths) const {
  return Guard([&] {
    ComPtr<IXMLDOMNode> element, alias, address;
    Check(RemoveXmlChildElements(locator, kAliasTable));
    Check(CreateXmlElement(locator, kAliasTable, element.Out()));
    if (table_) {
      ComPtr<IWorkspaceName> workspace;
      BString name;
      Check(table_->GetWorkspaceName(workspace.Out()));
      Check(table_->GetName(name.Out()));
      Check(
          WriteWorkspaceXml(workspace.Get(), element.Get(), nullptr, base_folder, relative_paths));
      Check(CreateXmlElement(element.Get(), u"table", nullptr, name.c_str()));
    }
    StringArray preferred_names;
    GetBstrArrayFromVariant(default_field_names_, &preferred_names);
    Check(CreateXmlElement(element.Get(), u"alias_field", alias.Out()));
    for (const String& name : preferred_names) {
      Check(CreateXmlElement(alias.Get(), u"preferred_name", nullptr, name.c_str()));
    }
    Check(CreateXmlElement(alias.Get(), u"field_name", nullptr, alias_field_.c_str()));
    Check(CreateXmlElement(element.Get(), u"address_fields", address.Out()));
    for (const String& name : address_fields_) {
      Check(CreateXmlElement(address.Get(), u"field", nullptr, name.c_str()));
    }
  });
}

HRESULT PlaceNameAliasSupport::ReplaceAliasTable(ITableName* table) {
  ComPtr<ITableName> name;
  if (table) {
    if (HRESULT hr = GetDatasetName(table, name.Out()); Failed(hr)) return hr;
  }
  if (!AreEqual(table_.Get(), name.Get())) Reset();
  table_ = std::move(name);
  return S_OK;
}

void PlaceNameAliasSupport::SetAliasField(std::u16string_view name) {
  if (CompareNoCase(alias_field_, name) != 0) Reset();
  alias_field_ = name;
}

void PlaceNameAliasSupport::SetAddressFields(StringArray names) {
  if (!SameNames(address_fields_, names)) Reset();
  address_fields_ = std::move(names);
}

// ---- Requests ----------------------------------------------------------------------------------

void PlaceNameAliasSupport::Reset() {
  index_.reset();
  state_ = kUnread;
}

HRESULT PlaceNameAliasSupport::EnsureAliasTableLoaded() {
  if (!table_) return E_FAIL;
  State state = state_.load(std::memory_order_acquire);
  if (state == kUnread) {
    // One table at a time in the whole process: they can be large.
    static HmCriticalSection lock;
    HmAutoLock guard(lock);
    state = state_.load(std::memory_order_relaxed);
    if (state == kUnread) {
      const HRESULT hr = Guard([&] {
        auto index = std::make_unique<PlaceNameAliasIndex>();
        Check(index->Load(table_.Get(), alias_field_, address_fields_));
        index_ = std::move(index);
      });
      // A table that another process has locked is read again by the next request: without its
      // names, requests would be answered wrongly.
      const bool may_pass = hr == E_ACCESSDENIED || hr == E_OUTOFMEMORY;
      state_.store(may_pass ? kUnread : Failed(hr) ? kFailed : kLoaded, std::memory_order_release);
      if (Failed(hr) && !may_pass) {  // requests go on without them
        LocatorLog("The table of place names cannot be read (0x%08X): none is known\n", hr);
      }
      return hr;
    }
  }
  return state == kLoaded ? S_OK : E_FAIL;
}

HRESULT PlaceNameAliasSupport::FindAliases(const char16_t* place_name, IFields* fields,
                                           ComPtr<IPropertySet>* request) {
  if (!fields || !request || !*request) return E_INVALIDARG;
  // The first request goes on without a table, as later ones do.
  if (HRESULT hr = EnsureAliasTableLoaded(); Failed(hr)) return state_ == kFailed ? E_FAIL : hr;
  return Guard([&] {
    StringArray names, keys;
    if (place_name) keys.emplace_back(Trim(ViewOf(place_name)));
    for (const ComPtr<IField>& field : ListFields(fields)) {
      BString name;
      Check(field->GetName(name.Out()));
      if (!place_name) {
        String value;
        if (Failed(GetPropertyAsString(request->Get(), name.c_str(), &value))) {
          BString alias;
          Check(field->GetAlias(alias.Out()));
          if (!alias.IsEmpty()) name = std::move(alias);  // an empty one is no name
          GetPropertyAsString(request->Get(), name.c_str(), &value);
        }
        keys.emplace_back(Trim(value));
      }
      names.push_back(name.Str());
    }
    std::vector<std::u16string_view> address;
    if (!index_->Find(keys, &address)) return E_FAIL;
    ComPtr<IPropertySet> changed;
    Check(CopyPropertySet(request->Get(), changed.Out()));
    for (size_t i = 0; i < std::min(address.size(), names.size()); ++i) {
      Check(changed->SetProperty(names[i].c_str(), Variant(address[i])));
    }
    *request = std::move(changed);
    return S_OK;
  });
}

}  // namespace LE

}  // namespace Vrel
