/*
 * Fills a set from a text and asks for single characters, with the set empty, filled and inverted.
 */
#include "module/values/char_set.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(CharSet, HoldsTheCharactersOfAText) {
  CCharSet set;
  EXPECT_FALSE(set.Contains(u'a'));
  set.InitFromChars(u"\t ~\uFFFF");
  for (char16_t unit : {u'\t', u' ', u'~', u'\uFFFF'}) EXPECT_TRUE(set.Contains(unit)) << +unit;
  // Neighbours of the members, and the null that ends the text, must not slip in.
  for (char16_t unit : {u'\0', u'\b', u'\n', u'}', u'\uFFFE'}) {
    EXPECT_FALSE(set.Contains(unit)) << +unit;
  }
  set.InitFromChars(u"");
  EXPECT_TRUE(set.Contains(u'~'));  // as it was

  set.InitFromChars(u".");
  set.SetInverted(true);
  EXPECT_FALSE(set.Contains(u'.'));
  for (char16_t unit : {u'-', u'/', u'6', u'\0', u'\uFFFF'}) EXPECT_TRUE(set.Contains(unit));
}

}  // namespace

}  // namespace Vrel
