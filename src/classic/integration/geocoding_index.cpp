/*
 * Computes sound-alike codes for a row that stands beside a street. ReadSettings turns the host's
 * field names into a list of codes, each with its source field, target column and length, and
 * FillRow walks that list. GeocodingIndexObject::Follow gets there through ComputeIndexRow.
 */
#include "classic/integration/geocoding_index.h"

#include "classic/engine/soundex.h"
#include "module/values/properties.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

constexpr size_t kNameLength = 4, kZoneLength = 5;

}  // namespace

// The part "Zone" reads "ZoneFieldName" and "ZoneSoundexFieldName". True only means that both are
// named: the column may still be -1, which the caller has to test.
bool GeocodingIndexClassExtension::ReadCode(IPropertySet* properties, const String& part,
                                            size_t length, Code* out) const {
  // The code field of the street name is "SoundexFieldName", without a prefix.
  const String code = part == u"StreetName" ? String() : part;
  String column;
  if (Failed(GetPropertyAsString(properties, (part + u"FieldName").c_str(), &out->field)) ||
      Failed(GetPropertyAsString(properties, (code + u"SoundexFieldName").c_str(), &column))) {
    return false;
  }
  out->column = FindField(Table(), column.c_str());
  out->length = length;
  return true;
}

void GeocodingIndexClassExtension::ReadSettings(IPropertySet* properties) {
  codes_.clear();
  Code name, zone, left, right;
  if (!properties || !ReadCode(properties, u"StreetName", kNameLength, &name)) {
    throw StatusError{E_INVALIDARG};
  }
  // Only the code of the name is required; a zone whose column is missing is just left out.
  if (name.column < 0) throw StatusError{kRelatedFieldMissing};
  codes_.push_back(name);
  if (ReadCode(properties, u"Zone", kZoneLength, &zone) && zone.column >= 0) codes_.push_back(zone);
  if (ReadCode(properties, u"LeftZone", kZoneLength, &left) &&
      ReadCode(properties, u"RightZone", kZoneLength, &right) && left.column >= 0 &&
      right.column >= 0) {
    codes_.push_back(left);
    codes_.push_back(right);
  }
}

HRESULT GeocodingIndexClassExtension::ComputeIndexRow(IRow* street, IRow* row) {
  if (!street || !row) return E_POINTER;
  return Guard([&] { FillRow(street, row); });
}

void GeocodingIndexClassExtension::FillRow(IRow* street, IRow* row) {
  // A successful ReadSettings leaves at least the code of the name, so an empty list means that
  // there are no usable settings.
  if (codes_.empty()) throw StatusError{E_UNEXPECTED};
  const ComPtr<IFields> fields = FieldsOf(street);
  for (const Code& code : codes_) {
    BString text;
    Check(RowGetValueAsString(street, RequireField(fields.Get(), code.field), &text));
    // A null field gives a null code, not the code of an empty text.
    Check(row->SetValue(code.column,
                        text.IsNull() ? Variant::Null() : Variant(SoundexCode(text, code.length))));
  }
}

bool GeocodingIndexObject::Follow(IClassExtension* extension, IRow* street, IRow* row) {
  const auto index = QueryFor<IGeocodingIndexCompute>(extension);
  if (!index) return false;
  Check(index->ComputeIndexRow(street, row));
  return true;
}

}  // namespace Vrel
