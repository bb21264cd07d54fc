// A text log, shared by everybody in the process who names the same path.
//
//   CRefHandle<CLoggerI> log;                      // empty = no log
//   if (log) log->LogValue("records", count, kLogNormal);
//
// A line is written when its level is not below the logger's; the level is always the last
// argument. Writing never fails for the caller. Any thread may write.
#ifndef INTERFACES_MODULE_DIAG_LOGGER_H_
#define INTERFACES_MODULE_DIAG_LOGGER_H_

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

  // "name = value", or the value alone when the name is null.
  virtual void LogValue(const char* name, const char16_t* value, int32_t level) = 0;
  virtual void LogValue(const char* name, const String& value, int32_t level) = 0;
  virtual void LogValue(const char* name, const std::string& value, int32_t level) = 0;
  virtual void LogValue(const char* name, const char* value, int32_t level) = 0;
  virtual void LogValue(const char* name, double value, int32_t level) = 0;
  virtual void LogValue(const char* name, uint64_t value, int32_t level) = 0;
  virtual void LogValue(const char* name, int64_t value, int32_t level) = 0;
  virtual void LogValue(const char* name, uint32_t value, int32_t level) = 0;
  virtual void LogValue(const char* name, int32_t value, int32_t level) = 0;
  virtual void LogValue(const char* name, bool value, int32_t level) = 0;
  // By its stored length, zero units included. A name of its own: every char16_t* would pass for
  // a BSTR.
  virtual void LogBstr(const char* name, BSTR value, int32_t level) = 0;
  virtual void LogPointer(const char* name, const void* value, int32_t level) = 0;

  virtual int32_t GetLevel() = 0;
  virtual void SetLevel(int32_t level) = 0;
  virtual std::string GetElapsedText() = 0;  // since the log was begun, "01:02:03..000004  "
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // INTERFACES_MODULE_DIAG_LOGGER_H_
