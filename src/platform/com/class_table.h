// The layer's own classes: what can be made by identifier or by name without any registration.
//
// A class is added by a row beside it:
//
//   static const ClassRows class_rows = {{kPropertySetClass, CreateComponent<CPropertySet>}};
#ifndef PLATFORM_COM_CLASS_TABLE_H_
#define PLATFORM_COM_CLASS_TABLE_H_

#include <initializer_list>
#include <span>

#include "platform/com/com_object.h"

namespace Vrel {

struct PlatformClass {
  GUID clsid;
  // Makes one object, with the arguments and answers of IClassFactory::CreateInstance.
  HRESULT (*create)(IUnknown* outer, const GUID& iid, void** out);
  const char16_t* prog_id = nullptr;  // with its version, "vrelPlenvor.RulWorkspaceFactory.1"
};

// Adds rows to the table, while the library is being loaded.
struct ClassRows {
  ClassRows(std::initializer_list<PlatformClass> rows);
};

// All rows. Complete once the library is loaded, so the constructors of its own static objects must
// not ask.
std::span<const PlatformClass> PlatformClasses();

}  // namespace Vrel

#endif  // PLATFORM_COM_CLASS_TABLE_H_
