// In a folder such as /tmp everybody can put something where a user expects his own.
#ifndef PLATFORM_SYSTEM_OWNERS_H_
#define PLATFORM_SYSTEM_OWNERS_H_

#include <sys/stat.h>
#include <unistd.h>

#include <string>

namespace Vrel {

inline std::string FolderOf(const std::string& path) {
  const std::string folder = path.substr(0, path.rfind('/') + 1);
  return folder.empty() ? "." : folder;
}

// Whether the user can rely on what `maker` has put into the folder: not where everybody may put
// something, or where each member of a group may delete only his own, unless `maker` owns the folder.
// The system itself asks the same of files there, where its protection is on.
inline bool IsReliable(uid_t maker, const struct stat& folder) {
  return maker == geteuid() || maker == 0 || maker == folder.st_uid ||
         !(folder.st_mode & (S_IWOTH | S_ISVTX));
}
inline bool IsReliable(uid_t maker, const std::string& path) {
  struct stat folder;
  return stat(FolderOf(path).c_str(), &folder) == 0 && IsReliable(maker, folder);
}

// Whether the user may write into a file that is there, or replace it. Where each may delete only what is
// his own, as in /tmp, somebody else may have put it where the user expects a new one, to read that.
// Elsewhere people share their files on purpose.
inline bool MayBeWritten(const std::string& path) {
  struct stat file, folder;
  return lstat(path.c_str(), &file) != 0 ||
         (stat(FolderOf(path).c_str(), &folder) == 0 &&
          (!(folder.st_mode & S_ISVTX) || IsReliable(file.st_uid, folder)));
}

// Whether a file has the owner of its folder.
inline bool HasFolderOwner(const std::string& path) {
  struct stat file, folder;
  return stat(path.c_str(), &file) == 0 && stat(FolderOf(path).c_str(), &folder) == 0 &&
         file.st_uid == folder.st_uid;
}

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_OWNERS_H_
