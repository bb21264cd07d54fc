/*
 * Checks the file logger by letting it write and reading its UTF-16 files back as lines, cut down
 * to hours, minutes and text. GetLogger finds or makes the logger for a path, and the tests cover
 * its sharing, levels, value formats and use from several threads. Others cover which files it
 * accepts and what remains when one cannot be used. Cases that depend on being the first log of a
 * process run in a new process each, because only that log gets a second file with its starting
 * time.
 */
#include "module/diag/logger.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <optional>
#include <thread>

#include "author_of.h"
#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "new_process.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/system/clock.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "temp_folder.h"

namespace Vrel {

using namespace Vrel::Geocoding;

namespace {

using testing::ElementsAre;

// A missing file reads as an empty string, which the tests of refused paths rely on.
std::string ReadBytes(std::u16string_view path) {
  std::ifstream file(NativePath(path), std::ios::binary);
  return std::string(std::istreambuf_iterator<char>(file), {});
}

// The lines of a log: hours and minutes since its beginning, and the text.
std::vector<std::string> ReadLog(std::u16string_view path) {
  const std::string bytes = ReadBytes(path);
  EXPECT_EQ(bytes.substr(0, 2), "\xFF\xFE");
  // Each character takes two bytes, copied in the byte order of the machine, which must be
  // little-endian to agree with the mark checked above.
  String units(bytes.size() / 2, u'\0');
  memcpy(units.data(), bytes.data(), units.size() * 2);
  // The mark becomes three bytes in UTF-8 and is dropped here. An empty file has none, and substr
  // would throw.
  const std::string text = ToUtf8(units).substr(3);
  std::vector<std::string> lines;
  for (size_t at = 0, end; at < text.size(); at = end + 2) {
    end = text.find("\r\n", at);
    while (text.substr(end, 3) == "\r\n\t") end = text.find("\r\n", end + 3);  // of the same value
    EXPECT_NE(end, std::string::npos) << "half a line";
    if (end == std::string::npos) break;
    const std::string line = text.substr(at, end - at);
    // The header has gaps of four, two and one spaces, so the first run of five marks its end.
    const size_t header = line.find("     ");
    EXPECT_THAT(
        line.substr(0, header),
        testing::MatchesRegex("[0-9]{4}\\.[0-9]{2}\\.[0-9]{2}_[0-9]{2}:[0-9]{2}:[0-9]{2}    "
                              "[0-9]{2}:[0-9]{2}:[0-9]{2}\\.\\.[0-9]{6}  [0-9]+ [0-9]+"));
    if (header == std::string::npos) continue;
    // The date and time take 19 characters and the gap 4, so the elapsed time begins at 23. Only
    // its hours and minutes are kept, so a test may take some seconds without changing the result.
    lines.push_back(line.substr(23, 5) + " " + line.substr(header + 5));
  }
  return lines;
}

TEST(CLoggerTest, WritesValuesWithTheirNames) {
  const TempFolder folder;
  const String path = folder / u"broker.log";
  CRefHandle<CLoggerI> log;
  ASSERT_TRUE(GetLogger(path, kLogLow, &log));
  log->Log("8-bit Köln", kLogNormal);
  log->Log(u"wide Köln", kLogNormal);
  log->LogResult("Open", E_UNEXPECTED, kLogNormal);
  log->LogResult("Open", E_OUTOFMEMORY, kLogNormal);
  log->LogPointer("table", reinterpret_cast<void*>(0xAB12), kLogNormal);
  log->LogValue("text", u"x", kLogNormal);
  // A full line break stays and gets a tab behind it, which ReadLog takes as the same value going
  // on. The lone "\r" and the escape character become question marks.
  log->LogValue("typed", u"Elm\r\nAll\ris \x1b]0;well", kLogNormal);
  // Without a name the value stands alone, with no " = " before it.
  log->LogValue(nullptr, String(u"alone"), kLogNormal);
  log->LogValue("count", int32_t{-5}, kLogNormal);
  // The largest unsigned value, which would come out as -1 if it passed through a signed type.
  log->LogValue("count", ~uint64_t{0}, kLogNormal);
  // Six significant digits are kept, so 1234567 is written as 1.23457e+06.
  log->LogValue("share", 1234567.0, kLogNormal);
  log->LogValue("share", 0.5, kLogNormal);
  log->LogValue("found", true, kLogNormal);
  // The length of 3 is given because the text holds a zero character. It must not end the value
  // there, but appears as a question mark.
  log->LogValue("handle", String(u"a\0b", 3), kLogNormal);
  log->LogValue("handle", String(), kLogNormal);
  EXPECT_THAT(ReadLog(path),
              ElementsAre("00:00 Log started.", "00:00 8-bit Köln", "00:00 wide Köln",
                          "00:00 ####Open = E_????", "00:00 ####Open = E_OUTOFMEMORY",
                          "00:00 Pointer name: table value: 000000000000AB12", "00:00 text = x",
                          "00:00 typed = Elm\r\n\tAll?is ?]0;well", "00:00 alone",
                          "00:00 count = -5", "00:00 count = 18446744073709551615",
                          "00:00 share = 1.23457e+06", "00:00 share = 0.5", "00:00 found = true",
                          "00:00 handle = a?b", "00:00 handle = "));
}

TEST(CLoggerTest, WritesWhatIsNotBelowItsLevel) {
  const TempFolder folder;
  const String path = folder / u"broker.log";
  CRefHandle<CLoggerI> log, same;
  ASSERT_TRUE(GetLogger(path, kLogAboveNormal, &log));
  // The same path gives the same logger, and the level asked for second is ignored: the first one
  // stands until SetLevel.
  ASSERT_TRUE(GetLogger(path, kLogDump, &same));
  EXPECT_EQ(log, same);
  EXPECT_EQ(log->GetLevel(), kLogAboveNormal);
  log->Log("normal", kLogNormal);
  { CallTrace trace("Silent", log); }
  log->Log("high", kLogHigh);
  log->SetLevel(kLogNormal);
  {
    CallTrace trace("Init", log);
    // A trace without a log is allowed and writes nothing, so "Init" appears once on the way in
    // and once on the way out.
    CallTrace no_log("Init", nullptr);
    log->Log("inside", kLogNormal);
  }
  // The opening line "Log started." is missing too, because it lies below the level with which the
  // log was made.
  EXPECT_THAT(ReadLog(path),
              ElementsAre("00:00 high", "00:00 Init  -->>", "00:00 inside", "00:00 Init  <<--"));
}

TEST(CLoggerTest, IsSilentWhenItsFileCannotBeOpened) {
  const TempFolder folder;
  const String path = folder / u"broker.log";
  CFile other;  // as another process has it
  ASSERT_TRUE(other.Open(path, FileMode::kKeep));
  // One path is held open by the file above, the other lies in a folder that does not exist. In
  // both cases the caller still gets a logger and can use it without asking.
  for (const String& unusable : {path, folder / u"missing/broker.log"}) {
    CRefHandle<CLoggerI> log;
    EXPECT_TRUE(GetLogger(unusable, kLogLow, &log));
    ASSERT_TRUE(log);
    log->Log("lost", kLogCritical);
  }
  EXPECT_EQ(other.GetLength(), 0);
}

TEST(CLoggerTest, TellsWhenItWritesNothing) {
  const TempFolder folder;
  // The mark makes the content acceptable for a log, so what stands in the way is the owner set
  // below.
  std::ofstream(NativePath(folder / u"his.log")) << "\xFF\xFE";
  StringArray paths = {folder / u"missing/broker.log"};
  // Changing the owner needs privileges. Without them the test goes on with the missing folder
  // alone.
  if (chown(NativePath(folder / u"his.log").c_str(), 65534, 65534) == 0) {
    paths.push_back(folder / u"his.log");
  }
  const auto told = MakeObject<RecordingLogger>();
  PushLocatorLogger(told.Get());
  for (const String& path : paths) {
    CRefHandle<CLoggerI> log;
    EXPECT_TRUE(GetLogger(path, kLogLow, &log));
    // A log that cannot write says so exactly once, through the locator log, as soon as it is
    // requested.
    EXPECT_EQ(told->Take().size(), 1) << ToUtf8(path);
  }
  PopLocatorLogger();
}

// A locator from others could name a folder whose files the user's shell obeys, whatever they are called.
TEST(CLoggerTest, SettingsMakeNoNewFile) {
  const TempFolder folder;
  const String path = folder / u"broker.log";
  const auto settings = NewPropertySet();
  settings->SetProperty(u"Path", Variant(u"broker.log"));
  settings->SetProperty(u"DefaultPath", Variant(folder / u""));
  CRefHandle<CLoggerI> log;
  // The call succeeds, but the caller gets no logger, so code that takes its log from settings has
  // to expect a null handle.
  EXPECT_TRUE(GetLogger(settings.Get(), u"Path", u"Level", &log));
  EXPECT_FALSE(log || FileExists(path));
  const std::string locator = folder.Native() + "/Town.loc";
  std::ofstream(locator).close();
  std::ofstream(NativePath(path)).close();
  if (geteuid() == 0) {  // only root can give files away
    // Joined by a bitwise or, so the result is 0 only if both calls return 0. The folder is opened
    // to others so that the other user can reach the files in it.
    ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755) | chown(locator.c_str(), 65534, 65534));
    // While this guard lives, the process acts for the author of the locator, and the log file is
    // refused although it exists. After the block the same settings succeed.
    const OnBehalfOf colleague(AuthorOf(locator));
    EXPECT_TRUE(GetLogger(settings.Get(), u"Path", u"Level", &log));
    EXPECT_FALSE(log);
  }
  EXPECT_TRUE(GetLogger(settings.Get(), u"Path", u"Level", &log));
  EXPECT_THAT(ReadLog(path), ElementsAre("00:00 Log started."));
}

