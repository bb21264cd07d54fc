#include "classic/engine/rul_locator_lib.h"

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/values/properties.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

HRESULT RulLocatorLib::SetConnection(IWorkspace* workspace) {
  return Guard([&] { connection_.SetConnection(workspace); });
}

// Files have no users of their own.
HRESULT RulLocatorLib::ChangePrivileges(IPropertySet*, VARIANT_BOOL, const char16_t*) {
  return TellEngineError(LE_NOT_POSSIBLE);
}

HRESULT RulLocatorLib::GetPrivileges(IPropertySet* properties, int32_t* out) {
  return GuardOut(out, [&] {
    if (!HasLocatorIndex(properties)) return E_INVALIDARG;
    ComPtr<ILocatorManager> manager;
    ComPtr<ILocatorWorkspace> locators;
    ComPtr<ILocatorWorkspaceName> place;
    ComPtr<IDataset> table;
    const auto database = connection_.Workspace().As<IWorkspace>();
    if (!database) return E_UNEXPECTED;
    Check(CreateInstance(kLocatorManagerClass, manager.Out()));
    Check(manager->GetLocatorWorkspace(database.Get(), locators.Out()));
    Check(locators->GetLocatorWorkspaceName(place.Out()));
    Check(OpenLocatorWorkspaceItem(place.Get(), properties, table.Out()));
    const auto privileges = table.As<ISQLPrivilege>();
    return privileges ? privileges->GetPrivileges(out) : E_NOINTERFACE;
  });
}

}  // namespace Vrel
