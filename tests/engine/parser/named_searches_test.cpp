/*
 * Runs searches on a small town index and checks which record ids come back as conditions are
 * added and taken away. The fixture indexes street and city and keeps a dictionary key for each
 * word the tests use; Run prepares a search and collects its ids. The tests go from a single
 * search, to named searches that share conditions while they are open, to combinations of words
 * that are known to have no record.
 */
#include "engine/parser/named_searches.h"

#include <gmock/gmock.h>

#include "index/access/data_manager.h"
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

  // Prepare may give null, as when two cities are asked for at once; the list is then empty, just
  // as when no record fits. Tests that must tell the two apart call Prepare themselves.
  static Ids Run(LE::DelayedSearch& search) {
    IOrimundSearch* const prepared = search.Prepare();
    Ids ids;
    while (prepared && prepared->FindNext() == S_OK) {
      ComPtr<ISearchResult> rows;
      EXPECT_EQ(prepared->GetResult(nullptr, rows.Out()), S_OK);
      for (ComPtr<IDatabaseRecord> row; rows->Next(row.Out()) == S_OK;) {
        row->GetRecordId(&ids.emplace_back());
      }
    }
    return ids;
  }

  TownIndex town;
  ComPtr<TestDefinition> definition = MakeObject<TestDefinition>();
  ComPtr<IDataManager> index;
  // The ids number the words of each field in sorted order: Elm 0, Fir 1, Oak 2, and Ulm 0, Wien
  // 1. Fir and Wien both have id 1, so it is the field number given with a condition that tells
  // them apart.
  const DictionaryMatch keys[4] = {
      {0, {{.id = 1}}}, {0, {{.id = 0}}}, {0, {{.id = 1}}}, {0, {{.id = 2}}}};
  const DictionaryMatch *const fir = &keys[0], *const ulm = &keys[1], *const wien = &keys[2],
                               *const oak = &keys[3];
};

TEST_F(NamedSearches, AskTheIndexWhenTheyAreRun) {
  LE::DelayedSearch search(index, nullptr);
  search.AddCondition(fir, 0);
  search.AddCondition(ulm, 1);
  EXPECT_THAT(Run(search), ElementsAre(2));

  // What was asked before leaves nothing behind.
  EXPECT_EQ(search.Prepare()->SetThreshold(5), S_OK);
  search.Undo();
  EXPECT_THAT(Run(search), ElementsAre(2, 3));
  EXPECT_THAT(Run(search), ElementsAre(2, 3));
  search.AddCondition(wien, 1);
  EXPECT_THAT(Run(search), ElementsAre(3));
  search.AddCondition(ulm, 1);  // both at once
  EXPECT_FALSE(search.Prepare());
  search.Reset();
  EXPECT_FALSE(search.Prepare());
}

TEST_F(NamedSearches, HearOfWhatHappensWhileTheyAreOpen) {
  constexpr int16_t kAll = ParseStep::kAllSearches;
  LE::NamedSearchArray searches;
  searches.Open(index, nullptr, nullptr);
  searches.AddCondition(kAll, fir, 0);  // nobody listens
  // This reference is still used after "b" was added and closed, so the array must not move its
  // elements.
  LE::NamedSearch& first = searches[searches.GetOrAdd(u"a")];
  searches.AddCondition(kAll, fir, 0);
  LE::NamedSearch& second = searches[searches.GetOrAdd(u"b")];
  searches.AddCondition(kAll, ulm, 1);
  // "a" holds fir and ulm, but "b" only ulm, as it was opened after fir was added.
  EXPECT_THAT(Run(first.search), ElementsAre(2));
  EXPECT_THAT(Run(second.search), ElementsAre(0, 2, 4));
  searches.AddCondition(1, fir, 0);
  EXPECT_THAT(Run(second.search), ElementsAre(2));
  searches.RemoveLastCondition(1);

  // "a" is open twice now, so the Close that follows only takes back the second opening.
  EXPECT_EQ(searches.GetOrAdd(u"a"), 0);
  searches.Close(0);
  EXPECT_EQ(searches.Find(u"a"), &first);
  EXPECT_FALSE(searches.Find(u"A"));

  searches.Close(1);
  EXPECT_EQ(searches.all().size(), 1);
  searches.RemoveLastCondition(kAll);
  EXPECT_THAT(Run(first.search), ElementsAre(2, 3));
  EXPECT_THAT(Run(searches[searches.GetOrAdd(u"c")].search), IsEmpty());  // and nothing of "b"
}

TEST_F(NamedSearches, KnowWhatNoRecordHasTogether) {
  LE::DelayedSearch search(index, nullptr);
  search.AddCondition(oak, 0);
  search.AddCondition(wien, 1);
  EXPECT_TRUE(search.HasRecords(1));
  EXPECT_FALSE(search.HasRecords(2));
  EXPECT_TRUE(search.HasRecords(0));  // there is no index for this

  EmptyCombinations empty;
  empty.Add(search.matches());
  // A word completes a combination only if it is part of it and the rest is already there. Behind
  // oak and wien, ulm completes nothing: those two were together before it came.
  const struct {
    std::vector<const DictionaryMatch*> matches;
    const DictionaryMatch* next;
    bool is_completed;
  } kCases[] = {{{oak}, wien, true},       {{wien}, oak, true},  {{oak, ulm}, wien, true},
                {{oak, wien}, ulm, false}, {{fir}, wien, false}, {{}, wien, false}};
  for (const auto& each : kCases) {
    EXPECT_EQ(empty.IsCompleted(each.matches, each.next), each.is_completed) << &each - kCases;
  }
}

}  // namespace

}  // namespace Vrel