TEST(CLoggerTest, WritesIntoNoFileThatIsNoLog) {
  const std::string alias = "alias ll='ls -l'\n";
  const auto in_utf16 = [](const std::u16string& text) {
    return std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
  };
  // A missing or empty file is judged by its name: "new.log" and "empty.LOG" are taken, ".log" and
  // ".profile" are not. A file with content is judged by that, so "old" is taken for its complete
  // line header and "dates.log" is refused, since a mark and a date are not enough.
  const struct {
    const char16_t* name;
    std::optional<std::string> before;  // what the file holds; none: there is no file
    bool is_taken;
  } kCases[] = {
      {u".bashrc", alias, false},
      {u".profile", std::nullopt, false},
      {u".log", std::nullopt, false},
      {u"authorized_keys", "", false},
      {u"notes.log", alias, false},
      {u"short.log", "\xFF", false},
      {u"new.log", std::nullopt, true},
      {u"empty.LOG", "", true},
      {u"new.log_thread", std::nullopt, true},
      {u"table.txt", in_utf16(u"\uFEFFId;Address\r\n1;120 Main St\r\n"), false},
      {u"dates.log", in_utf16(u"\uFEFF2024.02.29 a leap day"), false},
      {u"old", in_utf16(u"\uFEFF2024.02.29_12:00:00    00:00:00..000001  1 1     x\r\n"), true},
      {u"begun", in_utf16(u"\uFEFF"), true},
  };
  // The first log of a process is the one that gets a second file.
  for (const auto& one : kCases) {
    InNewProcess([&] {
      SCOPED_TRACE(ToUtf8(one.name));
      const TempFolder folder;
      const String path = folder / one.name;
      // Where nothing is given no file is made, which differs from an empty one: the logger has to
      // create it or leave it missing.
      if (one.before) std::ofstream(NativePath(path), std::ios::binary) << *one.before;
      CRefHandle<CLoggerI> log;
      ASSERT_TRUE(GetLogger(path, kLogLow, &log));
      // Logged at the critical level, so that a file that stays as it was has been refused and not
      // just filtered.
      log->Log("$(command)", kLogCritical);
      std::vector<FolderEntry> files;
      ListFolder(folder / u"", u"*.dt", &files);
      // The second file with the starting time may appear only beside a log that was accepted.
      EXPECT_EQ(files.size(), one.is_taken ? 1 : 0);
      EXPECT_EQ(FileExists(path), one.is_taken || one.before);
      const std::string before = one.before.value_or(""), after = ReadBytes(path);
      // What was in the file must still stand at its beginning, whether the log was accepted or
      // not. Growth alone tells the two apart.
      EXPECT_EQ(after.substr(0, before.size()), before);
      EXPECT_EQ(after.size() > before.size(), one.is_taken);
    });
  }
}

