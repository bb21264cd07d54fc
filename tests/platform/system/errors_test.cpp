/*
 * Checks the wording of a file error: a path that could read like a further sentence is put in
 * quotes.
 */
#include "platform/system/errors.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(CFileException, SaysWhatAndWhere) {
  EXPECT_EQ(u"The file was not found: /a.loc.",
            CFileException(kErrorNotFound, u"/a.loc").Message());
  EXPECT_EQ(u"The file was not found: \"/a. Run b\".",
            CFileException(kErrorNotFound, u"/a. Run b").Message());
}

}  // namespace

}  // namespace Vrel
