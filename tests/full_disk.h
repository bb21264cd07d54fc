// A disk without room, for this process: files do not grow beyond a size while it lives.
#ifndef TESTS_FULL_DISK_H_
#define TESTS_FULL_DISK_H_

#include <sys/resource.h>

#include <csignal>

namespace Vrel {

class FullDisk {
 public:
  // What the host hears of it, and of which file: SQLite does not always tell why it could not write one.
  static constexpr const char* kSentence =
      "The file (would be larger than is allowed|cannot be used): /";

  explicit FullDisk(rlim_t bytes) : handler_(std::signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit limit = {bytes, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &before_);
    std::signal(SIGXFSZ, handler_);
  }
  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;

 private:
  void (*handler_)(int);
  rlimit before_;
};

}  // namespace Vrel

#endif  // TESTS_FULL_DISK_H_
