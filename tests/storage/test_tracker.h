// A tracker that remembers what it was told, and cancels when asked often enough.
#ifndef TESTS_STORAGE_TEST_TRACKER_H_
#define TESTS_STORAGE_TEST_TRACKER_H_

#include <vector>

#include "interfaces/index/writers/track_cancel.h"

namespace Vrel {

class Tracker final : public EngineObject<CTrackCancelI> {
 public:
  void ShowMessage(const char16_t*) override {}
  void SetRange(int64_t, int64_t) override {}
  void SetPosition(int64_t) override {}
  void Step(int64_t delta) override { steps.push_back(delta); }
  bool Continue() override { return ++questions < cancel_at; }

  std::vector<int64_t> steps;
  int questions = 0, cancel_at = 1 << 30;
};

}  // namespace Vrel

#endif  // TESTS_STORAGE_TEST_TRACKER_H_
