// Where locators live: a folder, a database or a geocoding server. Setting one of the three clears
// the others. The object is an IName too, which opens the workspace.
#ifndef INTERFACES_WORKSPACES_NAMES_LOCATOR_WORKSPACE_NAME_H_
#define INTERFACES_WORKSPACES_NAMES_LOCATOR_WORKSPACE_NAME_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IServerConnection;
struct IWorkspaceName;

inline constexpr GUID kLocatorWorkspaceNameClass = Uuid("9685CAF0-BF13-4283-B388-A5730352C778");
struct ILocatorWorkspaceName : IUnknown {
  static constexpr GUID kIid = Uuid("FC747401-39C0-4842-8635-6DB6F96717E5");
  // Not the types of an IWorkspaceName.
  enum Kind : int32_t {
    kNothing = 0,
    kFolder = 1,
    kEnterpriseDatabase = 2,
    kOther = 3,  // comes with E_FAIL
    kServer = 4,
    kLocalGeodatabase = 5,
  };
  virtual HRESULT GetPath(BSTR* out) = 0;
  virtual HRESULT SetPath(const char16_t* path) = 0;  // null gives E_INVALIDARG
  virtual HRESULT GetWorkspaceName(IWorkspaceName** out) = 0;
  virtual HRESULT SetWorkspaceName(IWorkspaceName* name) = 0;  // null gives E_POINTER
  virtual HRESULT GetKind(int32_t* out) = 0;                   // a Kind
};

struct ILocatorWorkspaceName2 : ILocatorWorkspaceName {
  static constexpr GUID kIid = Uuid("F47BB961-8885-4CDC-9C85-00BE5DD6D903");
  using Extends = ILocatorWorkspaceName;
  virtual HRESULT GetServerConnection(IServerConnection** out) = 0;  // none: E_UNEXPECTED
  virtual HRESULT SetServerConnection(IServerConnection* connection) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_NAMES_LOCATOR_WORKSPACE_NAME_H_
