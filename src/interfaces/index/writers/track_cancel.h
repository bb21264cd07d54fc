// Progress and cancelling of an index build. (What a host hands in is ITrackCancel.)
//
//   tracker->SetRange(0, records);
//   for (…) {
//     if (!tracker->Continue()) return false;
//     tracker->Step(1);
//   }
#ifndef INTERFACES_INDEX_WRITERS_TRACK_CANCEL_H_
#define INTERFACES_INDEX_WRITERS_TRACK_CANCEL_H_

#include <cstdint>

#include "interfaces/module/core/counting.h"

namespace Vrel {

struct CTrackCancelI {
  virtual void ShowMessage(const char16_t* text) = 0;    // for the user
  virtual void SetRange(int64_t low, int64_t high) = 0;  // the position goes back to low
  virtual void SetPosition(int64_t position) = 0;
  virtual void Step(int64_t delta) = 0;  // adds to the position
  virtual bool Continue() = 0;           // false once cancelled
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CTrackCancelI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_WRITERS_TRACK_CANCEL_H_
