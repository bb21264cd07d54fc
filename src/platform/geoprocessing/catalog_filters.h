// What a host's file dialog shows: objects without members, which the host knows by their class.
//
//   ComPtr<IUnknown> filter = CreateObject<IUnknown>(kLocatorFilterClass);
//   filter.As<IPersist>()->GetClassID(&clsid);                               // kLocatorFilterClass
//
// All but the first are named by programmatic identifiers in stored locators and styles.
#ifndef PLATFORM_GEOPROCESSING_CATALOG_FILTERS_H_
#define PLATFORM_GEOPROCESSING_CATALOG_FILTERS_H_

#include "platform/com/com.h"

namespace Vrel {

inline constexpr GUID kLocatorFilterClass = Uuid("7504221A-4E77-11D3-9F52-00C04F6BDF06");
// "vrelMorvex.GxFilterTables" and so on.
inline constexpr GUID kTableFilterClass = Uuid("1E75FB5B-56B8-4A15-92C9-6D252DB7005F");
inline constexpr GUID kFeatureClassFilterClass = Uuid("3C7FCA3E-7796-4E19-8255-4BF6777CEB27");
inline constexpr GUID kShapefileFilterClass = Uuid("C3E7851C-D809-44C4-949D-BE63309E630E");
inline constexpr GUID kCoverageFilterClass = Uuid("8EC6D935-8262-4273-93F1-634568D68AD9");
inline constexpr GUID kCadFilterClass = Uuid("28F62080-2830-4A03-9131-9ED15EE91589");

}  // namespace Vrel

#endif  // PLATFORM_GEOPROCESSING_CATALOG_FILTERS_H_
