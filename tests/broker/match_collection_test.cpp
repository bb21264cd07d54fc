/*
 * Fills a collection of locator matches and reads it back by position, checking the answers to
 * good and bad arguments. Names with ratings and words with their value and tag pairs come in
 * through one Assign call, and both are then read from the same object, the words through its
 * second interface.
 */
#include "broker/match_collection.h"

#include <gtest/gtest.h>

#include "platform/core/values.h"

namespace Vrel {

namespace {

TEST(MatchesCollection, ShowsRatingsAndWhatEachWordContributes) {
  auto matches = MakeObject<CMatchesCollection>();
  BString name;
  EXPECT_EQ(matches->GetMatchName(0, nullptr), E_INVALIDARG) << "the index is tested first";
  matches->Assign({{u"France", 80}, {u"Spain", 20}}, {{u"rue", {{0, 7, 100}, {1, 0, 0}}}});

  int32_t number = 0;
  EXPECT_EQ(matches->GetMatchCount(&number), S_OK);
  EXPECT_EQ(number, 2);
  EXPECT_EQ(matches->GetMatchName(1, name.Out()), S_OK);
  EXPECT_EQ(name, u"Spain");
  EXPECT_EQ(matches->GetMatchRating(0, &number), S_OK);
  EXPECT_EQ(number, 80);
  EXPECT_EQ(matches->GetMatchRating(-1, &number), E_INVALIDARG);

  ComPtr<ITokensInfo> tokens;
  ASSERT_EQ(matches->GetTokensInfo(tokens.Out()), S_OK);
  EXPECT_TRUE(IsSameObject(tokens.Get(), matches->Identity()));
  EXPECT_EQ(tokens->GetTokenText(0, name.Out()), S_OK);
  EXPECT_EQ(name, u"rue");
  EXPECT_EQ(tokens->GetTokenEntryValue(0, 0, &number), S_OK);
  EXPECT_EQ(number, 7);
  EXPECT_EQ(tokens->GetTokenEntryTag(0, 0, &number), S_OK);
  EXPECT_EQ(number, 100);
  // The word has two entries, so 1 is its last valid index and 2 is refused.
  EXPECT_EQ(tokens->GetTokenEntryTag(0, 2, &number), E_INVALIDARG);
  EXPECT_EQ(tokens->GetTokenEntryCount(0, nullptr), E_POINTER);
}

}  // namespace

}  // namespace Vrel
