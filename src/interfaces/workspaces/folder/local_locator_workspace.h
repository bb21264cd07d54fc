// The kind of a locator workspace: a folder has the first interface, a database the second.
#ifndef INTERFACES_WORKSPACES_FOLDER_LOCAL_LOCATOR_WORKSPACE_H_
#define INTERFACES_WORKSPACES_FOLDER_LOCAL_LOCATOR_WORKSPACE_H_

#include "platform/com/com.h"

namespace Vrel {

struct IWorkspace;

struct ILocalLocatorWorkspace : IUnknown {
  static constexpr GUID kIid = Uuid("A922679E-16DD-4FA5-8B0E-AAFA5D8E2917");
  virtual HRESULT GetFolderPath(BSTR* out) = 0;
};

struct IDatabaseLocatorWorkspace : IUnknown {
  static constexpr GUID kIid = Uuid("4F30B220-8E22-11D3-9F69-00C04F6BDF06");
  virtual HRESULT GetDatabaseWorkspace(IWorkspace** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_FOLDER_LOCAL_LOCATOR_WORKSPACE_H_
