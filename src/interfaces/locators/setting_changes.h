// Tells a composite locator whether the settings that it has handed to a participant still stand.
#ifndef INTERFACES_LOCATORS_SETTING_CHANGES_H_
#define INTERFACES_LOCATORS_SETTING_CHANGES_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ISettingChanges : IUnknown {
  static constexpr GUID kIid = Uuid("7C1E0F6B-52C5-4C0A-9D0F-8B1B6C7E3A25");
  // Another number after each change of a setting. 0 while somebody could change one unseen.
  virtual uint64_t CountSettingChanges() = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_SETTING_CHANGES_H_
