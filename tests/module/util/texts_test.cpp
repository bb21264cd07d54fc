/*
 * Checks how a text is split at separator characters and how it is made into a valid name.
 */
#include "module/util/texts.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

TEST(Texts, Tokens) {
  std::vector<std::u16string_view> tokens{u"old"};
  // Replaces the old tokens; with true, separators and empty pieces are dropped, with false each
  // separator is a token.
  SplitTokens(u",,a, b  c,", u", ", true, &tokens);
  EXPECT_THAT(tokens, ElementsAre(u"a", u"b", u"c"));
  SplitTokens(u"Main St, 5", u", ", false, &tokens);
  EXPECT_THAT(tokens, ElementsAre(u"Main", u" ", u"St", u",", u" ", u"5"));
  SplitTokens(u" , ", u", ", true, &tokens);
  EXPECT_TRUE(tokens.empty());
  SplitTokens(u"one word", u"", true, &tokens);
  EXPECT_THAT(tokens, ElementsAre(u"one word"));
}

TEST(Texts, ValidNames) {
  // Characters that don't fit become _, and a name that doesn't begin with a letter gets an x in
  // front.
  const std::pair<const char16_t*, const char16_t*> rows[] = {
      {u"1st Street", u"x1st_Street"}, {u"Name.Alias", u"Name.Alias"}, {u"", u"x"}, {u"_a", u"x_a"},
      {u"Straße\"; x", u"Straße___x"},
  };
  for (auto [text, name] : rows) EXPECT_EQ(MakeValidName(text), name);
}

}  // namespace
