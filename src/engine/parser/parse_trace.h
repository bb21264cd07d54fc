// What the parse loop did, step by step, for those who write grammars. Printed to the diagnostic
// log as a table:
//
//     loop                                     name: outcome                           (depth) text
//        7                                   Street: NEXT_C_NONTERM_INDEXED_MATCHED   ( 2) Main St
//        9 to 20 repeat 4 to 15
//
//   ParseTrace trace;
//   loop.Begin(grammar, inputs, host, {.observer = trace.Begin(ParseTrace::kSteps, texts)});
//   loop.Run(start);
//   trace.End();
//
// A parse comes back to the same steps again and again. Equal ones are kept once, and loops that
// repeat a row of earlier ones are printed as one line.
//
// Without the steps, each parse that is complete is printed at once, and if wanted each one that cannot
// go on.
#ifndef ENGINE_PARSER_PARSE_TRACE_H_
#define ENGINE_PARSER_PARSE_TRACE_H_

#include <array>
#include <map>
#include <unordered_map>
#include <vector>

#include "engine/parser/parse_loop.h"

namespace Vrel {

class ParseTrace final : public ParseObserver {
 public:
  static constexpr uint32_t kLastLoop = 10000;  // later ones are only counted
  enum Kind : uint8_t { kNone, kParses, kFailedParsesToo, kSteps };

  // Before the texts of a request are parsed: gives what observes the loop, or null.
  ParseObserver* Begin(Kind kind, std::span<const String> texts);
  void AddParse(std::u16string_view description);  // a complete one, by DescribeParse
  void End() const;                                // prints what is not printed yet

  void Reset(std::u16string_view address);
  // The description of a complete parse, to be printed before the next step.
  void AddMessageLines(std::u16string_view text);
  // Something that happened in the step that the loop is at; ends with "\n".
  void AddMessage(const ParseLoop& loop, std::u16string_view text);
  // Prints all steps since the last Reset.
  void Dump() const;

  void OnStep(StepOutcome outcome, const ParseLoop& loop) override;
  void OnAlternative(const Alternative& alternative, bool used, double threshold, double best,
                     const ParseLoop& loop) override;

  struct Step {
    StepOutcome outcome;
    uint32_t loop;
    uint32_t depth;
    Separators separators;
    std::u16string_view symbol;
    std::u16string_view text;  // what is left of the input
    std::u16string_view message = {};
  };
  // Returns the first loop with an equal step, which may be this one; 0 when the step completed an
  // earlier message of the same loop, and when it was left out.
  uint32_t AddInfo(const Step& step);

 private:
  static constexpr int32_t kEndOfInput = -1;  // in place of a name
  static constexpr int32_t kNoBlock = 0;

  // Texts by number, from 1 on.
  class Names {
   public:
    void Clear();
    int32_t Add(std::u16string_view text);
    const String& operator[](int32_t id) const { return *texts_[static_cast<size_t>(id) - 1]; }

   private:
    std::unordered_map<String, int32_t> ids_;
    std::vector<const String*> texts_;
  };
  // Outcome, separators, name, text, lines before it, depth: what makes two steps equal.
  using Key = std::array<int32_t, 6>;
  struct Info {
    Key key;
    bool is_completed = false;  // its message came first, and is printed first
    String message;
  };
  struct Range {
    uint32_t first, last;
  };
  struct Row {
    Range loops;
    Range infos;
  };

  std::vector<Row> JoinRepeats() const;
  void DumpStep(uint32_t loop, const Info& info) const;

  Kind kind_ = kNone;
  uint32_t loop_count_ = 0;
  String address_;
  Names names_, texts_;
  Names blocks_;                        // of lines, each printed before a step
  std::map<uint32_t, Info> infos_;      // by the loop that they were made for
  std::map<uint32_t, uint32_t> loops_;  // which of these a loop did
  std::map<Key, uint32_t> by_key_;
  String pending_block_;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_PARSE_TRACE_H_
