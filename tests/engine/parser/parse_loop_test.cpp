/*
 * Checks the parse loop by the list of parses it reports, in many tests with their order.
 * Collector plays both the host that receives parses and the index that offers matches, and writes
 * each parse as a line of text. Enumerator gets the same lines by plain recursion, and
 * GrammarMaker draws random grammars and texts on which the two are compared. Smaller grammars,
 * written by hand, cover what the recursion does not know: parses left out, fallback scores,
 * exclusive and final alternatives, several input fields, and the limits that end a run.
 */
#include "engine/parser/parse_loop.h"

#include <gmock/gmock.h>

#include <functional>
#include <random>

#include "engine/parser/test_grammar.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace {

// What a made index knows, for every symbol: longest first.
constexpr std::u16string_view kIndexWords[] = {u"a b", u"ab", u"a", u"b"};

// Lists the parses that the loop finds, each as one line: the tree, (Road (Name 'Main')), and the
// conditions that its searches have then, <search:length>.
class Collector final : public ParseHost, public ParseIndex {
 public:
  explicit Collector(const std::vector<std::u16string_view>& inputs) : inputs_(inputs) {}

  bool OnParse(const ParseTree& tree) override {
    String text;
    // Tells whether the walk shall go below a step. A step without a symbol adds nothing, and one
    // without a child is written whole, with its text and closing bracket. For the others the
    // second callback of Walk adds the bracket.
    const auto enter = [&](uint32_t step) {
      const Symbol* symbol = tree.SymbolOf(step);
      if (!symbol) return false;
      text += u"(" + symbol->name;
      if (tree.Child(step) != ParseStep::kNoStep) return true;
      text += u" '" + String(tree.TextOf(step)) + u"')";
      return false;
    };
    // Walk does not report the step it starts from, so the top is opened and closed here.
    if (enter(ParseTree::kTop)) {
      tree.Walk(ParseTree::kTop, enter, [&](uint32_t) { text += u")"; });
      text += u")";
    }
    for (const String& condition : conditions_) text += condition;
    parses.push_back(text);
    if (on_parse) on_parse();
    return true;
  }

  std::span<const IndexMatch> Find(const GrammarItem& item, uint16_t, uint32_t input,
                                   uint32_t text) override {
    // Matches are kept for each element and place, so that a repeated look-up gives the same keys.
    // The caller gets a view of the stored vector, which a std::map leaves in place when entries
    // are added. Under finds_the_same the element is left out of the map key, so all elements
    // share one set of keys.
    std::vector<IndexMatch>& found = found_[{finds_the_same ? nullptr : &item, input, text}];
    if (!found.empty()) return found;
    for (std::u16string_view word : kIndexWords) {
      if (inputs_[input].substr(text).starts_with(word)) {
        // Nobody looks at the keys.
        found.push_back({static_cast<uint32_t>(word.size()),
                         reinterpret_cast<const DictionaryMatch*>(++keys_)});
      }
    }
    return found;
  }
  int16_t OpenSearch(uint16_t context) override {
    open_.push_back(static_cast<int16_t>(context));
    return open_.back();
  }
  void CloseSearch(int16_t search) override {
    ASSERT_FALSE(open_.empty());
    EXPECT_EQ(open_.back(), search);
    open_.pop_back();
  }
  // Refuses what it has.
  bool AddCondition(int16_t search, const IndexMatch& match, const GrammarItem&) override {
    // The same length in the same search counts as the same condition, wherever in the text it was
    // found: with "a" taken at place 0, a second "a" at place 1 is refused. Enumerator keeps the
    // same rule.
    const String condition = Format(u"<%d:%u>", search, match.length);
    if (std::ranges::count(conditions_, condition) > 0) return false;
    conditions_.push_back(condition);
    return true;
  }
  void RemoveLastCondition(int16_t search) override {
    ASSERT_FALSE(conditions_.empty());
    EXPECT_TRUE(conditions_.back().starts_with(Format(u"<%d:", search)));
    conditions_.pop_back();
  }

