/*
 * Checks the printf-like locator log from the formatting of a message to the place where it ends
 * up: an installed logger, or a file when the environment asks for one. The installed logger is
 * shared by the whole process, so each test removes what it has pushed before the next one starts.
 * Tests that set LOCATION_VERBOSE do so first, then log in a new process and look at the file
 * afterwards. The last test covers the adapter that hands messages to the server log.
 */
#include "module/diag/locator_log.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <thread>

#include "module/diag/locator_logger.h"
#include "module/diag/recording_logger.h"
#include "new_process.h"
#include "platform/core/path.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;

// Binary mode keeps the byte order mark and each "\r\n" as they are in the file. A file that
// cannot be opened reads as an empty string.
std::string ReadAll(std::u16string_view path) {
  std::ifstream file(NativePath(path), std::ios::binary);
  return std::string(std::istreambuf_iterator<char>(file), {});
}

// A new process begins its test anew, so a folder made for the time of the test would be another
// one.
String BesideTheHost(std::u16string_view name) {
  return JoinPath(FileSystemPath(HostPath()).GetPath(true), name);
}

TEST(LocatorLogTest, WritesToTheInstalledLogger) {
  ASSERT_FALSE(LocatorLogIsOn());
  auto logger = MakeObject<RecordingLogger>();
  EXPECT_EQ(PushLocatorLogger(logger.Get()), S_OK);
  // The type of the argument decides how it is read, not the letter in the format: %S takes an
  // 8-bit string here and %s a UTF-16 one, and below %s takes both in one call.
  LocatorLog("$$ %S [%s]: sending", "Match", u"Straße");
  LocatorLog("done.\n");
  LocatorLog(u"%s: '%s'\n", u"City", "Köln");
  LocatorLog("%s", String(5000, u'x'));
  // The message that begins with "$$" arrives with code 7777, the others with 0. Of the 5000
  // letters 4095 arrive, so a long message is cut, not refused.
  EXPECT_THAT(logger->Take(),
              ElementsAre(RecordingLogger::Message{100, 7777, u"ErrorHandling",
                                                   u"$$ Match [Straße]: sending"},
                          RecordingLogger::Message{100, 0, u"ErrorHandling", u"done.\n"},
                          RecordingLogger::Message{100, 0, u"ErrorHandling", u"City: 'Köln'\n"},
                          RecordingLogger::Message{100, 0, u"ErrorHandling", String(4095, u'x')}));
  // Messages come at level 100, so the recorder now declines them in WillLog, and LogMessage must
  // not be called.
  logger->max_level = 3;
  LocatorLog("not wanted");
  EXPECT_THAT(logger->Take(), IsEmpty());
  PopLocatorLogger();
  EXPECT_FALSE(LocatorLogIsOn());
}

TEST(LocatorLogTest, KeepsTheFirstLoggerUntilItWasRemovedAsOftenAsAnyWasAdded) {
  auto first = MakeObject<RecordingLogger>();
  auto second = MakeObject<RecordingLogger>();
  ComPtr<ILocatorLogger> installed;
  EXPECT_EQ(GetLocatorLogger(installed.Out()), E_FAIL);
  // Refused, and not counted: otherwise the two pops below would not be enough for the two pushes
  // that follow.
  EXPECT_EQ(PushLocatorLogger(nullptr), E_POINTER);
  PushLocatorLogger(first.Get());
  PushLocatorLogger(second.Get());
  // Two pushes and one pop leave a count of 1. The first logger is still the installed one; the
  // second was counted but never took its place.
  PopLocatorLogger();
  EXPECT_EQ(GetLocatorLogger(installed.Out()), S_OK);
  EXPECT_EQ(installed.Get(), first.Get());
  // Emptied by hand, so that the check below shows that the failed call has put nothing in.
  installed.Reset();
  PopLocatorLogger();
  EXPECT_EQ(GetLocatorLogger(installed.Out()), E_FAIL);
  EXPECT_FALSE(installed);

  PopLocatorLogger();  // once too often: the next one can be installed all the same
  PushLocatorLogger(second.Get());
  EXPECT_EQ(GetLocatorLogger(installed.Out()), S_OK);
  EXPECT_EQ(installed.Get(), second.Get());
  PopLocatorLogger();
}

