// What the fields of an answer hold when nothing was found.
#ifndef CLASSIC_ENGINE_UNMATCHED_VALUE_H_
#define CLASSIC_ENGINE_UNMATCHED_VALUE_H_

#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// "U" for "Status", an empty point for "Shape", null for a field without a value of its own.
inline Variant UnmatchedValue(std::u16string_view field) {
  const auto is = [&](const char16_t* name) { return CompareNoCase(field, name) == 0; };
  if (is(u"Status")) return u"U";
  if (is(u"Score")) return int16_t{0};
  if (is(u"Side")) return u"";
  if (is(u"Ref_ID")) return int32_t{-1};
  if (is(u"Shape")) return CreateObject<IPoint>(kPointClass);
  return Variant::Null();
}

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_UNMATCHED_VALUE_H_