  const DictionaryMatch* FindOthers(const Symbol&, const DictionaryMatch* keys,
                                    const DictionaryMatch* known) override {
    return keys == known ? nullptr : keys;
  }

  StringArray parses;
  std::function<void()> on_parse;
  bool finds_the_same = false;  // with each element; else each finds keys of its own

 private:
  const std::vector<std::u16string_view> inputs_;
  std::map<std::tuple<const GrammarItem*, uint32_t, uint32_t>, std::vector<IndexMatch>> found_;
  // It is counted up before use, so the first key is 1 and none is null, which is what FindOthers
  // gives when nothing new is left.
  uintptr_t keys_ = 0;
  StringArray conditions_;
  std::vector<int16_t> open_;
};

StringArray Parse(Grammar* grammar, const char16_t* start,
                  const std::vector<std::u16string_view>& inputs) {
  Collector collector(inputs);
  ParseLoop loop;
  loop.Begin(grammar, inputs, &collector, {.index = &collector});
  loop.Run(grammar->AddStart(grammar->Find(start, Symbol::kDefinition)));
  return collector.parses;
}

// The same parses by plain recursion: every element calls what follows it once for each way in
// which it matches.
class Enumerator {
 public:
  Enumerator(const Grammar& grammar, std::u16string_view text) : grammar_(grammar), text_(text) {}

  StringArray Run(uint32_t symbol) {
    GrammarItem start;
    start.symbol = symbol;
    start.before = Separators::kOptional;
    Element(start, {}, {}, [&](State state) {
      if (Skip(state) < text_.size()) return;
      String parse = written_;
      for (const String& condition : conditions_) parse += condition;
      parses_.push_back(parse);
    });
    return parses_;
  }
  // Some grammars have millions of parses.
  bool gave_up() const { return work_ > kMostWork; }

 private:
  static constexpr int kMostWork = 3000;

  // Each call gets its own copy, so going back needs no undo for it. What the calls share,
  // written_ and conditions_, is put back by hand after each continuation.
  struct State {
    size_t text = 0;
    Separators wanted = Separators::kUnspecified;
    // The set of the definition entered last, even behind its end: a terminal that follows a
    // nested definition with separators of its own is still read with those.
    uint16_t set = 0;
  };
  struct Around {  // what the nonterminal around an element hands down
    uint16_t set = 0;
    int search = -1;
  };
  using Next = std::function<void(State)>;

  bool Separates(char16_t unit, uint16_t set) const {
    return unit == u' ' || grammar_.separator_sets[set].Contains(unit);
  }
  bool AtSeparator(size_t at, uint16_t set) const {
    return at == text_.size() || Separates(text_[at], set);
  }
  size_t Skip(State state) const {
    while (state.text < text_.size() && Separates(text_[state.text], state.set)) ++state.text;
    return state.text;
  }

  // Calls match(begin, end) when the text from `begin` on may stand behind what was read.
  void Take(const GrammarItem& item, State state, size_t length, bool check_empty,
            const std::function<void(State)>& next) {
    const size_t end = state.text + length;
    // An empty match asks for no separator and leaves the demand of the element before it
    // standing. Any other match replaces that demand, even by kUnspecified.
    if (length > 0 || check_empty) {
      if (item.after == Separators::kNone && AtSeparator(end, state.set)) return;
      if (item.after == Separators::kRequired && !AtSeparator(end, state.set)) return;
      state.wanted = item.after;
    }
    const size_t written = written_.size();
    written_ += u"(" + grammar_.symbols[item.symbol].name + u" '" +
                String(text_.substr(state.text, length)) + u"')";
    state.text = end;
    next(state);
    written_.resize(written);
  }

