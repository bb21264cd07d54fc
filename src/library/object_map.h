// The object map: one row for each class that hosts can make by its identifier or its name.
#ifndef LIBRARY_OBJECT_MAP_H_
#define LIBRARY_OBJECT_MAP_H_

#include <span>

#include "platform/core/values.h"

namespace Vrel {

struct ObjectMapEntry {
  enum Threading : uint32_t { kApartment, kFree, kBoth };

  GUID clsid = {};
  // Hosts know the class as "vrelLocation.<name>". Of a category: its description.
  const char16_t* name = nullptr;
  IClassFactory* factory = nullptr;
  // The categories that the class is in, zero when unused.
  GUID categories[5] = {};
  // The factory keeps objects that it can let go before the library is unloaded: it is an
  // ISingleton.
  bool is_live = false;
  // A class that explains this one's status codes, zero for none.
  GUID error_lookup = {};
  Threading threading = kApartment;
  // The row describes the category that stands first in its list, and makes nothing.
  bool is_category = false;
};

// All rows, in order. They stand in library/classes.cpp.
std::span<const ObjectMapEntry> ObjectMap();

// The class's row, or null. One probe of a hash table.
const ObjectMapEntry* FindClass(const GUID& clsid);

// "vrelLocation.LocatorName".
String ProgIdOf(const ObjectMapEntry& entry);

}  // namespace Vrel

#endif  // LIBRARY_OBJECT_MAP_H_
