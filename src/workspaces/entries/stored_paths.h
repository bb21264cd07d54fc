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

// Throws where the properties of a locator name something that some who may write its file cannot read: a locator that
// it asks, a table, a broker's files. Without a file nobody else has written them.
void CheckStoredPaths(IPropertySet* properties, const String& folder, const String& file);

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_STORED_PATHS_H_
