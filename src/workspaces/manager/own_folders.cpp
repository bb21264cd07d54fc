#include "workspaces/manager/own_folders.h"

#include <sys/stat.h>

#include <utility>

#include "platform/core/path.h"
#include "platform/system/temp_folder_path.h"

namespace Vrel {

namespace {

constexpr std::u16string_view kMarker = u".packaging";

// Whether the entry of a composite may have been written after the marker: then it may name the folder.
bool IsWrittenSince(const String& marker, const String& entry) {
  struct stat made, written;
  if (stat(NativePath(entry).c_str(), &written) != 0) return false;
  return stat(NativePath(marker).c_str(), &made) != 0 ||
         std::pair(written.st_ctim.tv_sec, written.st_ctim.tv_nsec) >=
             std::pair(made.st_mtim.tv_sec, made.st_mtim.tv_nsec);
}

}  // namespace

bool MakeOwnFolder(const String& composite, const String& path, PathClaim* claim) {
  const String folder = FileSystemPath(path).GetPath(true);
  std::vector<FolderEntry> markers;
  ListFolder(path, u"*.packaging", &markers);
  for (const FolderEntry& marker : markers) {
    const String left = JoinPath(path, marker.name),
                 name = marker.name.substr(0, marker.name.size() - kMarker.size());
    PathClaim killed;
    if (!killed.TakeOver(left) || IsWrittenSince(left, folder + name + u".loc")) continue;
    // Moved before it is deleted: half deleted and without a marker it would block the name.
    CTempFolderPath gone(folder);
    if (!gone.Create() || !MoveFile(path, JoinPath(gone.Text(), u"00"), /*replace=*/false)) {
      DeleteFolderTree(path);
    }
  }
  RemoveFolder(path);  // an empty one, from a process that was killed before it made the marker
  if (!CreateFolder(path)) return false;
  claim->Take(JoinPath(path, composite + String(kMarker)));
  return true;
}

}  // namespace Vrel
