/*
 * Checks that each thread has its own last error and that message texts and reasons are put
 * together without their percent signs being read as formats.
 */
#include "platform/engine/errors.h"

#include <gtest/gtest.h>

#include <thread>

namespace Vrel {

namespace {

TEST(EngineErrorsThreads, BelongToTheThreadOfTheLastCall) {
  LE_set_res_str(3, "Unknown error code: %d\n");
  LE_set_res_str(4, "%s, reason: %s");
  LE_set_res_str(-531, "Nothing");
  LE_set_res_str(-531, "100% nothing: %s%n");
  EXPECT_EQ(LE_last_error(), "");
  EXPECT_EQ(LE_set_last_error(-531), -531);
  EXPECT_EQ(LE_last_error(), "100% nothing: %s%n");
  std::thread([] {
    EXPECT_EQ(LE_last_error(), "");
    LE_set_last_error(-700);
    // No text is set for -700, so the one under 3 is used with the code filled in.
    EXPECT_EQ(LE_last_error(), "Unknown error code: -700\n");
  }).join();
  EXPECT_EQ(LE_last_error(), "100% nothing: %s%n");
  LE_set_last_error(-531, "Stra\u00DFen %d");
  EXPECT_EQ(LE_last_error(), "100% nothing: %s%n, reason: Stra\u00DFen %d");

  LE_set_last_error(-531, std::string(999, 'x') + "\u00DF");  // ends within the last character
  // The text has 18 bytes and ", reason: " 10, so with 995 letters the message ends at 1023 bytes.
  EXPECT_EQ(LE_last_error(), "100% nothing: %s%n, reason: " + std::string(995, 'x'));
  EXPECT_EQ(LE_set_last_error(0), 0);
  EXPECT_EQ(LE_last_error(), "");
}

}  // namespace

}  // namespace Vrel
