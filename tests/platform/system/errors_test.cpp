#include "platform/system/errors.h"

#include <gtest/gtest.h>

#include <limits>
#include <stdexcept>
#include <vector>

namespace Vrel {

namespace {

TEST(GuardOr, TurnsEngineFailuresIntoItsValueAndLetsOthersPass) {
  const auto run = [](auto body) { return GuardOr(-1, body); };
  EXPECT_EQ(7, run([] { return 7; }));
  EXPECT_EQ(-1, run([]() -> int { throw CArchiveException(); }));
  EXPECT_EQ(-1, run([]() -> int { throw CMemoryException(); }));
  EXPECT_EQ(-1, run([]() -> int { throw std::bad_alloc(); }));
  EXPECT_THROW(run([]() -> int { throw std::out_of_range("key"); }), std::out_of_range);
  EXPECT_TRUE(GuardBool([] {}));
  EXPECT_FALSE(GuardBool([] { return false; }));
  EXPECT_FALSE(GuardBool([] { throw CNotSupportedException(); }));
}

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
