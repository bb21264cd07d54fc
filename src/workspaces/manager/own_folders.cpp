#include "workspaces/manager/own_folders.h"

#include "platform/core/path.h"
#include "platform/system/temp_folder_path.h"

namespace Vrel {

bool MakeOwnFolder(const String& path, PathClaim* claim, ScratchHold* made) {
  const String folder = FileSystemPath(path).GetPath(true);
  std::vector<FolderEntry> markers, locators;
  // Any locator beside it may name it: the composite that was written may have another name by now.
  if (ListFolder(folder, u"*.loc", &locators) && locators.empty()) {
    ListFolder(path, u"*.packaging", &markers);
  }
  for (const FolderEntry& marker : markers) {
    PathClaim killed;
    if (!killed.TakeOver(JoinPath(path, marker.name))) continue;
    // Moved before it is deleted: half deleted and without a marker it would block the name.
    CTempFolderPath gone(folder);
    if (!gone.Create()) return false;
    const String moved = JoinPath(gone.Text(), u"00");
    if (!MoveFile(path, moved, /*replace=*/false)) return false;
    // Something else has got the name meanwhile. Here nobody else can change it.
    if (!FileExists(JoinPath(moved, marker.name))) MoveFile(moved, path, /*replace=*/false);
  }
  RemoveFolder(path);  // an empty one, from a process that was killed before it made the marker
  return made->MakeFolder(path) && claim->Take(JoinPath(path, u"new.packaging"));
}

}  // namespace Vrel
