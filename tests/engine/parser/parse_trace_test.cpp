/*
 * Checks the table that a ParseTrace records and prints. Steps go into the trace either by hand
 * through Add or from a real ParseLoop that has the trace as its observer. Rows then dumps the
 * trace into a recording logger and cuts the table out of the logged lines. Each test starts the
 * trace with Reset, and the address given there must be "12 Elm" wherever Rows is used, since Rows
 * checks the heading for it.
 */
#include "engine/parser/parse_trace.h"

#include <gmock/gmock.h>

#include "engine/parser/test_grammar.h"
#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

struct ParseTraceTest : testing::Test {
  // The members are initialized before this body runs, so the logger exists when it is pushed. The
  // destructor pops it again before the members go.
  ParseTraceTest() { PushLocatorLogger(logger.Get()); }
  ~ParseTraceTest() override { PopLocatorLogger(); }

  // The lines of the table, without what stands around them.
  std::vector<std::string> Rows() {
    // Throws away what was logged earlier, so that only the lines of this dump are read.
    logger->Take();
    trace.Dump();
    std::vector<std::string> lines;
    for (const auto& message : logger->Take()) lines.push_back(ToUtf8(message.text));
    EXPECT_GE(lines.size(), 8);
    EXPECT_THAT(lines[1], StartsWith(" INPUT ADDRESS: 12 Elm\n"));
    // The table begins behind the first rule of 194 dashes and ends before the last logged line. A
    // second rule of the same length, as one behind added message lines, stays among the rows.
    const auto rule = std::find(lines.begin(), lines.end(), std::string(194, '-') + "\n");
    return {rule + 1, lines.end() - 1};
  }
  // Hands back the answer of AddInfo. In these tests that is the loop in which the same step was
  // first seen, or 0 where the loop already has its step.
  uint32_t Add(StepOutcome outcome, uint32_t loop, std::u16string_view symbol = u"Road",
               std::u16string_view message = {}) {
    return trace.AddInfo({outcome, loop, outcome == StepOutcome::kMessage ? 0u : 2u,
                          Separators::kOptional, symbol, u"Elm", message});
  }

  ComPtr<RecordingLogger> logger = MakeObject<RecordingLogger>();
  ParseTrace trace;
};

TEST_F(ParseTraceTest, PrintsStepsWithWhatWasSaidMeanwhile) {
  trace.Reset(u"12 Elm");
  Add(StepOutcome::kTerminalMatched, 1);
  Add(StepOutcome::kMessage, 2, u"Road", u"use alt [Name]\n");
  Add(StepOutcome::kEntered, 2);
  // Lines added this way are printed as a block of their own between two rules, in front of the
  // next step.
  trace.AddMessageLines(u"[Road: Elm]\n");
  Add(StepOutcome::kComplete, 3, u"\uFFFF");
  EXPECT_EQ(Add(StepOutcome::kTerminalMatched, 3), 0);  // a loop does one step
  // Symbols are right-aligned in 40 columns: 36 blanks and the 4 letters of Road. With the 7
  // columns of the loop number that makes the 47 blanks before a message.
  const std::string name(36, ' ');
  EXPECT_THAT(
      Rows(),
      ElementsAre("     1 " + name + "Road: NEXT_A_TERM_MATCHED              ( 2) Elm" +
                      std::string(27, ' ') + "\n",
                  std::string(47, ' ') + "| use alt [Name]\n",
                  "     2 " + name + "Road: NEXT_H_NONTERM_NO_TERMDICT       ( 2) Elm" +
                      std::string(27, ' ') + "\n",
                  "= SUCCESS " + std::string(184, '=') + "\n", "[Road: Elm]\n",
                  std::string(194, '-') + "\n",
                  "     3 ############# END OF INPUT #############: BACK_K_NO_REF_PARSE_COMPLETE"
                  "     ( 2)*Elm" +
                      std::string(27, ' ') + "\n"));
}

// Eight repeated loops are printed, more are told in a line.
TEST_F(ParseTraceTest, FoldsRepeatedLoops) {
  // Eight repeated loops give 8 + 8 = 16 rows. Nine fold into a single line, which makes 9 + 1 =
  // 10.
  for (const uint32_t count : {8, 9}) {
    trace.Reset(u"12 Elm");
    for (uint32_t i = 1; i <= count; ++i) {
      EXPECT_EQ(Add(StepOutcome::kTerminalMatched, i, Format(u"Symbol %u", i)), i);
    }
    for (uint32_t i = 1; i <= count; ++i) {
      EXPECT_EQ(Add(StepOutcome::kTerminalMatched, 20 + i, Format(u"Symbol %u", i)), i);
    }
    const std::vector<std::string> rows = Rows();
    ASSERT_EQ(rows.size(), count == 8 ? 16 : 10);
    EXPECT_THAT(rows.back(),
                count == 8 ? StartsWith("    28 ") : StartsWith("       21 to 29 repeat 1 to 9\n"));
  }
}

TEST_F(ParseTraceTest, StopsInAnEndlessParse) {
  trace.Reset(u"12 Elm");
  // Two loops more than are recorded: the total still counts them.
  for (uint32_t loop = 1; loop <= 10002; ++loop) Add(StepOutcome::kTerminalMatched, loop);
  EXPECT_THAT(Rows().back(), testing::Not(HasSubstr("10001")));
  trace.Dump();
  const auto lines = logger->Take();
  EXPECT_EQ(lines[2].text, u" TOTAL # LOOPS: 10002\n");
  EXPECT_EQ(lines[3].text, u" EXTREME LOOPS! Stopped recording loops after reaching loop #10000\n");
}

// What a grammar's author sees of a small parse.
TEST_F(ParseTraceTest, TellsWhatTheLoopDoes) {
  struct Host final : ParseHost {
    bool OnParse(const ParseTree&) override { return true; }
  } host;
  Grammar grammar = ReadGrammar(
      u"<def name='Road'><alt fallback_score='40'>Elm</alt><alt>Fir</alt>"
      u"<alt fallback_score='80'><elt ref='Name'/><elt>St</elt></alt></def><def "
      u"name='Name'><alt>Elm</alt></def>");
  const uint32_t start = grammar.AddStart(grammar.Find(u"Road", Symbol::kDefinition));
  ParseLoop loop;
  // The loop reads "Elm St", but Rows expects this address in the heading.
  trace.Reset(u"12 Elm");
  loop.Begin(&grammar, {u"Elm St"}, &host, {.observer = &trace});
  // 0.5 is printed as 50.000000. The alternative with a fallback score of 40 lies below it and is
  // skipped, the one with 80 is chosen.
  loop.SetBestScore(0.5);
  loop.Run(start);
  std::string rows;
  for (const std::string& row : Rows()) rows += row;
  for (const char* part :
       {"| skipped f/b alt \"Elm\"  (fallback_score: 40.000000, curr. best: 50.000000). \n",
        "| use alt \"Fir\" \n", "BACK_B_TERM_NO_MATCH             ( 1) Elm St",
        "| chose f/b alt [Name] \"St\"  (fallback_score: 80.000000, curr. best: 50.000000). \n",
        "Road: NEXT_H_NONTERM_NO_TERMDICT", "END OF INPUT #############: NEXT_A_TERM_MATCHED",
        "BACK_K_NO_REF_PARSE_COMPLETE"}) {
    EXPECT_THAT(rows, HasSubstr(part));
  }
}

}  // namespace

}  // namespace Vrel
