// Where a locator is stored.
#ifndef INTERFACES_LOCATORS_LOCATOR_DATASET_H_
#define INTERFACES_LOCATORS_LOCATOR_DATASET_H_

#include "platform/com/com.h"

namespace Vrel {

struct ILocatorName;
struct ILocatorWorkspace;
struct ILocatorWorkspaceName;

struct ILocatorDataset : IUnknown {
  static constexpr GUID kIid = Uuid("FDADFAE4-939D-11D3-9F6B-00C04F6BDF06");
  virtual HRESULT GetLocatorName(ILocatorName** out) = 0;  // a new one
  // Opens it. The locator was never told its workspace's name: E_UNEXPECTED.
  virtual HRESULT GetLocatorWorkspace(ILocatorWorkspace** out) = 0;
};

struct ILocatorDatasetImpl : IUnknown {
  static constexpr GUID kIid = Uuid("D8323FBD-789E-43FB-BB8D-0E0FFA4C1F4C");
  // Call it first: ILocatorImpl::SetProperties needs the name. Null gives E_INVALIDARG.
  virtual HRESULT SetLocatorWorkspaceName(ILocatorWorkspaceName* name) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_DATASET_H_
