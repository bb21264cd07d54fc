#include "workspaces/manager/attached_locator.h"

#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/secrets.h"
#include "module/values/texts.h"
#include "module/workspaces/workspace_description.h"
#include "module/workspaces/workspaces.h"
#include "platform/core/create.h"
#include "platform/data/metadata.h"
#include "platform/data/store.h"
#include "platform/data/workspace.h"
#include "platform/system/privacy.h"
#include "workspaces/database/database_locator_workspace.h"
#include "workspaces/entries/rematch_section.h"
#include "workspaces/manager/locator_manager.h"

namespace Vrel {

// ---- The tables --------------------------------------------------------------------------------

AttachedLocator::AttachedLocator(ComPtr<ILocator> locator, ITable* matched,
                                 ComPtr<IPropertySet> record)
    : locator_(std::move(locator)) {
  const auto stored = locator_.As<ILocatorImpl>();
  const auto dataset = QueryFor<IDataset>(matched);
  if (!stored || !dataset) throw StatusError{E_NOINTERFACE};
  ComPtr<IPropertySet> current, properties;
  ComPtr<IWorkspace> workspace;
  int32_t type = kFolderWorkspace;
  BString name;
  Check(stored->GetProperties(current.Out()));
  Check(CopyPropertySet(current.Get(), properties.Out()));
  Check(dataset->GetWorkspace(workspace.Out()));
  Check(workspace->GetType(&type));
  Check(dataset->GetName(name.Out()));
  tables_ = workspace.As<ITableStore>();
  is_file_ = type == kFolderWorkspace;
  matched_name_ = name.Str();
  if (!record) record = current;
  input_.Read(u"In", record.Get(), properties.Get());
  output_.Read(u"Out", record.Get(), properties.Get());
  Check(stored->SetProperties(properties.Get()));
  LocWks::MarkRemembered(locator_.Get());
}

void AttachedLocator::Side::Read(const String& side, IPropertySet* record,
                                 IPropertySet* properties) {
  const String table_name = side + u"Table", key_name = side + u"KeyColumns",
               columns_name = side + u"Columns";
  GetPropertyAsString(record, table_name.c_str(), &name);  // empty when they are missing
  GetPropertyAsString(record, key_name.c_str(), &key);
  const PropertyValue list = GetPropertyVariant(record, columns_name.c_str());
  Check(list.status);
  columns = Join(list.texts, u", ");  // a field without a column stays as an empty name
  for (const String& read : {table_name, key_name, columns_name}) {
    Check(properties->RemoveProperty(read.c_str()));
  }
}

HRESULT AttachedLocator::Side::GetTable(const AttachedLocator& owner, ITable** out) {
  if (!out) return E_POINTER;
  if (!table && owner.tables_ && (name.empty() || !owner.is_file_)) {
    owner.tables_->OpenTable((name.empty() ? owner.matched_name_ : name).c_str(), table.Out());
  }
  return table.CopyTo(out);
}

HRESULT AttachedLocator::Side::GetKey(const AttachedLocator& owner, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<ITable> keyed;
  VARIANT_BOOL has_identifier = VARIANT_FALSE;
  BString identifier;
  if (key.empty() && Succeeded(GetTable(owner, keyed.Out())) && keyed &&
      Succeeded(keyed->HasIdentifierField(&has_identifier)) && has_identifier &&
      Succeeded(keyed->GetIdentifierFieldName(identifier.Out()))) {
    key = identifier.Str();
  }
  return HandOut(key, out);
}

HRESULT AttachedLocator::GetInputFieldNames(BSTR* out) { return HandOut(input_.columns, out); }
HRESULT AttachedLocator::GetOutputFieldNames(BSTR* out) { return HandOut(output_.columns, out); }

// ---- The locator -------------------------------------------------------------------------------

namespace {

constexpr HRESULT kUnsupportedClass = static_cast<HRESULT>(0x80040205);
constexpr uint32_t kUnsupportedClassMessage = 1012;

// The folder in which the locator lies. Its description may be relative to that of the table, and
// becomes absolute, since the locator itself does not know the table.
ComPtr<IWorkspace> OpenFolderOfLocator(ITable* table, IPropertySet* properties) {
  String folder_of_table;
  Variant place;
  Check(CreateNameObject(table, &folder_of_table));
  Check(properties->GetProperty(u"LocatorWorkspaceString", place.Out()));
  ComPtr<IWorkspace> folder;
  Check(OpenWorkspaceFromVariant(place, folder_of_table, folder.Out()));
  int32_t type = kFolderWorkspace;
  Check(folder->GetType(&type));
  if (type != kFolderWorkspace) throw StatusError{E_FAIL};
  if (Succeeded(ReopenWorkspaceFromVariant(/*relative_to_base=*/false, folder_of_table, &place))) {
    Check(properties->SetProperty(u"LocatorWorkspaceString", place));
  }
  return folder;
}

String TakeText(IPropertySet* properties, const char16_t* name) {
  String text;
  GetPropertyAsString(properties, name, &text);
  Check(properties->RemoveProperty(name));
  return text;
}

ComPtr<ILocatorImpl> MakeLocator(IPropertySet* properties, const LocatorManager& manager) {
  const String class_text = RequiredText(properties, u"CLSID");
  GUID clsid;
  ComPtr<ILocatorImpl> locator;
  if (GuidFromText(class_text, &clsid)) locator = CreateObject<ILocatorImpl>(clsid);
  if (locator && locator.As<ILocator>()) return locator;
  throw StatusError{
      manager.SetError(kUnsupportedClass, kUnsupportedClassMessage, ILocatorManager::kIid)};
}

// The metadata of a table or its name; null when they name no locator.
ComPtr<IPropertySet> FindMetadata(IUnknown* table) {
  const auto store = QueryFor<IMetadata>(table);
  if (!store) return nullptr;
  ComPtr<IPropertySet> metadata;
  Check(store->GetMetadata(metadata.Out()));
  return RematchSection(metadata.Get()).Exists() ? metadata : nullptr;
}

}  // namespace

bool HasLocatorInMetadata(IUnknown* table) { return bool(FindMetadata(table)); }

ComPtr<ILocator> OpenLocatorOfMetadata(ITable* table, LocatorManager* manager,
                                       ComPtr<IPropertySet>* record) {
  const ComPtr<IPropertySet> metadata = FindMetadata(table);
  if (!metadata) return nullptr;
  const ComPtr<IPropertySet> properties = NewPropertySet();
  RematchSection(metadata.Get()).CopyTo(properties.Get());
  Check(DecryptSecrets(properties.Get()));
  const OnBehalfOf by(NamerOf(QueryFor<IDataset>(table).Get()));
  const ComPtr<IWorkspace> folder = OpenFolderOfLocator(table, properties.Get());
  ComPtr<ILocatorWorkspace> workspace;
  ComPtr<ILocatorWorkspaceName> workspace_name;
  BString path, owner, name;
  Check(manager->GetLocatorWorkspace(folder.Get(), workspace.Out()));
  Check(workspace->GetLocatorWorkspaceName(workspace_name.Out()));
  Check(workspace_name->GetPath(path.Out()));
  Check(properties->SetProperty(u"DefaultPath", Variant(path)));
  // A broker's would replace that of the broker which lies there.
  Check(properties->SetProperty(u"UseRemoteLocatorCache", Variant(0)));

  const String qualified_name = TakeText(properties.Get(), u"Name"),
               category = TakeText(properties.Get(), u"Category"),
               description = TakeText(properties.Get(), u"Description");
  // In a plain folder no locator has an owner.
  Check(workspace.As<ILocatorWorkspaceImpl>()->SplitName(qualified_name.c_str(), owner.Out(),
                                                         name.Out()));
  const ComPtr<ILocatorImpl> locator = MakeLocator(properties.Get(), *manager);
  AttachWorkspaceName(workspace.Get(), locator.Get());
  Check(locator->SetName(name.c_str()));
  Check(locator->SetCategory(category.c_str()));
  Check(locator.As<ILocator>()->SetDescription(description.c_str()));
  by.Check(locator->SetProperties(properties.Get()));
  *record = properties;
  return locator.As<ILocator>();
}

// ---- Records of an enterprise database ---------------------------------------------------------

bool HasLocatorInDatabase(ITableName* table) {
  ComPtr<IWorkspaceName> workspace_name;
  ComPtr<IWorkspace> workspace;
  BString name;
  Check(table->GetWorkspaceName(workspace_name.Out()));
  if (!workspace_name || Failed(OpenName(workspace_name.Get(), workspace.Out())) ||
      !HoldsLocatorRecords(workspace.Get())) {
    return false;
  }
  Check(table->GetName(name.Out()));
  const auto locators = MakeObject<DatabaseLocatorWorkspace>(workspace.Get());
  size_t count = 0;
  Try([&] { count = locators->ListAttached(name).size(); });
  return count == 1;
}

ComPtr<ILocator> OpenLocatorOfDatabase(ITable* table) {
  const auto dataset = QueryFor<IDataset>(table);
  ComPtr<IWorkspace> workspace;
  BString name;
  if (!dataset) return nullptr;
  Check(dataset->GetWorkspace(workspace.Out()));
  if (!HoldsLocatorRecords(workspace.Get())) return nullptr;
  Check(dataset->GetName(name.Out()));
  return MakeObject<DatabaseLocatorWorkspace>(workspace.Get())->OpenAttached(name);
}

}  // namespace Vrel
