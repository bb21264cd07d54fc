// What a locator takes over from the database of its reference data before it is built.
#ifndef WORKSPACES_ENTRIES_REFERENCE_DATA_H_
#define WORKSPACES_ENTRIES_REFERENCE_DATA_H_

#include "platform/com/com.h"

namespace Vrel {

// The properties "RdDef::<name>", and those for the kind of database, such as "RdSQL::<name>", take
// the places of "<name>". A text that the database has for build options is set unless the locator
// has one. Throws a StatusError.
void ApplyReferenceDataDefinitions(IUnknown* locator);

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_REFERENCE_DATA_H_
