/*
 * Checks that numbers get a comma before each group of three digits, from 0 up to the largest
 * 64-bit value.
 */
#include "build/suggestions/build_log.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(BuildLog, NumbersHaveCommas) {
  EXPECT_EQ(FormatWithThousandsSeparators(0), u"0");
  EXPECT_EQ(FormatWithThousandsSeparators(999), u"999");
  EXPECT_EQ(FormatWithThousandsSeparators(1234567), u"1,234,567");
  EXPECT_EQ(FormatWithThousandsSeparators(~uint64_t{0}), u"18,446,744,073,709,551,615");
}

}  // namespace

}  // namespace Vrel
