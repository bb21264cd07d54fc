// A name for a new locator that no other one of the workspace has.
#ifndef WORKSPACES_NAMES_UNIQUE_LOCATOR_NAME_H_
#define WORKSPACES_NAMES_UNIQUE_LOCATOR_NAME_H_

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "platform/core/text.h"

namespace Vrel {

// The name itself when it is free, else with a number behind it, from "Streets 2" on. It is cut to
// the length that the workspace allows. Throws a StatusError.
String MakeUniqueLocatorName(std::u16string_view name, ILocatorWorkspace* workspace);

// Where the index of a locator lies, or would lie. Empty for what lies in no folder. Throws a StatusError.
String FindIndex(ILocatorWorkspace* workspace, const String& name);
// The entry file of a locator in a folder, be it readable or not. Where there is none, another file that a new locator
// of this name would replace. Empty for a free name, and for what lies in no folder. Throws a StatusError.
String FindLocatorFile(ILocatorWorkspace* workspace, const String& name);
// Which entry file that is, whatever way leads there. Empty where there is none.
String IdentityOfLocator(ILocatorWorkspace* workspace, const String& name);

}  // namespace Vrel

#endif  // WORKSPACES_NAMES_UNIQUE_LOCATOR_NAME_H_
