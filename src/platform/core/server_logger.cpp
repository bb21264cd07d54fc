/*
 * Turns each accepted message into one tab-separated UTF-8 line and appends it to a log file. The
 * constructor takes the file and the highest level from the environment. Both forms of LogMessage
 * ask WillLog, then hand over to WriteLine, which writes to the descriptor directly, past the
 * buffer of the FILE.
 */
#include "platform/core/server_logger.h"

#include <unistd.h>

#include <cerrno>

#include "platform/com/com_object.h"
#include "platform/system/clock.h"
#include "platform/system/files.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

// A text as part of a line: breaks and other control units become blanks.
String InOneLine(std::u16string_view text) {
  String line(text);
  for (char16_t& unit : line) {
    // Tabs count as well, so a text cannot add a column.
    if (unit < 0x20 || (unit >= 0x7F && unit < 0xA0) || unit == 0x2028 || unit == 0x2029) {
      unit = u' ';
    }
  }
  return line;
}

// One call for the whole line: appended lines of several processes then never mix.
void WriteLine(int file, int32_t level, std::u16string_view source, int32_t code,
               const double* elapsed, std::u16string_view text) {
  Guard([&] {
    std::tm now = LocalTime();
    // Without an elapsed time its column stays empty, so a line has six columns either way.
    std::string line = ToUtf8(Format(
        u"%04d-%02d-%02dT%02d:%02d:%02d\t%d\t%s\t%d\t%s\t%s\n", now.tm_year + 1900, now.tm_mon + 1,
        now.tm_mday, now.tm_hour, now.tm_min, now.tm_sec, level, InOneLine(source), code,
        elapsed ? Format(u"%.3f", *elapsed) : String(), InOneLine(text)));
    // Only an interrupted call is repeated; after another error the line is given up.
    while (write(file, line.data(), line.size()) < 0 && errno == EINTR) {
    }
  });
}

}  // namespace

ServerLogger::ServerLogger() {
  Guard([&] {
    file_ = OpenLog(GetEnvironment("VREL_SERVER_LOG"));
    String level = GetEnvironment("VREL_SERVER_LOG_LEVEL");
    // A level without a number reads as 0, which shuts out levels from 1 up.
    max_level_ = level.empty() ? 3 : ToNumber<int32_t>(level);
  });
}

ServerLogger::~ServerLogger() {
  if (file_) fclose(file_);
}

bool ServerLogger::WillLog(int32_t level) const { return file_ && level <= max_level_; }

HRESULT ServerLogger::LogMessage(int32_t level, std::u16string_view source, int32_t code,
                                 std::u16string_view text) {
  if (WillLog(level)) WriteLine(fileno(file_), level, source, code, nullptr, text);
  return S_OK;
}

HRESULT ServerLogger::LogMessage(int32_t level, std::u16string_view source, int32_t code,
                                 double elapsed, std::u16string_view text) {
  if (WillLog(level)) WriteLine(fileno(file_), level, source, code, &elapsed, text);
  return S_OK;
}

}  // namespace Vrel
