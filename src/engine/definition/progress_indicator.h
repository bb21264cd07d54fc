// Shows the progress of long work of the engine, which counts records in 64 bits, on a host's bar.
//
//   ComPtr<IProgressIndicator> progress;
//   if (HRESULT hr = LE::ProgressIndicator::Create(tracker, progress.Out()); Failed(hr)) return hr;
//   HRESULT hr = builder->BuildIndex(definition, storage, folder, progress.Get());
//
// While it exists the tracker has no bar, so that nothing else moves the bar.
#ifndef ENGINE_DEFINITION_PROGRESS_INDICATOR_H_
#define ENGINE_DEFINITION_PROGRESS_INDICATOR_H_

#include "interfaces/engine/definition/progress_indicator.h"
#include "platform/com/com_object.h"
#include "platform/progress/progress.h"

namespace Vrel {

namespace LE {

class ProgressIndicator final : public ComObject<IProgressIndicator> {
 public:
  // Without a tracker nobody sees the progress and nobody can cancel.
  static HRESULT Create(ITrackCancel* tracker, IProgressIndicator** out);

  explicit ProgressIndicator(ITrackCancel* tracker);
  ~ProgressIndicator() override;

  // The bar runs from 0 to 2147483647 whatever the range is, and steps begin at the minimum. E_FAIL
  // unless `step` is smaller than the range.
  HRESULT SetRange(int64_t minimum, int64_t maximum, int64_t step) override;
  HRESULT SetPosition(int64_t position) override;  // the nearest one within the range
  HRESULT Step(int64_t delta) override;
  HRESULT SetMessage(const char16_t* text) override;
  HRESULT Continue(VARIANT_BOOL* out) override;

 private:
  const ComPtr<ITrackCancel> tracker_;
  ComPtr<IUnknown> progressor_;  // given back to the tracker
  ComPtr<IStepProgressor> bar_;
  int64_t position_ = 0;
  int64_t minimum_ = 0;
  int64_t maximum_ = 0;
  double scale_ = 1;  // bar units per unit of the range
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_PROGRESS_INDICATOR_H_
