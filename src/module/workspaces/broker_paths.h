// The files and folders that a broker names in its own properties, such as its recognition data.
//
//   ChangeBrokerPaths(properties, [&](String* path) { MakeRelativePath(path, folder); });
#ifndef MODULE_WORKSPACES_BROKER_PATHS_H_
#define MODULE_WORKSPACES_BROKER_PATHS_H_

#include <functional>

#include "platform/core/text.h"

namespace Vrel {

struct IPropertySet;

// Paths reach `change` without quotes. Missing properties stay missing. Throws a StatusError.
void ChangeBrokerPaths(IPropertySet* properties, const std::function<void(String* path)>& change);

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_BROKER_PATHS_H_
