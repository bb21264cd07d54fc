// Folders of a packaged composite that lie beside it: "00" and so on with the locators that it asks, "Town files" with
// files that it names.
//
//   PathClaim claim;                                 // until the composite is written
//   ScratchHold made;
//   if (!MakeOwnFolder(folder / u"00", &claim, &made)) …              // there is one already
//   … fill it, and write Town.loc, which names it …
//
// While the composite is written, each new folder holds a marker file "new.packaging". A marker whose process was
// killed tells the next MakeOwnFolder that the folder can be replaced, as long as no locator lies beside it.
#ifndef WORKSPACES_MANAGER_OWN_FOLDERS_H_
#define WORKSPACES_MANAGER_OWN_FOLDERS_H_

#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

// False when the folder exists and is in use, or when it cannot be made; LastError has the reason.
bool MakeOwnFolder(const String& path, PathClaim* claim, ScratchHold* made);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_OWN_FOLDERS_H_
