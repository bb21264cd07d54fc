/*
 * Checks how the locator engine reports bad settings, which settings an open engine takes, and
 * whether engines on several threads can work over the same data while its index is rebuilt. A
 * separate test covers the expressions that compute columns. The engine tests start from the
 * properties of an EngineClient and mostly ask for the same address. Failures are compared as
 * codes from CodeOf, with 0 for success, and the text of an error is fetched apart from its code.
 */
#include <gmock/gmock.h>

#include <thread>

#include "classic/engine/engine_client.h"
#include "classic/engine/evaluator.h"
#include "platform/com/failure.h"

namespace Vrel {
namespace {

TEST(EngineTest, SaysWhatFailed) {
  const struct {
    const char *name, *value;
    int32_t code;
    // A part of the message, not all of it: the bad value for Gone and NOMEN, but the end of the
    // setting's name, LeftFrom, where the value is empty.
    const char* detail;
  } kCases[] = {
      {"RD.Val.Table1", "Gone", LE_NO_REFERENCE_DATA, "Gone"},
      {"RD.WorkspaceString", "nothing", LE_NO_REFERENCE_DATA, "Streets"},
      {"RD.Val.Table1.StreetName", "NOMEN", LE_NO_FIELD, "NOMEN"},
      {"RD.Val.Table1.LeftFrom", "", LE_NO_FIELD, "LeftFrom"},
      {"Ref.File", "streets.dat", LE_NOT_POSSIBLE, "Ref.File"},
  };
  for (const auto& [name, value, code, detail] : kCases) {
    SCOPED_TRACE(name);
    EngineClient engine;
    engine.Set(name, value);
    EXPECT_EQ(code, CodeOf([&] { engine.Locator().Validate(); }));
    // Read before Locate runs, so that the text checked is that of Validate.
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr(detail));
    EXPECT_EQ(code, engine.Locate({"150 Main St"}));
    EXPECT_EQ(2u, engine.Locator().inputs().size());
  }
  // The last Locate of the loop failed too, and its text is still waiting. It is taken here so
  // that the next text is that of TellEngineError.
  TakeErrorText();
  EXPECT_EQ(LE_NO_MATCH, TellEngineError(LE_NO_MATCH, {}));
  EXPECT_EQ("No match found", ToUtf8(TakeErrorText()));
}

// Requests change the mode all the time: the data stay open, also when their file is gone.
TEST(EngineTest, OpensItsDataOnce) {
  EngineClient engine;
  ASSERT_EQ(0, engine.Locate({"150 Main St"}));
  LocatorEngine& opened = engine.Locator();
  for (const char* mode : {"0", "1", "2"}) {
    engine.Set("Mode", mode);
    engine.Set("MinimumMatchScore", std::string("6") + mode);
    // True means that the open engine took the settings. Mode 1, for example, comes with a score
    // of 61.
    EXPECT_TRUE(opened.SetProperties(engine.properties.Get()));
  }
  for (const char16_t* name : {u"RD.WorkspaceString", u"RD.Val.Table1", u"DefaultPath"}) {
    EXPECT_FALSE(opened.SetProperties(engine.With(name, u"x").Get())) << ToUtf8(name);
  }
}

// Each thread has a locator of its own over the same data, one of them refreshes the index.
TEST(EngineThreadsTest, LocatorsWorkSideBySide) {
  EngineClient engine;
  ASSERT_EQ(0, BuildIndex(engine.properties));
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // The number is copied because the loop goes on changing it. The engine is only referred to,
    // so the threads must be joined before it goes.
    threads.emplace_back([&, i] {
      LocatorEngine locator(engine.properties.Get());
      for (int request = 0; request < 20; ++request) {
        // Thread 0 builds the index again at requests 0, 8 and 16, while the others are locating.
        if (i == 0 && request % 8 == 0) {
          EXPECT_EQ(0, BuildIndex(engine.properties));
        }
        EXPECT_EQ(0, CodeOf([&] { return locator.Locate({u"150 Main St"}, nullptr); }));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(EvaluatorTest, ComputesColumns) {
  // The first part is the name used after @, the third the function behind it, so Upper is reached
  // as @Up.
  const Evaluator evaluator({u"Soundex,lib,Soundex,\"Sound\"", u"RoundHN,lib,RoundHN,\"House\"",
                             u"Up,lib,Upper,\"Upper case\""});
  const struct {
    const char *expression, *value;  // null: refused
  } kCases[] = {
      {"@Soundex(\"Robert\")", "R163"},
      {"@Soundex(Main, 5)", "M5000"},
      {"@Soundex(\"Main (Old) \"\"St\"\"\")", "M543"},
      {"@Soundex(\"\")", "0000"},
      {"@RoundHN(1234)", "1200"},
      {"@RoundHN(\"none\")", ""},
      {"@Up( \"müller, a\" )", "MÜLLER, A"},
      {"Main", "Main"},
      {"", ""},
      {"@Rm(x)", nullptr},
      {"@Upper(x)", nullptr},  // its name here is Up
      {"@Soundex", nullptr},
      {"@Soundex(x", nullptr},
      {"@Soundex(\"x", nullptr},
      {"@Soundex(\"x\"", nullptr},
      {"@Soundex(\"x\" y)", nullptr},
      {"@Soundex(x) y", nullptr},
      {"@Soundex(x, 2000000000)", nullptr},
      {"@RoundHN(1, 2)", nullptr},
  };
  for (const auto& [expression, value] : kCases) {
    String result;
    EXPECT_EQ(value ? 0 : LE_NOT_POSSIBLE,
              CodeOf([&] { result = evaluator.Evaluate(ToWide(expression)); }))
        << expression;
    if (value) EXPECT_EQ(value, ToUtf8(result)) << expression;
  }
  // Here the constructor itself refuses, before there is an expression.
  EXPECT_EQ(LE_NOT_POSSIBLE, CodeOf([] { Evaluator({u"Rm,lib,Rm,\"\""}); }));
}

}  // namespace
}  // namespace Vrel
