// A thread-local variable that is accessed without a call: `THREAD_VARIABLE Purse purses[2] = {};`.
// Only for a few bytes that every point or object needs: the room for such variables is small.
#ifndef PLATFORM_CORE_THREAD_VARIABLE_H_
#define PLATFORM_CORE_THREAD_VARIABLE_H_

namespace Vrel {

#define THREAD_VARIABLE constinit thread_local __attribute__((tls_model("initial-exec")))

}  // namespace Vrel

#endif  // PLATFORM_CORE_THREAD_VARIABLE_H_
