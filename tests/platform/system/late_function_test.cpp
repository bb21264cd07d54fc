#include "platform/system/late_function.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

VREL_LATE("libm.so.6", erfc);
VREL_LATE("libmissing.so.1", tgamma);
VREL_LATE("libc.so.6", lgamma);

namespace {

TEST(LateFunction, IsCalledLikeALinkedOneAndTellsWhatIsMissing) {
  EXPECT_EQ(::erfc(0.5), erfc(0.5));
  EXPECT_EQ(kLibraryMissing, Guard([] { tgamma(1); }));
  EXPECT_NE(String::npos, TakeErrorText().find(u"libmissing.so.1"));
  EXPECT_EQ(kLibraryMissing, Guard([] { lgamma(1); }));
  EXPECT_NE(String::npos, TakeErrorText().find(u"lgamma"));
}

}  // namespace

}  // namespace Vrel
