#include "platform/geoprocessing/catalog_filters.h"

#include "platform/com/class_table.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

template <const GUID& kClass>
class CCatalogFilter final : public ComObject<IPersist> {
 public:
  HRESULT GetClassID(GUID* out) override { return HandOut(kClass, out); }
};

template <const GUID& kClass>
PlatformClass FilterRow(const char16_t* prog_id) {
  return {kClass, CreateComponent<CCatalogFilter<kClass>>, prog_id};
}

}  // namespace

static const ClassRows class_rows = {
    FilterRow<kLocatorFilterClass>(nullptr),
    FilterRow<kTableFilterClass>(u"vrelMorvex.GxFilterTables.1"),
    FilterRow<kFeatureClassFilterClass>(u"vrelMorvex.GxFilterFeatureClasses.1"),
    FilterRow<kShapefileFilterClass>(u"vrelMorvex.GxFilterShapefiles.1"),
    FilterRow<kCoverageFilterClass>(u"vrelMorvex.GxFilterCoverageFeatureClasses.1"),
    FilterRow<kCadFilterClass>(u"vrelMorvex.GxFilterCADFeatureClasses.1")};

}  // namespace Vrel
