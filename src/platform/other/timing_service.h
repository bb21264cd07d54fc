// Measures how long requests take.
//
//   ComPtr<ITimingService> timer = CreateObject<ITimingService>(kTimingServiceClass);
//   int32_t request = -1;                                   // -1: no measurement
//   if (timer) timer->Start(&request);
//   …
//   double milliseconds = 0;
//   if (timer) timer->Stop(request, &milliseconds);
//
// Several threads may use one service. Reading it costs no system call.
#ifndef PLATFORM_OTHER_TIMING_SERVICE_H_
#define PLATFORM_OTHER_TIMING_SERVICE_H_

#include "platform/com/com.h"

namespace Vrel {

inline constexpr GUID kTimingServiceClass = Uuid("43427EAC-5D96-4E19-9029-25DFD7D2D860");

// All times are milliseconds with fractions. A measurement that is not running gives E_INVALIDARG
// and 0.
struct ITimingService : IUnknown {
  static constexpr GUID kIid = Uuid("CCB4375E-6C0D-408B-9CF1-C512F5512CC3");
  virtual HRESULT Start(int32_t* measurement) = 0;                         // 0 or more
  virtual HRESULT Restart(int32_t measurement, double* milliseconds) = 0;  // the time may be null
  virtual HRESULT Elapsed(int32_t measurement, double* milliseconds) = 0;
  virtual HRESULT Stop(int32_t measurement, double* milliseconds) = 0;  // the time may be null
};

}  // namespace Vrel

#endif  // PLATFORM_OTHER_TIMING_SERVICE_H_