  void Element(const GrammarItem& item, Around around, State state, const Next& next) {
    // Beyond this limit each call returns at once and the list of parses may be cut short, so the
    // caller has to ask gave_up() before relying on it.
    if (++work_ > kMostWork) return;
    const Symbol& symbol = grammar_.symbols[item.symbol];
    if (symbol.kind == Symbol::kDefinition) {
      // A separator_set of 0 means that the element names none and takes the set around it.
      state.set = item.separator_set ? item.separator_set : around.set;
      if (item.before != Separators::kUnspecified) state.wanted = item.before;
      around.set = state.set;
      if (item.search_context) around.search = item.search_context;
      if (!symbol.is_indexed && !symbol.is_optimized) {
        return Definition(item, symbol, around, state, next);
      }
    }

    const Separators wanted = item.before == Separators::kUnspecified ? state.wanted : item.before;
    if (wanted == Separators::kNone && AtSeparator(state.text, state.set)) return;
    // A required separator may also lie just behind: in "a, b" read up to the "b", the blank
    // before it is enough. The start of the text needs none.
    if (wanted == Separators::kRequired && !AtSeparator(state.text, state.set) && state.text > 0 &&
        !Separates(text_[state.text - 1], state.set)) {
      return;
    }
    if (wanted != Separators::kNone) state.text = Skip(state);
    const std::u16string_view rest = text_.substr(state.text);

    if (symbol.is_indexed) {
      for (std::u16string_view word : kIndexWords) {
        if (!rest.starts_with(word)) continue;
        // The format has to give the same string as the Collector's, as the parses are compared as
        // text.
        const String condition = Format(u"<%d:%zu>", around.search, word.size());
        if (std::ranges::count(conditions_, condition) > 0) continue;
        conditions_.push_back(condition);
        Take(item, state, word.size(), true, next);
        conditions_.pop_back();
      }
    } else if (symbol.is_optimized) {
      StringArray phrases;
      grammar_.ForEachPhrase(item.symbol,
                             [&](const String& phrase, uint32_t) { phrases.push_back(phrase); });
      // For the empty phrase size() - 1 wraps to the largest size_t. The others come shortest
      // first: "ab", "", "a", "a" become "a", "ab", "" once the repeated one is erased.
      std::sort(phrases.begin(), phrases.end(), [](const String& a, const String& b) {
        return std::pair(a.size() - 1, a) < std::pair(b.size() - 1, b);  // the empty one last
      });
      phrases.erase(std::unique(phrases.begin(), phrases.end()), phrases.end());
      for (const String& phrase : phrases) {
        if (rest.starts_with(phrase)) Take(item, state, phrase.size(), false, next);
      }
    } else if (symbol.pattern) {
      // A pattern gives one length, and no shorter one is tried: `[ab]+` takes all of "aab", and
      // if what follows fails there, the element has failed.
      const size_t length = symbol.pattern->Match(rest);
      if (length != CharPattern::kNoMatch) Take(item, state, length, false, next);
    } else if (rest.starts_with(symbol.name)) {
      Take(item, state, symbol.name.size(), false, next);
    }
  }

  void Definition(const GrammarItem& item, const Symbol& symbol, Around around, State before,
                  const Next& next) {
    const size_t written = written_.size();
    for (uint32_t i = symbol.begin; i < symbol.end; ++i) {
      const Alternative& alternative = grammar_.alternatives[i];
      written_ += u"(" + symbol.name + (symbol.is_empty && !item.search_context ? u" ''" : u"");
      Row(alternative.begin, alternative.end, around, before, [&](State state) {
        // What the definition asks of the text behind it counts only when its row has read
        // something. After an empty row the demand stays as it was.
        const std::u16string_view taken = text_.substr(before.text, state.text - before.text);
        if (item.after != Separators::kUnspecified && !Trim(taken).empty()) {
          state.wanted = item.after;
        }
        // The row may call this several times, once for each way it matches. next leaves written_
        // as it found it, so pop_back removes just this bracket before the row tries its next way.
        written_ += u")";
        next(state);
        written_.pop_back();
      });
      written_.resize(written);
    }
  }

