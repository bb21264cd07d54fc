// A host's side of long work: a tracker that stops it and a progress object that hears of it.
//
//   ComPtr<HostProgress> progress = MakeObject<HostProgress>([](const ProgressState& now) {
//     std::printf("\r%3.0f %%", 100 * now.Share());
//     if (now.is_report) std::printf(" %d matched\n", now.matched);
//   });
//   ComPtr<HostTracker> tracker = MakeObject<HostTracker>(progress->Identity());
//   geocoding->MatchTable(…, tracker.Get());            // tracker->Cancel() ends it, on any thread
//
// Both serve any thread. Make new ones for each batch.
#ifndef PLATFORM_PROGRESS_HOST_TRACKER_H_
#define PLATFORM_PROGRESS_HOST_TRACKER_H_

#include <atomic>
#include <functional>
#include <mutex>

#include "platform/com/com_object.h"
#include "platform/core/text.h"
#include "platform/progress/progress.h"

namespace Vrel {

struct ProgressState {
  String message;
  bool is_shown = false;
  // As they were given. They may not fit together for a moment: draw Share().
  int32_t minimum = 0;
  int32_t maximum = 0;
  int32_t position = 0;

  int32_t row_count = -1;  // -1 when the rows were not counted
  // Rows that are done.
  int32_t matched = 0;
  int32_t tied = 0;
  int32_t unmatched = 0;
  bool is_report = false;  // a number of rows has just been closed: the moment to print it

  // How much is done, from 0 to 1; 1 for an empty range. The rows count where their number is
  // known.
  double Share() const;
};

class HostProgress final : public ComObject<IStepProgressor, IBatchEvents> {
 public:
  // Called after each change, on the thread that made it, several threads at a time. May be empty.
  using Callback = std::function<void(const ProgressState&)>;
  explicit HostProgress(Callback callback) : callback_(std::move(callback)) {}
  ProgressState State() const;

  HRESULT PutMessage(const char16_t* text) override;
  HRESULT Show() override;
  HRESULT Hide() override;
  HRESULT Step() override;
  HRESULT PutMinimum(int32_t value) override;
  HRESULT PutMaximum(int32_t value) override;
  HRESULT PutStepValue(int32_t value) override;
  HRESULT PutPosition(int32_t value) override;

  HRESULT Begin(int32_t row_count) override;
  HRESULT OnEvent(int32_t code, const char16_t* text) override;
  HRESULT End() override;

 private:
  template <class Edit>
  HRESULT Change(Edit&& edit);

  const Callback callback_;
  mutable std::mutex lock_;
  ProgressState state_;
  int32_t step_ = 1;
  bool has_new_rows_ = false;  // since the last report
};

class HostTracker final : public ComObject<ITrackCancel, IBatchEvents> {
 public:
  // `progress` may be null. Its IBatchEvents hears of the rows, also while another progress object
  // or none is attached.
  explicit HostTracker(IUnknown* progress);

  HRESULT put_Progressor(IUnknown* progressor) override;
  HRESULT get_Progressor(IUnknown** progressor) override;
  HRESULT Cancel() override;
  HRESULT Reset() override;
  HRESULT Continue(VARIANT_BOOL* go_on) override;

  HRESULT Begin(int32_t row_count) override;
  HRESULT OnEvent(int32_t code, const char16_t* text) override;
  HRESULT End() override;

 private:
  std::atomic<bool> cancelled_{false};
  const ComPtr<IBatchEvents> events_;
  std::mutex lock_;
  ComPtr<IUnknown> progressor_;
};

}  // namespace Vrel

#endif  // PLATFORM_PROGRESS_HOST_TRACKER_H_
