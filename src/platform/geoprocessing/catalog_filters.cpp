#include "platform/geoprocessing/catalog_filters.h"

#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

template <const GUID& kClass>
class CCatalogFilter final : public ComObject<IPersist> {
 public:
  HRESULT GetClassID(GUID* out) override { return HandOut(kClass, out); }
};

}  // namespace

template <const GUID& kClass>
HRESULT NewCatalogFilter(IUnknown* outer, const GUID& iid, void** out) {
  return CreateComponent<CCatalogFilter<kClass>>(outer, iid, out);
}
template HRESULT NewCatalogFilter<kLocatorFilterClass>(IUnknown*, const GUID&, void**);
template HRESULT NewCatalogFilter<kTableFilterClass>(IUnknown*, const GUID&, void**);
template HRESULT NewCatalogFilter<kFeatureClassFilterClass>(IUnknown*, const GUID&, void**);
template HRESULT NewCatalogFilter<kShapefileFilterClass>(IUnknown*, const GUID&, void**);
template HRESULT NewCatalogFilter<kCoverageFilterClass>(IUnknown*, const GUID&, void**);
template HRESULT NewCatalogFilter<kCadFilterClass>(IUnknown*, const GUID&, void**);

}  // namespace Vrel
