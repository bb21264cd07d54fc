/*
 * Turns properties of a locator into typed values for placing points along its streets. Converting
 * the offsets takes the map unit that comes with the spatial reference, so the reference has to be
 * read first. The texts of streets are read one street at a time, through field positions that are
 * kept between calls.
 */
#include "engine/plugins/street_settings.h"

#include <algorithm>

#include "engine/definition/names.h"
#include "module/shapes/wgs84.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

ComPtr<ISpatialReference> ReadSpatialReferenceProperty(IPropertySet* set) {
  Variant value;
  if (!set || Failed(set->GetProperty(u"Locator.SpatialReference", value.Out()))) return {};
  return ObjectOf<ISpatialReference>(value);
}

// The unit is asked for before WGS 1984 steps in, so the pointer passed there may be null.
LocatorReference ReadLocatorReference(IPropertySet* set) {
  LocatorReference read{ReadSpatialReferenceProperty(set), {}};
  Check(GetSpatialReferenceInfo(read.reference.Get(), &read.unit));
  if (!read.reference) read.reference = CreateWgs84SpatialReference();
  return read;
}

StreetOffsets ReadStreetOffsets(IPropertySet* set, const MapUnit& unit) {
  StreetOffsets read;
  GetPropertyAsString(set, u"Interpolate.SideValue.Left", &read.left, u"L");
  GetPropertyAsString(set, u"Interpolate.SideValue.Right", &read.right, u"R");
  LineOffsets& offsets = read.offsets;
  GetPropertyAsDouble(set, u"SideOffset", &offsets.side);
  offsets.side =
      DistanceToMapUnits(offsets.side, GetPropertyAsUnits(set, u"SideOffsetUnits"), unit);
  GetPropertyAsDouble(set, u"EndOffset", &offsets.end);
  const DistanceUnit end_unit = GetPropertyAsUnits(set, u"EndOffsetUnits");
  offsets.end_is_fraction = end_unit == DistanceUnit::kReferenceDataUnits;
  // A percentage becomes a share of the length: 10 gives 0.1, while 80 is cut to 0.5, the middle
  // of the street.
  offsets.end = offsets.end_is_fraction ? std::min(offsets.end * 0.01, 0.5)
                                        : DistanceToMapUnits(offsets.end, end_unit, unit);
  return read;
}

// The right name is tried first, so it wins when both sides have the same one.
int StreetOffsets::Side(std::u16string_view side) const {
  return LE::IsSameName(side, right) ? -1 : LE::IsSameName(side, left) ? 1 : 0;
}

StreetTexts::StreetTexts(IPropertySet* set, const char16_t* property)
    : fields_(GetPropertyVariant(set, property).texts) {}

StringArray StreetTexts::Read(ICandidate* street) {
  // Positions found in one street serve for the later ones, so an object must only see streets
  // with the same field layout.
  if (positions_.empty()) {
    ComPtr<IFields> fields;
    street->GetFields(fields.Out());
    for (const String& name : fields_) {
      const int32_t position = FindField(fields.Get(), name.c_str());
      if (position >= 0) positions_.push_back(position);
    }
  }
  StringArray texts;
  for (int32_t position : positions_) {
    Variant text;
    Check(street->GetValue(position, text.Out()));
    texts.push_back(VariantToText(text));
  }
  return texts;
}

}  // namespace Vrel