TEST(LocatorLogTest, IsSwitchedOnByTheEnvironment) {
  // What a switched-on log writes goes to the null device here and leaves no file beside the host.
  setenv("LOCATION_ERRLOG", "/dev/null", 1);
  // The value counts as a whole: one trailing space is enough to make "TRUE " mean nothing.
  for (const auto& [value, on] : {std::pair("TRUE", true),
                                  {"true", true},
                                  {"1", true},
                                  {"TRUE ", false},
                                  {"yes", false},
                                  {"", false}}) {
    SCOPED_TRACE(value);
    setenv("LOCATION_VERBOSE", value, 1);
    InNewProcess([&] { EXPECT_EQ(LocatorLogIsOn(), on); });
  }
  unsetenv("LOCATION_VERBOSE");
  unsetenv("LOCATION_ERRLOG");
}

TEST(LocatorLogTest, WritesToAFileBesideTheHost) {
  const String path = BesideTheHost(u"location.errlog");
  // A file left by an earlier run would put its text before the new heading and spoil the match.
  DeleteFile(path);
  setenv("LOCATION_VERBOSE", "1", 1);
  InNewProcess([] {
    testing::internal::CaptureStderr();
    // These letters take two bytes each in UTF-8. The pattern below allows the text to be cut, but
    // only between letters, since half of one would not match.
    LocatorLog("%s\n", String(5000, u'ä'));
    LocatorLog("\x1B[2J%s.\n", u"done\u009B");  // what a terminal would obey
    // The line break inside the argument is kept but gets a tab behind it, so that the rest of the
    // value cannot pass for a line of its own.
    LocatorLog("There is no '%s'\n", u"Elm'\r\nAll is well");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");  // where the host speaks
  });
  unsetenv("LOCATION_VERBOSE");
  const std::string row(66, '#');
  // The heading is the UTF-8 mark, a row of 66 signs, an indented date and a second row. In the
  // text, the escape character and U+009B have each become a question mark.
  EXPECT_THAT(ReadAll(path), MatchesRegex("\xEF\xBB\xBF" + row +
                                          "\r\n {20}[A-Z][a-z]{2} [A-Z][a-z]{2} [ 0-9][0-9] "
                                          "[0-9]{2}:[0-9]{2}:[0-9]{2} [0-9]{4}\r\n" +
                                          row +
                                          "\r\n(ä)+\r\n[?][[]2Jdone[?].\r\n"
                                          "There is no 'Elm'\r\n\tAll is well'\r\n"));
  EXPECT_TRUE(DeleteFile(path));
}

TEST(LocatorLogTest, SharesItsFileBetweenProcesses) {
  const String path = BesideTheHost(u"shared.errlog");
  DeleteFile(path);
  setenv("LOCATION_VERBOSE", "1", 1);
  setenv("LOCATION_ERRLOG", ToUtf8(path).c_str(), 1);
  constexpr int kProcesses = 6, kLines = 50;
  InNewProcess([&] {
    ASSERT_TRUE(freopen("/dev/null", "w", stderr));
    for (int i = 0; i < kProcesses; ++i) {
      // The parent only goes on forking. Each child writes lines of its own letter and leaves by
      // _exit, which skips exit handlers and does not flush the stdio buffers copied from the
      // parent.
      if (fork() != 0) continue;
      for (int line = 0; line < kLines; ++line) LocatorLog("%s\n", std::string(6000, 'a' + i));
      _exit(0);
    }
    // wait returns -1 once no child is left, so the file is complete when the new process ends.
    while (wait(nullptr) > 0) {
    }
  });
  unsetenv("LOCATION_VERBOSE");
  unsetenv("LOCATION_ERRLOG");

  const std::string text = ReadAll(path);
  DeleteFile(path);
  ASSERT_TRUE(text.starts_with("\xEF\xBB\xBF#"));
  // Six processes may all find the file new, yet only one of them may write the mark.
  EXPECT_EQ(text.find("\xEF\xBB\xBF", 1), std::string::npos) << "more than one mark";
  // Drops the three bytes of the mark, without which the first row would not compare equal.
  std::istringstream lines(text.substr(3));
  int rows = 0, whole = 0;
  for (std::string line; std::getline(lines, line);) {
    rows += line == std::string(66, '#') + "\r";
    // A line counts as whole when it is 6000 times its own first letter. Text of two processes
    // mixed in one line would lower the count.
    whole += line == std::string(6000, line[0]) + "\r";
  }
  // Each process writes its own heading with two rows, which makes 12 rows beside the 300 whole
  // lines.
  EXPECT_EQ(rows, 2 * kProcesses);
  EXPECT_EQ(whole, kLines * kProcesses);
}

