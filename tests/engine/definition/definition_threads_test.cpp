// One definition, read by the parsers of many threads.
#include <gtest/gtest.h>

#include <thread>

#include "definitions.h"
#include "engine/plugins/candidate.h"
#include "street_definition.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

TEST(DefinitionThreads, ShareOneDefinition) {
  TempFolder folder;
  const auto definition = MakeObject<LE::Configuration>();
  ASSERT_EQ(definition->LoadFromString(StreetDefinition(folder / u"none.gpkg").c_str()), S_OK);
  // Row, outputs and ranking are made anew in each round, so the definition is what the threads
  // share. A failed ASSERT leaves just this lambda, and the other threads run on.
  const auto work = [&] {
    for (int i = 0; i < 20; ++i) {
      ComPtr<IVirtualRow> row;
      ASSERT_EQ(definition->CreateVirtualRow(row.Out()), S_OK);
      LE::OutputDefs outputs;
      ASSERT_EQ(definition->ReadOutputs(&outputs), S_OK);
      ComPtr<IRankingStrategy> ranking;
      ASSERT_EQ(definition->CreateRankingStrategy(ranking.Out()), S_OK);
      ComPtr<IVirtualField> house;
      ASSERT_EQ(row->GetField(14, house.Out()), S_OK);
      double score = 0;
      row->Bind(nullptr, NewPropertySet().Get());
      // The result is not checked here, and GetMinimumMatchScore writes over the score; the call
      // runs the scoring beside that of the other threads.
      house->GetScore(u"120", Variant(), &score);
      ASSERT_EQ(definition->GetMinimumMatchScore(&score), S_OK);
      EXPECT_EQ(score, 75);
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back(work);
  // The lambda refers to locals of the test, so the threads must end before it returns.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace

}  // namespace Vrel
