// The parts of an input that a parse recognized.
//
//   components->GetComponent(u"FullAddress.House", false, &house);      // "" when there is none
#ifndef INTERFACES_ENGINE_PARSER_GET_PARSE_COMPONENTS_H_
#define INTERFACES_ENGINE_PARSER_GET_PARSE_COMPONENTS_H_

#include "platform/com/com.h"

namespace Vrel {

struct IGetParseComponents : IUnknown {
  static constexpr GUID kIid = Uuid("9BE2BDB7-25A9-49F0-8BFD-77943C304CE0");
  // As the user wrote it, or standardized. E_FAIL when the parse recognized nothing.
  virtual HRESULT GetComponent(const char16_t* path, bool standardized, VARIANT* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_PARSER_GET_PARSE_COMPONENTS_H_
