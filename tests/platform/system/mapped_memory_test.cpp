/*
 * Maps a file while it is empty and again at ten bytes, and checks which view sizes are granted.
 */
#include "platform/system/mapped_memory.h"

#include <gtest/gtest.h>

#include "temp_folder.h"

namespace Vrel {

namespace {

TEST(HmMemoryMappedFile, ShowsAFileWholeAndNothingBeyond) {
  TempFolder folder;
  CFile file;
  ASSERT_TRUE(file.Open(folder / u"a", FileMode::kCreate));
  EXPECT_EQ(nullptr, HmMemoryMappedFile(file).MapView(0));
  file.Write("0123456789", 10);
  const HmMemoryMappedFile mapping(file);
  EXPECT_EQ(10u, mapping.Size());
  const void* bytes = mapping.MapView(10);
  ASSERT_NE(nullptr, bytes);
  EXPECT_EQ("0123456789", std::string(static_cast<const char*>(bytes), 10));
  // The limit is the file's exact length: 10 bytes are granted, 11 give null although the page
  // would have room.
  EXPECT_EQ(nullptr, mapping.MapView(11));
  EXPECT_EQ(nullptr, HmMemoryMappedFile(CFile()).MapView(0));
}

}  // namespace

}  // namespace Vrel
