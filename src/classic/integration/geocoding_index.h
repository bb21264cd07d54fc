// A table of sound-alike codes beside the streets that a host's classic locators search: one row
// for each street, with the code of its name and those of its zones.
//
// The host's properties of the extension name the fields of the streets and of this table:
//
//   StreetNameFieldName                              SoundexFieldName
//   ZoneFieldName                                    ZoneSoundexFieldName
//   LeftZoneFieldName, RightZoneFieldName            LeftZoneSoundexFieldName, Right…
//
// The zones may be missing; those of the sides are only coded together.
#ifndef CLASSIC_INTEGRATION_GEOCODING_INDEX_H_
#define CLASSIC_INTEGRATION_GEOCODING_INDEX_H_

#include <vector>

#include "classic/integration/table_extension.h"

namespace Vrel {

struct IGeocodingIndexCompute : IUnknown {
  static constexpr GUID kIid = Uuid("6DD91390-D42C-11D3-9F71-00C04F8ED1C4");
  // Gives the row the codes of the street, without storing it.
  virtual HRESULT ComputeIndexRow(IRow* street, IRow* row) = 0;
};

inline constexpr GUID kGeocodingIndexClassExtensionClass =
    Uuid("6DD9138F-D42C-11D3-9F71-00C04F8ED1C4");
class GeocodingIndexClassExtension final
    : public WithFaces<TableExtension, IGeocodingIndexCompute> {
 public:
  explicit GeocodingIndexClassExtension(IUnknown* outer = nullptr) : WithFaces(outer) {}
  HRESULT ComputeIndexRow(IRow* street, IRow* row) override;

 protected:
  GUID ClassIdentifier() const override { return kGeocodingIndexClassExtensionClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.GeocodingIndexClassExtension\"";
  }
  void ReadSettings(IPropertySet* properties) override;
  void FillRow(IRow* street, IRow* row) override;

 private:
  struct Code {
    String field;    // of the street
    int32_t column;  // of this table; -1: there is none
    size_t length;
  };
  // False when one of the two is not named.
  bool ReadCode(IPropertySet* properties, const String& part, size_t length, Code* out) const;

  std::vector<Code> codes_;  // empty until the settings were read
};

inline constexpr GUID kGeocodingIndexObjectClass = Uuid("6DD9138E-D42C-11D3-9F71-00C04F8ED1C4");
class GeocodingIndexObject final : public RelatedRow {
 public:
  explicit GeocodingIndexObject(IUnknown* outer = nullptr) : RelatedRow(outer, kPlainRowClass) {}

 protected:
  GUID ClassIdentifier() const override { return kGeocodingIndexObjectClass; }
  bool Follow(IClassExtension* extension, IRow* street, IRow* row) override;
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_GEOCODING_INDEX_H_
