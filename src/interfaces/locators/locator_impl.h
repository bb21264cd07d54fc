// What a workspace sets on a locator that it opens, in this order: ILocatorDatasetImpl::
// SetLocatorWorkspaceName, SetName, SetCategory, ILocator::SetDescription, SetProperties.
#ifndef INTERFACES_LOCATORS_LOCATOR_IMPL_H_
#define INTERFACES_LOCATORS_LOCATOR_IMPL_H_

#include "platform/com/com.h"

namespace Vrel {

struct IPropertySet;

struct ILocatorImpl : IUnknown {
  static constexpr GUID kIid = Uuid("CFF73580-6C73-11D3-9F5C-00C04F6BDF06");
  virtual HRESULT SetName(const char16_t* name) = 0;  // null gives E_POINTER
  virtual HRESULT SetCategory(const char16_t* category) = 0;
  // Some locators hand out their own set, others a new one: to change a property, change the set
  // and give it back through SetProperties.
  virtual HRESULT GetProperties(IPropertySet** out) = 0;
  // Keeps a copy and drops everything that was opened before. May be called again.
  virtual HRESULT SetProperties(IPropertySet* properties) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_IMPL_H_
