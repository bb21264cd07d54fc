#include "engine/parser/named_searches.h"

#include <gmock/gmock.h>

#include "index/access/data_manager.h"
#include "index/other_match.h"
#include "index/town_index.h"
#include "interfaces/index/search/database_record.h"
#include "test_definition.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Ids = std::vector<uint32_t>;

// Streets 0 to 2 in the cities 0 and 1, one record for each.
struct NamedSearches : testing::Test {
  NamedSearches()
      : town({u"Street", u"City", u"Shape"}, {{{u"Elm", u"Ulm", u""}, PointShape(0, 0)},
                                              {{u"Elm", u"Wien", u""}, PointShape(1, 0)},
                                              {{u"Fir", u"Ulm", u""}, PointShape(2, 0)},
                                              {{u"Fir", u"Wien", u""}, PointShape(3, 0)},
                                              {{u"Oak", u"Ulm", u""}, PointShape(4, 0)}}) {
    town.Build({u"Street", u"City"}, {{u"Street", u"City"}});
    EXPECT_EQ(CreateDataManager({definition.Get(), town.storage.Get()}, index.Out()), S_OK);
  }

  static Ids Run(IOrimundSearch& search) {
    if (search.Prepare() != S_OK) return {};
    Ids ids;
    while (search.FindNext() == S_OK) {
      bool unfiltered = true;
      ComPtr<ISearchResult> rows;
      EXPECT_EQ(search.GetResult(nullptr, &unfiltered, rows.Out()), S_OK);
      for (ComPtr<IDatabaseRecord> row; rows->Next(row.Out()) == S_OK;) {
        row->GetRecordId(&ids.emplace_back());
      }
    }
    return ids;
  }

  TownIndex town;
  ComPtr<TestDefinition> definition = MakeObject<TestDefinition>();
  ComPtr<IDataManager> index;
  ComPtr<IMatch> fir = MakeObject<OtherMatch>(Ids{1}), ulm = MakeObject<OtherMatch>(Ids{0}),
                 wien = MakeObject<OtherMatch>(Ids{1});
};

TEST_F(NamedSearches, AskTheIndexWhenTheyAreRun) {
  const auto search = MakeObject<LE::DelayedSearch>(index, nullptr);
  ASSERT_EQ(search->AddCondition(fir.Get(), 0), S_OK);
  ASSERT_EQ(search->AddCondition(ulm.Get(), 1), S_OK);
  uint32_t field = 9;
  double score = 0;
  EXPECT_THAT(Run(*search), ElementsAre(2));
  ASSERT_EQ(search->Prepare(), S_OK);
  EXPECT_EQ(search->GetCondition(1, &field, &score), S_OK);
  EXPECT_EQ(field, 1);
  EXPECT_EQ(search->GetCondition(2, &field, &score), E_FAIL);

  // What was asked before leaves nothing behind.
  EXPECT_EQ(search->SetThreshold(5), S_OK);
  ASSERT_EQ(search->Undo(), S_OK);
  EXPECT_THAT(Run(*search), ElementsAre(2, 3));
  EXPECT_THAT(Run(*search), ElementsAre(2, 3));
  ASSERT_EQ(search->AddCondition(wien.Get(), 1), S_OK);
  EXPECT_THAT(Run(*search), ElementsAre(3));
  ASSERT_EQ(search->AddCondition(ulm.Get(), 1), S_OK);  // both at once
  EXPECT_EQ(search->Prepare(), E_FAIL);
  ASSERT_EQ(search->Reset(), S_OK);
  EXPECT_EQ(search->Prepare(), E_FAIL);
  EXPECT_EQ(search->Undo(), S_OK);
}

