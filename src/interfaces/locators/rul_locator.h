// Locators in an enterprise database: whose it is, and the database itself. Answered only by such a
// locator. Service locators answer E_NOTIMPL for the workspace and ignore the owner.
#ifndef INTERFACES_LOCATORS_RUL_LOCATOR_H_
#define INTERFACES_LOCATORS_RUL_LOCATOR_H_

#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_impl.h"
#include "platform/com/com.h"

namespace Vrel {

struct IWorkspace;

struct IRulLocator : ILocator {
  static constexpr GUID kIid = Uuid("BF00823E-71F7-11D3-9F5D-00C04F6BDF06");
  using Extends = ILocator;
  // A classic locator that lies elsewhere: E_UNEXPECTED.
  virtual HRESULT GetOwnerName(BSTR* out) = 0;
};

struct IRulLocatorImpl : ILocatorImpl {
  static constexpr GUID kIid = Uuid("C229A286-71F4-11D3-9F5D-00C04F6BDF06");
  using Extends = ILocatorImpl;
  virtual HRESULT GetDatabaseWorkspace(IWorkspace** out) = 0;  // may be null
  virtual HRESULT SetDatabaseWorkspace(IWorkspace* workspace) = 0;
  virtual HRESULT SetOwnerName(const char16_t* owner) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_RUL_LOCATOR_H_
