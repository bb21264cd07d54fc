// A table of ready answers for a broker: here the first layer of a GeoPackage.
//
//   auto factory = CreateObject<IFeatureServiceFactory>(kFeatureServiceFactoryClass);
//   ComPtr<IWorkspace> service;
//   if (HRESULT hr = factory->OpenFromText(u"DATABASE=/data/fixes.gpkg", service.Out()); …
//   service.As<ITableStore>()->OpenTable(u"0", table.Out());
#ifndef PLATFORM_DATA_FEATURE_SERVICE_H_
#define PLATFORM_DATA_FEATURE_SERVICE_H_

#include "platform/data/workspace.h"

namespace Vrel {

inline constexpr GUID kFeatureServiceFactoryClass = Uuid("C81194E7-4DAA-418B-8C83-2942E65D2B8C");

struct IFeatureServiceFactory : IUnknown {
  static constexpr GUID kIid = Uuid("D29CD15F-3014-11D4-8141-00C04F686238");
  // All behind the first "=" is the path. Any text that does not begin with "DATABASE" fails.
  virtual HRESULT OpenFromText(const char16_t* text, IWorkspace** out) = 0;
};
// Another interface of the factory.
struct IServiceFactory : IUnknown {
  static constexpr GUID kIid = Uuid("A5E6E3FC-3A5C-42E4-B058-273F3BC57734");
};

// Marks the opened service. Its table "0" is the first layer; the others are opened by name.
struct IFeatureService : IUnknown {
  static constexpr GUID kIid = Uuid("B2759D56-E24D-43C3-B86F-BEA6BCCF9D52");
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_FEATURE_SERVICE_H_
