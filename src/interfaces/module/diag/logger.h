// A text log, shared by everybody in the process who names the same path.
//
//   CRefHandle<CLoggerI> log;                      // empty = no log
//   if (log) log->LogValue("records", count, kLogNormal);
//
// A line is written when its level is not below the logger's; the level is always the last
// argument. Writing never fails for the caller. Any thread may write.
#ifndef INTERFACES_MODULE_DIAG_LOGGER_H_
#define INTERFACES_MODULE_DIAG_LOGGER_H_

#include <concepts>
#include <cstdint>
#include <string>

#include "interfaces/module/core/counting.h"
#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

namespace Geocoding {

enum LogLevel : int32_t {
  kLogDump = -1,
  kLogLow = 0,
  kLogNormal = 1,
  kLogAboveNormal = 2,
  kLogHigh = 4,
  kLogCritical = 8,
};

class CLoggerI : public CReferenceCountedBase {
 public:
  virtual void Log(const char* text, int32_t level) = 0;
  virtual void Log(const char16_t* text, int32_t level) = 0;
  virtual void LogResult(const char* name, HRESULT result, int32_t level) = 0;

  // "name = value", or the value alone when the name is null. A text is written with the zero units
  // in it.
  virtual void LogValue(const char* name, const FormatValue& value, int32_t level) = 0;
  template <std::same_as<bool> T>
  void LogValue(const char* name, T value, int32_t level) {
    LogValue(name, FormatValue(value ? "true" : "false"), level);
  }
  virtual void LogPointer(const char* name, const void* value, int32_t level) = 0;

  virtual int32_t GetLevel() = 0;
  virtual void SetLevel(int32_t level) = 0;
  virtual std::string GetElapsedText() = 0;  // since the log was begun, "01:02:03..000004  "
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // INTERFACES_MODULE_DIAG_LOGGER_H_