TEST(CLoggerTest, CountsFromTheMomentWhenTheLogWasFirstBegun) {
  const uint64_t now = QueryPerformanceCounter(), minute = 60 * kPerformanceFrequency;
  const std::string frequency = " " + std::to_string(kPerformanceFrequency);
  // The file beside the log keeps a counter value and the frequency. A start one minute ago gives
  // 00:01; one that lies 60 minutes ahead cannot belong to the running counter, so counting begins
  // again at 00:00.
  const struct {
    std::string kept;  // in the file beside the log
    const char* line;
  } kCases[] = {
      {"", "00:00 Log started."},
      {std::to_string(now - minute) + frequency, "00:01 Log started."},
      // Written before the machine was started again.
      {std::to_string(now + 60 * minute) + frequency, "00:00 Log started."},
      // Written by somebody else.
      {"12", "00:00 Log started."},
      {"2026 40 people", "00:00 Log started."},
  };
  for (const auto& one : kCases) {
    InNewProcess([&] {
      const TempFolder folder;
      const String path = folder / u"broker.log";
      if (!one.kept.empty()) std::ofstream(NativePath(path) + ".dt") << one.kept;
      CRefHandle<CLoggerI> log;
      ASSERT_TRUE(GetLogger(path, kLogLow, &log));
      EXPECT_THAT(ReadLog(path), ElementsAre(one.line));
      const std::string kept = ReadBytes(path + u".dt");
      // Content that does not end with the frequency is not the logger's own and must stay
      // untouched, even though the log starts from zero.
      if (!one.kept.empty() && !one.kept.ends_with(frequency)) {
        EXPECT_EQ(kept, one.kept);
        return;
      }
      EXPECT_THAT(kept, testing::MatchesRegex("[0-9]+" + frequency));
      // stoull stops at the space and reads the counter alone. For the case that lay ahead, this
      // shows that the value was replaced.
      EXPECT_LE(std::stoull(kept), QueryPerformanceCounter());
    });
  }
}

