/*
 * Sorts records held in temporary files and compares the outcome with the same records sorted in a
 * plain container. CheckSort feeds both sides, sorts both and then checks the bytes on disk, the
 * count and the order. The other cases cover progress units, tuples of several widths and writes
 * that fail. A run is five blocks of 2^shift records, and the record counts lie around that size.
 */
#include "storage/sort/external_sort.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <numeric>
#include <random>
#include <set>

#include "full_disk.h"
#include "storage/sort/record_orders.h"
#include "storage/test_tracker.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

struct Cell {
  uint32_t shape, cell, x, y, signature;
  bool operator==(const Cell&) const = default;
};
// Ties in cell fall back to shape, which leaves one order for records of unequal shape. std::sort
// is not stable and could otherwise disagree with ExternalSort.
struct CompareCellThenShape {
  bool operator()(const Cell& a, const Cell& b) const {
    return a.cell != b.cell ? a.cell < b.cell : a.shape < b.shape;
  }
};

// Bytes of the files without a name that this process has below the folder.
uint64_t OpenFilesSize(const TempFolder& folder) {
  const std::string name = std::filesystem::path(folder.Native()).filename();
  uint64_t size = 0;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code error;
    const std::string target = std::filesystem::read_symlink(entry, error);
    struct stat status;
    // The link of a removed file still shows its old path, and stat on the entry reaches the open
    // file rather than the name. An unreadable link gives an empty target and is skipped.
    if (target.find(name) != target.npos && stat(entry.path().c_str(), &status) == 0) {
      size += status.st_size;
    }
  }
  return size;
}

// Blocks of 2^shift records, five of them in memory: one run, a few, and more than are merged at
// once. Records can be appended afterwards.
template <class T, class Less, class Make>
void CheckSort(Less less, Make make) {
  TempFolder folder;
  std::mt19937 random(1);
  CTmpFileArray<T> array;
  // Shift 3 gives runs of 5 * 8 = 40 records: 40 fill one run, 41 leave one record for a second,
  // 9999 make 250 runs. Shift 12 gives 3 runs of up to 20480, shift 10 gives 20 of up to 5120.
  for (const auto& [count, shift] :
       {std::pair(0, 3), {1, 3}, {40, 3}, {41, 3}, {9999, 3}, {50000, 12}, {100000, 10}}) {
    array.Create(folder / u"array", shift);
    std::vector<T> plain;
    for (int i = 0; i < count; ++i) {
      plain.push_back(make(random, i));
      array.Append(plain.back());
    }
    ExternalSort(array, less);
    std::sort(plain.begin(), plain.end(), less);
    // Only the sorted records may remain, with the runs gone and the buffers written: 41 cells of
    // 20 bytes leave 820 bytes.
    EXPECT_EQ(plain.size() * sizeof(T), OpenFilesSize(folder));
    for (int i = 0; i < 3; ++i) {
      plain.push_back(make(random, i));
      array.Append(plain.back());
    }
    ASSERT_EQ(plain.size(), array.GetCount());
    for (size_t i = 0; i < plain.size(); ++i) ASSERT_EQ(plain[i], array.At(i)) << count;
  }
}

TEST(ExternalSort, PutsAnyRecordsInTheirOrder) {
  CheckSort<UIntPair>(CompareUIntPairLess(), [](auto& random, uint32_t) {
    return UIntPair{static_cast<uint32_t>(random() % 1000), static_cast<uint32_t>(random())};
  });
  CheckSort<UInt64Pair>(PairLess64(), [](auto& random, uint64_t i) {
    return UInt64Pair{~(random() % 1000), i};
  });
  CheckSort<Cell>(CompareCellThenShape(), [](auto& random, uint32_t i) {
    return Cell{i, static_cast<uint32_t>(random() % 100), 1, 2, 3};
  });
}

TEST(ExternalSort, ReportsItsUnits) {
  TempFolder folder;
  const auto steps = [&](uint32_t records, uint32_t units) {
    CTmpFileArray<uint32_t> array;
    array.Create(folder / u"array", 4);  // runs of 80 records
    for (uint32_t i = 0; i < records; ++i) array.Append(~i);
    const auto tracker = MakeObject<Tracker>();
    tracker->cancel_at = 0;  // is not obeyed
    ExternalSort(array, std::less<uint32_t>(), tracker.Get(), units);
    for (uint32_t i = 0; i < records; ++i) EXPECT_EQ(~(records - 1 - i), array.At(i));
    // The steps must add up to exactly the units, even for no records or for fewer units than
    // runs.
    EXPECT_EQ(units, std::accumulate(tracker->steps.begin(), tracker->steps.end(), int64_t{0}));
    // Keeps one step per run, rounded up: (100 + 79) / 80 = 2.
    tracker->steps.resize(std::min<size_t>(tracker->steps.size(), (records + 79) / 80));
    return tracker->steps;
  };
  // The steps of the runs; the rest is for merging them.
  EXPECT_THAT(steps(0, 90), ElementsAre());
  EXPECT_THAT(steps(80, 90), ElementsAre(90));
  // Two runs take 30 of the 90 units and leave 60 for the merge; the single run above needs no
  // merge and takes all 90.
  EXPECT_THAT(steps(100, 90), ElementsAre(15, 15));
  EXPECT_THAT(steps(320, 100), ElementsAre(8, 8, 8, 8));
  steps(1000, 5);
}

TEST(ExternalSort, PutsTuplesInOrder) {
  TempFolder folder;
  std::mt19937 random(1);
  CTmpFileRecordArray array;
  struct {
    uint32_t words, count, shift;
  } cases[] = {{2, 0, 3}, {3, 1, 3}, {2, 1000, 3}, {3, 1000, 3}, {7, 1000, 3}, {20000, 60, 1}};
  for (const auto& [words, count, shift] : cases) {
    std::multiset<std::vector<uint32_t>> plain;
    array.Create(folder / u"l2d.la", words, shift);
    for (uint32_t i = 0; i < count; ++i) {
      // Only the first and last words vary, so equal first words are settled at the far end. 1000
      // tuples have at most 300 different values, hence duplicates, which the multiset keeps.
      std::vector<uint32_t> tuple(words, 7);
      tuple.front() = random() % 10;
      tuple.back() = ~static_cast<uint32_t>(random() % 30);
      array.Append(tuple.data());
      plain.insert(tuple);
    }
    ExternalSortL2Keys(array);
    ASSERT_EQ(plain.size(), array.GetCount());
    uint64_t i = 0;
    for (const auto& tuple : plain) {
      ASSERT_TRUE(std::equal(tuple.begin(), tuple.end(), array.At(i++)));
    }
  }
}

// Whatever cannot be written is told, whether by the sort or before it.
TEST(ExternalSort, TellsOfAFullDisk) {
  TempFolder folder;
  // 1000 records take 4000 bytes, so even the largest limit is one byte short.
  for (const rlim_t size : {0, 1000, 3999}) {
    CTmpFileArray<uint32_t> array;
    array.Create(folder / u"array", 4);
    const auto fill = [&] {
      for (uint32_t i = 0; i < 1000; ++i) array.Append(~i);
    };
    const FullDisk full(size);
    EXPECT_THROW((fill(), ExternalSort(array, std::less<uint32_t>())), CFileException) << size;
  }
  EXPECT_EQ(0u, OpenFilesSize(folder));
}

}  // namespace

}  // namespace Vrel
