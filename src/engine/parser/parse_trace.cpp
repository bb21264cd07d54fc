#include "engine/parser/parse_trace.h"

#include <algorithm>
#include <iterator>

#include "module/diag/locator_log.h"

namespace Vrel {

namespace {

constexpr char16_t kEndOfText = 0xFFFF;
constexpr size_t kWidth = 194;
constexpr std::string_view kOutcomes[] = {
    "",
    "NEXT_A_TERM_MATCHED",
    "BACK_B_TERM_NO_MATCH",
    "NEXT_C_NONTERM_INDEXED_MATCHED",
    "BACK_D_NONTERM_INDEXED_ADDFAILED",
    "BACK_E_NONTERM_INDEXED_NO_MATCH",
    "BACK_F_NONTERM_TERMDICT_NO_MATCH",
    "NEXT_G_NONTERM_TERMDICT_MATCHED",
    "NEXT_H_NONTERM_NO_TERMDICT",
    "BACK_I_FIELD_HAS_TEXT",
    "NEXT_J_FIELD_NO_TEXT",
    "BACK_K_NO_REF_PARSE_COMPLETE",
    "BACK_L_NO_REF_PARSE_INCOMPLETE",
};

void Print(std::u16string_view line) { LocatorLog(line.ends_with(u'\n') ? "%s" : "%s\n", line); }
void PrintRule(char16_t unit) { Print(String(kWidth, unit)); }

// Calls line(text) for each, with its "\n" where it has one.
template <class Line>
void ForEachLine(std::u16string_view text, Line&& line) {
  while (!text.empty()) {
    const size_t length = std::min(text.find(u'\n'), text.size() - 1) + 1;
    line(text.substr(0, length));
    text.remove_prefix(length);
  }
}

}  // namespace

// ---- Recording ---------------------------------------------------------------------------------

void ParseTrace::Names::Clear() {
  ids_.clear();
  texts_.clear();
}

int32_t ParseTrace::Names::Add(std::u16string_view text) {
  const auto [entry, is_new] = ids_.emplace(text, static_cast<int32_t>(texts_.size()) + 1);
  if (is_new) texts_.push_back(&entry->first);
  return entry->second;
}

void ParseTrace::Reset(std::u16string_view address) {
  loop_count_ = 0;
  address_ = address;
  names_.Clear();
  texts_.Clear();
  blocks_.Clear();
  infos_.clear();
  loops_.clear();
  by_key_.clear();
  pending_block_.clear();
}

uint32_t ParseTrace::AddInfo(const Step& step) {
  loop_count_ = step.loop;
  if (step.loop > kLastLoop) return 0;
  const int32_t block = pending_block_.empty() ? kNoBlock : blocks_.Add(pending_block_);
  pending_block_.clear();
  const Key key = {
      static_cast<int32_t>(step.outcome),
      static_cast<int32_t>(step.separators),
      step.symbol.starts_with(kEndOfText) ? kEndOfInput : names_.Add(step.symbol),
      texts_.Add(step.text),
      block,
      static_cast<int32_t>(step.depth),
  };

  if (const auto known = infos_.find(step.loop); known != infos_.end()) {
    Info& info = known->second;
    const bool is_message = step.outcome == StepOutcome::kMessage, was_message = info.key[0] == 0;
    if (!is_message && !was_message) {
      LocatorLog(
          "Error: loop already present as key in m_id2indoMap; AddInfo skipped for loop %u\n",
          step.loop);
      return 0;
    }
    if (!is_message || was_message) {
      const int32_t name = info.key[2], lines = block == kNoBlock ? info.key[4] : block;
      info.key = key;
      info.key[2] = name;
      info.key[4] = lines;
      info.is_completed = true;
    }
    info.message += step.message;
    if (!info.message.ends_with(u'\n')) info.message += u'\n';
    return 0;
  }
  const uint32_t first = by_key_.emplace(key, step.loop).first->second;
  if (first == step.loop) infos_[first] = {key, false, String(step.message)};
  loops_[step.loop] = first;
  return first;
}

void ParseTrace::AddMessageLines(std::u16string_view text) {
  String title = u"= SUCCESS ";
  title.resize(kWidth, u'=');
  pending_block_.append(title).append(u"\n").append(text);
}

// ---- What a loop tells -------------------------------------------------------------------------

namespace {

std::u16string_view NameOf(uint32_t item, const Grammar& grammar) {
  const uint32_t symbol = grammar.items[item].symbol;
  return symbol == kNoIndex ? std::u16string_view() : grammar.symbols[symbol].name;
}

// As a grammar writes it: [Name] "Street" $City
String Describe(const Alternative& alternative, const Grammar& grammar) {
  String text;
  for (uint32_t i = alternative.begin; i < alternative.end; ++i) {
    const Symbol& symbol = grammar.symbols[grammar.items[i].symbol];
    switch (symbol.kind) {
      case Symbol::kTerminal:
        text += u'"' + symbol.name + u"\" ";
        break;
      case Symbol::kDefinition:
        text += u'[' + symbol.name + u"] ";
        break;
      case Symbol::kField:
        text += u'$' + symbol.name + u' ';
    }
  }
  return text;
}

}  // namespace

void ParseTrace::OnStep(StepOutcome outcome, const ParseLoop& loop) {
  // An element that matched is on the stack, and the cursor has moved on.
  const ParseTree tree = loop.Tree();
  const auto last = static_cast<uint32_t>(tree.size() - 1);
  const bool has_moved =
      outcome == StepOutcome::kTerminalMatched || outcome == StepOutcome::kIndexedMatched ||
      outcome == StepOutcome::kDictionaryMatched || outcome == StepOutcome::kFieldReached ||
      (outcome == StepOutcome::kEntered && loop.cursor().frame == last);
  const uint32_t item = has_moved ? tree[last].item : loop.cursor().item;
  AddInfo({outcome, loop.step_count(), loop.Depth(), loop.cursor().separators,
           NameOf(item, loop.grammar()), loop.Rest()});
}

void ParseTrace::AddMessage(const ParseLoop& loop, std::u16string_view text) {
  AddInfo({StepOutcome::kMessage, loop.step_count(), 0, loop.cursor().separators,
           NameOf(loop.cursor().item, loop.grammar()), loop.Rest(), text});
}

void ParseTrace::OnAlternative(const Alternative& alternative, bool used, double threshold,
                               double best, const ParseLoop& loop) {
  if (loop.step_count() > kLastLoop) return;
  String text = Describe(alternative, loop.grammar());
  if (!alternative.is_fallback) {
    text = Format(u"use alt %s\n", text);
  } else {
    const bool is_minimum = !used && alternative.fallback_score == kMinimumMatchScore;
    text = Format(u"%s f/b alt %s (%s: %f, curr. best: %f). \n", used ? u"chose" : u"skipped", text,
                  is_minimum ? u"MinMatchScore" : u"fallback_score", threshold * 100, best * 100);
  }
  AddMessage(loop, text);
}

// ---- One request -------------------------------------------------------------------------------

namespace {

struct Failures final : ParseObserver {
  void OnStep(StepOutcome, const ParseLoop&) override {}
  void OnAlternative(const Alternative&, bool, double, double, const ParseLoop&) override {}
  void OnFailure(const ParseLoop& loop) override {
    LocatorLog("xxxxxxxxx Failed Parse xxxxxxxxxxxxxxxxxxxx\n");
    LocatorLog("%s\n", DescribeParse(loop.Tree()));
    LocatorLog("xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx\n");
  }
};

}  // namespace

ParseObserver* ParseTrace::Begin(Kind kind, std::span<const String> texts) {
  static Failures failures;  // has no state
  kind_ = kind;
  if (kind != kSteps) return kind == kFailedParsesToo ? &failures : nullptr;
  String request;
  for (const String& text : texts) request += text.empty() ? text : text + u" ";
  Reset(TrimRight(request));
  return this;
}

void ParseTrace::End() const {
  if (kind_ == kSteps) Dump();
}

void ParseTrace::AddParse(std::u16string_view description) {
  if (kind_ == kSteps) return AddMessageLines(description);
  LocatorLog("===== Parse variant =======================\n");
  LocatorLog("%s\n", description);
  LocatorLog("===========================================\n");
}

// ---- Printing ----------------------------------------------------------------------------------

// Loops that repeat neighbours become one row.
std::vector<ParseTrace::Row> ParseTrace::JoinRepeats() const {
  std::vector<Row> rows;
  bool is_run = false;
  for (const auto& [loop, info] : loops_) {
    const bool is_repeat = info != loop;
    if (is_run && is_repeat && rows.back().loops.last + 1 == loop &&
        rows.back().infos.last + 1 == info && infos_.at(info).key[2] != kEndOfInput) {
      rows.back().loops.last = loop;
      rows.back().infos.last = info;
    } else {
      rows.push_back({{loop, loop}, {info, info}});
    }
    is_run = is_repeat;
  }
  return rows;
}

void ParseTrace::Dump() const {
  Print(u"\n");
  Print(u" INPUT ADDRESS: " + address_);
  Print(Format(u" TOTAL # LOOPS: %u", loop_count_));
  if (loop_count_ > kLastLoop) {
    Print(Format(u" EXTREME LOOPS! Stopped recording loops after reaching loop #%u", kLastLoop));
  }
  Print(u"\n");
  PrintRule(u'=');
  Print(
      u"     loop                                     name: outcome                           "
      u"(depth) text");
  PrintRule(u'-');
  for (const auto& [loops, infos] : JoinRepeats()) {
    constexpr uint32_t kLongRun = 8;
    const uint32_t more = loops.last - loops.first;
    if (more < kLongRun) {
      for (uint32_t i = 0; i <= more; ++i) DumpStep(loops.first + i, infos_.at(infos.first + i));
    } else {
      Print(Format(u"%9u to %u repeat %u to %u", loops.first, loops.last, infos.first, infos.last));
    }
  }
  PrintRule(u'-');
}

void ParseTrace::DumpStep(uint32_t loop, const Info& info) const {
  const auto& [outcome, separators, name, text, block, depth] = info.key;
  if (block != kNoBlock) {
    ForEachLine(blocks_[block], Print);
    PrintRule(u'-');
  }
  const bool is_end = name == kEndOfInput;
  const std::string_view outcome_text =
      static_cast<size_t>(outcome) < std::size(kOutcomes) ? kOutcomes[outcome] : "";
  const String step =
      Format(u"%6u %40s: %-32s (%2u)%s%-30s", loop,
             is_end ? String(u"############# END OF INPUT #############") : names_[name],
             outcome_text, static_cast<uint32_t>(depth), is_end ? "*" : " ", texts_[text]);
  if (!info.is_completed) Print(step);
  ForEachLine(info.message, [](std::u16string_view line) {
    Print(line.ends_with(u'\n') ? String(47, u' ') + u"| " + String(line) : String(line));
  });
  if (info.is_completed) Print(step);
}

}  // namespace Vrel
