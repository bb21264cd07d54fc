/*
 * Checks what a process can learn about itself and its machine: the paths of its program and
 * libraries, environment variables, the user's name, and memory figures taken before and after a
 * large allocation.
 */
#include "platform/system/process.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/core/path.h"

namespace Vrel {

namespace {

TEST(Process, KnowsItsFiles) {
  // A static variable lies in the data of the program itself, so its address leads to the host's
  // path; one on the stack would belong to no file.
  static const int here = 0;
  EXPECT_EQ(u"test_platform_system", FileSystemPath(HostPath()).GetName());
  EXPECT_EQ(HostPath(), LibraryPath(&here));
  const String library = LibraryPath(reinterpret_cast<const void*>(&ProcessorCount));
  EXPECT_TRUE(FileSystemPath(library).IsAbsolute());
  EXPECT_EQ(u"", LibraryPath(nullptr));
}

TEST(Process, ReadsTheEnvironment) {
  setenv("VREL_TEST_VALUE", "Zürich", 1);
  EXPECT_EQ(u"Zürich", GetEnvironment("VREL_TEST_VALUE"));
  unsetenv("VREL_TEST_VALUE");
  EXPECT_EQ(u"", GetEnvironment("VREL_TEST_VALUE"));
  EXPECT_EQ(String::npos, GetUserName().find(u'.'));
  EXPECT_NE(u"", GetUserName());
}

TEST(Process, MeasuresItsMemory) {
  ProcessMemoryInfo before, after;
  ASSERT_TRUE(ProcessMemory(&before));
  constexpr uint64_t kSize = 32 << 20;
  // Filling the block touches its pages, so that they count as resident. Half of the 32 MiB is
  // enough below, which leaves room for memory released meanwhile.
  const std::vector<char> block(kSize, 'x');
  ASSERT_TRUE(ProcessMemory(&after));
  EXPECT_GE(after.working_set, before.working_set + kSize / 2);
  EXPECT_GE(after.private_bytes, before.private_bytes + kSize / 2);
  EXPECT_GE(after.peak, after.working_set);
  SystemMemoryInfo system;
  ASSERT_TRUE(SystemMemory(&system));
  EXPECT_GT(system.available_physical, 0u);
  EXPECT_GT(system.address_space, system.available_physical);
  EXPECT_GE(ProcessorCount(), 1u);
}

}  // namespace

}  // namespace Vrel
