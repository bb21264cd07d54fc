// A plain variable of each thread at a fixed place of the thread's memory, which costs no call to
// find: `THREAD_VARIABLE Purse purses[2] = {};`. For a few bytes on the road of every point or object, since
// that place is small.
#ifndef PLATFORM_CORE_THREAD_VARIABLE_H_
#define PLATFORM_CORE_THREAD_VARIABLE_H_

namespace Vrel {

#define THREAD_VARIABLE constinit thread_local __attribute__((tls_model("initial-exec")))

}  // namespace Vrel

#endif  // PLATFORM_CORE_THREAD_VARIABLE_H_
