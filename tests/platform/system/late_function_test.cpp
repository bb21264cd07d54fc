/*
 * Calls functions bound at run time, and checks that a missing library or function becomes an
 * error whose text names it.
 */
#include "platform/system/late_function.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

VREL_LATE("libc.so.6", getpgid);
VREL_LATE("libmissing.so.1", getsid);
VREL_LATE("libc.so.6", lgamma);

namespace {

TEST(LateFunction, IsCalledLikeALinkedOneAndTellsWhatIsMissing) {
  EXPECT_EQ(::getpgid(0), getpgid(0));
  EXPECT_EQ(kLibraryMissing, Guard([] { getsid(0); }));
  EXPECT_NE(String::npos, TakeErrorText().find(u"libmissing.so.1"));
  // libc.so.6 itself loads, but lgamma lives in libm, so an absent function gives the same code.
  EXPECT_EQ(kLibraryMissing, Guard([] { lgamma(1); }));
  EXPECT_NE(String::npos, TakeErrorText().find(u"lgamma"));
}

}  // namespace

}  // namespace Vrel
