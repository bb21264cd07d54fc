/*
 * Takes 1000 texts and number arrays from one list and compares the texts only at the end, so that
 * no later allocation may move or overwrite an earlier one. The second round repeats this after
 * Reset.
 */
#include "storage/locator/list.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(List, KeepsEverythingWhereItIs) {
  LE::List list(100);
  for (int round = 0; round < 2; ++round) {
    std::vector<const char16_t*> texts;
    for (int i = 0; i < 1000; ++i) {
      texts.push_back(list.AddString(String(i % 70, static_cast<char16_t>('a' + i % 26)).c_str()));
      auto* numbers = static_cast<uint64_t*>(list.Allocate(i % 5 * 8));
      // Memory comes zeroed, also when Reset has given it back full of ones. Filling it shows
      // overlaps with the texts.
      for (int k = 0; k < i % 5; ++k) EXPECT_EQ(0u, std::exchange(numbers[k], ~0ull));
    }
    for (int i = 0; i < 1000; ++i) {
      ASSERT_EQ(String(i % 70, static_cast<char16_t>('a' + i % 26)), texts[i]);
    }
    EXPECT_EQ(String(), list.AddString(nullptr));
    list.Reset();
  }
}

}  // namespace

}  // namespace Vrel
