/*
 * Drives the engine through its C-style functions: a batch of addresses, errors, reuse of an open
 * locator, threads and computed columns. For a batch the engine calls Read for a row, fills the
 * bound places and indicators, and calls Write, which turns them into a line of text. Reader and
 * writer share one Batch through the context pointer, and the tests compare its lines with the
 * rows handed in.
 */
#include <gmock/gmock.h>

#include <thread>

#include "classic/engine/engine_client.h"
#include "module/diag/cancel_trackers.h"

namespace Vrel {
namespace {

// Hands addresses over and keeps what comes back.
struct Batch {
  // A null address stands for a row without a value. Rows are known to the engine by pointers into
  // this vector, so it must not grow during a run.
  std::vector<const char*> addresses;
  size_t next = 0;
  // What Read returns after the last address: LE_END for a proper end, another code for a reader
  // that fails.
  int32_t input_end = LE_END;
  char line[100] = {};
  std::vector<void*> inputs = {line};
  std::vector<std::string> done = {};  // "1: M", "2: U", with "given back"
  // Each text has one byte more than its column in Run, for the closing zero: "150 MAIN ST" fills
  // all 11 bytes of its column.
  char status[3] = {}, score[4] = {}, address[12] = {};
  // Starts with a value that no answer gives, to show whether the engine has written here.
  int32_t more = 7;
  DuvoShape shape = {};
  // One for each output column; 1 means that the column has no value, and its place is then not to
  // be read.
  std::vector<int16_t> indicators = std::vector<int16_t>(6);
  ComPtr<CEventCancellationTracker> tracker = MakeObject<CEventCancellationTracker>();
  size_t cancel_after = 100;

