// Where locators lie unless a host says otherwise, and tests of version texts.
#ifndef MODULE_WORKSPACES_SETTINGS_H_
#define MODULE_WORKSPACES_SETTINGS_H_

#include "platform/com/com.h"
#include "platform/core/installation.h"

namespace Vrel {

struct IVrelLocatorReleaseInfo;

// The folder of the user or of the machine, with a separator at its end. It comes from the registry
// value "LocatorDirectory" below Software\Vrel\<product>\Kovrantel\Locator\Settings, else it is
// "Vrel/Locators" in the user's data or, for the machine, "Locators" below VREL_HOME or else beside
// the library. The user's and the registry's are made when they are missing.
String GetDefaultLocatorFolder(bool per_machine);
// The same, or its subfolder for the language of the messages when there is one.
String GetLocatorFolderPath(bool per_machine);
// The folders "shared" of the machine's styles and of those that came with the library, to which people link from their
// own, with a separator at their ends. What else lies beside styles may be the user's.
StringArray FoldersSharedByStyles();

// True for null and for an empty text, too.
bool IsReleaseOlderThan92(IVrelLocatorReleaseInfo* release);

// Whether a build, the running one, is at least "10.8", or lies within "10.0-10.8" or "-11". True
// for an empty text, false for one that cannot be read.
bool CheckBuildVersion(std::u16string_view version,
                       VrelSxS::BuildInformation running = VrelSxS::GetCurrentBuildInformation());

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_SETTINGS_H_
