// The coordinate reference of a shape field, as the index and the definition want it.
#ifndef ENGINE_DEFINITION_UX_COORDREF_WRAPPER_H_
#define ENGINE_DEFINITION_UX_COORDREF_WRAPPER_H_

#include "interfaces/index/search/coordref.h"
#include "platform/com/com_object.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

class UxCoordrefWrapper final : public ComObject<ICoordref> {
 public:
  // E_INVALIDARG without a definition, E_FAIL when it has no spatial reference.
  static HRESULT Create(IGeometryDefinition* definition, ICoordref** out);

  UxCoordrefWrapper(IGeometryDefinition* definition, ISpatialReference* reference)
      : definition_(definition), reference_(reference) {}

  HRESULT GetXY(double* x_origin, double* y_origin, double* units) override;
  HRESULT GetZ(double* origin, double* units) override;
  HRESULT GetM(double* origin, double* units) override;
  HRESULT GetFirstFlag(VARIANT_BOOL* out) override;  // false: a shape field has none
  HRESULT HasZ(VARIANT_BOOL* out) override;
  HRESULT HasM(VARIANT_BOOL* out) override;
  HRESULT IsPolygon(VARIANT_BOOL* out) override;
  HRESULT GetText(BSTR* out) override;

 private:
  const ComPtr<IGeometryDefinition> definition_;
  const ComPtr<ISpatialReference> reference_;
};

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_UX_COORDREF_WRAPPER_H_
