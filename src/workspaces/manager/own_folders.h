// Folders that belong to one composite locator and lie beside it: "00" and so on with composites that
// it asks, "Town files" with files that it names.
//
//   PathClaim claim;                                 // until the composite is written
//   if (!MakeOwnFolder(u"Town", folder / u"00", &claim)) …            // there is one already
//   … fill it, and write Town.loc, which names it …
//   DeleteWithOwnFolders(folder, u"Town");
//
// While the composite is written, its new folders hold a file "Town.packaging". By that the next one
// who wants their place finds what a killed process has left.
#ifndef WORKSPACES_MANAGER_OWN_FOLDERS_H_
#define WORKSPACES_MANAGER_OWN_FOLDERS_H_

#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

// False when somebody needs the folder that is there, or for a reason in LastError.
bool MakeOwnFolder(const String& composite, const String& path, PathClaim* claim);

// Deletes a locator of the folder, and first those of its own folders that no other locator there
// names. Composites in them go with theirs, all other locators stay.
HRESULT DeleteWithOwnFolders(const String& folder, const String& name);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_OWN_FOLDERS_H_
