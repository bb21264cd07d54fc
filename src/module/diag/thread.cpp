/*
 * Runs a routine on a thread of its own, under the creator's OnBehalfOf value, and joins it at the
 * latest in the destructor.
 */
#include "module/diag/thread.h"

#include <cerrno>
#include <system_error>

#include "module/diag/locator_log.h"
#include "platform/com/com_object.h"
#include "platform/system/privacy.h"

namespace Vrel {

namespace Geocoding {

HRESULT CThread::Start(std::function<void()> body, CRefHandle<CThread>* out) {
  return Guard([&] {
    auto thread = MakeCounted<CThread>();
    try {
      thread->thread_ = std::thread(
          [&self = *thread, body = std::move(body), file = OnBehalfOf::Current()]() mutable {
            const OnBehalfOf by(std::move(file));
            Guard(body);
            // What the routine captured is gone before the event is set, so whoever waits on it
            // finds nothing still held.
            body = nullptr;
            self.ended_.Set();
          });
    } catch (const std::system_error& failure) {
      const int error = failure.code().value();
      if (error == EAGAIN) SetLastError(kErrorMaxThreads);
      LocatorLog("Error creating thread with code %ld, lastErrorCode=%ld", error, LastError());
      return error == EAGAIN ? HResultFromSystemError(kErrorMaxThreads) : E_FAIL;
    }
    *out = std::move(thread);
    return S_OK;
  });
}

void CThread::Join() {
  std::lock_guard guard(joining_);
  // A second caller waits for the lock and then finds the thread no longer joinable.
  if (fork_ == ForkCount() && thread_.joinable()) thread_.join();
}

CThread::~CThread() {
  Join();
  // Destroying a std::thread that is still joinable would terminate the process.
  if (thread_.joinable()) thread_.detach();  // after a fork
}

}  // namespace Geocoding

}  // namespace Vrel
