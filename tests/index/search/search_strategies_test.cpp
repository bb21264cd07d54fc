/*
 * Checks what the exact and the soundex-like search strategies accept at a position of a text:
 * other letters, dropped letters and substitute words, along with the errors allowed by length and
 * the price of an error. Ask condenses an answer into one string, which the tests compare. The
 * fixture has one table for spelling and one for scoring. A test fills them and then calls Create,
 * and calls it again after changing them, while SetThreshold chooses among the rules of an
 * existing strategy.
 */
#include "index/search/search_strategies.h"

#include <gmock/gmock.h>

#include "index/search/strategy_params.h"
#include "spelling_table.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// What a strategy answers at a position, in one line to compare: letters, then D for a letter that
// may be dropped and F for a fuzzy position.
struct Answer {
  String text;
  bool operator==(const Answer&) const = default;
  friend void PrintTo(const Answer& answer, std::ostream* out) { *out << ToUtf8(answer.text); }
};

// The answer starts with old letters and both flags set, so anything the strategy fails to
// overwrite appears in the result.
Answer Ask(ISearchStrategy* strategy, std::u16string_view text, int32_t position) {
  CharAlternatives found;
  found.chars = u"old";
  found.mayDrop = found.fuzzyPosition = true;
  if (strategy->GetCharAlternatives(text.data(), text.size(), position, &found) != S_OK) {
    return {u"failed"};
  }
  return {found.chars + (found.mayDrop ? u" D" : u"") + (found.fuzzyPosition ? u" F" : u"")};
}

Answer Is(std::u16string_view text) { return {String(text)}; }

TEST(ExactStrategies, AcceptCaseFormsOnly) {
  ComPtr<ISearchStrategy> exact;
  ASSERT_EQ(CreateExactStrategy(exact.Out()), S_OK);
  EXPECT_EQ(Ask(exact.Get(), u"aB7é", 0), Is(u"aA"));
  EXPECT_EQ(Ask(exact.Get(), u"aB7é", 1), Is(u"bB"));
  EXPECT_EQ(Ask(exact.Get(), u"aB7é", 2), Is(u"7"));
  EXPECT_EQ(Ask(exact.Get(), u"aB7é", 3), Is(u"éÉ"));
  // The position just past the end is refused, like a negative one.
  EXPECT_EQ(Ask(exact.Get(), u"aB7é", 4), Is(u"failed"));
  EXPECT_EQ(Ask(exact.Get(), u"aB7é", -1), Is(u"failed"));
  // Filled beforehand to show that the list is replaced and not added to.
  std::vector<uint32_t> errors{5, 5};
  EXPECT_EQ(exact->GetErrorsByLength(&errors), S_OK);
  EXPECT_THAT(errors, ElementsAre(0));
}

TEST(StrategyParams, CollectsWords) {
  StrategyParams params;
  // Commas and spaces both separate words. The keys are in upper case, the substitutes stay as
  // written, and a word is listed once however often the rules yield it.
  params.AddWordSubstitutes(u"saint, st", u"st saint");
  params.AddWordSubstitutes(u"st", u"ste");
  EXPECT_THAT(params.words[u"SAINT"], ElementsAre(u"st", u"saint"));
  EXPECT_THAT(params.words[u"ST"], ElementsAre(u"saint", u"st", u"ste"));
}

class SoundexLikeStrategyTest : public testing::Test {
 protected:
  // Without a spelling table the strategy uses built-in rules. A failed assertion leaves only this
  // method, and the test goes on.
  void Create(bool with_spelling = true, bool with_scoring = false) {
    ASSERT_EQ(CreateSoundexLikeStrategy(with_spelling ? spelling_.Get() : nullptr,
                                        with_scoring ? scoring_.Get() : nullptr, strategy_.Out()),
              S_OK);
  }
  Answer At(std::u16string_view text, int32_t position) {
    return Ask(strategy_.Get(), text, position);
  }
  double Cost(char16_t from, char16_t to) {
    double cost = -1.0;
    EXPECT_EQ(strategy_->GetSubstitutionCost(from, to, &cost), S_OK);
    return cost;
  }
  std::vector<uint32_t> Errors() {
    std::vector<uint32_t> errors;
    EXPECT_EQ(strategy_->GetErrorsByLength(&errors), S_OK);
    return errors;
  }

