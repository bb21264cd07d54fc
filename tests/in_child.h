// For what depends on the user's rights or on limits of the process.
#ifndef TESTS_IN_CHILD_H_
#define TESTS_IN_CHILD_H_

#include <sys/wait.h>
#include <unistd.h>

#include <functional>

namespace Vrel {

// What the body answers in a process of its own, as a user without special rights when `ordinary`.
inline int InChild(bool ordinary, const std::function<int()>& body) {
  const pid_t child = fork();
  if (child == 0) {
    if (ordinary && geteuid() == 0 && (setgid(65534) != 0 || setuid(65534) != 0)) _exit(99);
    _exit(body());
  }
  int status = 0;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

}  // namespace Vrel

#endif  // TESTS_IN_CHILD_H_
