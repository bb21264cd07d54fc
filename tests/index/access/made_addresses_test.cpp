/*
 * Made addresses are built into an index that the engine loads and answers from. One test compares
 * the answers under two memory budgets. The other keeps a copy of the stored files, changes one
 * place in one of them each round, and puts the copy back before the next round.
 */
#include "made_addresses.h"

#include <gmock/gmock.h>

#include <random>

#include "index/build_output.h"

namespace Vrel {

namespace {

// Everything that an index is for, from many threads, with much memory and with next to none.
TEST(WholeIndexThreads, AnswersAsAScanOfItsRecords) {
  const MadeAddresses addresses(4000);
  BuildOutput output;
  ASSERT_TRUE(addresses.Build(output.files, ToWide(output.folder.Native())));
  const auto index = MakeEngineObject<CGGDataManager>();
  index->LoadIndexDirectory(output.files);
  EXPECT_THAT(addresses.Ask(*index, 8, 4), testing::IsEmpty());
  index->SetMemoryBudget(1);
  EXPECT_THAT(addresses.Ask(*index, 8, 4), testing::IsEmpty());
}

// The answers may then be wrong.
TEST(DamagedIndex, IsRefusedOrAnswers) {
  const MadeAddresses addresses(600);
  BuildOutput output;
  ASSERT_TRUE(addresses.Build(output.files, ToWide(output.folder.Native())));
  const auto sound = output.storage->files;
  int opened = 0;
  for (uint32_t round = 0; round < 60; ++round) {
    std::mt19937 random(round);
    auto& files = output.storage->files;
    std::string& bytes = std::next(files.begin(), random() % files.size())->second;
    const size_t place =
        random() % 2 ? random() % bytes.size() : random() % std::min<size_t>(bytes.size(), 64);
    if (random() % 8 == 0) {
      bytes.resize(place);
    } else {
      // The operators bind as bytes[place] ^ (1 << (random() % 8)), so about half of these changes
      // flip a single bit and the others put in a random byte.
      bytes[place] = static_cast<char>(random() % 2 ? bytes[place] ^ 1 << random() % 8 : random());
    }
    const auto index = MakeEngineObject<CGGDataManager>();
    if (Try([&] { index->LoadIndexDirectory(output.files); })) {
      ++opened;
      addresses.Ask(*index, 1, 3);
    }
    files = sound;
  }
  EXPECT_GT(opened, 5);
}

}  // namespace

}  // namespace Vrel