  ComPtr<TestTable> spelling_ = MakeObject<TestTable>();
  ComPtr<TestTable> scoring_ = MakeObject<TestTable>();
  ComPtr<ISearchStrategy> strategy_;
};

TEST_F(SoundexLikeStrategyTest, HasRulesOfItsOwn) {
  Create(false);
  // The first letter may be dropped but is not fuzzy; the last one, from the same group, is both.
  EXPECT_EQ(At(u"abba", 0), Is(u"AOaoÀÁÄÅÓÔÕÖØàáâãäåðòóôõöøĀāăĄąŐő D"));
  EXPECT_EQ(At(u"abba", 1), Is(u"BFPVbfpvß F"));
  EXPECT_EQ(At(u"abba", 3), Is(u"AOaoÀÁÄÅÓÔÕÖØàáâãäåðòóôõöøĀāăĄąŐő D F"));
  EXPECT_EQ(At(u"a o", 1), Is(u"  D F"));
  EXPECT_EQ(At(u"xxø", 2), Is(u"Øø F"));                // no rule
  EXPECT_EQ(At(u"xx y", 3), Is(u"IYiyÍìíîïýÿĪīĮįİı"));  // begins a word: not dropped, not fuzzy
  EXPECT_TRUE(Errors().empty());
  // Without a scoring table even an equal letter costs the full 1.0. With one it costs nothing.
  EXPECT_EQ(Cost(u'a', u'a'), 1.0);
}

TEST_F(SoundexLikeStrategyTest, TakesTheFirstLettersOfATableExactly) {
  spelling_->transitions = {{u"c", u"k"}};
  Create();
  // The list used when the table has no penalties. Its single leading zero makes one position
  // exact, so k is offered for c only from position 1 on.
  EXPECT_THAT(Errors(), ElementsAre(0, 1, 1, 1, 1, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5));
  EXPECT_EQ(At(u"ccc", 0), Is(u"Cc"));
  EXPECT_EQ(At(u"ccc", 1), Is(u"CKck F"));
  // Three leading zeros keep positions 0 to 2 exact, and position 3 is the first to use the
  // transition.
  spelling_->penalties = {{u"0, 0,0,1"}};
  Create();
  EXPECT_EQ(At(u"cccc", 2), Is(u"Cc"));
  EXPECT_EQ(At(u"cccc", 3), Is(u"CKck F"));
}

TEST_F(SoundexLikeStrategyTest, ReadsTransitions) {
  const int32_t simple = ITransitionItem::kSimple, group = ITransitionItem::kGroup;
  // No leading zero, so no position is exact and the transitions apply at position 1.
  spelling_->penalties = {{u"1"}};
  spelling_->transitions = {
      {u"ab", u"x", group, 100.0, 1.0, false, false},  // one way
      {u"d", u"tT", group, 100.0, 1.0, true, true},    // as it stands
      {u"f", u"v", simple},                            // one letter each: a group
      {u"f", u"w", 0},                                 // of no known kind
  };
  Create();
  // The hyphen only moves the letter to position 1. One way means that a offers x but x does not
  // offer a. As it stands means that case counts: d offers both forms of t, while D offers only
  // itself.
  const std::pair<const char16_t*, const char16_t*> rows[] = {
      {u"-a", u"AXax F"}, {u"-B", u"BXbx F"}, {u"-x", u"Xx F"},   {u"-d", u"DTdt F"},
      {u"-D", u"Dd F"},   {u"-T", u"Tdt F"},  {u"-f", u"FVfv F"}, {u"-V", u"FVfv F"},
  };
  for (auto [text, expected] : rows) EXPECT_EQ(At(text, 1), Is(expected)) << ToUtf8(text);
}

TEST_F(SoundexLikeStrategyTest, OffersOtherWords) {
  const int32_t simple = ITransitionItem::kSimple;
  spelling_->transitions = {{u"saint", u"st", simple}, {u"st, san", u"ste santa", simple}};
  Create();
  const auto words = [&](std::u16string_view text, int32_t position) {
    CharAlternatives found;
    // Old entries, which the strategy has to clear.
    found.substitutions.resize(3);
    EXPECT_EQ(strategy_->GetCharAlternatives(text.data(), text.size(), position, &found), S_OK);
    String all;
    // The number is how many letters of the text the other word replaces.
    for (const auto& [other, length] : found.substitutions) all += Format("%s %u;", other, length);
    return all;
  };
  EXPECT_EQ(words(u"SAINT MARY", 0), u"st 5;");
  EXPECT_EQ(words(u"SAINT MARY", 6), u"");
  EXPECT_EQ(words(u"St", 0), u"saint 2;santa 2;ste 2;");
  // Both "san" and "santa" begin this word, so the substitutes of each are offered, with lengths 3
  // and 5. The rules work in both directions, and the word may go on behind the match.
  EXPECT_EQ(words(u"in Santana", 3), u"ste 3;santa 3;st 5;san 5;");
  // Only "sai" belongs to the text, although the memory behind it completes the word.
  EXPECT_EQ(words(std::u16string_view(u"saint").substr(0, 3), 0), u"");
}

