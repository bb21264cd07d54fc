#include "platform/system/named_area.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/system/errors.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

constexpr int kMostWaits = 1000;  // of a millisecond, for the folder's lock
constexpr size_t kHeader = 64;    // the kind, 32 bits, then room that keeps the memory aligned

uint32_t ErrorOfErrno() { return SystemErrorFromErrno(errno, SystemCall::kCreate); }

std::string UsersFolder() { return "/dev/shm/vrel-" + std::to_string(geteuid()); }

// The user's folder, locked while the object lives.
class LockedFolder {
 public:
  LockedFolder() {
    const std::string path = UsersFolder();
    if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST) {
      error_ = ErrorOfErrno();
      return;
    }
    file_ = BesideStreams(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (file_ < 0 || fstat(file_, &status) != 0) {
      error_ = ErrorOfErrno();
    } else if (status.st_uid != geteuid() || (status.st_mode & 077) != 0) {
      error_ = kErrorAccessDenied;  // somebody else's
    } else {
      // Everybody is done within microseconds, but for a process that was stopped just then: others go
      // on without what they share.
      for (int waits = 0; flock(file_, LOCK_EX | LOCK_NB) != 0; ++waits) {
        if ((errno != EWOULDBLOCK && errno != EINTR) || waits == kMostWaits) {
          error_ = ErrorOfErrno();
          break;
        }
        usleep(1000);
      }
    }
  }
  ~LockedFolder() {
    if (file_ >= 0) flock(file_, LOCK_UN);  // also for a process that was forked meanwhile
  }
  LockedFolder(const LockedFolder&) = delete;
  LockedFolder& operator=(const LockedFolder&) = delete;

  int File() const { return file_; }
  uint32_t Error() const { return error_; }

 private:
  OwnedFile file_;
  uint32_t error_ = 0;
};

// Letters, digits, "-" and "_" stand for themselves, all others as "=5c=": no name is a path.
std::string FileNameOf(std::u16string_view name) {
  std::string out;
  for (const char16_t unit : name) {
    if ((unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z') ||
        (unit >= u'0' && unit <= u'9') || unit == u'-' || unit == u'_') {
      out += static_cast<char>(unit);
    } else {
      char number[8];
      snprintf(number, sizeof number, "=%x=", unit);
      out += number;
    }
  }
  return out;
}

// Removes the file when nobody holds it; the folder is locked. It is opened anew, since a forked
// process shares the lock of what it inherited.
void RemoveUnheld(const LockedFolder& folder, const char* name) {
  const OwnedFile file = openat(folder.File(), name, O_RDWR | O_NOFOLLOW | O_CLOEXEC);
  if (file >= 0 && flock(file, LOCK_EX | LOCK_NB) == 0) unlinkat(folder.File(), name, 0);
}

}  // namespace

NamedArea::NamedArea(std::u16string_view name, uint32_t kind, size_t size,
                     const std::function<void(void* memory)>& build)
    : name_(FileNameOf(name)), size_(kHeader + size), status_(Open(kind, &build)) {}

NamedArea::NamedArea(std::u16string_view name, uint32_t kind, size_t size)
    : name_(FileNameOf(name)), size_(kHeader + size), status_(Open(kind, nullptr)) {}

uint32_t NamedArea::Open(uint32_t kind, const std::function<void(void* memory)>* build) {
  const auto fail = [&](uint32_t error) {
    if (map_) munmap(map_, size_);
    map_ = nullptr;
    file_ = -1;
    SetLastError(error);
    return error;
  };
  if (name_.empty()) return fail(kErrorInvalidParameter);
  const LockedFolder folder;
  if (folder.Error() != 0) return fail(folder.Error());
  file_ = BesideStreams(openat(folder.File(), name_.c_str(),
                               O_RDWR | O_NOFOLLOW | O_CLOEXEC | (build ? O_CREAT : 0), 0600));
  if (file_ < 0) return fail(!build && errno == ENOENT ? kErrorNotFound : ErrorOfErrno());
  const bool unheld = flock(file_, LOCK_EX | LOCK_NB) == 0;
  if (unheld && !build) {
    unlinkat(folder.File(), name_.c_str(), 0);
    return fail(kErrorNotFound);
  }
  if (unheld) {
    // The room is taken at once: a full system fails here, not at a later write.
    errno = ftruncate(file_, 0) != 0 ? errno : posix_fallocate(file_, 0, size_);
    if (errno != 0) {
      const uint32_t error = ErrorOfErrno();
      unlinkat(folder.File(), name_.c_str(), 0);
      return fail(error);
    }
  } else {
    struct stat status;
    if (errno != EWOULDBLOCK || fstat(file_, &status) != 0) return fail(ErrorOfErrno());
    if (static_cast<size_t>(status.st_size) < size_) return fail(kErrorInvalidHandle);
    size_ = status.st_size;
  }
  void* map = mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_SHARED, file_, 0);
  if (map == MAP_FAILED) return fail(ErrorOfErrno());
  map_ = map;
  uint32_t& stored_kind = *static_cast<uint32_t*>(map_);
  if (unheld) {
    stored_kind = kind;
    (*build)(Memory());
  } else if (stored_kind != kind) {
    return fail(kErrorInvalidHandle);
  }
  // Nobody else asks for more than a shared lock without the folder's.
  if (flock(file_, LOCK_SH | LOCK_NB) != 0) return fail(ErrorOfErrno());
  return unheld || !build ? 0 : uint32_t{kErrorAlreadyExists};
}

NamedArea::~NamedArea() {
  if (!map_) return;
  munmap(map_, size_);
  const LockedFolder folder;
  file_ = -1;
  if (folder.Error() == 0) RemoveUnheld(folder, name_.c_str());
}

void NamedArea::RemoveLeftOvers() {
  const LockedFolder folder;
  if (folder.Error() != 0) return;
  OwnedFile listed = openat(folder.File(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  DIR* const entries = fdopendir(listed);
  if (!entries) return;
  listed.Release();
  while (const dirent* entry = readdir(entries)) {
    if (entry->d_name[0] != '.') RemoveUnheld(folder, entry->d_name);
  }
  closedir(entries);
}

String NamedArea::OwnerTrouble() {
  struct stat status;
  const std::string folder = UsersFolder();
  if (lstat(folder.c_str(), &status) != 0 || status.st_uid == geteuid()) return {};
  return ToWide(folder) + u" belongs to the user " + NameOfUser(status.st_uid) +
         u". Only he or root can delete it.";
}

void* NamedArea::Memory() const { return map_ ? static_cast<char*>(map_) + kHeader : nullptr; }
size_t NamedArea::Size() const { return map_ ? size_ - kHeader : 0; }

}  // namespace Vrel
