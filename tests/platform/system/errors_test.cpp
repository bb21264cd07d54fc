#include "platform/system/errors.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(CException, GivesItsTextCutToTheBuffer) {
  const CFileException missing(kErrorNotFound, u"a.loc");
  char16_t buffer[64];
  uint32_t help = 5;
  EXPECT_TRUE(missing.GetErrorMessage(buffer, 64, &help));
  EXPECT_EQ(u"The file was not found: a.loc.", String(buffer));
  EXPECT_EQ(0u, help);
  EXPECT_TRUE(missing.GetErrorMessage(buffer, 4));
  EXPECT_EQ(u"The", String(buffer));
  EXPECT_TRUE(missing.GetErrorMessage(buffer, 1));
  EXPECT_EQ(u"", String(buffer));
  EXPECT_TRUE(missing.GetErrorMessage(nullptr, 0));
}

}  // namespace

}  // namespace Vrel
