// Where a host enters the library: all that it exports.
#include "interfaces/module/com/singleton.h"
#include "library/object_map.h"
#include "library/registration.h"
#include "module/com/module.h"
#include "platform/com/com_object.h"

namespace Vrel {

#define VREL_ENTRY extern "C" [[gnu::visibility("default")]] HRESULT

// The factory of a class.
VREL_ENTRY DllGetClassObject(const GUID& clsid, const GUID& iid, void** out) {
  return Guard([&] {
    const ObjectMapEntry* entry = FindClass(clsid);
    return entry ? entry->factory->QueryInterface(iid, out) : CLASS_E_CLASSNOTAVAILABLE;
  });
}

// S_OK when no object of the library lives and no host has locked it, else S_FALSE. Releases first
// what factories keep for the calling thread, and cached objects that nobody uses.
VREL_ENTRY DllCanUnloadNow() {
  for (const ObjectMapEntry& entry : ObjectMap()) {
    if (!entry.is_live) continue;
    if (ComPtr<ISingleton> singleton = QueryFor<ISingleton>(entry.factory)) {
      singleton->ReleaseThreadInstance();
    }
  }
  UnusedObjects::ReleaseAll();
  return ModuleLockCount() > 0 ? S_FALSE : S_OK;
}

// These do nothing: only the library's own entry points below write its classes into the registry.
VREL_ENTRY DllRegisterServer() { return S_OK; }
VREL_ENTRY DllUnregisterServer() { return S_OK; }

VREL_ENTRY vrelDllRegisterServer() { return RegisterClasses(ObjectMap()); }
VREL_ENTRY vrelDllUnregisterServer() { return UnregisterClasses(ObjectMap()); }

namespace {

HRESULT ClassFromName(const char16_t* name, GUID* out) {
  return Guard([&] {
    for (const ObjectMapEntry& entry : ObjectMap()) {
      if (entry.is_category || CompareNoCase(ViewOf(name), ProgIdOf(entry)) != 0) continue;
      *out = entry.clsid;
      return S_OK;
    }
    return CO_E_CLASSSTRING;
  });
}

// While the library is loaded, its classes can be made without any registration.
struct Announcement {
  Announcement() { AddClassSource(DllGetClassObject, ClassFromName); }
  ~Announcement() { RemoveClassSource(DllGetClassObject); }
} announcement;

}  // namespace

}  // namespace Vrel
