// What a composite locator sets on its participants, and whether they can work on other threads.
#ifndef COMPOSITE_PARTICIPANT_SETTINGS_H_
#define COMPOSITE_PARTICIPANT_SETTINGS_H_

#include "interfaces/locators/locator.h"

namespace Vrel {

// A participant without such a setting keeps its own.
void SetParticipantMultithreading(ILocator* participant, bool share_data_managers, bool use);

bool IsOnServer(IUnknown* locator);
// Whether it is on a server, or one of its participants is.
bool AsksServer(ILocator* locator);

// Whether a participant may be asked on a thread of its own: locators in folders from release 10
// on, those on a server, and composites whose participants all may.
bool SupportsMultithreading(ILocator* participant);

// Whether a composite has the interface only when a participant, or every one, has it.
bool DependsOnParticipants(const GUID& interface);

}  // namespace Vrel

#endif  // COMPOSITE_PARTICIPANT_SETTINGS_H_
