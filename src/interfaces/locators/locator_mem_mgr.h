// How much memory one locator takes for its index.
#ifndef INTERFACES_LOCATORS_LOCATOR_MEM_MGR_H_
#define INTERFACES_LOCATORS_LOCATOR_MEM_MGR_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ILocatorMemMgr : IUnknown {
  static constexpr GUID kIid = Uuid("F6AFF634-230E-4895-B48B-7D9E5330759D");
  virtual HRESULT SetMaxIndexCacheMemoryKB(int32_t kilobytes) = 0;
  virtual HRESULT GetIndexSizeKB(int32_t* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_MEM_MGR_H_
