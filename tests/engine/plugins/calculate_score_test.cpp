/*
 * Scores pairs of texts with CalculateScore and CalculatePermutableScore and compares the results
 * with known numbers. WithTable and Simple build the settings, and ExpectScores configures one
 * method object with them and runs it over a list of pairs. Most expected values without a table
 * can be worked out as 1 minus the cost of the differences, divided by the length of the longer
 * text plus one. The rules of a character table then lower or rescale that cost.
 */
#include "engine/plugins/run_method.h"
#include "spelling_table.h"

namespace Vrel {

namespace {

// CharacterTable names the table by its suffix: "t" here has to be the same as in
// "TransitionList::t", or the rules aren't found.
TestMethod::Properties WithTable(std::vector<TestTransition> transitions,
                                 std::vector<TestChars> noise = {},
                                 std::vector<TestChars> doubles = {}) {
  auto table = MakeObject<TestTable>();
  table->transitions = std::move(transitions);
  table->noise = std::move(noise);
  table->doubles = std::move(doubles);
  return {{u"SpellingSensitivity", 80}, {u"CharacterTable", u"t"}, {u"TransitionList::t", table}};
}

// Two texts that stand for each other at a cost.
TestTransition Simple(const char16_t* from, const char16_t* to, double cost, double spell = 100) {
  // The default of 100 for `spell` lies above the sensitivity of 80 in these tests. A rule below
  // it isn't used.
  return {from, to, ITransitionItem::kSimple, spell, cost};
}

const TestMethod::Properties kNoTable = {{u"SpellingSensitivity", 80}};

// The order of the texts matters, since rules can make the score differ when they are swapped.
struct Pair {
  const char16_t* first;
  const char16_t* second;
  double score;
};

// All pairs go through one object, so nothing may carry over from one pair to the next. The
// tolerance fits scores written with four decimals.
void ExpectScores(const char16_t* name, const TestMethod::Properties& parameters,
                  const std::vector<Pair>& pairs) {
  TestMethod method(name, parameters);
  for (const auto& [first, second, score] : pairs) {
    EXPECT_EQ(method.Run({first, second}), S_OK);
    EXPECT_NEAR(method.Number(), score, 5e-5) << ToUtf8(first) << "/" << ToUtf8(second);
  }
}

// MAIN and MAIM differ in one letter: 1 - 1/5 = 0.8. The second L of HILL repeats the letter
// before it and costs half: 1 - 0.5/5 = 0.9. Spaces don't count here.
TEST(CalculateScoreTest, SharesOfLettersThatDiffer) {
  ExpectScores(u"CalculateScore", kNoTable,
               {{u"main", u"MAIN", 1},
                {u"MAIN", u"MAIM", 0.8},
                {u"HILL", u"HIL", 0.9},
                {u"HIL", u"HILL", 0.9},
                {u"MAIN ST", u"MAINST", 1},
                {u"A ", u"A", 1},
                {u" A", u"A", 1},
                {u"", u"", 1},
                {u"", u"A", 0.5}});
}

TEST(CalculateScoreTest, RulesOfTheCharacterTable) {
  const char16_t* const name = u"CalculateScore";
  // The rule lowers the cost of the one difference from 1 to 0.4, so 1 - 0.4/5 = 0.92. With 70,
  // below the sensitivity, it is ignored and the score is 0.8 again.
  ExpectScores(name, WithTable({Simple(u"m", u"N", 0.4)}), {{u"MAIN", u"MAIM", 0.92}});
  ExpectScores(name, WithTable({Simple(u"m", u"N", 0.4, 70)}), {{u"MAIN", u"MAIM", 0.8}});
  ExpectScores(name, WithTable({{u"ÀÁ", u"ÀÁA", ITransitionItem::kGroup, 100, 0}}),
               {{u"ÀB", u"ÁB", 1}, {u"ab", u"áb", 1}, {u"ÀB", u"EB", 0.6667}});
  ExpectScores(name, WithTable({Simple(u"PH", u"F", 0), Simple(u"PH", u"V", 0.5)}),
               {{u"PHIL", u"FIL", 1}, {u"PHIL", u"VIL", 0.8333}});
  // A dear rule makes all others cheaper in comparison.
  ExpectScores(name, WithTable({Simple(u"M", u"N", 2)}), {{u"MAIN", u"MAIT", 0.9}});
  // A noise letter costs 0.2 wherever it is left out: 1 - 0.2/5 = 0.96. N has no rule for doubling
  // and keeps its half cost. With a table a space at the end does count: 1 - 1/6 = 0.8333.
  ExpectScores(name, WithTable({}, {{u"e", 90, 0.2}}, {{u"L", 85, 0.1}, {u"T", 95, 0.9}}),
               {{u"LANE", u"LAN", 0.96},
                {u"ELAN", u"LAN", 0.96},
                {u"LAN", u"ELAN", 0.96},
                {u"HILL", u"HIL", 0.98},
                {u"OTTO", u"OTO", 0.98},
                {u"ANNO", u"ANO", 0.9},
                {u"MAIN ", u"MAIN", 0.8333}});
}

TEST(CalculateScoreTest, TextsThatStandForEachOther) {
  const auto parameters = WithTable({Simple(u"PH", u"F", 0.3)});
  ExpectScores(u"CalculateScore", parameters,
               {{u"PHILIP", u"FILIP", 0.94}, {u"FILIP", u"PHILIP", 0.95}});
  // The mask marks the P of PHILIP, so the rule for PH can't be used: F for P and a dropped H cost
  // 2, and 1 - 2/7 = 0.7143. One object runs with and without the mask, in both orders, so a
  // result kept from the first run would show in the second.
  for (bool masked_first : {true, false}) {
    TestMethod method(u"CalculateScore", parameters);
    for (bool masked : {masked_first, !masked_first}) {
      method.Run({u"PHILIP", u"FILIP"}, masked ? std::string("\1\0\0\0\0\0", 6) : std::string());
      EXPECT_NEAR(method.Number(), masked ? 0.7143 : 0.94, 5e-5);
    }
  }
}

// None of these may take long or end the process.
TEST(CalculateScoreTest, EveryTextIsCompared) {
  // Rules that lengthen a text, and rules with an empty side, offer many ways to align the same
  // letters. Trying each of them would take far too long for the 30 repeats below.
  const auto parameters = WithTable({Simple(u"F", u"PH", 0.1), Simple(u"K", u"CK", 0.1),
                                     Simple(u"-", u"", 0.1), Simple(u"", u"X", 0.1)});
  String many;
  for (int i = 0; i < 30; ++i) many += u"FK";
  for (const char16_t* name : {u"CalculateScore", u"CalculatePermutableScore"}) {
    TestMethod method(name, parameters);
    EXPECT_EQ(method.Run({many, many + u"A"}), S_OK);
    EXPECT_GT(method.Number(), 0.9);
    String words;
    for (int i = 0; i < 20000; ++i) words += u"FKFK ";
    // 100,000 units against 200,000: a full table of all pairs of letters would have 2 * 10^10
    // cells. Only success is asked for, not a certain score.
    EXPECT_EQ(method.Run({words, String(200000, u'K')}), S_OK);
    EXPECT_EQ(method.Run({u"-", u""}), S_OK);
    EXPECT_NEAR(method.Number(), 0.9, 1e-9);
  }
}

TEST(CalculateScoreTest, WholeNumbersByValue) {
  // The value decides, so 123 and 124 get 0 although only one digit differs. 4294967297 is 2^32 +
  // 1 and would equal 1 if cut to 32 bits, and the number of 24 digits doesn't fit 64 bits either.
  // "12A" is no whole number and is compared by letters: 1 - 1/4 = 0.75.
  ExpectScores(u"CalculateScore", {{u"SpellingSensitivity", 80}, {u"CompareMode", u"tryintegers"}},
               {{u"123", u" 0123", 1},
                {u"123", u"124", 0},
                {u"4294967297", u"1", 0},
                {u"100000000000000000000000", u"+100000000000000000000000", 1},
                {u"-0", u"0", 1},
                {u"-1", u"1", 0},
                {u"12A", u"12", 0.75}});
}

TEST(CalculateScoreTest, WordsInAnyOrder) {
  ExpectScores(u"CalculatePermutableScore", kNoTable,
               {{u"ST MAIN", u"Main-St", 1},
                {u"MAIN ST", u"OAK ST", 0.94},
                {u",", u"-", 0.5},
                {u"ABCD", u"WXYZ", 0.2}});
}

TEST(CalculateScoreTest, Failures) {
  TestMethod method(u"CalculateScore", kNoTable);
  EXPECT_EQ(method.Run({u"A"}), E_INVALIDARG);
  EXPECT_EQ(method.method->Configure(nullptr), E_INVALIDARG);
  EXPECT_NE(method.Configure({}), S_OK) << "no sensitivity";
}

}  // namespace

}  // namespace Vrel
