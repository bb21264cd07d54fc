/*
 * Checks which messages the logger writes to the file named by an environment variable, and how a
 * line is built. The fixture sets the path before each test body and removes the path and level
 * settings afterwards, so loggers are made inside the tests. A message whose level is above the
 * limit is dropped and still returns S_OK.
 */
#include "platform/core/server_logger.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "temp_folder.h"

namespace Vrel {

namespace {

class ServerLog : public testing::Test {
 protected:
  ServerLog() { setenv("VREL_SERVER_LOG", path_.c_str(), 1); }
  ~ServerLog() override {
    unsetenv("VREL_SERVER_LOG");
    unsetenv("VREL_SERVER_LOG_LEVEL");
  }
  std::vector<std::string> Lines() const {
    std::vector<std::string> lines;
    std::ifstream file(path_);
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    return lines;
  }

  // Has to stand before path_, which is built from it: members are made in the order of their
  // declaration.
  TempFolder scratch_;
  std::string path_ = scratch_.Native() + "/server.log";
};

TEST_F(ServerLog, OneLineForEachMessage) {
  ServerLogger logger;
  EXPECT_TRUE(logger.WillLog(3));
  EXPECT_FALSE(logger.WillLog(4));
  // Each line break becomes one blank, so \r\n gives two and U+2028 one. The %s comes out as it
  // is, since the text is no format.
  EXPECT_EQ(logger.LogMessage(1, u"Broker", -7, u"first\r\nsecond\u2028%s"), S_OK);
  EXPECT_EQ(logger.LogMessage(4, u"Broker", 0, u"a detail"), S_OK);
  EXPECT_EQ(logger.LogMessage(3, u"Broker", 0, 1.25, u"done"), S_OK);
  std::vector<std::string> lines = Lines();
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_TRUE(lines[0].ends_with("\t1\tBroker\t-7\t\tfirst  second %s")) << lines[0];
  EXPECT_TRUE(lines[1].ends_with("\t3\tBroker\t0\t1.250\tdone")) << lines[1];

  setenv("VREL_SERVER_LOG_LEVEL", "100", 1);
  EXPECT_TRUE(ServerLogger().WillLog(100));
}

TEST_F(ServerLog, NothingWithoutAFile) {
  for (const char* path : {"", "/dev/null/none", "C:\\log"}) {
    setenv("VREL_SERVER_LOG", path, 1);
    ServerLogger logger;
    EXPECT_FALSE(logger.WillLog(1)) << path;
    EXPECT_EQ(logger.LogMessage(1, u"", 0, u"lost"), S_OK);
  }
}

// He would read what the host tells.
TEST_F(ServerLog, IsNoStrangersFile) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  std::ofstream(path_) << "";
  // Open to all with the sticky bit, as a shared temporary folder is.
  ASSERT_EQ(0, chmod(scratch_.Native().c_str(), 01777));
  ASSERT_EQ(0, chown(path_.c_str(), 65534, 65534));
  EXPECT_FALSE(ServerLogger().WillLog(1));
}

TEST_F(ServerLog, LinesOfTwoProcessesStayWhole) {
  const String text(200, u'x');
  for (int child = 0; child < 2; ++child) {
    if (fork() == 0) {
      ServerLogger logger;
      for (int i = 0; i < 10000; ++i) logger.LogMessage(1, u"source", i, text);
      // Skips the exit handlers that the child has copied from the test program.
      _exit(0);
    }
  }
  // Goes on until no child is left, so that the file is complete before it is read.
  while (wait(nullptr) > 0) {
  }
  std::vector<std::string> lines = Lines();
  EXPECT_EQ(lines.size(), 20000u);
  const std::string end = "\t\t" + ToUtf8(text);
  for (const std::string& line : lines) {
    // The prefix always has 19 characters; a line torn by the other process would move the first
    // field or spoil the end.
    ASSERT_TRUE(line.ends_with(end) && line.find("\t1\tsource\t") == 19) << line;
  }
}

}  // namespace

}  // namespace Vrel