  static int32_t Read(void* context, void** row) {
    Batch& batch = *static_cast<Batch*>(context);
    if (batch.next == batch.addresses.size()) return batch.input_end;
    const char* address = batch.addresses[batch.next++];
    if (address) strcpy(batch.line, address);
    batch.inputs[0] = address ? batch.line : nullptr;
    *row = &batch.addresses[batch.next - 1];
    return 0;
  }
  static int32_t Write(void* context, void* row, int32_t status) {
    Batch& batch = *static_cast<Batch*>(context);
    // The row pointer comes back as Read gave it, so its distance from the first address tells
    // which row this is, counted from 1.
    const auto number = static_cast<const char**>(row) - batch.addresses.data() + 1;
    std::string text = std::to_string(number) + ": ";
    // A status other than 0 returns a row without an answer. Its places are not read, as they may
    // still hold the row before.
    if (status != 0) {
      text += "given back";
    } else {
      text += std::string(batch.status) + " " + batch.score;
      if (batch.indicators[3] != 1) text += std::string(" ") + batch.address;
      if (batch.indicators[0] != 1) text += " " + EngineClient::TextOf(batch.shape);
    }
    batch.done.push_back(text);
    // Cancelling from within Write fixes the point at which the run is stopped, without a second
    // thread.
    if (batch.done.size() == batch.cancel_after) batch.tracker->Cancel();
    return 0;
  }
  int32_t Run(EngineClient* engine) {
    const LE_Type outputs[] = {{LE_Type::kShape, 0}, {LE_Type::kText, 2}, {LE_Type::kText, 3},
                               {LE_Type::kText, 11}, {LE_Type::kText, 0}, {LE_Type::kInt32, 0}};
    // In the order of the output columns. The text of length 0 has no place at all, and the column
    // after it is still filled in by its own position.
    void* const places[] = {&shape, status, score, address, nullptr, &more};
    const LE_Type input{LE_Type::kText, 100};
    return LE_batch_locate(engine->Locator(), this, {&input, 1}, inputs, Read, outputs, places,
                           indicators, Write, tracker.Get());
  }
};

TEST(EngineBatchTest, HandsEveryRowBackOnce) {
  EngineClient engine;
  // The null in the middle must neither end the batch nor shift the numbers: it comes back as
  // unmatched, with score 0 and without address and shape.
  Batch batch{.addresses = {"150 Main St", nullptr, "151 Main St", "100 Oak St"}};
  EXPECT_EQ(0, batch.Run(&engine));
  EXPECT_THAT(batch.done,
              testing::ElementsAre("1: M 100 150 MAIN ST 51.0204 0", "2: U 0",
                                   "3: M 100 151 MAIN ST 51.0204 0", "4: M 100 100 OAK ST 100 0"));
  EXPECT_EQ(1, batch.indicators[5]);  // "Addr_type" is no number
  EXPECT_EQ(7, batch.more);

  Batch cancelled{.addresses = batch.addresses};
  // The third row is written, then the tracker is seen: the fourth neither gets an answer nor is
  // given back.
  cancelled.cancel_after = 3;
  EXPECT_EQ(LE_CANCELLED, cancelled.Run(&engine));
  EXPECT_EQ(3u, cancelled.done.size());

  Batch broken{.addresses = {"150 Main St"}, .input_end = -1};
  // The reader's own code is passed on, and the row before it has been finished.
  EXPECT_EQ(-1, broken.Run(&engine));
  EXPECT_EQ(1u, broken.done.size());

  // Its data are missing: the row that was asked for comes back all the same.
  engine.Set("RD.Val.Table1", "Gone");
  Batch lost{.addresses = {"150 Main St", "151 Main St"}};
  EXPECT_EQ(LE_NO_REFERENCE_DATA, lost.Run(&engine));
  EXPECT_THAT(lost.done, testing::ElementsAre("1: given back"));
}

TEST(EngineBatchTest, CutsTextsBetweenCharacters) {
  const ClassicStreet street[] = {{u"Würz", u"", {0, 0, 100, 0}}};
  EngineClient engine(street);
  Batch batch{.addresses = {"100 Würz"}};
  EXPECT_EQ(0, batch.Run(&engine));
  // Ü takes two bytes in UTF-8, so this text has 9 bytes and fits into 11. The longer one below
  // needs 13 and loses its whole last letter.
  EXPECT_STREQ("100 WÜRZ", batch.address);
  const ClassicStreet longer[] = {{u"Ottokarü", u"", {0, 0, 100, 0}}};
  EngineClient other(longer);
  Batch cut{.addresses = {"100 Ottokarü"}};  // 11 bytes end in the middle of the last letter
  EXPECT_EQ(0, cut.Run(&other));
  EXPECT_STREQ("100 OTTOKAR", cut.address);
}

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
  // Replaces the pattern of a message; whichever pattern is in use, the name of the culprit has to
  // appear in the text.
  LE_set_res_str(4, "%s, reason: %s");
  const LE_Properties sound = engine.properties;
  for (const auto& [name, value, code, detail] : kCases) {
    SCOPED_TRACE(name);
    // Starts again from the sound properties, so that each case has exactly one thing wrong.
    engine.properties = sound;
    engine.Set(name, value);
    EXPECT_EQ(code, LE_locator_validate(engine.Locator()));
    EXPECT_THAT(LE_last_error(), testing::HasSubstr(detail));
    EXPECT_EQ(code, engine.Locate({"150 Main St"}));
    // The last error belongs to the thread that caused it, so a new thread finds none.
    std::thread([] { EXPECT_EQ("", LE_last_error()); }).join();
    std::vector<LE_InputField> fields;
    // The input fields can be described without the data. As this succeeds, it also clears the
    // error that the failed search left.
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
    // Gives 60, 61 and 62. Mode and scores apply to a request and not to the data, so the open
    // locator can go on.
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
  // The index is made before the threads start, so that all of them begin with the same data.
  ASSERT_EQ(0, LE_define_locator(engine.properties, nullptr));
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      LE_LocatorPtr locator;
      ASSERT_EQ(0, LE_return_locator_no_caching(engine.properties, &locator));
      char line[] = "150 Main St";
      void* const values[] = {line};
      const LE_Type type;
      for (int request = 0; request < 20; ++request) {
        // The first thread refreshes at its requests 0, 8 and 16, in between and beside the
        // searches of the others.
        if (i == 0 && request % 8 == 0) {
          EXPECT_EQ(0, LE_refresh_locator(engine.properties, "", nullptr));
        }
        EXPECT_EQ(0, LE_locate_with_search_extent(locator.get(), {&type, 1}, values, nullptr));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(EvaluatorTest, ComputesColumns) {
  // Each entry has the name used in expressions, the library, the function in it and a label. Up
  // and Upper differ to show that the first name is the one that counts.
  const LE_Properties functions = {{"RD.Func", "Soundex,lib,Soundex,\"Sound\""},
                                   {"RD.Func", "RoundHN,lib,RoundHN,\"House\""},
                                   {"RD.Func", "Up,lib,Upper,\"Upper case\""}};
  LE_EvaluatorPtr evaluator;
  ASSERT_EQ(0, LE_evaluator_create(functions, &evaluator));
  // Quotes protect commas and brackets, and a doubled quote stands for one. Soundex takes a
  // length: Main gives M and 5 for the n, filled up with zeros to M5000. In Main (Old) "St" the n,
  // l and d give M543, and the rest is cut off. Text without @ is its own value.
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
  // An unknown function is refused when the evaluator is made, not when an expression first uses
  // it.
  EXPECT_EQ(LE_NOT_POSSIBLE, LE_evaluator_create({{"RD.Func", "Rm,lib,Rm,\"\""}}, &evaluator));
}

}  // namespace
}  // namespace Vrel
