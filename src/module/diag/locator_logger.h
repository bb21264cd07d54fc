// The host's server log as an ILocatorLogger, for owners who hand it on.
//
//   ComPtr<ILocatorLogger> logger = MakeObject<LocatorLogger>(std::make_shared<ServerLogger>());
#ifndef MODULE_DIAG_LOCATOR_LOGGER_H_
#define MODULE_DIAG_LOCATOR_LOGGER_H_

#include <memory>

#include "interfaces/module/diag/locator_logger.h"
#include "platform/com/com_object.h"
#include "platform/core/lock.h"
#include "platform/core/server_logger.h"

namespace Vrel {

// Any thread may log: the lock keeps the server log to one at a time.
class LocatorLogger final : public ComObject<ILocatorLogger> {
 public:
  // Without a server log nothing is written, and WillLog leaves its answer as it was.
  explicit LocatorLogger(std::shared_ptr<ServerLogger> server) : server_(std::move(server)) {}

  HRESULT LogMessage(int32_t level, int32_t code, const char16_t* source,
                     const char16_t* text) override;
  HRESULT WillLog(int32_t level, VARIANT_BOOL* out) override;
  HRESULT LogMessageWithElapsed(int32_t level, int32_t code, double elapsed, const char16_t* source,
                                const char16_t* text) override;

 private:
  HmCriticalSection lock_;
  const std::shared_ptr<ServerLogger> server_;
};

}  // namespace Vrel

#endif  // MODULE_DIAG_LOCATOR_LOGGER_H_
