// The area that a locator covers, and a part of it as a new locator. `options` are not read.
// File-based locators tell the area once they are open, as after CheckLocatorValid.
#ifndef INTERFACES_LOCATORS_LOCATOR_EXTENT_INFO_H_
#define INTERFACES_LOCATORS_LOCATOR_EXTENT_INFO_H_

#include "platform/com/com.h"

namespace Vrel {

struct IEnvelope;
struct IGeometry;

struct ILocatorExtentInfo : IUnknown {
  static constexpr GUID kIid = Uuid("B218F8A5-3847-43FB-96B1-5F9A59E1715C");
  virtual HRESULT GetIndexExtent(IEnvelope** out) = 0;
  virtual HRESULT HasIndexData(IGeometry* area, VARIANT_BOOL* out) = 0;
};

struct ILocatorExtraction : IUnknown {
  static constexpr GUID kIid = Uuid("B2C32A9E-B26D-4EE2-A7B0-C370DE55E6C8");
  virtual HRESULT ExtractByArea(IEnvelope* area, IUnknown* options, const char16_t* folder) = 0;
};

struct ILocatorExtraction2 : ILocatorExtraction {
  static constexpr GUID kIid = Uuid("4F47196E-7605-4ADB-AC47-EBB54CBAA858");
  using Extends = ILocatorExtraction;
  virtual HRESULT ExtractByShape(IGeometry* area, IUnknown* options,
                                 const char16_t* folder) = 0;  // not possible: 0x80040219
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_EXTENT_INFO_H_
