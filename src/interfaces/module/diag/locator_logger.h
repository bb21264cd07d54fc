// Receiver of the library's coded messages. A host may install one for the whole process, through
// the locator manager; calls then come from any thread.
#ifndef INTERFACES_MODULE_DIAG_LOCATOR_LOGGER_H_
#define INTERFACES_MODULE_DIAG_LOCATOR_LOGGER_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ILocatorLogger : IUnknown {
  static constexpr GUID kIid = Uuid("E163FD1C-FB86-4CCA-8BB0-17EC702714FC");
  virtual HRESULT LogMessage(int32_t level, int32_t code, const char16_t* source,
                             const char16_t* text) = 0;
  // Asked before a message is put together. Preset the answer: some receivers leave it untouched.
  virtual HRESULT WillLog(int32_t level, VARIANT_BOOL* out) = 0;
  virtual HRESULT LogMessageWithElapsed(int32_t level, int32_t code, double elapsed,
                                        const char16_t* source, const char16_t* text) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_MODULE_DIAG_LOCATOR_LOGGER_H_
