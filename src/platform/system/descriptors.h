// File numbers of the system.
//
//   const OwnedFile file = BesideStreams(open(path, flags));
//   if (file < 0) return Fail(…);
#ifndef PLATFORM_SYSTEM_DESCRIPTORS_H_
#define PLATFORM_SYSTEM_DESCRIPTORS_H_

#include <utility>

namespace Vrel {

// Closes a file when it goes, and leaves errno as it is. -1 for none.
class OwnedFile {
 public:
  OwnedFile(int file = -1) : file_(file) {}
  OwnedFile(OwnedFile&& other) noexcept : file_(other.Release()) {}
  OwnedFile& operator=(OwnedFile other) noexcept {
    std::swap(file_, other.file_);
    return *this;
  }
  ~OwnedFile();
  operator int() const { return file_; }
  int Release() { return std::exchange(file_, -1); }  // who calls it closes the file

 private:
  int file_;
};

// The same file under another number than those of the standard streams; -1 stays. A host may have closed them and print
// all the same: that must not go into a file of the library that has taken their place.
OwnedFile BesideStreams(OwnedFile file);

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_DESCRIPTORS_H_
