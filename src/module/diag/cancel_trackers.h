// The library's own trackers, for work that it starts itself, and what holds a host's tracker
// during a batch.
//
//   auto stop = MakeObject<CEventCancellationTracker>();       // one for all threads of a batch
//   CThread::Start([=] { return Work(stop.Get()); }, &worker);
//   …
//   stop->Cancel();                                            // every thread that asks it ends
//
//   const TrackCancelHelper progress(tracker, table, where);
#ifndef MODULE_DIAG_CANCEL_TRACKERS_H_
#define MODULE_DIAG_CANCEL_TRACKERS_H_

#include "platform/com/com_object.h"
#include "platform/data/tables.h"
#include "platform/progress/progress.h"
#include "platform/system/waits.h"

namespace Vrel {

// Stops whoever asks it, from any thread, once its event is set. It has no progress object.
class CEventCancellationTracker final : public ComObject<ITrackCancel> {
 public:
  HRESULT put_Progressor(IUnknown*) override { return E_NOTIMPL; }
  HRESULT get_Progressor(IUnknown** out) override;
  HRESULT Cancel() override;
  HRESULT Reset() override;
  HRESULT Continue(VARIANT_BOOL* go_on) override;

 private:
  HmEvent event_{/*manual_reset=*/true};
};

// A tracker for a bare progress object: it never stops anybody, and each Continue is one step of
// the bar. Without a progress object Continue is E_UNEXPECTED.
class TrackCancelStub final : public ComObject<ITrackCancel> {
 public:
  // An object without IStepProgressor detaches the old one, with S_OK.
  HRESULT put_Progressor(IUnknown* progressor) override;
  HRESULT get_Progressor(IUnknown** out) override;
  HRESULT Cancel() override { return E_NOTIMPL; }
  HRESULT Reset() override { return E_NOTIMPL; }
  HRESULT Continue(VARIANT_BOOL* go_on) override;

 private:
  ComPtr<IStepProgressor> progressor_;
};

// The bar of a host's tracker; empty without one.
ComPtr<IStepProgressor> ProgressorOf(ITrackCancel* tracker);

// Shows the bar of a host's tracker during a batch, with the number of rows that the condition selects
// (null: all) as its range, and closes the report of the rows at its end. The bar is hidden when they cannot
// be counted, and left alone without a table. The tracker may be missing, too.
class [[nodiscard]] TrackCancelHelper {
 public:
  TrackCancelHelper(ITrackCancel* tracker, ITable* table, const char16_t* where);
  ~TrackCancelHelper();
  TrackCancelHelper(const TrackCancelHelper&) = delete;
  TrackCancelHelper& operator=(const TrackCancelHelper&) = delete;

 private:
  const ComPtr<IBatchEvents> events_;
};

// Keeps an output table in its load mode, when it has one, while a batch writes to it.
class [[nodiscard]] OutputSwitchGuard {
 public:
  explicit OutputSwitchGuard(IUnknown* output);  // null allowed
  ~OutputSwitchGuard();
  OutputSwitchGuard(const OutputSwitchGuard&) = delete;
  OutputSwitchGuard& operator=(const OutputSwitchGuard&) = delete;

 private:
  const ComPtr<ILoadMode> output_;
};

}  // namespace Vrel

#endif  // MODULE_DIAG_CANCEL_TRACKERS_H_
