#include <gmock/gmock.h>

#include <thread>

#include "classic/engine/engine_client.h"

namespace Vrel {
namespace {

TEST(EngineTest, SaysWhatFailed) {
  EngineClient engine;
  const struct {
    const char *name, *value;
    int32_t code;
    const char* detail;
  } kCases[] = {
      {"RD.Val.Table1", "Gone", LE_NO_REFERENCE_DATA, "Gone"},
      {"RD.WorkspaceString", "nothing", LE_NO_REFERENCE_DATA, "Streets"},
      {"RD.Val.Table1.StreetName", "NOMEN", LE_NO_FIELD, "NOMEN"},
      {"RD.Val.Table1.LeftFrom", "", LE_NO_FIELD, "LeftFrom"},
      {"Ref.File", "streets.dat", LE_NOT_POSSIBLE, "Ref.File"},
  };
  LE_set_res_str(4, "%s, reason: %s");
  const LE_Properties sound = engine.properties;
  for (const auto& [name, value, code, detail] : kCases) {
    SCOPED_TRACE(name);
    engine.properties = sound;
    engine.Set(name, value);
    EXPECT_EQ(code, LE_locator_validate(engine.Locator()));
    EXPECT_THAT(LE_last_error(), testing::HasSubstr(detail));
    EXPECT_EQ(code, engine.Locate({"150 Main St"}));
    std::thread([] { EXPECT_EQ("", LE_last_error()); }).join();
    std::vector<LE_InputField> fields;
    EXPECT_EQ(0, LE_locator_describe_input(engine.Locator(), &fields));
    EXPECT_EQ(2u, fields.size());
    EXPECT_EQ("", LE_last_error());
  }
  EXPECT_EQ(LE_NOT_POSSIBLE, LE_locator_grant_or_revoke_permissions(sound, true, "anna"));
}

// Requests change the mode all the time: the data stay open, also when their file is gone.
TEST(EngineTest, OpensItsDataOnce) {
  EngineClient engine;
  ASSERT_EQ(0, engine.Locate({"150 Main St"}));
  LE_Locator* const opened = engine.Locator();
  for (const char* mode : {"0", "1", "2"}) {
    engine.Set("Mode", mode);
    engine.Set("MinimumMatchScore", std::string("6") + mode);
    EXPECT_EQ(0, LE_locator_reusable(opened, engine.properties));
  }
  for (const char* name : {"RD.WorkspaceString", "RD.Val.Table1", "DefaultPath"}) {
    LE_Properties other = engine.properties;
    for (LE_Property& property : other) {
      if (property.name == name) property.value += "x";
    }
    EXPECT_NE(0, LE_locator_reusable(opened, other)) << name;
  }
}

// Each thread has a locator of its own over the same data, one of them refreshes the index.
TEST(EngineThreadsTest, LocatorsWorkSideBySide) {
  EngineClient engine;
  ASSERT_EQ(0, LE_define_locator(engine.properties, nullptr));
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      LE_LocatorPtr locator;
      ASSERT_EQ(0, LE_return_locator_no_caching(engine.properties, &locator));
      for (int request = 0; request < 20; ++request) {
        if (i == 0 && request % 8 == 0) {
          EXPECT_EQ(0, LE_refresh_locator(engine.properties, "", nullptr));
        }
        EXPECT_EQ(0, LE_locate_with_search_extent(locator.get(), {u"150 Main St"}, nullptr));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(EvaluatorTest, ComputesColumns) {
  const LE_Properties functions = {{"RD.Func", "Soundex,lib,Soundex,\"Sound\""},
                                   {"RD.Func", "RoundHN,lib,RoundHN,\"House\""},
                                   {"RD.Func", "Up,lib,Upper,\"Upper case\""}};
  LE_EvaluatorPtr evaluator;
  ASSERT_EQ(0, LE_evaluator_create(functions, &evaluator));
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
    std::string result;
    EXPECT_EQ(value ? 0 : LE_NOT_POSSIBLE,
              LE_evaluator_evaluate_expr(evaluator.get(), expression, &result))
        << expression;
    if (value) {
      EXPECT_EQ(value, result) << expression;
    }
  }
  EXPECT_EQ(LE_NOT_POSSIBLE, LE_evaluator_create({{"RD.Func", "Rm,lib,Rm,\"\""}}, &evaluator));
}

}  // namespace
}  // namespace Vrel