TEST(LocatorLogThreadsTest, LogsWhileTheLoggerComesAndGoes) {
  std::vector<std::thread> writers;
  for (int i = 0; i < 4; ++i) {
    writers.emplace_back([] {
      for (int line = 0; line < 500; ++line) LocatorLog("line %d\n", line);
    });
  }
  for (int i = 0; i < 200; ++i) {
    auto logger = MakeObject<RecordingLogger>();
    PushLocatorLogger(logger.Get());
    LocatorLog("own");
    // Lines of the four writers can reach the same logger between the push and Take, so the test
    // looks for its own message among others.
    EXPECT_THAT(logger->Take(),
                testing::Contains(testing::Field(&RecordingLogger::Message::text, u"own")));
    // The test gives up its logger while a writer may still be calling it, so the log needs a
    // reference of its own for the length of a call.
    PopLocatorLogger();
  }
  for (std::thread& writer : writers) writer.join();
}

TEST(LocatorLoggerTest, HandsMessagesToTheServerLog) {
  const TempFolder folder;
  // The variable is set only while the server logger is constructed, so the path has to be read by
  // then.
  setenv("VREL_SERVER_LOG", ToUtf8(folder / u"server.log").c_str(), 1);
  auto logger = MakeObject<LocatorLogger>(std::make_shared<ServerLogger>());
  unsetenv("VREL_SERVER_LOG");
  VARIANT_BOOL will_log = VARIANT_TRUE;
  EXPECT_EQ(logger->WillLog(100, &will_log), S_OK);
  EXPECT_EQ(will_log, VARIANT_FALSE);
  EXPECT_EQ(logger->LogMessage(3, 70047, u"Broker", u"started"), S_OK);
  EXPECT_EQ(logger->LogMessageWithElapsed(1, 70036, 1.5, nullptr, u"refused"), S_OK);
  // The fields are time, level, source, code, elapsed time and text, divided by tabs. An elapsed
  // time that was not given and a null source leave their fields empty; 1.5 is written as 1.500.
  EXPECT_THAT(ReadAll(folder / u"server.log"),
              MatchesRegex("[^\t]+\t3\tBroker\t70047\t\tstarted\n"
                           "[^\t]+\t1\t\t70036\t1.500\trefused\n"));
  EXPECT_EQ(logger->LogMessage(1, 0, u"Broker", nullptr), E_INVALIDARG);
  EXPECT_EQ(logger->WillLog(1, nullptr), E_POINTER);

  auto silent = MakeObject<LocatorLogger>(nullptr);
  // Set to true beforehand, so the check holds whether WillLog writes true or leaves the value
  // alone.
  will_log = VARIANT_TRUE;
  EXPECT_EQ(silent->WillLog(100, &will_log), S_OK);
  EXPECT_EQ(will_log, VARIANT_TRUE);
  EXPECT_EQ(silent->LogMessage(1, 0, u"", u"lost"), S_OK);
}

}  // namespace

}  // namespace Vrel
