// Who answers for what stands in a file, as its readers learn it.
//
//   const OnBehalfOf colleague(AuthorOf(path));
#ifndef TESTS_AUTHOR_OF_H_
#define TESTS_AUTHOR_OF_H_

#include <gtest/gtest.h>

#include <string>

#include "platform/system/privacy.h"

namespace Vrel {

inline NamedBy AuthorOf(const std::string& native_path) {
  std::string bytes;
  NamedBy by;
  EXPECT_TRUE(ReadWholeFile(ToWide(native_path), &bytes, uint64_t{1} << 30, &by)) << native_path;
  return by;
}

}  // namespace Vrel

#endif  // TESTS_AUTHOR_OF_H_
