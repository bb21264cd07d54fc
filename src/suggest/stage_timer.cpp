/*
 * Times the stages of a search for its log, and formats words and records as text. There is a
 * single start time, so a second Start before StopAndLog replaces the first. Each writer tests the
 * level itself, but the formatters do their whole work whether or not a log takes the text.
 */
#include "suggest/stage_timer.h"

namespace Vrel {

void StageTimer::Start() {
  if (log_) start_ = std::chrono::steady_clock::now();
}

void StageTimer::StopAndLog(std::string_view stage) {
  if (!Writes()) return;
  const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(
      std::chrono::steady_clock::now() - start_);
  Log(Format("%s %u ms", stage, static_cast<uint32_t>(time.count())));
}

void StageTimer::StopAndLog(std::string_view stage, size_t count) {
  if (Writes()) StopAndLog(ToUtf8(Format("%s [elems=%u] ", stage, uint64_t{count})));
}

void StageTimer::Log(std::u16string_view text, int32_t level) const {
  if (Writes(level)) log_->Log(String(text).c_str(), level);
}

void StageTimer::Log(const char* name, const String& value, int32_t level) const {
  if (Writes(level)) log_->LogValue(name, value, level);
}

String FormatWordList(const StringArray& words) {
  String text = u"{ ";
  for (const String& word : words) text += word + u", ";
  return text + u"}";
}

namespace {

String RecordText(const RatedText& record) {
  return Format(" IntScore=%g Rank=%u Dist=%g Score=%g ScoreInput=%g ID=%u \"%s\" ",
                record.integral_score, record.rank, record.distance, record.score,
                record.score_input, record.id, record.text);
}

}  // namespace

template <class Record>
String FormatRecords(const std::vector<Record>& records) {
  String text = u"{";
  // Two or more records start on lines of their own, while a single one stays behind the brace. An
  // empty list gives "{ }".
  const char16_t* const before = records.size() > 1 ? u"\n" : u" ";
  for (const RatedText& record : records) text += before + RecordText(record);
  return text + (records.size() == 1 ? u", }" : u" }");
}

// The template bodies stand in this source file, so other files can link just the instances named
// here.
template String FormatRecords(const std::vector<SearchLabel>&);
template String FormatRecords(const std::vector<SuggestionRecord>&);

}  // namespace Vrel
