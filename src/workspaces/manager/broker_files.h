// Takes along what a broker has in files of its own, such as its recognition data, when it is written
// into another folder.
//
//   /package/City.loc
//   /package/City files/words          a file or folder that City names in its properties
#ifndef WORKSPACES_MANAGER_BROKER_FILES_H_
#define WORKSPACES_MANAGER_BROKER_FILES_H_

#include <functional>

#include "platform/core/text.h"

namespace Vrel {

struct IPropertySet;

// Copies them beside the broker `name` in the folder, over those of an earlier copy. The properties,
// which have absolute paths, name the copies: relative to the folder or by the whole path.
// `make_folder` is called before the first one, with the path. Throws a StatusError.
void CopyBrokerFiles(IPropertySet* properties, const String& name, const String& folder,
                     bool relative, const std::function<void(const String&)>& make_folder);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_BROKER_FILES_H_
