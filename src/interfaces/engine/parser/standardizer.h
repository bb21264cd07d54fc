// The normalized forms of a text: a "Mt" may be "Mount" or "Mountain".
#ifndef INTERFACES_ENGINE_PARSER_STANDARDIZER_H_
#define INTERFACES_ENGINE_PARSER_STANDARDIZER_H_

#include "platform/com/com.h"

namespace Vrel {

struct IStringEnum;

struct IStandardizer : IUnknown {
  static constexpr GUID kIid = Uuid("330B5CDD-FFF4-45A6-A3CD-884C818A3336");
  // S_FALSE and null when no rule applies.
  virtual HRESULT Standardize(const char16_t* text, IStringEnum** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_PARSER_STANDARDIZER_H_
