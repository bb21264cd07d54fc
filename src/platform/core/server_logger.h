// The host's server log. Smaller levels matter more: 1 failures, 3 events, 4 details, 100 traces.
// Logging never fails and never throws.
#ifndef PLATFORM_CORE_SERVER_LOGGER_H_
#define PLATFORM_CORE_SERVER_LOGGER_H_

#include <cstdio>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

// Appends to the file named by VREL_SERVER_LOG; without it nothing is written. The caller
// serialises its own threads; lines of several processes never mix.
class ServerLogger {
 public:
  ServerLogger();
  ~ServerLogger();
  ServerLogger(const ServerLogger&) = delete;
  ServerLogger& operator=(const ServerLogger&) = delete;

  bool WillLog(int32_t level) const;  // up to VREL_SERVER_LOG_LEVEL, 3 unless set
  // One line, written whole; line breaks inside become blanks. Always S_OK.
  HRESULT LogMessage(int32_t level, std::u16string_view source, int32_t code,
                     std::u16string_view text);
  HRESULT LogMessage(int32_t level, std::u16string_view source, int32_t code, double elapsed,
                     std::u16string_view text);

 private:
  FILE* file_ = nullptr;
  int32_t max_level_ = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_CORE_SERVER_LOGGER_H_
