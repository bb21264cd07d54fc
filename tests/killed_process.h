// What a process leaves in a folder that is killed between two of its changes to the names there.
// Test programs that include this count the system's calls.
//
//   for (int calls = 0; IsKilledAfter(calls, folder, [&] { RenameLocator(…); }); ++calls) {
//     …                                    // what everybody else finds now
//   }
#ifndef TESTS_KILLED_PROCESS_H_
#define TESTS_KILLED_PROCESS_H_

#include <fcntl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <functional>
#include <string>

namespace Vrel {

inline std::atomic<int> calls_left = -1;  // until this process is killed; -1 for never
inline std::string counted_folder;
inline bool has_hard_links = true;  // false: as on file systems without them

inline long CountCall(const char* path, long number, auto... arguments) {
  const bool counts = std::string_view(path).find(counted_folder) != std::string_view::npos;
  if (calls_left >= 0 && counts && calls_left-- == 0) {
    kill(getpid(), SIGKILL);
    pause();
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

}  // namespace Vrel

extern "C" {

[[gnu::weak]] int rename(const char* from, const char* to) noexcept {
  return Vrel::CountCall(from, SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0);
}
[[gnu::weak]] int renameat2(int from_folder, const char* from, int to_folder, const char* to,
                            unsigned flags) noexcept {
  return Vrel::CountCall(from, SYS_renameat2, from_folder, from, to_folder, to, flags);
}
[[gnu::weak]] int link(const char* from, const char* to) noexcept {
  if (!Vrel::has_hard_links) {
    errno = EPERM;
    return -1;
  }
  return Vrel::CountCall(from, SYS_linkat, AT_FDCWD, from, AT_FDCWD, to, 0);
}
[[gnu::weak]] int unlink(const char* path) noexcept {
  return Vrel::CountCall(path, SYS_unlinkat, AT_FDCWD, path, 0);
}
[[gnu::weak]] int mkdir(const char* path, mode_t mode) noexcept {
  return Vrel::CountCall(path, SYS_mkdirat, AT_FDCWD, path, mode);
}

}  // extern "C"

#endif  // TESTS_KILLED_PROCESS_H_
