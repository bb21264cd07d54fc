// The tracker of index writers whose progress nobody follows.
#ifndef STORAGE_INDEX_FILES_TRACK_CANCEL_STUB_H_
#define STORAGE_INDEX_FILES_TRACK_CANCEL_STUB_H_

#include "interfaces/index/writers/track_cancel.h"

namespace Vrel {

class CTrackCancelStub final : public EngineObject<CTrackCancelI> {
 public:
  void ShowMessage(const char16_t*) override {}
  void SetRange(int64_t, int64_t) override {}
  void SetPosition(int64_t) override {}
  void Step(int64_t) override {}
  bool Continue() override { return true; }
};

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_TRACK_CANCEL_STUB_H_
