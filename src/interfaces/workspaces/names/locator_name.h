// A stored locator or locator style without opening it. The object is an IName too, which opens it.
#ifndef INTERFACES_WORKSPACES_NAMES_LOCATOR_NAME_H_
#define INTERFACES_WORKSPACES_NAMES_LOCATOR_NAME_H_

#include "platform/com/com.h"

namespace Vrel {

struct ILocatorWorkspaceName;

inline constexpr GUID kLocatorNameClass = Uuid("C24FFE64-88BE-11D3-9F66-00C04F6BDF06");
struct ILocatorName : IUnknown {
  static constexpr GUID kIid = Uuid("837A9CF2-88C9-11D3-9F66-00C04F6BDF06");
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT SetName(const char16_t* name) = 0;
  virtual HRESULT GetDescription(BSTR* out) = 0;
  virtual HRESULT SetDescription(const char16_t* text) = 0;
  virtual HRESULT GetCategory(BSTR* out) = 0;
  virtual HRESULT SetCategory(const char16_t* category) = 0;
  virtual HRESULT GetStyleFlag(VARIANT_BOOL* is_style) = 0;
  virtual HRESULT SetStyleFlag(VARIANT_BOOL is_style) = 0;
  virtual HRESULT GetWorkspaceName(ILocatorWorkspaceName** out) = 0;  // may be null
  virtual HRESULT SetWorkspaceName(ILocatorWorkspaceName* name) = 0;  // may be null
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_NAMES_LOCATOR_NAME_H_
