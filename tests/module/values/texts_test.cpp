/*
 * Checks the helpers that split texts, make valid names and recognize numbers and switches. The
 * pieces of a split are views and hold no characters of their own, so the text must outlive them,
 * as the literals here do.
 */
#include "module/values/texts.h"

#include <gmock/gmock.h>

namespace Vrel {

namespace {

using testing::ElementsAre;

TEST(Texts, Tokens) {
  std::vector<std::u16string_view> tokens{u"old"};
  // Each character of the second argument separates by itself. With true the separators and the
  // empty pieces between them vanish, with false every separator becomes a token. The vector is
  // emptied first, so old is gone.
  SplitTokens(u",,a, b  c,", u", ", true, &tokens);
  EXPECT_THAT(tokens, ElementsAre(u"a", u"b", u"c"));
  SplitTokens(u"Main St, 5", u", ", false, &tokens);
  EXPECT_THAT(tokens, ElementsAre(u"Main", u" ", u"St", u",", u" ", u"5"));
  SplitTokens(u" , ", u", ", true, &tokens);
  EXPECT_TRUE(tokens.empty());
  SplitTokens(u"one word", u"", true, &tokens);
  EXPECT_THAT(tokens, ElementsAre(u"one word"));
}

TEST(Texts, PartsOutsideParentheses) {
  struct Row {
    const char16_t* text;
    std::vector<std::u16string_view> parts;  // none: refused
    std::vector<std::u16string_view> open;   // when a "(" may stay open
  };
  // A closing separator adds an empty last part. An open parenthesis that may stay open takes in
  // the rest, so a;(b;c gives a and (b;c, but one that closes before it opens is refused either
  // way.
  const Row rows[] = {
      {u" a = 1 ;b=(c;(d));", {u"a = 1", u"b=(c;(d))", u""}, {u"a = 1", u"b=(c;(d))", u""}},
      {u"\"a;b\"", {u"\"a", u"b\""}, {u"\"a", u"b\""}},  // quotes do not count
      {u"\ta", {u"\ta"}, {u"\ta"}},                      // only blanks go
      {u"", {u""}, {u""}},
      {u"a;(b;c", {}, {u"a", u"(b;c"}},
      {u"a);(b", {}, {}},
      {u"a;b;c;d", {}, {}},  // more than there is room for
  };
  for (const Row& row : rows) {
    for (bool may_stay_open : {false, true}) {
      std::u16string_view parts[3];
      const size_t count = SplitOutsideParentheses(row.text, may_stay_open, parts);
      EXPECT_THAT(std::span(parts, count),
                  testing::ElementsAreArray(may_stay_open ? row.open : row.parts))
          << ToUtf8(row.text);
    }
  }
}

TEST(Texts, ValidNames) {
  // An x goes before a digit, an underscore or nothing at the start. Each unfit character gets its
  // own underscore, so quote, semicolon and blank make three.
  const std::pair<const char16_t*, const char16_t*> rows[] = {
      {u"1st Street", u"x1st_Street"}, {u"Name.Alias", u"Name.Alias"}, {u"", u"x"}, {u"_a", u"x_a"},
      {u"Straße\"; x", u"Straße___x"},
  };
  for (auto [text, name] : rows) EXPECT_EQ(MakeValidName(text), name);
}

TEST(Texts, NumbersAndSwitches) {
  // Only digits and dots count, in any order, and the empty text passes while a single dot does
  // not.
  for (auto text : {u"", u"7", u"..", u"12.5", u"1.2.3"}) EXPECT_TRUE(IsNumericText(text));
  for (auto text : {u".", u"x", u"12a", u"-1", u"1 2"}) EXPECT_FALSE(IsNumericText(text));
  for (auto text : {u"true", u"  true ", u"1", u" 1"}) EXPECT_TRUE(StringToBool(text));
  for (auto text : {u"", u"True", u"false", u"truth", u"0", u"10"}) {
    EXPECT_FALSE(StringToBool(text));
  }
}

}  // namespace

}  // namespace Vrel
