#include "platform/geoprocessing/catalog_filters.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/core/create.h"

namespace Vrel {

namespace {

// A host tells the filters apart by their class, so each name needs one of its own.
TEST(CatalogFilters, AreKnownByTheirClass) {
  std::set<GUID> classes;
  for (const char16_t* name :
       {u"{7504221A-4E77-11D3-9F52-00C04F6BDF06}", u"vrelMorvex.GxFilterTables",
        u"vrelMorvex.GxFilterFeatureClasses", u"vrelMorvex.GxFilterShapefiles",
        u"vrelMorvex.GxFilterCoverageFeatureClasses", u"vrelMorvex.GxFilterCADFeatureClasses"}) {
    GUID named, answered;
    if (Failed(CLSIDFromProgID(name, &named))) ASSERT_EQ(S_OK, CLSIDFromString(name, &named));
    const auto filter = CreateObject<IPersist>(named);
    ASSERT_TRUE(filter);
    ASSERT_EQ(S_OK, filter->GetClassID(&answered));
    EXPECT_EQ(named, answered);
    classes.insert(answered);
  }
  EXPECT_EQ(6u, classes.size());
}

}  // namespace

}  // namespace Vrel
