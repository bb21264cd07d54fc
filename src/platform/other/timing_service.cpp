#include "platform/other/timing_service.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/com_object.h"
#include "platform/system/clock.h"

namespace Vrel {

namespace {

class CTimingService final : public ComObject<ITimingService> {
 public:
  HRESULT Start(int32_t* measurement) override {
    if (!measurement) return E_POINTER;
    *measurement = -1;
    return Guard([&] {
      std::lock_guard guard(lock_);
      auto start = std::ranges::find(starts_, kStopped);
      if (start == starts_.end()) start = starts_.insert(start, kStopped);
      *start = QueryPerformanceCounter();
      *measurement = static_cast<int32_t>(start - starts_.begin());
    });
  }
  HRESULT Restart(int32_t measurement, double* milliseconds) override {
    return Read(measurement, milliseconds, [](int64_t now) { return now; });
  }
  HRESULT Elapsed(int32_t measurement, double* milliseconds) override {
    return milliseconds ? Read(measurement, milliseconds, {}) : E_POINTER;
  }
  HRESULT Stop(int32_t measurement, double* milliseconds) override {
    return Read(measurement, milliseconds, [](int64_t) { return kStopped; });
  }

 private:
  static constexpr int64_t kStopped = -1;

  // `next` gives the new start for the time that it is now; null leaves the old one.
  HRESULT Read(int32_t measurement, double* milliseconds, int64_t (*next)(int64_t now)) {
    if (milliseconds) *milliseconds = 0;
    std::lock_guard guard(lock_);
    if (measurement < 0 || static_cast<size_t>(measurement) >= starts_.size()) return E_INVALIDARG;
    int64_t& start = starts_[measurement];
    if (start == kStopped) return E_INVALIDARG;
    const int64_t now = QueryPerformanceCounter();
    if (milliseconds) *milliseconds = (now - start) * (1000.0 / kPerformanceFrequency);
    if (next) start = next(now);
    return S_OK;
  }

  std::mutex lock_;
  std::vector<int64_t> starts_;  // by the numbers of the measurements
};

}  // namespace

static const ClassRows class_rows = {{kTimingServiceClass, CreateComponent<CTimingService>}};

}  // namespace Vrel
