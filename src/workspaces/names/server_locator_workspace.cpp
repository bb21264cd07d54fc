#include "workspaces/names/server_locator_workspace.h"

#include "workspaces/names/locator_name.h"
#include "workspaces/names/locator_workspace_name.h"

namespace Vrel {

HRESULT ServerLocatorWorkspace::SetConnection(IServerConnection* connection) {
  if (!connection) return E_INVALIDARG;
  connection_ = ComPtr(connection);
  return S_OK;
}

HRESULT ServerLocatorWorkspace::GetServer(IServerConnection** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return connection_ ? connection_.CopyTo(out) : E_UNEXPECTED;
}

HRESULT ServerLocatorWorkspace::GetLocatorWorkspaceName(ILocatorWorkspaceName** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!connection_) return E_UNEXPECTED;
  return Guard([&] {
    auto name = MakeObject<LocatorWorkspaceName>();
    Check(name->SetServerConnection(connection_.Get()));
    *out = name.Detach();
  });
}

HRESULT ServerLocatorWorkspace::GetLocatorName(const char16_t* name, ILocatorName** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!name) return E_INVALIDARG;
  return Guard([&] {
    auto made = MakeObject<LocatorName>();
    ComPtr<ILocatorWorkspaceName> workspace;
    Check(GetLocatorWorkspaceName(workspace.Out()));
    Check(made->SetName(name));
    Check(made->SetWorkspaceName(workspace.Get()));
    *out = made.Detach();
  });
}

}  // namespace Vrel
