// Builds the index in which a locator searches, from the reference data that its definition names.
//
//   HRESULT hr = BuildLocatorIndex(definition, workspace_name, tracker);
//
// The index is written beside the old one and takes its place at the end, whole and saved. After a
// failure or a cancel (E_ABORT) nothing new is left, and the old one serves on.
#ifndef LOCATORS_BASE_BUILD_LOCATOR_INDEX_H_
#define LOCATORS_BASE_BUILD_LOCATOR_INDEX_H_

#include "platform/com/com.h"

namespace Vrel {

struct IConfiguration;
struct ILocatorWorkspaceName;
struct IPropertySet;
struct ITrackCancel;

// The definition has the properties of the locator's entry, too ("SafeLocatorName"). The tracker may
// be null. A definition of live data has no index: do not call it then.
HRESULT BuildLocatorIndex(IConfiguration* definition, ILocatorWorkspaceName* workspace,
                          ITrackCancel* tracker);

// Writes into the properties of a locator that its index is being made now. By "RebuildStartTime" the
// keys of suggestions know for which index they were made.
void StampRebuildTime(IPropertySet* properties);
// The same, where the index is made from reference data and not from another index. "FoldedLetters"
// tells requests that its words were folded (platform/core/plain_text.h).
void StampBuild(IPropertySet* properties);

}  // namespace Vrel

#endif  // LOCATORS_BASE_BUILD_LOCATOR_INDEX_H_
