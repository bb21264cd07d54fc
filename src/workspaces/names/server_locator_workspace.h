// The locators of a geocoding server, as far as they can be named. How such a server is asked is
// the host's business: it opens the names with classes of its own.
#ifndef WORKSPACES_NAMES_SERVER_LOCATOR_WORKSPACE_H_
#define WORKSPACES_NAMES_SERVER_LOCATOR_WORKSPACE_H_

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "module/com/unknown.h"
#include "platform/data/server_connection.h"

namespace Vrel {

class ServerLocatorWorkspace
    : public WithFaces<Unknown, ILocatorWorkspace3, IServerLocators, IServerWorkspace> {
 public:
  explicit ServerLocatorWorkspace(IUnknown* outer = nullptr) : WithFaces(outer) {}

  HRESULT SetConnection(IServerConnection* connection) override;
  HRESULT GetServer(IServerConnection** out) override;

  HRESULT GetLocatorWorkspaceName(ILocatorWorkspaceName** out) override;
  HRESULT GetLocatorName(const char16_t* name, ILocatorName** out) override;

  HRESULT GetLocatorNames(int32_t, const char16_t*, IEnumLocatorName**) override {
    return E_NOTIMPL;
  }
  HRESULT GetLocators(int32_t, const char16_t*, IEnumLocator**) override { return E_NOTIMPL; }
  HRESULT GetLocator(const char16_t*, ILocator**) override { return E_NOTIMPL; }
  HRESULT GetLocatorStyle(const char16_t*, ILocatorStyle**) override { return E_NOTIMPL; }
  HRESULT AddLocator(const char16_t*, ILocator*, const char16_t*, ITrackCancel*,
                     ILocator**) override {
    return E_NOTIMPL;
  }
  HRESULT AddLocatorStyle(const char16_t*, ILocatorStyle*) override { return E_NOTIMPL; }
  HRESULT SaveLocator(ILocator*) override { return E_NOTIMPL; }
  HRESULT DeleteLocator(const char16_t*) override { return E_NOTIMPL; }
  HRESULT RenameLocator(const char16_t*, const char16_t*) override { return E_NOTIMPL; }
  HRESULT CopyLocator(const char16_t*, const char16_t*) override { return E_NOTIMPL; }
  HRESULT RebuildLocator(const char16_t*, ITrackCancel*) override { return E_NOTIMPL; }
  HRESULT AddLocatorWithSuggestions(const char16_t*, ILocator*, const char16_t*, ITrackCancel*,
                                    ILocator**) override {
    return E_NOTIMPL;
  }
  HRESULT HasCompleterFormat(const char16_t*, VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT StoreLocator(ILocator*, const char16_t*, IPropertySet*) override { return E_NOTIMPL; }
  HRESULT BuildSuggestions(const char16_t*) override { return E_NOTIMPL; }
  HRESULT RemoveSuggestions(const char16_t*) override { return E_NOTIMPL; }

 private:
  ComPtr<IServerConnection> connection_;
};

}  // namespace Vrel

#endif  // WORKSPACES_NAMES_SERVER_LOCATOR_WORKSPACE_H_
