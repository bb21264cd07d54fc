#include "module/diag/logger.h"

#include <atomic>
#include <map>
#include <mutex>

#include "module/diag/locator_log.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/system/clock.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "platform/system/process.h"
#include "platform/system/waits.h"

namespace Vrel {

namespace Geocoding {

namespace {

// The moment from which the logs of this process count.
struct TimeOrigin {
  uint64_t counter = QueryPerformanceCounter();
  uint64_t frequency = kPerformanceFrequency;
};

// A file beside the log keeps the moment for all processes: the counter and its frequency in
// decimal digits, with a blank between. The counter begins anew with the machine, so a file that
// names a moment to come gets the present one. One that holds something else stays.
void ReadTimeOrigin(std::u16string_view log_path, TimeOrigin* origin) {
  HmMutex timer(u"GeocoderLoggerTimer");
  if (HmKernel::Wait(timer, 10'000) != 0) return;
  CFile file;
  if (!file.Open(String(log_path) + u".dt", FileMode::kKeep)) return;
  char text[64];
  std::string_view rest(text, file.Read(text, sizeof(text)));
  if (!rest.empty()) {
    TimeOrigin kept;
    kept.counter = ToNumber<uint64_t>(rest, &rest);
    kept.frequency = ToNumber<uint64_t>(rest, &rest);
    if (!rest.empty() || kept.frequency == 0) return;
    if (kept.counter <= origin->counter) {
      *origin = kept;
      return;
    }
  }
  const std::string line = ToUtf8(Format("%u %u", origin->counter, origin->frequency));
  file.Seek(0);
  file.Write(line.data(), line.size());
  file.SetEndOfFile();
}

// Behind the byte-order mark stands nothing yet, or the time of the first line.
bool BeginsAsLog(std::string_view start) {
  constexpr std::string_view kMark = "\xFF\xFE", kTime = "0000.00.00_00:00:00";
  if (!start.starts_with(kMark)) return false;
  start.remove_prefix(kMark.size());
  if (start.empty()) return true;
  std::string time;
  for (size_t i = 0; i + 1 < start.size() && time.size() < kTime.size(); i += 2) {
    if (start[i + 1] != 0) return false;
    time += start[i] >= '0' && start[i] <= '9' ? '0' : start[i];
  }
  return time == kTime;
}

// `refused` tells that this is no place for a log; another process may also be writing it.
bool OpenLog(std::u16string_view path, CFile* file, bool* refused) {
  const bool is_open = IsFreeOrOurs(path, {u".log", u".log_thread"}, BeginsAsLog) &&
                       file->Open(path, FileMode::kKeep);
  *refused = !is_open && LastError() != kErrorSharing;
  return is_open;
}

const char* ResultName(HRESULT result) {
  switch (result) {
    case S_OK:
      return "S_OK";
    case S_FALSE:
      return "S_FALSE";
    case E_FAIL:
      return "E_FAIL";
    case E_OUTOFMEMORY:
      return "E_OUTOFMEMORY";
    case E_INVALIDARG:
      return "E_INVALIDARG";
    case E_POINTER:
      return "E_POINTER";
    case E_NOTIMPL:
      return "E_NOTIMPL";
    default:
      return "E_????";
  }
}

class CLogger final : public CLoggerI {
 public:
  CLogger(CFile file, int32_t level, TimeOrigin origin)
      : origin_(origin), level_(level), file_(std::move(file)) {
    if (!file_.IsOpen()) return;
    Guard([&] {
      if (file_.GetLength() == 0) Append(u"\uFEFF");
    });
    Log("Log started.", kLogNormal);
  }

  void Log(const char* text, int32_t level) override { Write(level, "%s", text); }
  void Log(const char16_t* text, int32_t level) override { Write(level, "%s", text); }
  void LogResult(const char* name, HRESULT result, int32_t level) override {
    Write(level, "####%s = %s", name, ResultName(result));
  }
  void LogPointer(const char* name, const void* value, int32_t level) override {
    Write(level, "Pointer name: %s value: %016X", name, reinterpret_cast<uintptr_t>(value));
  }

  void LogValue(const char* name, const FormatValue& value, int32_t level) override {
    // By its kind.
    static constexpr std::string_view kFormats[] = {"%d", "%u", "%g", "%c", "%s", "%s", "%p"};
    if (!WillWrite(level)) return;
    Guard([&] {
      const String text = FormatList(kFormats[value.kind()], &value, 1);
      WriteLine(name ? ToWide(name) + u" = " : String(), text);
    });
  }

  int32_t GetLevel() override { return level_; }
  void SetLevel(int32_t level) override { level_ = level; }
  std::string GetElapsedText() override {
    return FormatElapsed(QueryPerformanceCounter() - origin_.counter, origin_.frequency);
  }

 private:
  template <class... Values>
  void Write(int32_t level, const char* format, const Values&... values) {
    if (!WillWrite(level)) return;
    Guard([&] { WriteLine({}, Format(format, values...)); });
  }

  bool WillWrite(int32_t level) const { return file_.IsOpen() && level >= level_; }

  void WriteLine(std::u16string_view name, String text) {
    text = LinesForLog(std::move(text));
    ReplaceAll(&text, u"\n", u"\r\n");
    std::lock_guard guard(lock_);
    const std::tm now = LocalTime();
    Append(Format(u"%04d.%02d.%02d_%02d:%02d:%02d    %s%u %u     %s%s\r\n", now.tm_year + 1900,
                  now.tm_mon + 1, now.tm_mday, now.tm_hour, now.tm_min, now.tm_sec,
                  GetElapsedText(), ProcessId(), CurrentThreadId(), name, text));
  }

  void Append(std::u16string_view text) {
    // A failed write to the log must not replace the error information of the caller.
    struct KeptError {
      KeptError() { GetErrorInfo(info.Out()); }
      ~KeptError() { SetErrorInfo(info.Get()); }
      ComPtr<IErrorInfo> info;
    } const kept;
    const uint64_t end = file_.GetLength();
    file_.Seek(end);
    try {
      file_.Write(text.data(), text.size() * sizeof(char16_t));
    } catch (const CFileException&) {
      // The disk is full. Half a unit would shift all that is written later.
      file_.Seek(end);
      file_.SetEndOfFile();
    }
  }

  const TimeOrigin origin_;
  std::atomic<int32_t> level_;
  std::mutex lock_;  // one line at a time
  CFile file_;       // nobody else writes it while it is open
};

}  // namespace

namespace {

struct Loggers {
  std::mutex lock;
  std::map<String, CRefHandle<CLoggerI>, std::less<>> by_path;
};
Loggers& AllLoggers() {
  static Loggers loggers;
  return loggers;
}

// That of the first log. Waits for other processes.
const TimeOrigin& GetTimeOrigin(std::u16string_view first_path) {
  static const TimeOrigin origin = [&] {
    TimeOrigin read;
    Guard([&] { ReadTimeOrigin(first_path, &read); });
    return read;
  }();
  return origin;
}

}  // namespace

bool GetLogger(std::u16string_view path, int32_t level, CRefHandle<CLoggerI>* out) {
  out->Reset();
  bool refused = false;
  const HRESULT result = Guard([&] {
    Loggers& all = AllLoggers();
    std::lock_guard guard(all.lock);
    // A logger that could not be made leaves an empty entry: the path stays without a log.
    const auto [entry, is_new] = all.by_path.try_emplace(String(path));
    if (is_new) {
      CFile file;
      // What is no log gets no file beside it, either.
      const TimeOrigin origin = OpenLog(path, &file, &refused) ? GetTimeOrigin(path) : TimeOrigin();
      entry->second = MakeCounted<CLogger>(std::move(file), level, origin);
    }
    *out = entry->second;
  });
  if (refused) {
    LocatorLog(
        u"No log is written to \"%s\": an empty file has to end in \".log\". "
        u"A file that is there has to belong to the user of this process, and to begin as logs do, "
        u"with the bytes FF FE and a date.\n",
        path);
  }
  return Succeeded(result);
}

bool GetLogger(IPropertySet* settings, const char16_t* path, const char16_t* level,
               CRefHandle<CLoggerI>* out) {
  String file, name;
  if (Failed(GetPropertyAsPath(settings, path, &file))) return true;
  // Others may have written the settings, and shells obey whatever lies in some folders.
  const bool is_there = FileExists(file);
  if (!is_there || !OnBehalfOf::Current().empty()) {
    LocatorLog(u"No log is written to \"%s\": %s.\n", file,
               is_there ? u"another user has written the file that names it"
                        : u"make an empty file there first");
    return true;
  }
  int32_t lowest = kLogLow;
  GetPropertyAsString(settings, level, &name);
  ParseLogLevel(name, &lowest);
  return GetLogger(file, lowest, out);
}

void ForgetLogger(std::u16string_view path) {
  Loggers& all = AllLoggers();
  CRefHandle<CLoggerI> last;  // closed behind the lock
  std::lock_guard guard(all.lock);
  const auto entry = all.by_path.find(path);
  if (entry == all.by_path.end()) return;
  last = std::move(entry->second);
  all.by_path.erase(entry);
}

bool ParseLogLevel(std::u16string_view text, int32_t* level) {
  static constexpr struct {
    std::u16string_view name;
    LogLevel level;
  } kLevels[] = {
      {u"dump", kLogDump},     {u"low", kLogLow},
      {u"normal", kLogNormal}, {u"abovenormal", kLogAboveNormal},
      {u"high", kLogHigh},     {u"critical", kLogCritical},
  };
  for (const auto& known : kLevels) {
    if (CompareNoCase(text, known.name) != 0) continue;
    *level = known.level;
    return true;
  }
  return false;
}

std::string FormatElapsed(uint64_t counts, uint64_t counts_per_second) {
  const uint64_t seconds = counts / counts_per_second;
  const uint64_t microseconds = counts % counts_per_second * 1'000'000 / counts_per_second;
  return ToUtf8(Format(u"%02u:%02u:%02u..%06u  ", seconds / 3600, seconds / 60 % 60, seconds % 60,
                       microseconds));
}

void CallTrace::Write(const char* arrow) noexcept {
  if (log_->GetLevel() > kLogNormal) return;
  Guard([&] { log_->Log(Format("%s%s", function_, arrow).c_str(), kLogNormal); });
}

}  // namespace Geocoding

}  // namespace Vrel
