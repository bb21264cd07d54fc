// A host may have closed its standard streams and print all the same. What it prints must not go into
// a file of the library that has taken their place.
//
//   const int file = BesideStreams(open(path, flags));
#ifndef PLATFORM_SYSTEM_DESCRIPTORS_H_
#define PLATFORM_SYSTEM_DESCRIPTORS_H_

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace Vrel {

// The same file under another number than those of the streams; -1 stays, and errno with it.
inline int BesideStreams(int file) {
  if (file < 0 || file > STDERR_FILENO) return file;
  const int moved = fcntl(file, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int error = errno;
  close(file);
  errno = error;
  return moved;
}

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_DESCRIPTORS_H_
