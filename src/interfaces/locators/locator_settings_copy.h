// Copies the settings that are stored with a locator while other threads use it.
#ifndef INTERFACES_LOCATORS_LOCATOR_SETTINGS_COPY_H_
#define INTERFACES_LOCATORS_LOCATOR_SETTINGS_COPY_H_

#include "platform/com/com.h"

namespace Vrel {

struct IPropertySet;

// Implemented by locators whose ILocatorImpl::GetProperties hands out the set that they work with.
struct ILocatorSettingsCopy : IUnknown {
  static constexpr GUID kIid = Uuid("2F6D91B4-7A0C-4E53-9C18-D4B06A85E7F2");
  virtual HRESULT CopySettings(IPropertySet** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_SETTINGS_COPY_H_
