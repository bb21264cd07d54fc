/*
 * Pins exact hash values so that the calculator keeps matching the hashes that indexes hold; wide
 * and byte text agree for ASCII but not for U+00E9 and the byte 0xE9.
 */
#include "index/structures/dictionary/gg_std_hash_calculator.h"

#include <gtest/gtest.h>

namespace {

TEST(StdHashCalculator, GivesTheHashesThatIndexesHold) {
  CHndl<CGGHashCalculatorI> calculator;
  ASSERT_TRUE(MakeEngineObject<CGGStdHashCalculator>()->Clone(&calculator));
  EXPECT_EQ(calculator->HashWide(u"", 0), 0x811C9DC5);
  EXPECT_EQ(calculator->HashWide(u"abc", 3), 0xFB2E14EE439C2F4B);
  EXPECT_EQ(calculator->HashBytes("abc", 3), 0xFB2E14EE439C2F4B);
  EXPECT_EQ(calculator->HashWide(u"\u00E9", 1), 0x00811D69050C5DF6);
  EXPECT_EQ(calculator->HashBytes("\xE9", 1), 0xFF7EE296FAF3A2F6);
}

}  // namespace
