// What a program gives with a request. What it does not know it leaves out, or sends as an empty or null
// value or as a null object: none of these is given.
//
//   if (const auto place = ReadGeometry<IPoint>(request, u"location", reference.Get())) …
#ifndef MODULE_VALUES_REQUESTS_H_
#define MODULE_VALUES_REQUESTS_H_

#include <initializer_list>
#include <optional>

#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// False when the request gives no such value.
inline bool ReadGiven(IPropertySet* request, const char16_t* name, Variant* out) {
  return request->GetProperty(name, out->Out()) == S_OK && out->Kind() != VT_EMPTY &&
         out->Kind() != VT_NULL && !(out->Kind() == VT_UNKNOWN && !out->Get().punkVal);
}

// Throws E_FAIL.
[[noreturn]] inline void RefuseGiven(const char16_t* name, const char16_t* kind) {
  throw StatusError{
      FailWith(E_FAIL, u"What the request has as \"%s\" is no %s.", name, Sentence(kind))};
}

// The first of these texts that the request gives. Throws E_FAIL when it is no text.
inline std::optional<String> ReadGivenText(IPropertySet* request,
                                           std::initializer_list<const char16_t*> names) {
  for (const char16_t* name : names) {
    Variant value;
    if (!ReadGiven(request, name, &value)) continue;
    if (value.Kind() != VT_BSTR) RefuseGiven(name, u"text");
    return ToText(value);
  }
  return std::nullopt;
}

// A copy in the coordinates of the reference. Null when the request gives none, or a list; throws E_FAIL
// for all else that is no such geometry.
template <class Geometry>
ComPtr<Geometry> ReadGeometry(IPropertySet* request, const char16_t* name,
                              ISpatialReference* reference) {
  Variant value;
  ComPtr<Geometry> copy;
  if (!ReadGiven(request, name, &value) || (value.Kind() & VT_ARRAY)) return copy;
  const ComPtr<Geometry> geometry = ObjectOf<Geometry>(value);
  if (!geometry) RefuseGiven(name, u"such geometry");
  Check(CloneAs(geometry.Get(), copy.Out()));
  Check(copy->Project(reference));
  return copy;
}

// Where a request wants its answers to be: "location" and "distance". What is no place is none here: the
// locators that get the request refuse it.
struct WantedArea {
  static constexpr double kUsualMeters = 50000;
  ComPtr<IPoint> middle = {};  // null: anywhere
  double meters = kUsualMeters;
};
inline WantedArea ReadWantedArea(IPropertySet* request, ISpatialReference* reference) {
  WantedArea area;
  Try([&] { area.middle = ReadGeometry<IPoint>(request, u"location", reference); });
  if (area.middle) GetPropertyAsDouble(request, u"distance", &area.meters, area.meters);
  return area;
}

}  // namespace Vrel

#endif  // MODULE_VALUES_REQUESTS_H_
