// What a suggestion search writes into its log: how long each stage took, which words it searched
// and what it found.
//
//   timer.Start();
//   …
//   timer.StopAndLog("_SearchByType", records.size());   // "_SearchByType [elems=3]  12 ms"
//   if (timer.Writes()) timer.Log(u"Words for search", FormatWordList(words));
//
// Without a log nothing is measured and nothing written.
#ifndef SUGGEST_STAGE_TIMER_H_
#define SUGGEST_STAGE_TIMER_H_

#include <chrono>
#include <vector>

#include "interfaces/module/diag/logger.h"
#include "suggest/suggestion_record.h"

namespace Vrel {

class StageTimer {
 public:
  using Logger = Geocoding::CRefHandle<Geocoding::CLoggerI>;

  void SetLogger(Logger log) { log_ = std::move(log); }
  const Logger& GetLogger() const { return log_; }
  // Ask before a long text is put together.
  bool Writes(int32_t level = Geocoding::kLogNormal) const {
    return log_ && log_->GetLevel() <= level;
  }

  void Start();
  void StopAndLog(std::string_view stage);
  void StopAndLog(std::string_view stage, size_t count);

  void Log(std::u16string_view text, int32_t level = Geocoding::kLogNormal) const;
  // "name = value"
  void Log(const char* name, const String& value, int32_t level = Geocoding::kLogNormal) const;

 private:
  Logger log_;
  std::chrono::steady_clock::time_point start_;
};

String FormatWordList(const StringArray& words);  // "{ A, B, }"
// All in one line, or each in its own when there are several.
String FormatRecords(const std::vector<SuggestionRecord>& records);
String FormatRecordsMultiLine(const std::vector<SuggestionRecord>& records);

}  // namespace Vrel

#endif  // SUGGEST_STAGE_TIMER_H_
