#include "module/diag/locator_log.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <memory>

#include "interfaces/module/diag/locator_logger.h"
#include "platform/com/com_object.h"
#include "platform/core/lock.h"
#include "platform/core/path.h"
#include "platform/system/clock.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "platform/system/waits.h"

namespace Vrel {

namespace locator_log_detail {
constinit std::atomic<bool> is_on{false};
}

namespace {

constexpr int32_t kTraceLevel = 100;
constexpr int32_t kRequestTraceCode = 7777;  // of texts that begin with "$$ "
constexpr size_t kLoggerLimit = 4095;        // units that a host's logger gets at most

// Threads may log before the other static objects live and after they have gone. So nothing here
// has a destructor but the last one, which leaves all of it usable.

constinit HmCriticalSection logger_lock;               // guards the next two
constinit ILocatorLogger* installed_logger = nullptr;  // carries a reference
constinit uint32_t logger_count = 0;                   // how often one was added

constinit bool is_verbose = false;  // fixed at loading, like the path
constinit char16_t log_path[4096] = {};
constinit HmCriticalSection file_lock;  // guards the next one and the order of the lines
constinit bool is_banner_written = false;

void LocatorLogReadSettings() {
  const String verbose = GetEnvironment("LOCATION_VERBOSE");
  if (CompareNoCase(verbose, u"TRUE") != 0 && verbose != u"1") return;
  String path = GetEnvironment("LOCATION_ERRLOG");
  if (path.empty()) path = JoinPath(FileSystemPath(HostPath()).GetPath(true), u"location.errlog");
  // The system cannot open a longer path.
  if (path.size() < std::size(log_path)) std::copy(path.begin(), path.end(), log_path);
  locator_log_detail::is_on = is_verbose = true;
}

const struct AtLoadAndUnload {
  AtLoadAndUnload() { Guard(LocatorLogReadSettings); }
  ~AtLoadAndUnload() {
    while (logger_count > 0) PopLocatorLogger();
  }
} at_load_and_unload;

void WriteToLogger(ILocatorLogger* logger, String text) {
  if (text.size() > kLoggerLimit) text.resize(kLoggerLimit);
  logger->LogMessage(kTraceLevel, text.starts_with(u"$$ ") ? kRequestTraceCode : 0,
                     u"ErrorHandling", text.c_str());
}

String Banner() {
  const std::string row(66, '#');
  const std::tm now = LocalTime();
  char date[32];
  return Format("%s\n%45s%s\n", row, asctime_r(&now, date), row);
}

bool IsEmpty(FILE* file) { return fseek(file, 0, SEEK_END) == 0 && ftell(file) == 0; }

// The file is open only for the moment, so it can be read, moved and deleted at any time.
void WriteToFile(const String& text) {
  HmAutoLock guard(file_lock);
  const std::unique_ptr<FILE, int (*)(FILE*)> file(OpenLog(log_path), fclose);
  if (!file) return;
  // Each text is one write at the end of the file: those of several processes never mix.
  setvbuf(file.get(), nullptr, _IONBF, 0);
  if (IsEmpty(file.get())) {
    HmMutex first(u"GeocoderErrorLog");
    HmKernel::Wait(first, 1000);
    if (IsEmpty(file.get())) fputs("\xEF\xBB\xBF", file.get());
  }
  String lines = is_banner_written ? text : Banner() + text;
  ReplaceAll(&lines, u"\n", u"\r\n");
  const std::string bytes = ToUtf8(lines);
  if (fwrite(bytes.data(), 1, bytes.size(), file.get()) == bytes.size()) is_banner_written = true;
}

bool IsControl(char16_t unit) {
  return (unit < u' ' && unit != u'\n' && unit != u'\t') || (unit >= 0x7F && unit < 0xA0);
}

template <class Char>
void LogText(std::basic_string_view<Char> format, const FormatValue* values,
             size_t count) noexcept {
  Guard([&] {
    ComPtr<ILocatorLogger> logger;
    GetLocatorLogger(logger.Out());
    VARIANT_BOOL will_log = VARIANT_FALSE;
    if (logger) logger->WillLog(kTraceLevel, &will_log);
    if (will_log != VARIANT_TRUE && !is_verbose) return;
    String text = FormatList(format, values, count);
    // What fails for one of them must not keep the text from the others.
    if (will_log == VARIANT_TRUE) Guard([&] { WriteToLogger(logger.Get(), text); });
    if (!is_verbose) return;
    text = LinesForLog(std::move(text));
    if (text.ends_with(u"\n\t")) text.pop_back();
    WriteToFile(text);
  });
}

}  // namespace

String LinesForLog(String text) {
  ReplaceAll(&text, u"\r\n", u"\n");
  std::ranges::replace_if(text, IsControl, u'?');
  ReplaceAll(&text, u"\n", u"\n\t");
  return text;
}

void LocatorLogV(std::string_view format, const FormatValue* values, size_t count) noexcept {
  LogText(format, values, count);
}

void LocatorLogV(std::u16string_view format, const FormatValue* values, size_t count) noexcept {
  LogText(format, values, count);
}

// ---- The installed logger ----------------------------------------------------------------------

HRESULT GetLocatorLogger(ILocatorLogger** out) {
  if (!out) return E_POINTER;
  HmAutoLock guard(logger_lock);
  *out = installed_logger;
  if (!installed_logger) return E_FAIL;
  installed_logger->AddRef();
  return S_OK;
}

HRESULT PushLocatorLogger(ILocatorLogger* logger) {
  if (!logger) return E_POINTER;
  HmAutoLock guard(logger_lock);
  if (logger_count++ == 0) {
    logger->AddRef();
    installed_logger = logger;
    locator_log_detail::is_on = true;
  }
  return S_OK;
}

HRESULT PopLocatorLogger() {
  ComPtr<ILocatorLogger> removed;  // released when the lock is free
  HmAutoLock guard(logger_lock);
  if (logger_count > 0 && --logger_count == 0) {
    removed = ComPtr<ILocatorLogger>::Attach(std::exchange(installed_logger, nullptr));
    locator_log_detail::is_on = is_verbose;
  }
  return S_OK;
}

}  // namespace Vrel
