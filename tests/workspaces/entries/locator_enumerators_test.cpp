/*
 * Steps a LocatorNameEnumerator over three names forwards and backwards, and checks that its clone
 * and Reset start again at the first.
 */
#include "workspaces/entries/locator_enumerators.h"

#include <gtest/gtest.h>

#include "workspaces/entries/test_store.h"

namespace Vrel {

namespace {

TEST(LocatorEnumerators, WalkBothWays) {
  LocatorNameEnumerator::Items items;
  for (const char16_t* text : {u"a", u"b", u"c"}) {
    auto name = MakeObject<StoredName>();
    name->name = text;
    items.push_back(name);
  }
  ComPtr<IEnumLocatorName> list = MakeObject<LocatorNameEnumerator>(items), clone;
  // Each step adds the name it gets, or "-" where the call answers S_FALSE and gives none.
  const auto walk = [](const ComPtr<IEnumLocatorName>& from, std::string_view steps) {
    std::string found;
    for (char step : steps) {
      ComPtr<ILocatorName> name;
      HRESULT hr = step == '>' ? from->Next(name.Out()) : from->Previous(name.Out());
      EXPECT_EQ(hr, name ? S_OK : S_FALSE);
      found += name ? ToUtf8(static_cast<StoredName*>(name.Get())->name) : "-";
    }
    return found;
  };
  // The place lies between names, so turning round repeats one: ">><<" reads a, b, b, a.
  EXPECT_EQ("-abba", walk(list, "<>><<"));
  EXPECT_EQ("abc-c", walk(list, ">>>><"));
  // The list now stands before c, which the clone must not take over.
  ASSERT_EQ(S_OK, list->Clone(clone.Out()));
  EXPECT_EQ("a", walk(clone, ">")) << "a clone begins at the start";
  EXPECT_EQ("c", walk(list, ">")) << "and has a place of its own";
  list->Reset();
  EXPECT_EQ("a", walk(list, ">"));
}

}  // namespace

}  // namespace Vrel
