#include "module/values/char_set.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(CharSet, HoldsTheCharactersOfAText) {
  CCharSet set;
  EXPECT_FALSE(set.Contains(u'a'));
  ASSERT_TRUE(set.InitFromChars(u"\t ~\uFFFF"));
  for (char16_t unit : {u'\t', u' ', u'~', u'\uFFFF'}) EXPECT_TRUE(set.Contains(unit)) << +unit;
  for (char16_t unit : {u'\0', u'\b', u'\n', u'}', u'\uFFFE'}) {
    EXPECT_FALSE(set.Contains(unit)) << +unit;
  }
  EXPECT_FALSE(set.InitFromChars(u""));
  EXPECT_TRUE(set.Contains(u'~'));  // as it was

  ASSERT_TRUE(set.InitFromChars(u"."));
  set.SetInverted(true);
  EXPECT_FALSE(set.Contains(u'.'));
  for (char16_t unit : {u'-', u'/', u'6', u'\0', u'\uFFFF'}) EXPECT_TRUE(set.Contains(unit));
}

TEST(CharSet, Bounds) {
  CCharSet set;
  EXPECT_TRUE(set.Init(0, 0x10000));
  EXPECT_FALSE(set.Contains(0xFFFF));
  EXPECT_FALSE(set.Init(1, 0x10000));
  EXPECT_FALSE(set.Init(-1, 10));
  EXPECT_FALSE(set.Init(0x7FFFFFFF, 0xFFFFFFFF));
}

}  // namespace

}  // namespace Vrel
