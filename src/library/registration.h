// Entering the classes of the object map into the registry, so that hosts find them without knowing
// the library's file.
//
//   CLSID\{…}                      vrelLocation.LocatorName
//     InprocServer32               <file of the library>, ThreadingModel = Apartment
//     ProgID                       vrelLocation.LocatorName.1
//     VersionIndependentProgID     vrelLocation.LocatorName
//     TypeLib                      {6B45C696-…}
//     Implemented Categories\{…}
//   vrelLocation.LocatorName       vrelLocation.LocatorName
//     CLSID                        {…}
//     CurVer                       vrelLocation.LocatorName.1
//   vrelLocation.LocatorName.1     vrelLocation.LocatorName
//     CLSID                        {…}
#ifndef LIBRARY_REGISTRATION_H_
#define LIBRARY_REGISTRATION_H_

#include "library/object_map.h"

namespace Vrel {

// Both walk the rows in order and stop at the first failure: SELFREG_E_CLASS when a class's keys
// cannot be written or deleted, E_FAIL for its categories. Registering replaces an older
// registration; a class that is not registered is no failure.
HRESULT RegisterClasses(std::span<const ObjectMapEntry> rows);
HRESULT UnregisterClasses(std::span<const ObjectMapEntry> rows);

}  // namespace Vrel

#endif  // LIBRARY_REGISTRATION_H_
