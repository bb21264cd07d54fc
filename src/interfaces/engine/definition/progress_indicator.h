// Progress of an index build over a range of its own choosing, and the count of records read.
#ifndef INTERFACES_ENGINE_DEFINITION_PROGRESS_INDICATOR_H_
#define INTERFACES_ENGINE_DEFINITION_PROGRESS_INDICATOR_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IProgressIndicator : IUnknown {
  static constexpr GUID kIid = Uuid("A728BCB6-F845-42BF-934F-1A41D1315570");
  virtual HRESULT SetRange(int64_t minimum, int64_t maximum, int64_t step) = 0;
  virtual HRESULT SetPosition(int64_t position) = 0;
  virtual HRESULT Step(int64_t delta) = 0;  // adds to the position
  virtual HRESULT SetMessage(const char16_t* text) = 0;
  // Always S_OK. False once the user cancelled; true when nobody can.
  virtual HRESULT Continue(VARIANT_BOOL* out) = 0;
};

struct IRealRecordsProgressor : IUnknown {
  static constexpr GUID kIid = Uuid("89174609-A1E7-4569-9AFB-FDDC59E1903E");
  virtual HRESULT OnRecordsRead(uint32_t count) = 0;  // all so far
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_DEFINITION_PROGRESS_INDICATOR_H_
