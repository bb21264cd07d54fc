#include "platform/system/errors.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(CFileException, SaysWhatAndWhere) {
  EXPECT_EQ(u"The file was not found: a.loc.", CFileException(kErrorNotFound, u"a.loc").Message());
}

}  // namespace

}  // namespace Vrel
