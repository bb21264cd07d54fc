// What a process leaves in a folder that is killed between two of its changes to the names there, and
// what others do while it stands still there. Test programs that include this count the system's
// calls.
//
//   for (int calls = 0; IsKilledAfter(calls, folder, [&] { RenameLocator(…); }); ++calls) {
//     …                                    // what everybody else finds now
//   }
//   StoppedProcess renaming(calls, folder, [&] { return Succeeded(RenameLocator(…)) ? 0 : 1; });
//   …                                       // what everybody else does meanwhile
//   EXPECT_EQ(0, renaming.Continue());
#ifndef TESTS_KILLED_PROCESS_H_
#define TESTS_KILLED_PROCESS_H_

#include <fcntl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <functional>
#include <string>

namespace Vrel {

inline std::atomic<int> calls_left = -1;  // until this process gets the signal; -1 for never
inline int signal_then = SIGKILL;
inline bool does_call_before = false;  // the signal comes after the last call, not in front of it
inline std::string counted_folder;
inline bool has_hard_links = true;  // false: as on file systems without them

// Some callers have no memory left.
inline bool IsCounted(int folder, const char* name) {
  char held[32], path[8192] = {};
  snprintf(held, sizeof(held), "/proc/self/fd/%d", folder);
  if (readlink(held, path, 4096) < 0) path[0] = 0;
  strncat(strcat(path, "/"), name, 4000);
  return strstr(path, counted_folder.c_str());
}

inline long CountCall(int folder, const char* name, long number, auto... arguments) {
  if (calls_left >= 0 && IsCounted(folder, name) && calls_left-- == 0) {
    if (does_call_before) {
      const long result = syscall(number, arguments...);
      const int error = errno;
      kill(getpid(), signal_then);
      errno = error;
      return result;
    }
    kill(getpid(), signal_then);
    if (signal_then == SIGKILL) pause();
  }
  return syscall(number, arguments...);
}

// False when the body came to its end before.
inline bool IsKilledAfter(int calls, const std::string& folder, const std::function<void()>& body) {
  const pid_t child = fork();
  if (child == 0) {
    counted_folder = folder.substr(folder.rfind('/'));
    calls_left = calls;
    body();
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  return WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL;
}

class StoppedProcess {
 public:
  StoppedProcess(int calls, const std::string& folder, const std::function<int()>& body)
      : child_(fork()) {
    if (child_ == 0) {
      counted_folder = folder.substr(folder.rfind('/'));
      signal_then = SIGSTOP;
      calls_left = calls;
      _exit(body());
    }
    waitpid(child_, &status_, WUNTRACED);
  }

  bool IsStopped() const { return WIFSTOPPED(status_); }  // false: the body came to its end before
  int Continue() {                                        // to its end, with what the body answers
    if (IsStopped()) {
      kill(child_, SIGCONT);
      waitpid(child_, &status_, 0);
    }
    return WIFEXITED(status_) ? WEXITSTATUS(status_) : -1;
  }

 private:
  const pid_t child_;
  int status_ = 0;
};

}  // namespace Vrel

extern "C" {

[[gnu::weak]] int renameat(int from_folder, const char* from, int to_folder,
                           const char* to) noexcept {
  return Vrel::CountCall(from_folder, from, SYS_renameat2, from_folder, from, to_folder, to, 0);
}
[[gnu::weak]] int renameat2(int from_folder, const char* from, int to_folder, const char* to,
                            unsigned flags) noexcept {
  return Vrel::CountCall(from_folder, from, SYS_renameat2, from_folder, from, to_folder, to, flags);
}
[[gnu::weak]] int linkat(int from_folder, const char* from, int to_folder, const char* to,
                         int flags) noexcept {
  if (!Vrel::has_hard_links) {
    errno = EPERM;
    return -1;
  }
  return Vrel::CountCall(from_folder, from, SYS_linkat, from_folder, from, to_folder, to, flags);
}
[[gnu::weak]] int unlinkat(int folder, const char* name, int flags) noexcept {
  return Vrel::CountCall(folder, name, SYS_unlinkat, folder, name, flags);
}
[[gnu::weak]] int unlink(const char* path) noexcept {  // of SQLite
  return Vrel::CountCall(AT_FDCWD, path, SYS_unlinkat, AT_FDCWD, path, 0);
}
[[gnu::weak]] int mkdirat(int folder, const char* name, mode_t mode) noexcept {
  return Vrel::CountCall(folder, name, SYS_mkdirat, folder, name, mode);
}

}  // extern "C"

#endif  // TESTS_KILLED_PROCESS_H_
