// Compiles the definition of a locator into the rules by which its storage works. Of a composite
// the participants are compiled, at every depth.
#ifndef WORKSPACES_MANAGER_COMPILE_LOCATOR_H_
#define WORKSPACES_MANAGER_COMPILE_LOCATOR_H_

#include <functional>

#include "platform/com/com.h"

namespace Vrel {

struct ILocatorName;
struct ITrackCancel;

using DefinitionCompiler = std::function<HRESULT(ILocatorName* name)>;

// The first failure ends it, and so does a cancel, E_ABORT; participants that were compiled before
// stay so. E_FAIL for a composite that contains itself.
HRESULT CompileLocatorTree(ILocatorName* name, ITrackCancel* tracker,
                           const DefinitionCompiler& compile);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_COMPILE_LOCATOR_H_
