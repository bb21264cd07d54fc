// Marks a locator that understands the address property "searchExtent": hosts and composites may
// send it.
#ifndef INTERFACES_LOCATORS_MAP_EXTENT_SUPPORT_H_
#define INTERFACES_LOCATORS_MAP_EXTENT_SUPPORT_H_

#include "platform/com/com.h"

namespace Vrel {

struct IMapExtentSupport : IUnknown {
  static constexpr GUID kIid = Uuid("6A1CCF96-72E4-4945-BD0F-9EE005CE7C1C");
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_MAP_EXTENT_SUPPORT_H_
