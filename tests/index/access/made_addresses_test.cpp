#include "index/made_addresses.h"

#include <gmock/gmock.h>

#include "index/build_output.h"

namespace {

// Everything that an index is for, from many threads, with much memory and with next to none.
TEST(WholeIndexThreads, AnswersAsAScanOfItsRecords) {
  const MadeAddresses addresses(4000);
  BuildOutput output;
  ASSERT_TRUE(addresses.Build(output.files, ToWide(output.folder.Native())));
  for (const bool managed : {true, false}) {
    for (const bool copies : {false, true}) {
      const auto index = MakeEngineObject<CGGDataManager>();
      ASSERT_TRUE(index->LoadIndexDirectory(
          output.files, {}, {.managed_dictionaries = managed, .copy_per_caller = copies}));
      EXPECT_THAT(addresses.Ask(*index, 8, 4), testing::IsEmpty());
      ASSERT_TRUE(index->SetMemoryBudget(1));
      EXPECT_THAT(addresses.Ask(*index, 8, 4), testing::IsEmpty());
    }
  }
}

}  // namespace
