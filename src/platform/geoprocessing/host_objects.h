// What only a host can supply. The layer has no class for either; callers do without.
#ifndef PLATFORM_GEOPROCESSING_HOST_OBJECTS_H_
#define PLATFORM_GEOPROCESSING_HOST_OBJECTS_H_

#include "platform/com/com.h"

namespace Vrel {

struct IPoint;  // platform/geometry/geometry.h

// Where an incomplete grid reference is to be sought, such as the middle of the host's map. A host
// registers the class.
inline constexpr GUID kDefaultPositionClass = Uuid("F6D46046-0452-4146-A51C-DD79F28C86C0");
struct IDefaultPosition : IUnknown {
  static constexpr GUID kIid = Uuid("FA0DB7C5-F781-4EFA-B688-33EAC4C5E202");
  virtual HRESULT GetPoint(IPoint** out) = 0;  // x longitude, y latitude, in degrees
};

// The host's window for a locator, of the class that the locator's property "UICLSID" names. It is
// made and handed out, never called.
struct ILocatorUserInterface : IUnknown {
  static constexpr GUID kIid = Uuid("E0F10B77-EB7C-11D2-9F47-00C04F8ED1C4");
};

}  // namespace Vrel

#endif  // PLATFORM_GEOPROCESSING_HOST_OBJECTS_H_
