// Text logs by path, and the trace of calls in them.
//
//   CRefHandle<CLoggerI> log;                           // stays empty: no log
//   GetLogger(properties, u"SuggestionLogPath", u"LogLevel", &log);
//   CallTrace trace("Completer::Init", log);            // writes "Completer::Init  -->>"
//   LogLine(log, kLogNormal, u"Record processed: %u of %u", record, count);
//
// A log is UTF-16 text with lines such as
//   2024.02.29_12:00:00    00:00:07..000512  4711 4712     records = 5
// The second time is the one since the log was first begun, by whichever process: it is kept in a
// file beside the log, named like it with ".dt" behind.
//
// A log is appended to a file that begins as logs do, with the bytes FF FE and a date, whatever its
// name. A new or empty file is taken only when its name ends in ".log" (or ".log_thread"): the
// settings of a stranger's locator must not put lines into any other file of the user.
#ifndef MODULE_DIAG_LOGGER_H_
#define MODULE_DIAG_LOGGER_H_

#include <string_view>

#include "interfaces/module/diag/logger.h"

namespace Vrel {

struct IPropertySet;

namespace Geocoding {

// The one log of a path (compared exactly) in this process. The level counts for whoever asks
// first; the log stays open until the library is unloaded. One that cannot be opened, for example
// because another process writes it, or that may not be written is silent; of the latter the
// diagnostic log tells. False and an empty handle when memory ran out.
bool GetLogger(std::u16string_view path, int32_t level, CRefHandle<CLoggerI>* out);
// The log that two properties describe, by its path and the name of its level, which is "low" otherwise. Without a path
// `out` stays as it is.
bool GetLogger(IPropertySet* settings, const char16_t* path, const char16_t* level,
               CRefHandle<CLoggerI>* out);
// Lets a log close with its last handle: for that of one task, whose folder is deleted afterwards.
void ForgetLogger(std::u16string_view path);

// "dump", "low", "normal", "abovenormal", "high" or "critical" in any letter case. False, and
// `level` untouched, for all else.
bool ParseLogLevel(std::u16string_view text, int32_t* level);

// "hh:mm:ss..uuuuuu  " of a difference of QueryPerformanceCounter.
std::string FormatElapsed(uint64_t counts, uint64_t counts_per_second);

// Whether a line of this level is written: to be asked before a text is put together.
inline bool WritesTo(const CRefHandle<CLoggerI>& log, int32_t level = kLogNormal) {
  return log && log->GetLevel() <= level;
}
// Puts the line together as Format does (platform/core/text.h), but only when it is written.
template <class... Values>
void LogLine(const CRefHandle<CLoggerI>& log, int32_t level, std::u16string_view format,
             const Values&... values) {
  if (WritesTo(log, level)) log->Log(Format(format, values...).c_str(), level);
}

// One line when a function is entered and one when it is left, for logs at level normal or below.
class [[nodiscard]] CallTrace {
 public:
  // The name is kept as it is: a literal.
  CallTrace(const char* function, CRefHandle<CLoggerI> log)
      : function_(function), log_(std::move(log)) {
    if (log_) Write("  -->>");
  }
  ~CallTrace() {
    if (log_) Write("  <<--");
  }
  CallTrace(const CallTrace&) = delete;
  CallTrace& operator=(const CallTrace&) = delete;

 private:
  void Write(const char* arrow) noexcept;

  const char* const function_;
  const CRefHandle<CLoggerI> log_;
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // MODULE_DIAG_LOGGER_H_
