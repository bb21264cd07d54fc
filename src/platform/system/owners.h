// Who has made a file, and what the user may do with it: in a folder such as /tmp everybody can put something where he
// expects his own.
#ifndef PLATFORM_SYSTEM_OWNERS_H_
#define PLATFORM_SYSTEM_OWNERS_H_

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <string>

#include "platform/system/descriptors.h"

namespace Vrel {

inline std::string FolderOf(const std::string& path) {
  const std::string folder = path.substr(0, path.rfind('/') + 1);
  return folder.empty() ? "." : folder;
}

// Who may do what with a file. All is 0 for a missing one.
struct FileRights {
  explicit FileRights(const std::string& path) {  // of a link itself
    if (lstat(path.c_str(), &status) == 0) Read(path.c_str(), lgetxattr);
  }
  explicit FileRights(int file) {
    if (fstat(file, &status) == 0) Read(file, fgetxattr);
  }

  static constexpr char kList[] = "system.posix_acl_access";

  struct stat status = {};
  std::string list;  // an access list as the system stores it, empty where there is none

 private:
  void Read(auto file, auto get) {
    list.resize(std::max<ssize_t>(get(file, kList, nullptr, 0), 0));
    if (list.empty()) return;
    list.resize(std::max<ssize_t>(get(file, kList, list.data(), list.size()), 0));
  }
};

// Whether the path leads to what is open here already, perhaps without a name. Behind the number of a folder any path may
// follow.
inline bool IsOpened(std::string_view path) {
  constexpr std::string_view kOpened = "/proc/self/fd/";
  return path.starts_with(kOpened) && path.find('/', kOpened.size()) == path.npos;
}

// A descriptor of the file to which the path leads, or -1 (files.cpp).
OwnedFile OpenToRead(const std::string& path);

// Whether the user can rely on what `maker` has put at the path. Not in a folder such as /tmp, where each may delete only
// his own files, unless `maker` owns it: elsewhere those who may write are no strangers.
inline bool IsReliable(uid_t maker, const std::string& path, mode_t such = S_ISVTX) {
  struct stat folder;
  return stat(FolderOf(path).c_str(), &folder) == 0 &&
         (maker == geteuid() || maker == 0 || maker == folder.st_uid ||
          (folder.st_mode & such) != such);
}

// Whether the user may write into a file that is there, or replace it. Somebody else may have put it where he expects a new
// one, to read that. In such a folder of a group people share files on purpose.
inline bool MayBeWritten(uid_t maker, const std::string& path) {
  return IsReliable(maker, path, S_ISVTX | S_IWOTH);
}
inline bool MayBeWritten(const std::string& path) {
  struct stat file;
  return lstat(path.c_str(), &file) != 0 || MayBeWritten(file.st_uid, path);
}

// Whether the system lets the user replace or delete what is at the path: not always what he may write.
inline bool MayBeReplaced(const std::string& path) {
  const uid_t user = geteuid();
  struct stat file, folder;
  return lstat(path.c_str(), &file) != 0 || stat(FolderOf(path).c_str(), &folder) != 0 ||
         user == 0 || user == file.st_uid || user == folder.st_uid || !(folder.st_mode & S_ISVTX);
}

// Whether the user can write into a folder, and nobody else can exchange what he makes there.
inline bool KeepsNewFiles(const std::string& path) {
  struct stat folder;
  return access(path.c_str(), W_OK) == 0 && stat(path.c_str(), &folder) == 0 &&
         (folder.st_uid == geteuid() || folder.st_uid == 0) &&
         (!(folder.st_mode & (S_IWGRP | S_IWOTH)) || folder.st_mode & S_ISVTX);
}

// Whether a file has the owner of its folder.
inline bool HasFolderOwner(const std::string& path) {
  struct stat file, folder;
  return stat(path.c_str(), &file) == 0 && stat(FolderOf(path).c_str(), &folder) == 0 &&
         file.st_uid == folder.st_uid;
}

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_OWNERS_H_
