/*
 * Chooses a path at construction, makes the folder only in Create, and deletes it through the hold
 * at destruction.
 */
#include "platform/system/temp_folder_path.h"

#include "platform/core/installation.h"

namespace Vrel {

CTempFolderPath::CTempFolderPath() : CTempFolderPath(VrelOSDir::GetTempPathW()) {}
CTempFolderPath::CTempFolderPath(std::u16string_view parent)
    : parent_(parent), path_(ScratchHold::NewPath(parent)) {}

CTempFolderPath::~CTempFolderPath() { hold_.Delete(); }

bool CTempFolderPath::Create() {
  ScratchHold::DeleteLeftovers(parent_);
  while (!hold_.MakeFolder(path_)) {
    // Any error but a sharing one ends the loop, its reason left in LastError.
    if (LastError() != kErrorSharing) return false;
    path_ = ScratchHold::NewPath(parent_);  // the other may not be gone yet
  }
  return true;
}

}  // namespace Vrel
