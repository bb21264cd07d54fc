#include "storage/sort/external_sort.h"

#include <gmock/gmock.h>

#include <random>

#include "storage/sort/record_orders.h"
#include "temp_folder.h"

namespace {

TEST(ExternalSort, First) {
  TempFolder folder;
  std::mt19937 random(1);
  for (uint32_t count : {0, 1, 5, 32, 33, 1000, 20000}) {
    CTmpFileArray<UIntPair> array;
    std::vector<UIntPair> all;
    array.Create(folder / u"a", 3);
    for (uint32_t i = 0; i < count; ++i) {
      all.push_back({uint32_t(random() % 100), uint32_t(random())});
      array.Append(all.back());
    }
    ExternalSort(array, CompareUIntPairLess());
    std::sort(all.begin(), all.end(), CompareUIntPairLess());
    for (uint32_t i = 0; i < count; ++i) ASSERT_EQ(all[i], array.At(i)) << count << " " << i;
  }
}

}  // namespace
