// The entry point for hosts: finds locators wherever they are stored.
//
//   auto manager = CreateObject<ILocatorManager>(kLocatorManagerClass);
//   ComPtr<ILocatorWorkspace> folder;
//   HRESULT hr = manager->GetLocatorWorkspaceFromPath(u"/data/locators", folder.Out());
//
// One object per thread: every request of a thread for the class gives the same one.
#ifndef INTERFACES_WORKSPACES_MANAGER_LOCATOR_MANAGER_H_
#define INTERFACES_WORKSPACES_MANAGER_LOCATOR_MANAGER_H_

#include "platform/com/com.h"

namespace Vrel {

struct IAttachedLocator;
struct ILocatorWorkspace;
struct IServerConnection;
struct IWorkspace;

inline constexpr GUID kLocatorManagerClass = Uuid("E0F10B7A-EB7C-11D2-9F47-00C04F8ED1C4");
struct ILocatorManager : IUnknown {
  static constexpr GUID kIid = Uuid("E0F10B76-EB7C-11D2-9F47-00C04F8ED1C4");
  // Null means the default folders, here and in the next one.
  virtual HRESULT GetLocatorWorkspace(IWorkspace* workspace, ILocatorWorkspace** out) = 0;
  // No such folder: E_FAIL.
  virtual HRESULT GetLocatorWorkspaceFromPath(const char16_t* path, ILocatorWorkspace** out) = 0;
  // The locator with which a table or feature class was matched.
  virtual HRESULT HasLocatorAttached(IUnknown* table, VARIANT_BOOL* out) = 0;
  virtual HRESULT GetAttachedLocator(IUnknown* table, IAttachedLocator** out) = 0;
};

struct ILocatorManager2 : ILocatorManager {
  static constexpr GUID kIid = Uuid("08FC0263-7A3F-4F34-9FEA-975B9B5E16C8");
  using Extends = ILocatorManager;
  virtual HRESULT GetServerLocatorWorkspace(IServerConnection* server, ILocatorWorkspace** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_MANAGER_LOCATOR_MANAGER_H_