TEST_F(NamedSearches, HearOfWhatHappensWhileTheyAreOpen) {
  const auto searches = MakeObject<LE::NamedSearchArray>(index, nullptr);
  EXPECT_EQ(searches->AddCondition(fir.Get(), 0), S_OK);  // nobody listens
  LE::NamedSearch& first = (*searches)[searches->GetOrAdd(u"a", nullptr)];
  ASSERT_EQ(searches->AddCondition(fir.Get(), 0), S_OK);
  LE::NamedSearch& second = (*searches)[searches->GetOrAdd(u"b", nullptr)];
  ASSERT_EQ(searches->AddCondition(ulm.Get(), 1), S_OK);
  EXPECT_THAT(Run(*first.search), ElementsAre(2));
  EXPECT_THAT(Run(*second.search), ElementsAre(0, 2, 4));

  EXPECT_EQ(searches->GetOrAdd(u"a", nullptr), 0);
  searches->Close(0);
  EXPECT_EQ(searches->Find(u"a"), &first);
  EXPECT_FALSE(searches->Find(u"A"));
  second.results->AddCandidate(MakeObject<Candidate>().Get(), true);
  ASSERT_EQ(searches->ClearResult(), S_OK);
  EXPECT_EQ(second.results->best_score(), LE::ParserResultArray::kNoScore);
  EXPECT_TRUE(second.results->empty());

  searches->Close(1);
  EXPECT_EQ(searches->size(), 1);
  EXPECT_EQ(searches->Undo(), S_OK);
  EXPECT_THAT(Run(*first.search), ElementsAre(2, 3));
  EXPECT_THAT(Run(*(*searches)[searches->GetOrAdd(u"c", nullptr)].search),
              IsEmpty());  // and nothing of "b"
}

TEST_F(NamedSearches, KnowWhatNoRecordHasTogether) {
  const auto search = MakeObject<LE::DelayedSearch>(index, nullptr);
  const ComPtr<IMatch> oak = MakeObject<OtherMatch>(Ids{2});
  search->AddCondition(oak.Get(), 0);
  search->AddCondition(wien.Get(), 1);
  EXPECT_EQ(search->HasRecords(1), S_OK);
  EXPECT_EQ(search->HasRecords(2), S_FALSE);
  EXPECT_EQ(search->HasRecords(0), S_OK);  // there is no index for this

  EmptyCombinations empty;
  empty.Add(search->matches());
  const struct {
    SearchResultCache::Matches matches;
    ComPtr<IMatch> next;
    bool is_completed;
  } kCases[] = {{{oak}, wien, true},       {{wien}, oak, true},  {{oak, ulm}, wien, true},
                {{oak, wien}, ulm, false}, {{fir}, wien, false}, {{}, wien, false}};
  for (const auto& each : kCases) {
    EXPECT_EQ(empty.IsCompleted(each.matches, each.next.Get()), each.is_completed)
        << &each - kCases;
  }
}

TEST_F(NamedSearches, KnowTheirAnswersByTheMatches) {
  SearchResultCache cache;
  const auto search = MakeObject<LE::DelayedSearch>(index, nullptr);
  const auto find = [&](std::vector<ComPtr<IMatch>> matches, bool double_dot, HRESULT expected) {
    search->Reset();
    for (const ComPtr<IMatch>& match : matches) search->AddCondition(match.Get(), 0);
    CachedResults* results = nullptr;
    EXPECT_EQ(search->FindInCache(&cache, double_dot, &results), expected);
    return results;
  };
  CachedResults* const known = find({fir, ulm}, false, S_FALSE);
  EXPECT_EQ(find({fir, ulm}, false, S_OK), known);
  EXPECT_NE(find({ulm, fir}, false, S_FALSE), known);
  EXPECT_NE(find({fir, ulm}, true, S_FALSE), known);
  EXPECT_NE(find({fir}, false, S_FALSE), known);
  EXPECT_EQ(find({fir, ulm}, false, S_OK), known);
  cache.Clear();
  find({fir, ulm}, false, S_FALSE);
}

}  // namespace

}  // namespace Vrel
