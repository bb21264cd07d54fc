#include "platform/system/temp_folder_path.h"

#include <filesystem>

#include "platform/com/com_object.h"
#include "platform/core/installation.h"
#include "platform/core/path.h"

namespace Vrel {

CTempFolderPath::CTempFolderPath() : CTempFolderPath(VrelOSDir::GetTempPathW()) {}
CTempFolderPath::CTempFolderPath(std::u16string_view parent)
    : parent_(parent), path_(ScratchHold::NewPath(parent)) {}

CTempFolderPath::~CTempFolderPath() { DeleteFolderTree(path_); }

bool CTempFolderPath::Create() {
  ScratchHold::ForEachLeftover(parent_, DeleteFolderTree);
  while (CreateFolder(path_, FolderAccess::kOwner)) {
    if (hold_.Take(path_)) return true;
    if (LastError() != kErrorSharing) break;
    // Taken for a leftover, and perhaps not gone yet.
    path_ = ScratchHold::NewPath(parent_);
  }
  return false;
}

void DeleteFolderTree(std::u16string_view folder) {
  Guard([&] {  // called by destructors
    FileSystemPath path(folder);
    if (path.IsEmpty()) return;
    path.MakeAbsolute();
    std::string native = NativePath(path.Text());
    while (native.ends_with('/')) native.pop_back();  // else a link would be followed
    // remove_all does not leave the folder, whatever others put into it meanwhile.
    std::error_code error;
    if (!native.empty()) std::filesystem::remove_all(native, error);
  });
}

}  // namespace Vrel
