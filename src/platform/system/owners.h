// In a folder such as /tmp everybody can put something where a user expects his own.
#ifndef PLATFORM_SYSTEM_OWNERS_H_
#define PLATFORM_SYSTEM_OWNERS_H_

#include <sys/stat.h>
#include <unistd.h>

#include <string>

namespace Vrel {

// Whether the user can rely on what `maker` has put at the path: not where everybody may put
// something, unless he owns the folder. The system itself asks the same of links and files there,
// where its protection is on.
inline bool IsReliable(uid_t maker, const std::string& path) {
  const std::string folder = path.substr(0, path.rfind('/') + 1);
  struct stat status;
  return maker == geteuid() || maker == 0 ||
         (stat(folder.empty() ? "." : folder.c_str(), &status) == 0 &&
          (status.st_uid == maker || !(status.st_mode & S_IWOTH)));
}

// Whether a file has the owner of its folder.
inline bool HasFolderOwner(const std::string& path) {
  struct stat file, folder;
  return stat(path.c_str(), &file) == 0 &&
         stat(path.substr(0, path.rfind('/') + 1).c_str(), &folder) == 0 &&
         file.st_uid == folder.st_uid;
}

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_OWNERS_H_
