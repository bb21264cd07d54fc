// Whether the build looks for faults of memory or threads. Memory that is kept for the next use
// would hide them.
#ifndef PLATFORM_SYSTEM_SANITIZER_H_
#define PLATFORM_SYSTEM_SANITIZER_H_

#ifndef __has_feature  // GCC
#define __has_feature(feature) 0
#endif

namespace Vrel {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || \
    __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_SANITIZER_H_