TEST(CLoggerTest, FormatsElapsedTimes) {
  constexpr uint64_t kSecond = 10'000'000;
  // 3723 seconds are 1 hour, 2 minutes and 3 seconds; 40 ticks at ten million a second are 4
  // microseconds.
  EXPECT_EQ(FormatElapsed(3723 * kSecond + 40, kSecond), "01:02:03..000004  ");
  // 400 days are 9600 hours, which do not wrap into days. The last tick before the next second is
  // cut to 999999 and not rounded up.
  EXPECT_EQ(FormatElapsed(400 * 86400 * kSecond + kSecond - 1, kSecond), "9600:00:00..999999  ");
}

TEST(CLoggerTest, ReadsLevels) {
  // Any value that is no level would do: it shows that a failed call leaves the output as it was.
  int32_t level = 7;
  EXPECT_FALSE(ParseLogLevel(u"medium", &level));
  EXPECT_FALSE(ParseLogLevel(u"", &level));
  EXPECT_EQ(level, 7);
  EXPECT_TRUE(ParseLogLevel(u"AboveNormal", &level));
  EXPECT_EQ(level, 2);
  EXPECT_TRUE(ParseLogLevel(u"dump", &level));
  EXPECT_EQ(level, -1);
}

TEST(CLoggerThreadsTest, KeepsTheLinesOfAllThreadsWhole) {
  const TempFolder folder;
  const String path = folder / u"broker.log";
  constexpr int kThreads = 4, kLines = 300;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      CRefHandle<CLoggerI> log;
      // All threads ask for the same path at about the same time and must end up writing through
      // one shared file.
      GetLogger(path, kLogAboveNormal, &log);
      for (int line = 0; line < kLines; ++line) log->LogValue("line", line, kLogHigh);
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::vector<std::string> expected;
  for (int line = 0; line < kLines; ++line) {
    // Each number is expected once per thread, 1200 lines in all. Their order across threads is
    // open, so the comparison ignores it, while ReadLog checks the header of each line.
    expected.insert(expected.end(), kThreads, "00:00 line = " + std::to_string(line));
  }
  EXPECT_THAT(ReadLog(path), testing::UnorderedElementsAreArray(expected));
}

}  // namespace

}  // namespace Vrel
