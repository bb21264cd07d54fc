// Writes into the log of a suggestion search how long each stage took, which words it searched, and
// what it found.
//
//   timer.Start();
//   …
//   timer.StopAndLog("_SearchByType", records.size());   // "_SearchByType [elems=3]  12 ms"
//   if (timer.Writes()) timer.Log(u"Words for search", FormatWordList(words));
//
// Without a log it measures and writes nothing.
#ifndef SUGGEST_STAGE_TIMER_H_
#define SUGGEST_STAGE_TIMER_H_

#include <chrono>
#include <vector>

#include "module/diag/logger.h"
#include "suggest/suggestion_record.h"

namespace Vrel {

class StageTimer {
 public:
  using Logger = Geocoding::CRefHandle<Geocoding::CLoggerI>;

  void SetLogger(Logger log) { log_ = std::move(log); }
  const Logger& GetLogger() const { return log_; }
  // Whether the log takes messages of this level. Callers ask before they build a long text.
  bool Writes(int32_t level = Geocoding::kLogNormal) const {
    return Geocoding::WritesTo(log_, level);
  }

  void Start();
  void StopAndLog(std::string_view stage);
  void StopAndLog(std::string_view stage, size_t count);

  void Log(std::u16string_view text, int32_t level = Geocoding::kLogNormal) const;
  // Writes "name = value".
  void Log(const char* name, const String& value, int32_t level = Geocoding::kLogNormal) const;

 private:
  Logger log_;
  std::chrono::steady_clock::time_point start_;
};

String FormatWordList(const StringArray& words);  // "{ A, B, }"
// Gives each record a line of its own, unless there is only one.
template <class Record>  // SearchLabel, SuggestionRecord
String FormatRecords(const std::vector<Record>& records);

}  // namespace Vrel

#endif  // SUGGEST_STAGE_TIMER_H_
