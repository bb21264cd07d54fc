/*
 * Writes small priority files into a temporary folder and checks what CPriorityTable makes of
 * them: the lookups after a good load, and the lines that make a load fail.
 */
#include "suggest/priority_table.h"

#include <gtest/gtest.h>

#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

TEST(PriorityTable, ReadsNamesAndNumbers) {
  TempFolder folder;
  const String path = folder / u"countries.txt";
  ASSERT_TRUE(WriteWholeFile(path, "; remark = 1 2\r\nA = 2.5\r\nDefaultPriority=0.5\nA 3\n"));
  CPriorityTable table;
  EXPECT_EQ(table.GetPriority(u"A"), 1.0);
  ASSERT_TRUE(table.Load(path));
  // The first line for A wins over the later one. Case matters, so a is another name and gets the
  // DefaultPriority.
  EXPECT_EQ(table.GetPriority(u"A"), 2.5);
  EXPECT_EQ(table.GetPriority(u"a"), 0.5);
}

TEST(PriorityTable, RefusesOtherLines) {
  TempFolder folder;
  const String path = folder / u"countries.txt";
  CPriorityTable table;
  EXPECT_FALSE(table.Load(path));
  EXPECT_FALSE(table.Load(u"/proc/self/pagemap"));  // no memory holds it
  for (const char* text : {"A 0", "A b", "A 1 2", "A", "A 1\n\nB 2"}) {
    ASSERT_TRUE(WriteWholeFile(path, text));
    EXPECT_FALSE(table.Load(path)) << text;
  }
}

}  // namespace

}  // namespace Vrel
