// Tells the host's tools which kinds of values the library has: locators and locator styles.
#ifndef CLASSIC_INTEGRATION_GP_GEOCODING_DATA_TYPE_FACTORY_H_
#define CLASSIC_INTEGRATION_GP_GEOCODING_DATA_TYPE_FACTORY_H_

#include "module/com/unknown.h"
#include "platform/geoprocessing/values.h"

namespace Vrel {

inline constexpr GUID kDataTypeFactoryClass = Uuid("ACEEF5EE-F5F0-4824-9E7E-DD6FF465EDAB");

class GPGeocodingDataTypeFactory final : public WithFaces<Unknown, IGPDataTypeFactory> {
 public:
  explicit GPGeocodingDataTypeFactory(IUnknown* outer = nullptr) : WithFaces(outer) {}

  // An unknown name gives E_FAIL.
  HRESULT get_CLSID(IClassIdentifier** out) override;
  HRESULT GetDataType(const char16_t* name, IGPDataType** out) override;
  HRESULT GetDataTypeName(const char16_t* name, IGPName** out) override;
  HRESULT GetDataTypeNames(IEnumGPName** out) override;

 protected:
  GUID ClassIdentifier() const override { return kDataTypeFactoryClass; }

 private:
  ComPtr<IGPDataType> types_[2];  // made when they are first asked for
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_GP_GEOCODING_DATA_TYPE_FACTORY_H_
