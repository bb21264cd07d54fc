// Takes along what a broker has in files of its own, such as its recognition data, when it is written
// into another folder.
//
//   /package/City.loc
//   /package/City files/words          a file or folder that City names in its properties
//   /package/City files 2/words        the same of one that takes its place
#ifndef WORKSPACES_MANAGER_BROKER_FILES_H_
#define WORKSPACES_MANAGER_BROKER_FILES_H_

#include <functional>

#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

struct ILocatorWorkspace;
struct ILocatorWorkspaceImpl;
struct IPropertySet;

// What a broker from others names may be any file of the user. So only that is copied which brokers
// read: documents with names or categories, priorities, tables of ready answers, and the indexes of
// recognition data, without links in their folders. The log names all else; its paths stay.
//
// Copies them into the folder that `make_folder` makes before the first one. The properties, which
// have absolute paths, name the copies: relative to where that folder lies, or by the whole path.
// `broker` answers for what they name. Throws a StatusError.
void CopyBrokerFiles(const NamedBy& broker, IPropertySet* properties, bool relative,
                     const std::function<String()>& make_folder);

// The metadata of a composite describe it to people: it works without them.
HRESULT CopyMetadata(ILocatorWorkspace* from, const String& name, ILocatorWorkspaceImpl* to,
                     const String& new_name);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_BROKER_FILES_H_
