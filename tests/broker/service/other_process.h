// This test program once more, as another process that plays one disabled test.
//
//   OtherProcess server("DISABLED_Role.Play", {{"VREL_ROLE", "serve"}});
//   EXPECT_EQ("ready", server.Hear());                    // what the test says with Say("ready")
//   server.Signal(SIGSTOP);
//
// It is killed with the object. The test begins with EndWithParent().
#ifndef TESTS_BROKER_SERVICE_OTHER_PROCESS_H_
#define TESTS_BROKER_SERVICE_OTHER_PROCESS_H_

#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

namespace Vrel {

inline constexpr int kVoice = 7;  // the file that the process speaks through

// For the beginning of such a test: a service that outlives its tests would answer others.
inline void EndWithParent() { prctl(PR_SET_PDEATHSIG, SIGKILL); }

inline void Say(const std::string& line) {
  const std::string text = line + "\n";
  ASSERT_EQ(static_cast<ssize_t>(text.size()), write(kVoice, text.c_str(), text.size()));
}

class OtherProcess {
 public:
  OtherProcess(const std::string& test,
               const std::vector<std::pair<std::string, std::string>>& variables) {
    int ends[2];
    EXPECT_EQ(0, pipe2(ends, O_CLOEXEC));
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, ends[1], kVoice);
    posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
    std::vector<std::string> texts;
    for (const auto& [name, value] : variables) texts.push_back(name + "=" + value);
    std::vector<char*> environment;
    for (std::string& text : texts) environment.push_back(text.data());
    for (char** each = environ; *each; ++each) environment.push_back(*each);
    environment.push_back(nullptr);
    std::string program = "role", disabled = "--gtest_also_run_disabled_tests",
                filter = "--gtest_filter=" + test;
    char* arguments[] = {program.data(), disabled.data(), filter.data(), nullptr};
    EXPECT_EQ(0, posix_spawn(&process_, "/proc/self/exe", &actions, nullptr, arguments,
                             environment.data()));
    posix_spawn_file_actions_destroy(&actions);
    close(ends[1]);
    voice_ = fdopen(ends[0], "r");
  }
  ~OtherProcess() {
    Kill();
    fclose(voice_);
  }
  OtherProcess(const OtherProcess&) = delete;
  OtherProcess& operator=(const OtherProcess&) = delete;

  std::string Hear() {  // the next line; empty when the process has ended
    char line[2000] = {};
    if (!fgets(line, sizeof line, voice_)) return "";
    return std::string(line, strcspn(line, "\n"));
  }
  void Signal(int signal) { kill(process_, signal); }
  void Kill() {
    if (process_ == 0) return;
    Signal(SIGKILL);
    waitpid(process_, nullptr, 0);
    process_ = 0;
  }

 private:
  pid_t process_ = 0;
  FILE* voice_ = nullptr;
};

}  // namespace Vrel

#endif  // TESTS_BROKER_SERVICE_OTHER_PROCESS_H_
