// The locators that a map starts with. Two files "DefaultLocators.xml" list them, one in the user's
// locator folder and one that came with the installation:
//
//   <default_locators append_system_locators="true">
//     <locator_ref>
//       <name>Streets</name>
//       <display_name>Streets of the town</display_name>
//       <workspace_properties> … </workspace_properties> (module/workspaces/workspace_properties.h)
//     </locator_ref>
//     <portal_locators>
//       <display_name locator_name="World" display_name="The whole world"/>
//     </portal_locators>
//   </default_locators>
//
// The last element stands for the services of the user's portal (names/portal_services.h). Without
// a user's file one is written that explains the form, and the other one counts. A locator that
// cannot be found is left out.
#ifndef WORKSPACES_MANAGER_DEFAULT_LOCATORS_H_
#define WORKSPACES_MANAGER_DEFAULT_LOCATORS_H_

#include <vector>

#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/locator_name.h"

namespace Vrel {

// Item is ILocator, opened, or ILocatorName; `from_portal`: the services of the portal only. Throws
// a StatusError when the installation's file cannot be read.
template <class Item>
std::vector<ComPtr<Item>> ReadDefaultLocators(ILocatorManager2* manager, bool from_portal = false);

extern template std::vector<ComPtr<ILocator>> ReadDefaultLocators(ILocatorManager2*, bool);
extern template std::vector<ComPtr<ILocatorName>> ReadDefaultLocators(ILocatorManager2*, bool);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_DEFAULT_LOCATORS_H_
