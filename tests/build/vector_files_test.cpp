/*
 * Checks the reading of files that hold a count and then that many little-endian numbers, and the
 * grouping of digits in numbers for logs. The same raw bytes are read back at two widths.
 */
#include "build/vector_files.h"

#include <gmock/gmock.h>

#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using namespace std::string_literals;

TEST(VectorFiles, AreReadWholeOrNotAtAll) {
  const TempFolder folder;
  const String path = folder / u"positions.dat";
  std::vector<uint16_t> shorts;
  std::vector<uint32_t> longs;
  // The first eight bytes are the count, 2. Two 16-bit numbers need 4 of the other eight bytes,
  // two 32-bit numbers need them all.
  const std::string two = "\2\0\0\0\0\0\0\0\1\2\xFF\xFE\3\4\5\6"s;
  ASSERT_TRUE(WriteWholeFile(path, two));
  EXPECT_TRUE(ReadUInt16VectorFile(path, &shorts));  // more follows
  EXPECT_THAT(shorts, ElementsAre(0x0201, 0xFEFF));
  EXPECT_TRUE(ReadUInt32VectorFile(path, &longs));
  EXPECT_THAT(longs, ElementsAre(0xFEFF0201, 0x06050403));

  // A refused file also empties the vector. Eleven bytes are one short of two numbers, and a count
  // of 0 is refused as well.
  for (const std::string& bytes :
       {two.substr(0, 11), two.substr(0, 5), ""s, std::string(16, '\0'), std::string(16, '\xFF')}) {
    ASSERT_TRUE(WriteWholeFile(path, bytes));
    EXPECT_FALSE(ReadUInt16VectorFile(path, &shorts)) << bytes.size();
    EXPECT_TRUE(shorts.empty());
  }
  EXPECT_FALSE(ReadUInt16VectorFile(folder / u"missing.dat", &shorts));
}

TEST(VectorFiles, NumbersInLogsHaveCommas) {
  EXPECT_EQ(FormatWithThousandsSeparators(0), u"0");
  EXPECT_EQ(FormatWithThousandsSeparators(999), u"999");
  EXPECT_EQ(FormatWithThousandsSeparators(1234567), u"1,234,567");
  EXPECT_EQ(FormatWithThousandsSeparators(~uint64_t{0}), u"18,446,744,073,709,551,615");
}

}  // namespace

}  // namespace Vrel
