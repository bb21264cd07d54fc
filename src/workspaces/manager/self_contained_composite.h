// Makes a composite locator independent of where its participants lie: composites among them are
// written below its own folder, the others are found under the path that a server maps theirs to.
//
//   /data/city/Town.loc              the composite
//   /data/city/00/Suburbs.loc        its first participant that is a composite itself
#ifndef WORKSPACES_MANAGER_SELF_CONTAINED_COMPOSITE_H_
#define WORKSPACES_MANAGER_SELF_CONTAINED_COMPOSITE_H_

#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "platform/core/text.h"

namespace Vrel {

struct IServerContext;

// The composite in `folder`, which is made when it is missing. In its own folder it is saved in
// place, in another one it takes the place of a locator of its name, unless that is one of its
// participants: kLocatorExists. Null for a locator that is no composite, lies on a server or has no
// participants to handle. Throws a StatusError. Then what it has made is gone, unless a locator was
// replaced already: that one stays as it is now, with all that was made.
ComPtr<ILocatorName> CopyCompositeParticipants(ILocatorName* name, IServerContext* server,
                                               const String& folder, ILocatorManager2* manager);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_SELF_CONTAINED_COMPOSITE_H_