  // Each way in which an element matches runs the rest of the row anew with the state it left,
  // while `around` stays the same for the whole row.
  void Row(uint32_t item, uint32_t end, Around around, State state, const Next& next) {
    if (item == end) return next(state);
    Element(grammar_.items[item], around, state,
            [&](State after) { Row(item + 1, end, around, after, next); });
  }

  const Grammar& grammar_;
  const std::u16string_view text_;
  String written_;
  StringArray conditions_;
  StringArray parses_;
  int work_ = 0;
};

// Definitions S0 to S4 that refer to later ones, words D0 and D1, and I0, which the index knows.
class GrammarMaker {
 public:
  // A seed gives the same grammar and the same texts again, as long as Make is called before Text:
  // both draw from one sequence.
  explicit GrammarMaker(uint32_t seed) : random_(seed) {}

  // An alternative may have no elements, so a definition can match nothing. As references only
  // lead forward, the recursion of the Enumerator still ends.
  String Make() {
    String text;
    for (int i = 0; i < 5; ++i) {
      text += Format(u"<def name='S%d'>", i);
      for (int left = 1 + Pick(3); left > 0; --left) {
        text += u"<alt>";
        for (int elements = Pick(4); elements > 0; --elements) text += Element(i);
        text += u"</alt>";
      }
      text += u"</def>";
    }
    for (int i = 0; i < 2; ++i) {
      text += Format(u"<def name='D%d' optimize='true'>", i);
      for (int left = 1 + Pick(3); left > 0; --left) text += u"<alt>" + Word() + u"</alt>";
      text += Pick(2) ? u"<alt/></def>" : u"</def>";
    }
    return text + u"<def name='I0'/>";
  }
  String Text() {
    String text;
    for (int length = Pick(7); length > 0; --length) text += u"aabb ,-"[Pick(7)];
    return String(Trim(text));
  }

 private:
  int Pick(int count) { return static_cast<int>(random_() % count); }
  String Word() { return StringArray{u"a", u"b", u"ab", u"ba", u"-"}[Pick(5)]; }
  String Separator(const char16_t* name) {
    if (Pick(3)) return {};
    return Format(u" %s='%s'", name, StringArray{u"none", u"required", u"optional"}[Pick(3)]);
  }
  String Element(int definition) {
    String attributes = Separator(u"pre_separator") + Separator(u"post_separator");
    String ref;
    switch (Pick(6)) {
      case 0:
        ref = Format(u"D%d", Pick(2));
        break;
      case 1:
        ref = u"I0";
        break;
      case 2:
        return u"<elt" + attributes + u">" + (Pick(2) ? u"`[ab]+`" : u"`a`") + u"</elt>";
      case 3:
        return u"<elt" + attributes + u">" + Word() + u"</elt>";
      default:
        // S4 has no later definition to refer to, and Pick(0) would divide by zero. For definition
        // 2 the line below gives 3 + Pick(2), so S3 or S4.
        if (definition == 4) return Word();
        ref = Format(u"S%d", definition + 1 + Pick(4 - definition));
    }
    if (!Pick(4)) attributes += Pick(2) ? u" separator_list=','" : u" separator_list='-,'";
    if (!Pick(4)) attributes += Pick(2) ? u" search_context='x'" : u" search_context='y'";
    return u"<elt ref='" + ref + u"'" + attributes + u"/>";
  }

  std::mt19937 random_;
};

