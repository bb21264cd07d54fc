// The performance settings that every locator class carries.
//
//   class CLocator : public ComObject<ILocator, CLocatorPerformancePropertiesImplMixin> { … };
#ifndef MODULE_WORKSPACES_PERFORMANCE_PROPERTIES_H_
#define MODULE_WORKSPACES_PERFORMANCE_PROPERTIES_H_

#include <atomic>

#include "interfaces/locators/locator_performance_properties_impl.h"

namespace Vrel {

class CLocatorPerformancePropertiesImplMixin : public ILocatorPerformancePropertiesImpl {
 public:
  HRESULT GetUseMultithreading(VARIANT_BOOL* out) final {
    if (!out) return E_INVALIDARG;
    *out = ToVariantBool(use_multithreading_);
    return S_OK;
  }
  HRESULT SetUseMultithreading(VARIANT_BOOL use) final {
    return Store(use != 0, &use_multithreading_);
  }
  HRESULT GetNumThreads(int32_t* out) final { return GetCount(num_threads_, out); }
  HRESULT SetNumThreads(int32_t threads) final { return Store(threads, &num_threads_); }
  HRESULT GetBatchPresortCacheSize(int32_t* out) final {
    return GetCount(batch_presort_cache_size_, out);
  }
  HRESULT SetBatchPresortCacheSize(int32_t size) final {
    return Store(size, &batch_presort_cache_size_);
  }
  HRESULT SetShareDataManagers(VARIANT_BOOL share) final {
    return Store(share != 0, &share_data_managers_);
  }
  HRESULT SetSkipSuggestionSetup(VARIANT_BOOL skip) final {
    return Store(skip != 0, &skip_suggestion_setup_);
  }

 protected:
  ~CLocatorPerformancePropertiesImplMixin() = default;

  std::atomic<bool> use_multithreading_ = true;
  std::atomic<int32_t> num_threads_ = -1;               // below 0: not set
  std::atomic<int32_t> batch_presort_cache_size_ = -1;  // the same
  std::atomic<bool> share_data_managers_ = false;
  std::atomic<bool> skip_suggestion_setup_ = false;
  // To be called after each change, also of the locator's other settings.
  void CountSettingChange() { ++setting_changes_; }
  std::atomic<uint64_t> setting_changes_ = 1;

 private:
  template <class T>
  HRESULT Store(T value, std::atomic<T>* setting) {
    if (setting->exchange(value) != value) CountSettingChange();
    return S_OK;
  }
  static HRESULT GetCount(int32_t value, int32_t* out) {
    if (!out) return E_INVALIDARG;
    *out = value;
    return value < 0 ? S_FALSE : S_OK;
  }
};

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_PERFORMANCE_PROPERTIES_H_
