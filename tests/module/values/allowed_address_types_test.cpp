/*
 * Checks types against a list separated by commas, whatever their case; empty entries allow
 * nothing.
 */
#include "module/values/allowed_address_types.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(AllowedAddressTypes, AreThoseOfTheList) {
  CAllowedAddressTypesCollection allowed;
  EXPECT_TRUE(allowed.IsAllowed(u"Postal"));
  allowed.Parse(u"PointAddress,,StreetAddress");
  EXPECT_TRUE(allowed.IsAllowed(u"pointaddress"));
  EXPECT_FALSE(allowed.IsAllowed(u"Postal"));
  EXPECT_FALSE(allowed.IsAllowed(u""));
  EXPECT_EQ(allowed.Text(), u"PointAddress,,StreetAddress");
  // A list without names allows no type, while a null one, like no Parse at all, sets no limit.
  for (const char16_t* none : {u",", u""}) {
    allowed.Parse(none);
    EXPECT_FALSE(allowed.IsAllowed(u"PointAddress") || allowed.IsAllowed(u""));
  }
  allowed.Parse(nullptr);
  EXPECT_TRUE(allowed.IsAllowed(u"Postal"));
}

}  // namespace

}  // namespace Vrel