TEST(ParseLoopTest, FindsWhatPlainRecursionFinds) {
  size_t parses = 0;
  for (uint32_t seed = 0; seed < 1000; ++seed) {
    GrammarMaker maker(seed);
    const String definition = maker.Make();
    Grammar grammar = ReadGrammar(definition);
    const uint32_t start = grammar.Find(u"S0", Symbol::kDefinition);
    // I0 has no alternatives to expand, so it is marked by hand and the Collector supplies its
    // words. look_ahead is built after that, from the marked grammar.
    grammar.symbols[grammar.Find(u"I0", Symbol::kDefinition)].is_indexed = true;
    grammar.look_ahead.Build(grammar);
    for (int i = 0; i < 6; ++i) {
      const String text = maker.Text();
      Enumerator enumerator(grammar, text);
      const StringArray expected = enumerator.Run(start);
      if (enumerator.gave_up()) continue;
      ASSERT_EQ(Parse(&grammar, u"S0", {text}), expected)
          << "seed " << seed << ", '" << ToUtf8(text) << "' by " << ToUtf8(definition);
      parses += expected.size();
    }
  }
  EXPECT_GT(parses, 1000u);  // the grammars are worth trying
}

// Behind each parse all others are left out that are the same up to its last condition.
TEST(ParseLoopTest, LeavesOutWhatItIsTold) {
  const auto last_condition = [](const ParseTree& tree) {
    uint32_t step = static_cast<uint32_t>(tree.size()) - 1;
    while (step > 0 && !(tree.SymbolOf(step) && tree.SymbolOf(step)->is_indexed)) --step;
    return step;
  };
  constexpr size_t kMostParses = 100;
  size_t left_out = 0;
  for (uint32_t seed = 0; seed < 2000; ++seed) {
    GrammarMaker maker(seed);
    const String definition = maker.Make(), text = maker.Text();
    Grammar grammar = ReadGrammar(definition);
    const uint32_t start = grammar.AddStart(grammar.Find(u"S0", Symbol::kDefinition));
    grammar.symbols[grammar.Find(u"I0", Symbol::kDefinition)].is_indexed = true;
    grammar.look_ahead.Build(grammar);
    ParseLoop loop;
    std::vector<ParseStep> last;  // up to the condition, and the step behind it
    StringArray expected;
    Collector all({text}), some({text});
    all.on_parse = [&] {
      // A stopped run has an incomplete list, so such seeds are skipped below.
      if (all.parses.size() == kMostParses) loop.Stop();
      const std::span<const ParseStep> steps = loop.Tree().steps();
      // In the last stored step, the one behind the condition, only the place in the text has to
      // agree: another element may be tried there after the same match.
      const auto is_same = [&](const ParseStep& a, const ParseStep& b) {
        return a.text == b.text && (a.item == b.item || &a == &last.back());
      };
      if (!last.empty() && steps.size() >= last.size() &&
          std::ranges::equal(last, steps.first(last.size()), is_same)) {
        return;
      }
      expected.push_back(all.parses.back());
      const uint32_t condition = last_condition(loop.Tree());
      // With the condition at step 3, steps 0 to 4 are stored. Without a condition nothing is, and
      // the next parse is kept in any case.
      last.assign(steps.begin(), steps.begin() + (condition > 0 ? condition + 2 : 0));
    };
    loop.Begin(&grammar, {text}, &all, {.index = &all});
    loop.Run(start);
    if (loop.stopped()) continue;
    some.on_parse = [&] {
      const ParseTree tree = loop.Tree();
      // Told this after each parse, the loop itself has to arrive at the list that was filtered
      // from all parses above.
      if (const uint32_t step = last_condition(tree)) loop.LeaveOut(tree[step].search, 0, 0);
    };
    loop.Begin(&grammar, {text}, &some, {.index = &some});
    loop.Run(start);
    ASSERT_EQ(some.parses, expected)
        << "seed " << seed << ", '" << ToUtf8(text) << "' by " << ToUtf8(definition);
    left_out += all.parses.size() - expected.size();
  }
  // Without enough parses left out, the equal lists would show nothing.
  EXPECT_GT(left_out, 5u);
}

