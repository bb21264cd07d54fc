// Locators may store the places of their participants and data relative to their own folder. For
// one that is written into another folder they have to be absolute first.
#ifndef WORKSPACES_ENTRIES_STORED_PATHS_H_
#define WORKSPACES_ENTRIES_STORED_PATHS_H_

#include "platform/com/com.h"

namespace Vrel {

// Changes the opened locator, not what is stored of it. True when it uses relative paths: a copy
// may go back to them. A locator with a definition has its paths there, and every copy keeps them
// right by itself. Throws a StatusError.
bool MakeStoredPathsAbsolute(IUnknown* locator);

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_STORED_PATHS_H_
