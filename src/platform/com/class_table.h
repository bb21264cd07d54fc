// The layer's own classes: what can be made by identifier or by name without any registration.
//
// The table stands in platform/classes.cpp, above all areas. To add a class, declare its creator in
// a header of your area, define it beside the class and add a line to the table:
//
//   HRESULT NewPropertySet(IUnknown* outer, const GUID& iid, void** out) {
//     return CreateComponent<CPropertySet>(outer, iid, out);                    // com_object.h
//   }
//   {kPropertySetClass, nullptr, NewPropertySet},                               // classes.cpp
#ifndef PLATFORM_COM_CLASS_TABLE_H_
#define PLATFORM_COM_CLASS_TABLE_H_

#include <span>

#include "platform/com/com.h"

namespace Vrel {

// Makes one object, with the arguments and answers of IClassFactory::CreateInstance.
using ClassCreator = HRESULT(IUnknown* outer, const GUID& iid, void** out);

struct PlatformClass {
  GUID clsid;
  const char16_t* prog_id;  // with its version, "vrelPlenvor.RulWorkspaceFactory.1", or null
  ClassCreator* create;
};

// Constant, so classes can be made from the constructors of static objects too.
std::span<const PlatformClass> PlatformClasses();

// The classes of this area.
ClassCreator NewCategoryManager, NewErrorList, NewFileStream;

}  // namespace Vrel

#endif  // PLATFORM_COM_CLASS_TABLE_H_
