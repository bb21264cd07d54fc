/*
 * Checks that rows from a host come back sorted by key in blocks, with the direction turned round
 * from one block to the next, and that the cache takes its settings from the properties of a
 * locator. Each test sets properties on a BatchLocator, calls Configure and looks at the input
 * positions it writes. The sorting test then names the key column and drains cursors through
 * ReadAll, which turns rows, pauses and the last answer into one list of texts.
 */
#include "locators/batch/batch_presort_cache.h"

#include <gmock/gmock.h>

#include "locators/batch/host_rows.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

ComPtr<HostRows> MakeRows(const std::vector<const char16_t*>& names) {
  std::vector<HostRows::Row> rows;
  for (const char16_t* name : names) {
    // A null name becomes a row without values, which the cursor answers with E_PENDING once.
    rows.push_back(name ? HostRows::Row{Variant(name)} : HostRows::Row{});
  }
  auto cursor = MakeObject<HostRows>(MakeFields({{u"Street", kFieldText, 100}}), std::move(rows));
  // Each row gets an object of its own, so rows that are held back for sorting keep their values
  // while later ones are read.
  cursor->recycling = false;
  return cursor;
}

// Each row until the end, "…" for a pause, then the answer at the end, twice.
std::vector<std::string> ReadAll(BatchPresortCache* cache, ComPtr<ICursor> cursor) {
  BatchInput input;
  input.Open(std::move(cursor));
  std::vector<std::string> names;
  HRESULT hr;
  int32_t number = 0;
  ComPtr<IRow> row;
  while ((hr = cache->NextRow(input, row.Out(), &number)) == S_OK || hr == E_PENDING) {
    // This text stands for a pause, where no row came to overwrite it.
    Variant name(u"…");
    if (row) row->GetValue(0, name.Out());
    names.push_back(ToUtf8(ToText(name)));
    SetErrorInfo(nullptr);  // as each match of an address does
  }
  // Cleared before the second question, so the text read below can only have been set by that
  // answer.
  SetErrorInfo(nullptr);
  EXPECT_EQ(cache->NextRow(input, row.Out(), &number), hr);
  ComPtr<IErrorInfo> error;
  BString reason;
  if (GetErrorInfo(error.Out()) == S_OK) error->GetDescription(reason.Out());
  names.push_back(hr == S_FALSE ? "end" : ToUtf8(reason));
  return names;
}

TEST(BatchPresortCache, SortsEachBlockTheOtherWayRound) {
  const auto locator = MakeObject<BatchLocator>();
  locator->properties->SetProperty(u"BatchPresortCacheSize", Variant(u"3"));
  locator->properties->SetProperty(u"BatchPresortInputs", Variant(u"ROAD"));  // an alias
  BatchPresortCache cache;
  std::vector<int32_t> inputs;
  ASSERT_EQ(S_OK, cache.Configure(locator->Identity(), &inputs));
  ASSERT_THAT(inputs, ElementsAre(0));
  cache.SetKeyColumns({0});
  // With three rows to a block, "b A c" rises to "A b c" and "f d E" falls to "f E d". Case does
  // not count.
  EXPECT_THAT(ReadAll(&cache, MakeRows({u"b", u"A", u"c", u"f", u"d", u"E"})),
              ElementsAre("A", "b", "c", "f", "E", "d", "end"));
  // It does not wait while it has rows.
  EXPECT_THAT(ReadAll(&cache, MakeRows({nullptr, u"b", u"a", nullptr, u"c"})),
              ElementsAre("…", "a", "b", "c", "end"));

  const auto broken = MakeRows({u"b", u"a"});
  broken->end = E_ACCESSDENIED;
  EXPECT_THAT(ReadAll(&cache, broken), ElementsAre("a", "b", "locked"));
  // ReadAll asked the cache again after the failure, but the cursor must not hear that question.
  EXPECT_EQ(broken->questions_after_end, 0);
}

TEST(BatchPresortCache, IsOnlyForLocatorsThatAskForIt) {
  const auto locator = MakeObject<BatchLocator>();
  BatchPresortCache cache;
  std::vector<int32_t> inputs;
  EXPECT_EQ(S_OK, cache.Configure(locator->Identity(), &inputs));
  EXPECT_THAT(inputs, IsEmpty());
  locator->properties->SetProperty(u"BatchPresortInputs",
                                   StringArrayToSafeArray({u"City", u"Street"}));
  EXPECT_EQ(S_OK, cache.Configure(locator->Identity(), &inputs));
  // The positions follow the order of the property, City at 1 before Street at 0.
  EXPECT_THAT(inputs, ElementsAre(1, 0));
  locator->properties->SetProperty(u"BatchPresortCacheSize", Variant(0));
  EXPECT_EQ(E_FAIL, cache.Configure(locator->Identity(), &inputs));
  // The positions of the earlier success are cleared when Configure fails.
  EXPECT_THAT(inputs, IsEmpty());
  locator->properties->SetProperty(u"BatchPresortCacheSize", Variant(-1));
  EXPECT_EQ(S_OK, cache.Configure(locator->Identity(), &inputs));
  locator->properties->SetProperty(u"BatchPresortInputs", Variant(u"Country"));
  EXPECT_EQ(E_FAIL, cache.Configure(locator->Identity(), &inputs));
}

}  // namespace

}  // namespace Vrel