TEST(ParseLoopTest, GoesFromFieldToField) {
  Grammar grammar = ReadGrammar(
      u"<def name='Word'><alt>`[a-z]+`</alt></def><def name='City'><alt ref='Word'/><alt/></def>",
      u"<multiline_def name='F'><alt><field_ref ref='Street'/><elt ref='Word'/>"
      u"<field_ref ref='City'/><elt ref='City' post_separator='required'/>"
      u"<field_ref ref='Zip'/><elt>`[0-9]+`</elt></alt></multiline_def>");
  for (const char16_t* name : {u"Street", u"City", u"Zip"}) {
    // The numbers 0, 1 and 2 are the places of the three texts in `inputs`.
    static int32_t input = 0;
    grammar.symbols[grammar.Find(name, Symbol::kField)].input = input++;
  }
  const auto parse = [&](const std::vector<std::u16string_view>& inputs) {
    Collector collector(inputs);
    ParseLoop loop;
    loop.Begin(&grammar, inputs, &collector, {.index = &collector});
    loop.Run(grammar.AddStart(grammar.multiline_start), true);
    return collector.parses;
  };
  EXPECT_THAT(parse({u"main", u" ulm ", u"123"}),
              testing::ElementsAre(u"(##MultilineInput##(Street '')(Word(`[a-z]+` 'main'))(City '')"
                                   u"(City(Word(`[a-z]+` 'ulm')))(Zip '')(`[0-9]+` '123'))"));
  // An empty city is read by the empty alternative of City, and the required separator does not
  // hinder it.
  EXPECT_EQ(parse({u"main", u"", u"123"}).size(), 1);
  EXPECT_TRUE(parse({u"main x", u"ulm", u"123"}).empty());  // text is left in the first field
  EXPECT_TRUE(parse({u"main", u"ulm", u"123 4"}).empty());
}

TEST(ParseLoopTest, LeavesOutFallbacksThatCannotImprove) {
  Grammar grammar = ReadGrammar(
      u"<def name='A'><alt>a</alt><alt fallback_score='90'><elt ref='B'/></alt>"
      u"<alt fallback='true'><elt ref='C'/></alt></def>"
      u"<def name='B'><alt>a</alt></def><def name='C'><alt>A</alt></def>");
  // A fallback is tried only while the best score is below what it can reach: 0.9 for B by its
  // fallback_score, and for C the minimum_match_score of 0.75. At 0.75 C is left out and B stays;
  // at 0.9 only the plain "a" is left.
  const struct {
    double best;
    size_t parses;
  } kCases[] = {{-1.0, 3}, {0.74, 3}, {0.75, 2}, {0.89, 2}, {0.9, 1}};
  for (const auto& each : kCases) {
    Collector collector({u"a"});
    ParseLoop loop;
    collector.on_parse = [&] { loop.SetBestScore(each.best); };
    loop.Begin(&grammar, {u"a"}, &collector, {.index = &collector, .minimum_match_score = 0.75});
    loop.Run(grammar.AddStart(grammar.Find(u"A", Symbol::kDefinition)));
    EXPECT_EQ(collector.parses.size(), each.parses) << each.best;
  }
}

// What fails at a place once is not tried there again, but for these.
TEST(ParseLoopTest, TriesAgainWhatTheIndexHasRefused) {
  Grammar grammar = ReadGrammar(
      u"<def name='S'><alt><elt ref='I'/><elt ref='N'/></alt><alt>a<elt ref='N'/></alt></def>"
      u"<def name='N'><alt ref='I'/></def><def name='I'/>");
  grammar.symbols[grammar.Find(u"I", Symbol::kDefinition)].is_indexed = true;
  grammar.look_ahead.Build(grammar);
  EXPECT_EQ(Parse(&grammar, u"S", {u"aa"}).size(), 1);
}

