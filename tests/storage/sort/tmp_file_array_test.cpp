/*
 * Checks that an array kept in a temporary file acts like a std::vector, by doing the same random
 * actions on both and comparing them. Further cases measure the heap taken by Create and copy
 * records of the array into itself. Small blocks and few cached ones force constant traffic with
 * the file.
 */
#include "storage/sort/tmp_file_array.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <array>
#include <filesystem>
#include <random>

#include "storage/sort/record_orders.h"
#include "temp_folder.h"

// Of the sanitizers; without one it is null.
extern "C" size_t __sanitizer_get_current_allocated_bytes() __attribute__((weak));

namespace Vrel {

namespace {

size_t GetAllocatedBytes() {
  if (__sanitizer_get_current_allocated_bytes) return __sanitizer_get_current_allocated_bytes();
  const struct mallinfo2 all = mallinfo2();
  // Blocks that the C library maps on their own are missing from uordblks and counted in hblkhd,
  // and large blocks are the ones of interest here.
  return all.uordblks + all.hblkhd;
}

TEST(TmpFileArray, IsLikeAVector) {
  using Record = std::array<uint64_t, 3>;
  TempFolder folder;
  std::mt19937 random(1);
  CTmpFileArray<Record> array;
  for (const uint32_t cached_blocks : {1, 2, 4}) {
    // Blocks of 2^2 = 4 records, at most four of them cached, so most random places have to come
    // from the file.
    array.Create(folder / u"array", 2, cached_blocks);
    ASSERT_EQ(0u, array.GetCount());
    std::vector<Record> plain;
    for (int i = 0; i < 20000; ++i) {
      const Record record = {random(), random(), random()};
      const uint64_t place = plain.empty() ? 0 : random() % plain.size();
      const uint32_t action = random() % 100;
      if (action < 40 || plain.empty()) {
        array.Append(record);
        plain.push_back(record);
      } else if (action < 60) {
        array.Set(place, record);
        plain[place] = record;
      } else if (action < 99) {
        ASSERT_EQ(plain[place], array.At(place));
      } else {
        // Drops up to 39 records but not the last one, since the remainder is below the size: of 3
        // records 0 to 2 go. The first branch has already dealt with an empty vector.
        plain.resize(plain.size() - random() % std::min<size_t>(plain.size(), 40));
        array.Truncate(plain.size());
      }
      ASSERT_EQ(plain.size(), array.GetCount());
    }
    for (size_t i = 0; i < plain.size(); ++i) ASSERT_EQ(plain[i], array.At(i));
    EXPECT_THROW(array.At(plain.size()), CNotSupportedException);
  }
  // Looked at while the array is still open: its file has no name even then.
  EXPECT_TRUE(std::filesystem::is_empty(folder.Native()));

  array.Close();
  EXPECT_EQ(0u, array.GetCount());
  EXPECT_THROW(array.At(0), CNotSupportedException);
  EXPECT_THROW(array.Append({}), CFileException);
  EXPECT_THROW(array.Create(folder / u"none/array"), CFileException);
}

// Freeing one large block makes the C library keep more free memory for every thread of the host.
TEST(TmpFileArray, TakesNoLargeBlockFromTheHeap) {
  constexpr size_t kLarge = 128 << 10;  // from here on blocks count as large
  TempFolder folder;
  CTmpFileArray<UIntPair> array;
  const size_t before = GetAllocatedBytes();
  array.Create(folder / u"array");  // with room for more than a million pairs
  array.Append({1, 2});
  EXPECT_LT(GetAllocatedBytes() - before, kLarge);
  EXPECT_EQ(array.At(0).second, 2u);
}

TEST(TmpFileArray, CopiesItsOwnRecords) {
  TempFolder folder;
  std::mt19937 random(1);
  CTmpFileRecordArray array;
  array.Create(folder / u"array", 1, 1, 1);
  std::vector<uint32_t> plain;
  for (uint32_t i = 0; i < 10000; ++i) {
    // Each turn adds two records, so 2 * i + 1 exist after the first Append below, and both
    // places, at most i, are valid.
    const size_t from = random() % (i + 1), to = random() % (i + 1);
    array.Append(&i);
    plain.push_back(i);
    if (i % 3 == 0) {
      // The source is what At returned from this same array, which has a single cached block of
      // two records. If Set loaded the target block over it before copying, the wrong word would
      // be stored.
      array.Set(to, array.At(from));
      plain[to] = plain[from];
    }
    array.Append(array.At(from));
    plain.push_back(plain[from]);
  }
  for (size_t i = 0; i < plain.size(); ++i) ASSERT_EQ(plain[i], *array.At(i));
}

}  // namespace

}  // namespace Vrel
