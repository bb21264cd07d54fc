// What a locator says about places along its streets: the reference of its coordinates, how far its
// houses stand from the street and from the corners, and which fields tell the streets apart.
#ifndef ENGINE_PLUGINS_STREET_SETTINGS_H_
#define ENGINE_PLUGINS_STREET_SETTINGS_H_

#include "interfaces/engine/plugins/candidate.h"
#include "module/shapes/polyline.h"
#include "module/values/units.h"
#include "platform/core/text.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

struct IPropertySet;

// "Locator.SpatialReference"; empty when it holds none.
ComPtr<ISpatialReference> ReadSpatialReferenceProperty(IPropertySet* set);

// The same, else WGS 1984, and what one unit of its coordinates is. Throws a StatusError.
struct LocatorReference {
  ComPtr<ISpatialReference> reference;
  MapUnit unit;
};
LocatorReference ReadLocatorReference(IPropertySet* set);

// "Interpolate.SideValue.Left", "Interpolate.SideValue.Right"   L, R
// "SideOffset", "SideOffsetUnits"                              0, meters
// "EndOffset", "EndOffsetUnits"                                0, meters
// An end offset in ReferenceDataUnits is a percentage of the street's length.
struct StreetOffsets {
  String left = u"L";
  String right = u"R";
  LineOffsets offsets;  // of the left side, in units of the coordinates

  // 1 for the left side of the street, -1 for the right one, 0 for any other text: on the line.
  int Side(std::u16string_view side) const;
};
StreetOffsets ReadStreetOffsets(IPropertySet* set, const MapUnit& unit);

// The texts of streets in the fields that a property names, one text or an array of texts.
class StreetTexts {
 public:
  StreetTexts() = default;
  StreetTexts(IPropertySet* set, const char16_t* property);

  bool empty() const { return fields_.empty(); }
  // In the order of the property, without fields that the streets lack.
  StringArray Read(ICandidate* street);

 private:
  StringArray fields_;
  std::vector<int32_t> positions_;  // of those fields in the streets, once known
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_STREET_SETTINGS_H_
