/*
 * Fills a memory stream byte by byte, overwrites a piece in the middle and reads everything back.
 */
#include <gtest/gtest.h>

#include <vector>

#include "platform/com/com.h"

TEST(MemoryStream, WritesInPlaceGrowsAndReadsAll) {
  ComPtr<IStream> stream = NewMemoryStream();
  constexpr uint32_t kCount = 1'000'000;
  for (uint32_t i = 0; i < kCount; ++i) {
    auto byte = static_cast<uint8_t>(i);
    ASSERT_EQ(stream->Write(&byte, 1, nullptr), S_OK);
  }
  uint64_t position = 0, size = 0;
  ASSERT_EQ(stream->Seek(10, IStream::kBegin, &position), S_OK);
  EXPECT_EQ(position, 10u);
  ASSERT_EQ(stream->Write("patch", 5, nullptr), S_OK);
  ASSERT_EQ(stream->Seek(0, IStream::kCurrent, &position), S_OK);
  EXPECT_EQ(position, 15u);
  // The position is 15, so this would lead to -1.
  EXPECT_EQ(stream->Seek(-16, IStream::kCurrent, nullptr), E_INVALIDARG);
  ASSERT_EQ(stream->GetSize(&size), S_OK);
  EXPECT_EQ(size, kCount);

  ASSERT_EQ(stream->Seek(0, IStream::kBegin, nullptr), S_OK);
  std::vector<uint8_t> bytes(kCount + 1);
  uint32_t read = 0;
  ASSERT_EQ(stream->Read(bytes.data(), kCount + 1, &read), S_OK);
  EXPECT_EQ(read, kCount);
  // Bytes 9 and 15 are the neighbours of the patch at 10 to 14 and must be unchanged.
  EXPECT_EQ(std::string(bytes.begin() + 9, bytes.begin() + 16), "\x09patch\x0F");
  // At the end a read succeeds with 0 bytes.
  EXPECT_EQ(stream->Read(bytes.data(), 1, &read), S_OK);
  EXPECT_EQ(read, 0u);
}
