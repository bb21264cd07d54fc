// The performance settings that every locator class carries.
//
//   class CLocator : public ComObject<ILocator, CLocatorPerformancePropertiesImplMixin> { … };
#ifndef MODULE_UTIL_PERFORMANCE_PROPERTIES_H_
#define MODULE_UTIL_PERFORMANCE_PROPERTIES_H_

#include "interfaces/locators/locator_performance_properties_impl.h"

// Holds the performance settings as protected members, so that a derived locator reads them
// directly while callers go through the interface. The accessors are final: a locator cannot
// replace them.
class CLocatorPerformancePropertiesImplMixin : public ILocatorPerformancePropertiesImpl {
 public:
  HRESULT GetUseMultithreading(VARIANT_BOOL* out) final;
  HRESULT SetUseMultithreading(VARIANT_BOOL use) final;
  HRESULT GetNumThreads(int32_t* out) final;
  HRESULT SetNumThreads(int32_t threads) final;
  HRESULT GetBatchPresortCacheSize(int32_t* out) final;
  HRESULT SetBatchPresortCacheSize(int32_t size) final;
  HRESULT SetShareDataManagers(VARIANT_BOOL share) final;
  HRESULT SetSkipSuggestionSetup(VARIANT_BOOL skip) final;

 protected:
  // Protected, so that outside code cannot delete a locator through a pointer to this class.
  ~CLocatorPerformancePropertiesImplMixin() = default;

  bool use_multithreading_ = true;
  int32_t num_threads_ = -1;               // below 0: not set
  int32_t batch_presort_cache_size_ = -1;  // the same
  // This setting and the next have only a setter declared here.
  bool share_data_managers_ = false;
  bool skip_suggestion_setup_ = false;
};

#endif  // MODULE_UTIL_PERFORMANCE_PROPERTIES_H_
