// Calls a function for each participant of a composite locator. It may go on to their own participants:
//
//   void Count(ILocator* locator) {
//     ++count;
//     ForEachParticipant(locator, [&](const String& name, ILocator* participant) { Count(participant); });
//   }
//
// A composite may be a participant of itself: one walk in another fails with E_FAIL below kMostNested composites.
// Both throw a StatusError, and do nothing for a locator that is no composite.
#ifndef LOCATORS_BASE_PARTICIPANT_WALK_H_
#define LOCATORS_BASE_PARTICIPANT_WALK_H_

#include <functional>

#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "platform/core/text.h"

namespace Vrel {

inline constexpr int kMostNested = 32;

// Opens them. A composite without participants gives E_FAIL.
void ForEachParticipant(ILocator* locator,
                        const std::function<void(const String& name, ILocator*)>& visit);
// Says only where each is stored. The name is empty for a composite that tells none.
void ForEachStoredParticipant(ILocator* locator,
                              const std::function<void(const String& name, ILocatorName*)>& visit);

}  // namespace Vrel

#endif  // LOCATORS_BASE_PARTICIPANT_WALK_H_