TEST(ParseLoopTest, TriesFallbacksAgainWhenTheBestAnswerIsGone) {
  Grammar grammar = ReadGrammar(
      u"<def name='S'><alt>a</alt><alt ref='N'/><alt>A</alt><alt ref='N'/></def>"
      u"<def name='N'><alt ref='M'/></def><def name='M'><alt fallback_score='50'>a</alt></def>");
  Collector collector({u"a"});
  ParseLoop loop;
  // The first parse sets the best to 0.9, and N, which can reach 0.5, is skipped. The third
  // alternative lowers the best to 0.1, so the last one has to try N again at the same place.
  collector.on_parse = [&] { loop.SetBestScore(collector.parses.size() == 1 ? 0.9 : 0.1); };
  loop.Begin(&grammar, {u"a"}, &collector, {.index = &collector});
  loop.Run(grammar.AddStart(grammar.Find(u"S", Symbol::kDefinition)));
  EXPECT_EQ(collector.parses.size(), 3);
}

TEST(ParseLoopTest, TriesNoKeysThatAStricterLookUpFound) {
  Grammar grammar = ReadGrammar(
      u"<def name='S'><alt ref='I' search_exact='true'/><alt ref='I'/>"
      u"<alt ref='I' post_separator='required'/></def><def name='I'/>");
  grammar.symbols[grammar.Find(u"I", Symbol::kDefinition)].is_indexed = true;
  grammar.look_ahead.Build(grammar);
  // With keys of their own all three alternatives give a parse. With shared keys FindOthers gives
  // null for those already known from the stricter look-up, and one parse goes.
  for (const auto& [finds_the_same, parses] : {std::pair(false, 3u), {true, 2u}}) {
    Collector collector({u"a"});
    collector.finds_the_same = finds_the_same;
    ParseLoop loop;
    loop.Begin(&grammar, {u"a"}, &collector, {.index = &collector});
    loop.Run(grammar.AddStart(grammar.Find(u"S", Symbol::kDefinition)));
    EXPECT_EQ(collector.parses.size(), parses);
  }
}

TEST(ParseLoopTest, TriesNothingBehindAnExclusiveMatch) {
  Grammar grammar = ReadGrammar(
      u"<def name='S'><alt><elt ref='A'/><elt ref='End'/></alt></def><def "
      u"name='End'><alt/><alt>d</alt></def>"
      u"<def name='A'><alt exclusive='true' ref='B'/><alt>`[a-z]`</alt><alt>`[a-z]+`</alt></def>"
      u"<def name='B'><alt>a</alt><alt>ab</alt><alt>abc</alt></def>");
  // In "ax" B reads the "a", which shuts out both patterns although nothing fits the "x" and
  // `[a-z]+` could read it all. In "xd" B fails, so the first pattern leaves the "d" to End and
  // the second takes both letters.
  const struct {
    const char16_t* text;
    size_t parses;
  } kCases[] = {{u"a", 1},    // and not by the two behind it
                {u"abd", 1},  // by its second way
                {u"ax", 0},   // no way goes on
                {u"x", 2},    // it does not match
                {u"xd", 2}};
  for (const auto& each : kCases) {
    EXPECT_EQ(Parse(&grammar, u"S", {each.text}).size(), each.parses) << ToUtf8(each.text);
  }
}

// A final alternative ends the search only when it gave a parse.
TEST(ParseLoopTest, StopsAfterAFinalAlternative) {
  const char16_t* const kText =
      u"<def name='A'><alt><elt ref='Sure'/></alt><alt>`.+`</alt></def>"
      u"<def name='Sure'><alt><elt ref='X'/><result final='true'/></alt><alt>a</alt></def>"
      u"<def name='X'><alt>a</alt><alt>`a`</alt></def>";
  Grammar grammar = ReadGrammar(kText);
  // The two ways of X give these. The second alternative of Sure and the `.+` of A would fit as
  // well and make it four.
  EXPECT_EQ(Parse(&grammar, u"A", {u"a"}).size(), 2);  // all within the final one
  EXPECT_EQ(Parse(&grammar, u"A", {u"b"}).size(), 1);
}

