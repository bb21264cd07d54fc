#include "platform/other/timing_service.h"

#include <array>
#include <atomic>
#include <bit>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/com_object.h"
#include "platform/system/clock.h"

namespace Vrel {

namespace {

// The starts of all measurements. They never move, so a time is read without a lock while others
// are added: block k holds 64 * 2^k of them.
class CTimingService final : public ComObject<ITimingService> {
 public:
  HRESULT Start(int32_t* measurement) override {
    if (!measurement) return E_POINTER;
    *measurement = -1;
    return Guard([&] {
      std::lock_guard guard(lock_);
      int32_t number = count_;
      if (!free_.empty()) {
        number = free_.back();
        free_.pop_back();
      } else {
        AddPlace();
      }
      Find(number)->store(QueryPerformanceCounter(), std::memory_order_relaxed);
      *measurement = number;
    });
  }
  HRESULT Restart(int32_t measurement, double* milliseconds) override {
    return Read(measurement, QueryPerformanceCounter(), milliseconds);
  }
  HRESULT Elapsed(int32_t measurement, double* milliseconds) override {
    if (!milliseconds) return E_POINTER;
    *milliseconds = 0;
    const std::atomic<int64_t>* start = Find(measurement);
    const int64_t since = start ? start->load(std::memory_order_relaxed) : kStopped;
    if (since == kStopped) return E_INVALIDARG;
    *milliseconds = Milliseconds(QueryPerformanceCounter() - since);
    return S_OK;
  }
  HRESULT Stop(int32_t measurement, double* milliseconds) override {
    if (HRESULT hr = Read(measurement, kStopped, milliseconds); Failed(hr)) return hr;
    std::lock_guard guard(lock_);
    free_.push_back(measurement);  // has room for every measurement
    return S_OK;
  }

 private:
  static constexpr int64_t kStopped = -1;
  static constexpr uint32_t kFirstBlock = 64;
  using Place = std::atomic<int64_t>;

  static double Milliseconds(int64_t counts) { return counts * (1000.0 / kPerformanceFrequency); }

  // Null for a number that was never given.
  Place* Find(int32_t measurement) const {
    if (measurement < 0) return nullptr;
    const uint32_t from_first = measurement + kFirstBlock;
    const int block = std::bit_width(from_first / kFirstBlock) - 1;
    Place* places = blocks_[block].load(std::memory_order_acquire);
    return places ? &places[from_first - (kFirstBlock << block)] : nullptr;
  }
  void AddPlace() {
    const uint32_t from_first = count_ + kFirstBlock;
    if (std::has_single_bit(from_first)) {
      auto places = std::make_unique<Place[]>(from_first);
      for (uint32_t i = 0; i < from_first; ++i) places[i].store(kStopped);
      free_.reserve(count_ + from_first);
      const int block = std::bit_width(from_first / kFirstBlock) - 1;
      owned_[block] = std::move(places);
      blocks_[block].store(owned_[block].get(), std::memory_order_release);
    }
    ++count_;
  }
  // The time so far, and the start of the next one.
  HRESULT Read(int32_t measurement, int64_t next, double* milliseconds) {
    if (milliseconds) *milliseconds = 0;
    Place* start = Find(measurement);
    int64_t since = start ? start->load(std::memory_order_relaxed) : kStopped;
    do {
      if (since == kStopped) return E_INVALIDARG;
    } while (!start->compare_exchange_weak(since, next, std::memory_order_relaxed));
    if (milliseconds) *milliseconds = Milliseconds(QueryPerformanceCounter() - since);
    return S_OK;
  }

  std::array<std::atomic<Place*>, 26> blocks_{};
  std::array<std::unique_ptr<Place[]>, 26> owned_;
  std::mutex lock_;  // guards the two below and the making of blocks
  int32_t count_ = 0;
  std::vector<int32_t> free_;
};

}  // namespace

static const ClassRows class_rows = {{kTimingServiceClass, CreateComponent<CTimingService>}};

}  // namespace Vrel
