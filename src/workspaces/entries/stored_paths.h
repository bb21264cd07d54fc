// Locators may store the places of their participants and data relative to their own folder. For
// one that is written into another folder they have to be absolute first.
#ifndef WORKSPACES_ENTRIES_STORED_PATHS_H_
#define WORKSPACES_ENTRIES_STORED_PATHS_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct IPropertySet;

// Changes the opened locator, not its stored entry. True when it used relative paths, which a copy
// may then restore. Paths within a definition are left alone: copying adjusts them. Throws a
// StatusError.
bool MakeStoredPathsAbsolute(IUnknown* locator);

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_STORED_PATHS_H_
