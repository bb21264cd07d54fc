// For what the library reads once in a process, such as variables of the environment.
#ifndef TESTS_NEW_PROCESS_H_
#define TESTS_NEW_PROCESS_H_

#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>

namespace Vrel {

// Runs the body, its expectations included, in a process that has read nothing yet. That process
// runs the test from its beginning and ends after the body: make folders within, or they stay.
template <class Body>
void InNewProcess(Body body) {
  auto run = [&] {
    body();
    // The framework is silent there; what stands on standard error becomes part of its message.
    const auto* result = testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int i = 0; i < result->total_part_count(); ++i) {
      const auto& part = result->GetTestPartResult(i);
      if (part.failed()) {
        std::cerr << part.file_name() << ":" << part.line_number() << ": " << part.message()
                  << "\n";
      }
    }
    std::exit(result->Failed());
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace Vrel

#endif  // TESTS_NEW_PROCESS_H_
