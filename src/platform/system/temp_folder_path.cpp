#include "platform/system/temp_folder_path.h"

#include "platform/com/com_object.h"
#include "platform/core/installation.h"

namespace Vrel {

CTempFolderPath::CTempFolderPath() : CTempFolderPath(VrelOSDir::GetTempPathW()) {}
CTempFolderPath::CTempFolderPath(std::u16string_view parent)
    : parent_(parent), path_(ScratchHold::NewPath(parent)) {}

CTempFolderPath::~CTempFolderPath() { hold_.Delete(); }

bool CTempFolderPath::Create() {
  ScratchHold::DeleteLeftovers(parent_);
  while (CreateFolder(path_, FolderAccess::kOwner)) {
    if (hold_.Take(path_)) return true;
    if (LastError() != kErrorSharing) {
      RemoveFolder(path_);
      break;
    }
    // Taken for a leftover, and perhaps not gone yet.
    path_ = ScratchHold::NewPath(parent_);
  }
  return false;
}

void DeleteFolderTree(const String& folder) {
  Guard([&] {
    ScratchHold hold;
    if (hold.Take(folder)) hold.Delete();
  });
}

}  // namespace Vrel