TEST_F(SoundexLikeStrategyTest, DropsNoiseDoublesAndEnds) {
  spelling_->penalties = {{u"0,1"}};
  spelling_->noise = {{u"h"}};
  // Each letter counts by itself: a double s or a double l, not the pair "sl".
  spelling_->doubles = {{u"sl"}};
  spelling_->ends = {{u"e"}};
  Create();
  // The penalties make position 0 exact and position 1 the first fuzzy one.
  const struct {
    const char16_t* text;
    int32_t position;
    const char16_t* expected;
  } rows[] = {
      {u"xhx", 1, u"Hh D F"},    // the first position that is not exact: the noise flag alone
      {u"xe", 1, u"Ee F"},       // so an end there stays
      {u"xxhx", 2, u"Hh D F"},   //
      {u"xx hx", 3, u"Hh"},      // begins a word
      {u"xxe", 2, u"Ee D F"},    // ends the text
      {u"xxe x", 2, u"Ee D F"},  // ends a word
      {u"xxex", 2, u"Ee F"},     //
      {u"xssx", 2, u"Ss D F"},   // the second of two
      {u"xSsx", 2, u"Ss D F"},   // in another case
      {u"xlax", 2, u"ALal F"},   // a letter beside a double one may be that letter
      {u"xLax", 2, u"ALa F"},    // behind a capital only the capital
      {u"xxalx", 2, u"ALal F"},  //
  };
  for (const auto& row : rows) {
    EXPECT_EQ(At(row.text, row.position), Is(row.expected)) << ToUtf8(row.text);
  }
  BString ends;
  EXPECT_EQ(strategy_->GetEndChars(ends.Out()), S_OK);
  // The table names only the small letter, and both cases are returned.
  EXPECT_EQ(ends, u"Ee");
}

TEST_F(SoundexLikeStrategyTest, LooksNoFurtherThanTheLength) {
  spelling_->ends = {{u"e"}};
  Create();
  // The text is "xxe", so the e ends it and may be dropped. Reading on to the x behind it would
  // make it an inner letter, without the D.
  EXPECT_EQ(Ask(strategy_.Get(), std::u16string_view(u"xxex").substr(0, 3), 2), Is(u"Ee D F"));
}

// Those whose tables say the same share what was made of them.
TEST_F(SoundexLikeStrategyTest, HasAThresholdAndTablesOfItsOwn) {
  spelling_->penalties = {{u"0,1"}};
  spelling_->noise = {{u"h", 50.0}};
  scoring_->noise = {{u"h", 50.0, 0.25}};
  Create(true, true);
  // Keeps the first strategy alive while the next call makes a second one from the same tables.
  const ComPtr<ISearchStrategy> other = strategy_;
  Create(true, true);
  // The noise rule has 50, so 60 switches it off for this strategy. The other must keep it, even
  // if both share the prepared tables.
  EXPECT_EQ(strategy_->SetThreshold(60.0, nullptr), S_OK);
  EXPECT_EQ(At(u"xhx", 1), Is(u"Hh F"));
  EXPECT_EQ(Ask(other.Get(), u"xhx", 1), Is(u"Hh D F"));
  double cost = 0;
  EXPECT_EQ(other->GetNoiseCost(u'h', &cost), S_OK);
  EXPECT_EQ(cost, 0.25);
  // Now x is noise and h is not. Finding the old rules again here would bring back the D.
  spelling_->noise = {{u"x", 50.0}};
  Create(true, true);
  EXPECT_EQ(At(u"xhx", 1), Is(u"Hh F"));
}

