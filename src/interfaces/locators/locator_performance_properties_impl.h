// Settings of one locator object: how many threads it takes for a batch, and how it opens its
// index. A null out-pointer gives E_INVALIDARG here.
#ifndef INTERFACES_LOCATORS_LOCATOR_PERFORMANCE_PROPERTIES_IMPL_H_
#define INTERFACES_LOCATORS_LOCATOR_PERFORMANCE_PROPERTIES_IMPL_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ILocatorPerformancePropertiesImpl : IUnknown {
  static constexpr GUID kIid = Uuid("384B8E46-8E79-42C0-9EBD-FAEBFC7F0FD4");
  virtual HRESULT GetUseMultithreading(VARIANT_BOOL* out) = 0;  // true at the start
  virtual HRESULT SetUseMultithreading(VARIANT_BOOL use) = 0;
  // Below 0 means "not set"; the getters then answer S_FALSE.
  virtual HRESULT GetNumThreads(int32_t* out) = 0;
  virtual HRESULT SetNumThreads(int32_t threads) = 0;
  virtual HRESULT GetBatchPresortCacheSize(int32_t* out) = 0;
  virtual HRESULT SetBatchPresortCacheSize(int32_t size) = 0;
  // Both are false at the start. `share` opens the index through the process-wide cache and,
  // without `skip`, prepares suggestions on opening.
  virtual HRESULT SetShareDataManagers(VARIANT_BOOL share) = 0;
  virtual HRESULT SetSkipSuggestionSetup(VARIANT_BOOL skip) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_PERFORMANCE_PROPERTIES_IMPL_H_