TEST(ParseLoopTest, EndsWhenItIsTold) {
  Grammar grammar = ReadGrammar(
      u"<def name='Many'><alt/><alt><elt ref='Many'/>a</alt></def>"
      u"<def name='Words'><alt/><alt>a<elt ref='Words'/></alt></def>");
  ParseLoop loop;
  {
    Collector collector({u"aaa"});
    loop.Begin(&grammar, {u"aaa"}, &collector, {});
    // Many begins with itself, so it could be entered for ever without reading a letter.
    EXPECT_THROW(loop.Run(grammar.AddStart(grammar.Find(u"Many", Symbol::kDefinition))),
                 StatusError);
  }
  const String text(5000, u'a');
  Collector collector({text});
  SearchClock clock;
  // The limit is too large to be reached here, so that Expire and Restart alone decide.
  clock.SetLimit(1e9);
  clock.Expire();
  loop.Begin(&grammar, {text}, &collector, {.clock = &clock});
  const uint32_t start = grammar.AddStart(grammar.Find(u"Words", Symbol::kDefinition));
  loop.Run(start);
  EXPECT_TRUE(loop.stopped());
  EXPECT_EQ(loop.step_count(), 1);
  clock.Restart();
  // The loop runs again without a new Begin, and the one parse nests Words some 5000 deep.
  loop.Run(start);
  EXPECT_FALSE(loop.stopped());
  EXPECT_EQ(collector.parses.size(), 1);
  collector.on_parse = [&] { loop.Stop(); };
  loop.Run(start);
  EXPECT_TRUE(loop.stopped());
}

// Each letter may be read in three ways, or two together: no text of sixty is read in all of them.
TEST(ParseLoopTest, GivesUpWhenThereAreTooManyWays) {
  // The readings of n letters number twice those of n - 1 plus those of n - 2: 2, 5, 12 and so on,
  // beyond 10^22 for sixty. As no "q" follows, each of them would fail, and it is most_work that
  // ends the run.
  Grammar grammar = ReadGrammar(
      u"<def name='Words'><alt><elt ref='Word'/><elt ref='Words'/></alt><alt ref='Word'/></def>"
      u"<def name='Word'><alt>a</alt><alt>aa</alt><alt>`a`</alt></def>"
      u"<def name='A'><alt><elt ref='Words'/>q</alt></def>");
  const String text(60, u'a');
  Collector collector({text});
  ParseLoop loop;
  loop.Begin(&grammar, {text}, &collector, {.most_work = 1'000'000});
  loop.Run(grammar.AddStart(grammar.Find(u"A", Symbol::kDefinition)));
  EXPECT_TRUE(loop.stopped());
  EXPECT_TRUE(loop.gave_up());
  EXPECT_LE(loop.step_count(), 1'000'000);
}

// Letter case and white space in the middle of a phrase do not count.
TEST(ParseLoopTest, TakesWordsFromDictionaries) {
  Grammar grammar = ReadGrammar(
      u"<def name='A'><alt><elt ref='D' post_separator='required'/><elt>`.+`</elt></alt></def>"
      u"<def name='D' optimize='true'><alt>New</alt><alt>New York</alt><alt/></def>");
  // The shorter phrase comes first and the empty one last. The tree keeps the letter case and both
  // blanks of the text.
  EXPECT_THAT(Parse(&grammar, u"A", {u"NEW  york x"}),
              testing::ElementsAre(u"(A(D 'NEW')(`.+` 'york x'))", u"(A(D 'NEW  york')(`.+` 'x'))",
                                   u"(A(D '')(`.+` 'NEW  york x'))"));
  // "New" is followed by a letter here and not by the required separator, which leaves the empty
  // alternative.
  EXPECT_EQ(Parse(&grammar, u"A", {u"Newton"}).size(), 1);
}

}  // namespace

}  // namespace Vrel
