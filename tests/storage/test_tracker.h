// The progress of a build that remembers what it was told, and cancels when asked often enough.
#ifndef TESTS_STORAGE_TEST_TRACKER_H_
#define TESTS_STORAGE_TEST_TRACKER_H_

#include <vector>

#include "interfaces/engine/definition/progress_indicator.h"
#include "platform/com/com_object.h"

namespace Vrel {

class Tracker : public ComObject<IProgressIndicator> {
 public:
  HRESULT SetMessage(const char16_t*) override { return S_OK; }
  HRESULT SetRange(int64_t, int64_t, int64_t) override { return S_OK; }
  HRESULT SetPosition(int64_t) override { return S_OK; }
  HRESULT Step(int64_t delta) override {
    steps.push_back(delta);
    return S_OK;
  }
  HRESULT Continue(VARIANT_BOOL* out) override {
    *out = ToVariantBool(++questions < cancel_at);
    return S_OK;
  }

  std::vector<int64_t> steps;
  int questions = 0, cancel_at = 1 << 30;
};

}  // namespace Vrel

#endif  // TESTS_STORAGE_TEST_TRACKER_H_