TEST_F(SoundexLikeStrategyTest, ThresholdChoosesRules) {
  spelling_->noise = {{u"h", 50.0}};
  spelling_->transitions = {{u"a", u"o", ITransitionItem::kGroup, 70.0}};
  // Among the rules that reach the threshold, the one with the lowest value is used, and the first
  // of several equal ones. At the start this is "0,2" with 40, not "0,5".
  spelling_->penalties = {{u"0,0,3", 60.0}, {u"0,2", 40.0}, {u"0,5", 40.0}, {u"0,4", 50.0}};
  Create();
  EXPECT_THAT(Errors(), ElementsAre(0, 2));
  EXPECT_EQ(At(u"xhx", 1), Is(u"Hh D F"));

  bool changed = true;
  EXPECT_EQ(strategy_->SetThreshold(0.0, &changed), S_OK);
  EXPECT_FALSE(changed);
  // A rule whose value equals the threshold still holds. "0,0,3" is the only penalty left, the
  // noise rule with 50 goes and the transition with 70 stays.
  EXPECT_EQ(strategy_->SetThreshold(60.0, &changed), S_OK);
  EXPECT_TRUE(changed);
  EXPECT_THAT(Errors(), ElementsAre(0, 0, 3));
  // Two leading zeros now make positions 0 and 1 exact, so the fuzzy ones start at 2.
  EXPECT_EQ(At(u"xxhx", 2), Is(u"Hh F"));
  EXPECT_EQ(At(u"xxax", 2), Is(u"AOao F"));

  EXPECT_EQ(strategy_->SetThreshold(100.0, nullptr), S_OK);  // above every rule
  EXPECT_TRUE(Errors().empty());
  // With no penalties in force position 1 is still fuzzy, but o is no longer offered for a.
  EXPECT_EQ(At(u"xa", 1), Is(u"Aa F"));
}

TEST_F(SoundexLikeStrategyTest, ScoringTablePricesErrors) {
  scoring_->transitions = {{u"aä", u"e", ITransitionItem::kGroup, 10.0, 0.5},
                           {u"ä", u"e", ITransitionItem::kGroup, 10.0, 0.25}};
  scoring_->noise = {{u"h", 80.0, 0.1}, {u"w", 40.0, 0.2}};
  Create(false, true);
  EXPECT_EQ(Cost(u'a', u'e'), 0.5);
  EXPECT_EQ(Cost(u'e', u'a'), 0.5);
  EXPECT_EQ(Cost(u'e', u'ä'), 0.25);  // the last rule
  // Both stand on the same side of a rule, which does not make them substitutes for each other.
  EXPECT_EQ(Cost(u'a', u'ä'), 1.0);
  EXPECT_EQ(Cost(u'a', u'x'), 1.0);
  EXPECT_EQ(Cost(u'x', u'x'), 0.0);

  double cost = 0.0;
  // The later row sets the price for h too: 0.2 from w, not the 0.1 of its own row. The case of
  // the letter does not matter.
  strategy_->GetNoiseCost(u'H', &cost);
  EXPECT_EQ(cost, 0.2);  // that of the last rule in force
  // Takes out the row of w, which has 40. The price falls back to 0.1, and w, no longer noise,
  // costs the full 1.0.
  strategy_->SetThreshold(50.0, nullptr);
  strategy_->GetNoiseCost(u'H', &cost);
  EXPECT_EQ(cost, 0.1);
  strategy_->GetNoiseCost(u'w', &cost);
  EXPECT_EQ(cost, 1.0);
  EXPECT_EQ(strategy_->GetNoiseCost(u'w', nullptr), E_POINTER);
}

TEST_F(SoundexLikeStrategyTest, RefusesTablesThatFail) {
  // An error from reading the table is handed on unchanged, and no strategy is left behind.
  spelling_->penalties_result = E_UNEXPECTED;
  EXPECT_EQ(CreateSoundexLikeStrategy(spelling_.Get(), nullptr, strategy_.Out()), E_UNEXPECTED);
  EXPECT_FALSE(strategy_);
  // Each letter of such a group may stand for each: gigabytes.
  spelling_->penalties_result = S_OK;
  String letters;
  // These are 20,736 letters, and with the same ones on both sides about 430 million pairs.
  // Creation has to answer with an error code instead of building them.
  for (char16_t unit = 0x4E00; unit < 0x9F00; ++unit) letters += unit;
  spelling_->transitions = {{letters, letters}};
  EXPECT_EQ(CreateSoundexLikeStrategy(spelling_.Get(), nullptr, strategy_.Out()), E_FAIL);
}

}  // namespace

}  // namespace Vrel
