#include "module/workspaces/workspaces.h"

#include "interfaces/locators/rul_locator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/folder/local_locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/class_extensions.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/server_connection.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"

namespace Vrel {

// ---- Workspaces --------------------------------------------------------------------------------

bool HoldsLocatorRecords(IWorkspace* workspace) {
  int32_t type = kFolderWorkspace;
  return workspace && Succeeded(workspace->GetType(&type)) && type == kEnterpriseDatabase &&
         !QueryFor<INoLocators>(workspace);
}

GUID GetFactoryClass(IWorkspaceName* name) {
  GUID clsid;
  ComPtr<IClassIdentifier> factory;
  if (name && Succeeded(name->GetFactoryClass(factory.Out())) && factory) factory->Get(&clsid);
  return clsid;
}

GUID GetFactoryClass(IWorkspace* workspace) {
  ComPtr<IWorkspaceName> name;
  if (workspace) workspace->GetWorkspaceName(name.Out());
  return GetFactoryClass(name.Get());
}

int32_t GetWorkspaceKind(ILocatorName* name) {
  ComPtr<ILocatorWorkspaceName> workspace;
  int32_t kind = ILocatorWorkspaceName::kNothing;
  Check(name->GetWorkspaceName(workspace.Out()));
  if (workspace) Check(workspace->GetKind(&kind));
  return kind;
}

bool IsPersonalGeodatabaseWorkspace(ILocatorName* name) {
  ComPtr<ILocatorWorkspaceName> locators;
  ComPtr<IWorkspaceName> workspace;
  return name && Succeeded(name->GetWorkspaceName(locators.Out())) && locators &&
         Succeeded(locators->GetWorkspaceName(workspace.Out())) &&
         GetFactoryClass(workspace.Get()) == kPersonalWorkspaceFactoryClass;
}

bool IsInPersonalGeodatabase(IUnknown* table) {
  const ComPtr<IDataset> dataset = QueryFor<IDataset>(table);
  ComPtr<IWorkspace> workspace;
  return dataset && Succeeded(dataset->GetWorkspace(workspace.Out())) &&
         GetFactoryClass(workspace.Get()) == kPersonalWorkspaceFactoryClass;
}

namespace {

// How a workspace reaches its server; null for one without.
ComPtr<IPropertySet> ServerProperties(IUnknown* workspace) {
  ComPtr<ILocatorWorkspaceName> name;
  ComPtr<IServerConnection> server;
  ComPtr<IPropertySet> properties;
  const auto locators = QueryFor<ILocatorWorkspace>(workspace);
  if (locators) locators->GetLocatorWorkspaceName(name.Out());
  const auto with_server = name.As<ILocatorWorkspaceName2>();
  if (with_server) with_server->GetServerConnection(server.Out());
  if (server) server->GetProperties(properties.Out());
  return properties;
}

}  // namespace

bool IsSameLocatorWorkspace(IUnknown* a, IUnknown* b) {
  if (IsSameObject(a, b)) return a != nullptr;
  if (auto database_b = QueryFor<IDatabaseLocatorWorkspace>(b)) {
    auto database_a = QueryFor<IDatabaseLocatorWorkspace>(a);
    ComPtr<IWorkspace> workspace_a, workspace_b;
    return database_a && Succeeded(database_a->GetDatabaseWorkspace(workspace_a.Out())) &&
           Succeeded(database_b->GetDatabaseWorkspace(workspace_b.Out())) &&
           IsSameObject(workspace_a.Get(), workspace_b.Get());
  }
  auto folder_a = QueryFor<ILocalLocatorWorkspace>(a);
  auto folder_b = QueryFor<ILocalLocatorWorkspace>(b);
  BString path_a, path_b;
  if (!folder_a || !folder_b || Failed(folder_a->GetFolderPath(path_a.Out())) ||
      Failed(folder_b->GetFolderPath(path_b.Out()))) {
    const ComPtr<IPropertySet> server_a = ServerProperties(a), server_b = ServerProperties(b);
    return server_a && server_b && SameContent(server_a.Get(), server_b.Get());
  }
  if (path_a == path_b) return true;
  String place_a, place_b;  // a folder has many paths
  return GetFileIdentity(path_a, &place_a) && GetFileIdentity(path_b, &place_b) &&
         place_a == place_b;
}

HRESULT CreateNameObject(IUnknown* table, String* path) {
  path->clear();
  return Guard([&] {
    const auto dataset = QueryFor<IDataset>(table);
    ComPtr<IWorkspace> workspace;
    if (!dataset) return E_NOINTERFACE;
    Check(dataset->GetWorkspace(workspace.Out()));
    if (!workspace) return E_INVALIDARG;  // null would mean the default folders
    if (HoldsLocatorRecords(workspace.Get())) return S_OK;
    const auto manager = CreateObject<ILocatorManager>(kLocatorManagerClass);
    ComPtr<ILocatorWorkspace> locators;
    ComPtr<ILocatorWorkspaceName> name;
    BString text;
    if (!manager) return E_NOINTERFACE;
    Check(manager->GetLocatorWorkspace(workspace.Get(), locators.Out()));
    if (locators) Check(locators->GetLocatorWorkspaceName(name.Out()));
    if (!name) return E_INVALIDARG;
    Check(name->GetPath(text.Out()));
    *path = text.Str();
    return S_OK;
  });
}

// ---- Editing -----------------------------------------------------------------------------------

namespace {

bool NeedsEditSession(IUnknown* table) {
  VARIANT_BOOL answer = VARIANT_FALSE;
  auto need = QueryFor<INeedsEditSession>(table);
  if (need && Succeeded(need->NeedsSession(&answer)) && answer) return true;
  auto direct = QueryFor<IDirectEditing>(table);
  return direct && Succeeded(direct->CanEditDirectly(&answer)) && !answer;
}

}  // namespace

HRESULT StartEditSession(IUnknown* table, IEditSession** out) {
  return GuardOut(out, [&] {
    const auto dataset = QueryFor<IDataset>(table);
    if (!dataset || !NeedsEditSession(table)) return S_OK;
    ComPtr<IWorkspace> workspace;
    Check(dataset->GetWorkspace(workspace.Out()));
    const auto session = workspace.As<IEditSession>();
    VARIANT_BOOL is_editing = VARIANT_FALSE;
    if (session) Check(session->IsEditing(&is_editing));
    if (!session || is_editing) return S_OK;
    Check(session->StartEditing(VARIANT_TRUE));
    const HRESULT hr = session->StartOperation();
    if (Failed(hr)) session->StopEditing(VARIANT_FALSE);
    return Failed(hr) ? hr : session.CopyTo(out);
  });
}

HRESULT EditTable(IUnknown* table, const std::function<HRESULT()>& write) {
  ComPtr<IEditSession> session;
  if (HRESULT hr = StartEditSession(table, session.Out()); Failed(hr)) return hr;
  HRESULT hr = Guard(write);
  if (!session) return hr;
  if (const HRESULT stopped = Failed(hr) ? session->AbortOperation() : session->StopOperation();
      Succeeded(hr) && Failed(stopped)) {
    hr = stopped;
  }
  const HRESULT stopped = session->StopEditing(Failed(hr) ? VARIANT_FALSE : VARIANT_TRUE);
  return Succeeded(hr) && Failed(stopped) ? stopped : hr;
}

HRESULT CheckWorkspaceEditState(IUnknown* locator) {
  return Guard([&] {
    const auto database_locator = QueryFor<IRulLocatorImpl>(locator);
    if (!database_locator) return E_NOINTERFACE;
    ComPtr<IWorkspace> workspace, current;
    Check(database_locator->GetDatabaseWorkspace(workspace.Out()));
    if (!workspace) return E_INVALIDARG;
    const auto states = CreateObject<IWorkspaceStates>(kEnterpriseWorkspaceFactoryClass);
    if (!states) return E_NOINTERFACE;
    ComPtr<IEnumWorkspaceState> entries;
    Check(states->Enumerate(entries.Out()));
    if (!entries) return E_FAIL;

    for (ComPtr<IWorkspaceState> entry; IsThere(entries->Next(entry.Out())) && entry;) {
      ComPtr<IWorkspace> its_workspace;
      int32_t state = 0;
      Check(entry->GetWorkspace(its_workspace.Out()));
      if (!IsSameObject(its_workspace.Get(), workspace.Get())) continue;
      Check(entry->GetState(&state));
      if (state == 0) {
        current = workspace;
        continue;
      }
      // It may have changed meanwhile.
      Check(states->FindEntry(workspace.Get(), entry.Out()));
      if (!entry) return E_FAIL;
      Check(entry->GetState(&state));
      if (state == 1) return kWorkspaceIsClosed;
      if (state == 2) Check(states->Act(entry.Get()));
    }
    return database_locator->SetDatabaseWorkspace(current.Get());
  });
}

}  // namespace Vrel
