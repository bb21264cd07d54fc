#include "module/diag/thread.h"

#include <cerrno>

#include "module/diag/locator_log.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace Geocoding {

HRESULT CThread::Start(Body body, CRefHandle<CThread>* out) {
  return Guard([&] {
    auto thread = MakeCounted<CThread>(std::move(body));
    if (const int32_t error = thread->thread_.Resume()) {
      const uint32_t last_error = LastError();
      LocatorLog("Error creating thread with code %ld, lastErrorCode=%ld", error, last_error);
      switch (error) {
        case EAGAIN:
          return HResultFromSystemError(kErrorMaxThreads);
        case ENOMEM:
        case EACCES:
          return E_OUTOFMEMORY;
        case EINVAL:
          return E_INVALIDARG;
        default:
          return E_FAIL;
      }
    }
    if (HmKernel::Wait(thread->started_, HmKernel::kInfinite) != 0) {
      return HResultFromSystemError(LastError());  // waits for the routine
    }
    *out = std::move(thread);
    return S_OK;
  });
}

int32_t CThread::Run(void* argument) {
  CThread& thread = *static_cast<CThread*>(argument);
  {
    const Body body = std::move(thread.body_);
    thread.started_.Set();
    thread.result_ = Guard(body);
  }
  thread.finished_ = true;
  return 0;
}

HRESULT CThread::Join() {
  if (fork_ != ForkCount()) return S_OK;
  return HmKernel::Wait(thread_, HmKernel::kInfinite) == 0 ? S_OK
                                                           : HResultFromSystemError(LastError());
}

}  // namespace Geocoding

}  // namespace Vrel
