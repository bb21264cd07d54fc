// Locators may store the places of their participants and data relative to their own folder. For
// one that is written into another folder they have to be absolute first.
#ifndef WORKSPACES_MANAGER_STORED_PATHS_H_
#define WORKSPACES_MANAGER_STORED_PATHS_H_

#include "interfaces/locators/locator.h"

namespace Vrel {

// Changes the opened locator, not what is stored of it. True when it uses relative paths: a copy
// may go back to them. A locator with a definition has its paths there, and every copy keeps them
// right by itself. Throws a StatusError.
bool MakeStoredPathsAbsolute(ILocator* locator);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_STORED_PATHS_H_
