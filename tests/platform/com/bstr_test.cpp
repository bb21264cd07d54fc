/*
 * Checks that a BSTR keeps its length in spite of zero units, and that null and empty differ as
 * pointers but compare as equal.
 */
#include <gtest/gtest.h>

#include <string_view>

#include "platform/com/com.h"

namespace Vrel {

TEST(Bstr, KeepsZeroUnitsAndTellsNullFromEmpty) {
  const char16_t units[] = {0, u'a', 0, u'b'};
  BSTR text = SysAllocStringLen(units, 4);
  EXPECT_EQ(SysStringLen(text), 4u);
  // Reads one unit past the length, which is the terminating zero.
  EXPECT_EQ(std::u16string_view(text, 5), std::u16string_view(u"\0a\0b\0", 5));
  EXPECT_EQ(SysAllocString(nullptr), nullptr);
  BSTR empty = SysAllocString(u"");
  ASSERT_NE(empty, nullptr);
  EXPECT_TRUE(VarBstrCmp(nullptr, empty));
  EXPECT_FALSE(VarBstrCmp(text, empty));
  SysFreeString(empty);
  SysFreeString(text);
}

}  // namespace Vrel
