/*
 * Checks the performance settings that a locator inherits from a mixin. A number that was never
 * set answers S_FALSE with -1, and zero counts as set.
 */
#include "module/workspaces/performance_properties.h"

#include <gtest/gtest.h>

#include "platform/com/com_object.h"

namespace Vrel {

namespace {

class Locator final : public ComObject<CLocatorPerformancePropertiesImplMixin> {};

TEST(PerformanceProperties, AnswerWhetherTheyAreSet) {
  ComPtr<ILocatorPerformancePropertiesImpl> settings =
      MakeObject<Locator>().As<ILocatorPerformancePropertiesImpl>();
  ASSERT_TRUE(settings);
  int32_t count = 0;
  EXPECT_EQ(settings->GetNumThreads(&count), S_FALSE);
  EXPECT_EQ(count, -1);
  EXPECT_EQ(settings->SetNumThreads(0), S_OK);
  EXPECT_EQ(settings->GetNumThreads(&count), S_OK);
  EXPECT_EQ(count, 0);
  // Setting the number of threads leaves the other numbers unset.
  EXPECT_EQ(settings->GetBatchPresortCacheSize(&count), S_FALSE);

  VARIANT_BOOL use = VARIANT_FALSE;
  // Unlike the numbers, this flag has a default and answers S_OK from the start.
  EXPECT_EQ(settings->GetUseMultithreading(&use), S_OK);
  EXPECT_EQ(use, VARIANT_TRUE);
  EXPECT_EQ(settings->SetUseMultithreading(VARIANT_FALSE), S_OK);
  EXPECT_EQ(settings->GetUseMultithreading(&use), S_OK);
  EXPECT_EQ(use, VARIANT_FALSE);
  EXPECT_EQ(settings->GetNumThreads(nullptr), E_INVALIDARG);
}

}  // namespace

}  // namespace Vrel
