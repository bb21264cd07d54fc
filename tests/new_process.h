// For what the library reads once in a process, such as variables of the environment.
#ifndef TESTS_NEW_PROCESS_H_
#define TESTS_NEW_PROCESS_H_

#include <gtest/gtest.h>

#include <cstdlib>

// Runs the body, its expectations included, in a process that has read nothing yet.
template <class Body>
void InNewProcess(Body body) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        body();
        std::exit(testing::Test::HasFailure());
      },
      testing::ExitedWithCode(0), "");
}

#endif  // TESTS_NEW_PROCESS_H_
