/*
 * Reads small grammars written as XML and checks the tables they become: symbols own ranges of
 * alternatives, alternatives own ranges of items, and items lead back to symbols by index. Three
 * helpers walk these ranges by name, so that tests need not know the numbering. Later tests load
 * alias lists, ask the look-ahead, derive phrases and refill dictionaries, some on a Grammar that
 * they change first. Input that cannot be read ends in a StatusError.
 */
#include "engine/parser/grammar.h"

#include <gmock/gmock.h>

#include "engine/parser/test_grammar.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

const Symbol& Definition(const Grammar& grammar, std::u16string_view name) {
  return grammar.symbols.at(grammar.Find(name, Symbol::kDefinition));
}
const Alternative& FirstAlternative(const Grammar& grammar, std::u16string_view name) {
  return grammar.alternatives.at(Definition(grammar, name).begin);
}
// The index counts literal text too: in Road the comma between Name and Type is item 1. It must
// stay within the alternative, as at() checks only against the items of the whole grammar.
const GrammarItem& Element(const Grammar& grammar, std::u16string_view name, uint32_t index) {
  return grammar.items.at(FirstAlternative(grammar, name).begin + index);
}

TEST(GrammarTest, SharesAnAlternativesWeightAmongItsReferences) {
  const Grammar grammar = ReadGrammar(
      u"<def name='Road'><alt><elt ref='Name' weight='3'/>,<elt ref='Type'/></alt>"
      u"</def><def name='Alone'><alt ref='Name'/></def><def name='Name'><alt/></def>");
  // The given weight 3 and a default of 1 make 4, hence 3/4 and 1/4. The comma takes no share.
  EXPECT_EQ(Element(grammar, u"Road", 0).weight, 0.75);
  EXPECT_EQ(Element(grammar, u"Road", 1).weight, 0.0);
  EXPECT_EQ(Element(grammar, u"Road", 2).weight, 0.25);
  EXPECT_EQ(grammar.symbols[Element(grammar, u"Road", 1).symbol].text, u",");
  // A reference leads to the def that comes later.
  EXPECT_EQ(&grammar.symbols[Element(grammar, u"Alone", 0).symbol], &Definition(grammar, u"Name"));
  EXPECT_EQ(Element(grammar, u"Alone", 0).weight, 1.0);
}

TEST(GrammarTest, ReadsHowAnElementIsSearched) {
  const Grammar grammar = ReadGrammar(
      u"<def name='A'><alt><elt ref='X' search_exact='true' pre_separator='REQUIRED'"
      u" post_separator='some' separator_list=',;' search_context='a' search_fallback='true'/>"
      u"<elt ref='X' search_exact='true' search_character_table='t' search_fallback_score='80'"
      u" override_alias_list='' pre_separator='none'/>"
      u"<elt ref='X' override_alias_list='names'/></alt></def>");
  const GrammarItem& exact = Element(grammar, u"A", 0);
  EXPECT_TRUE(exact.search_exact);
  // Case does not matter here, and the unknown word "some" leaves the other side unspecified
  // instead of failing.
  EXPECT_EQ(exact.before, Separators::kRequired);
  EXPECT_EQ(exact.after, Separators::kUnspecified);
  EXPECT_TRUE(grammar.separator_sets[exact.separator_set].Contains(u';'));
  EXPECT_EQ(grammar.search_contexts[exact.search_context], u"a");
  // A fallback without a score of its own gets the minimum; the 80 of the next element is a
  // percentage and becomes 0.8.
  EXPECT_EQ(exact.search_fallback, kMinimumMatchScore);
  const GrammarItem& tolerant = Element(grammar, u"A", 1);
  EXPECT_FALSE(tolerant.search_exact);  // a table and an exact search exclude each other
  EXPECT_EQ(grammar.character_tables[tolerant.character_table], u"t");
  EXPECT_EQ(tolerant.search_fallback, 0.8);
  EXPECT_EQ(tolerant.aliases, GrammarItem::kNoAliases);
  EXPECT_EQ(tolerant.before, Separators::kNone);
  EXPECT_EQ(grammar.alias_lists.at(Element(grammar, u"A", 2).aliases)->name, u"names");
}

// A fallback_score makes an alternative a fallback even without the fallback attribute, but a
// score of 0 does not. Selectors lose their outer spaces, and a version_selector becomes an
// ordinary selector on version.
TEST(GrammarTest, ReadsWhenAnAlternativeIsTried) {
  const struct {
    const char16_t* attributes;
    bool is_fallback;
    double score;
    const char16_t* selector;
  } kCases[] = {
      {u"fallback='true'", true, kMinimumMatchScore, u""},
      {u"fallback='true' fallback_score='80'", true, 0.8, u""},
      {u"fallback_score='80'", true, 0.8, u""},
      {u"fallback_score='0' selector=' Zones '", false, 0.0, u"Zones"},
      {u"version_selector='10.1'", false, 0.0, u"version=10.1"},
  };
  for (const auto& each : kCases) {
    const Grammar grammar =
        ReadGrammar(u"<def name='A'><alt " + String(each.attributes) + u">x</alt></def>");
    const Alternative& alternative = FirstAlternative(grammar, u"A");
    EXPECT_EQ(alternative.is_fallback, each.is_fallback) << ToUtf8(each.attributes);
    EXPECT_EQ(alternative.fallback_score, each.score) << ToUtf8(each.attributes);
    EXPECT_EQ(alternative.selector, each.selector);
  }
}

TEST(GrammarTest, MatchesASymbolAsAnother) {
  const Grammar grammar = ReadGrammar(
      u"<def name='A'><alt><elt ref='Last' match_as='Dir' weight='2'/><elt ref='A'/></alt></def>"
      u"<def name='B'><alt ref='Last' match_as='Dir'/></def>"
      u"<def name='Last' optimize='true'><alt>N</alt></def>");
  // Both references want Last matched as Dir, so they share one wrapper symbol. It has its own
  // display name but, through WordsOf, the very dictionary of Last.
  const uint32_t wrapper = Element(grammar, u"A", 0).symbol;
  EXPECT_EQ(Element(grammar, u"B", 0).symbol, wrapper);
  EXPECT_EQ(Element(grammar, u"A", 0).weight, 2.0 / 3.0);
  EXPECT_EQ(grammar.symbols[wrapper].display_name, u"Dir");
  EXPECT_EQ(grammar.WordsOf(grammar.symbols[wrapper]), Definition(grammar, u"Last").words.get());
}

TEST(GrammarTest, StartsARequestOfFieldsAtTheFirstMultilineDef) {
  const Grammar grammar = ReadGrammar(
      u"<def name='Zone'/>",
      u"<multiline_def name='Fields'><alt><field_ref ref='City'/><elt ref='Zone'/></alt>"
      u"</multiline_def><multiline_def name='More'><alt ref='Zone'/></multiline_def>");
  // The start symbol begins with the City of Fields, the first multiline_def; More is still
  // defined but is not where a request starts.
  EXPECT_EQ(grammar.multiline_start, grammar.Find(u"##MultilineInput##", Symbol::kDefinition));
  EXPECT_EQ(grammar.symbols[Element(grammar, u"##MultilineInput##", 0).symbol].name, u"City");
  EXPECT_NE(grammar.Find(u"More", Symbol::kDefinition), kNoIndex);
}

TEST(GrammarTest, RefusesWhatItCannotRead) {
  // In turn: a def without a name, an alias list that is also optimized, an alt with both a ref
  // and content, a field_ref outside a multiline_def, and a standardization_selector inside an
  // alt.
  for (const char16_t* bad : {
           u"<def><alt/></def>",
           u"<def name='A' is_alias_list='true' optimize='true'/>",
           u"<def name='A'><alt ref='B'>text</alt></def>",
           u"<def name='A'><alt><field_ref ref='City'/></alt></def>",
           u"<def name='A'><alt><standardization_selector/></alt></def>",
       }) {
    EXPECT_THROW(ReadGrammar(bad), StatusError) << ToUtf8(bad);
  }
}

// Grammars may come from strangers. What each parser numbers and keeps has a limit, which a style for
// all countries stays below.
TEST(GrammarTest, RefusesMoreThanItCanNumber) {
  for (const auto& [alternative, most] :
       {std::pair<const char16_t*, int>(u"<elt ref='X' override_alias_list='%d'/>", 10'000),
        {u"x<result><value>%d</value></result>", 10'000},
        {u"<elt ref='X' search_character_table='%d'/>", 1000},
        {u"<elt ref='X' search_context='%d'/>", 1000},
        {u"<elt ref='X' separator_list='%d'/>", 1000},
        {u"<elt>`%d[a-z]`</elt>", 10'000}}) {
    const auto read = [&](int count) {
      String all;
      // The number makes each alternative need an entry of its own, so count alternatives ask for
      // count entries.
      for (int i = 0; i < count; ++i) all += u"<alt>" + Format(alternative, i) + u"</alt>";
      ReadGrammar(u"<def name='A'>" + all + u"</def>");
    };
    // The two calls bracket the limit: for 1000, 999 must pass and 1001 must fail, while 1000
    // itself is left open.
    EXPECT_NO_THROW(read(most - 1)) << ToUtf8(alternative);
    EXPECT_THROW(read(most + 1), StatusError) << ToUtf8(alternative);
  }
}

// So has none the time of one that refers on and on: each def to the next, and each alias list.
TEST(GrammarTest, FollowsLongChains) {
  // Following the chain anew from each def would take about 20,000 × 20,000 / 2 = 200 million
  // steps, and plain recursion would nest 20,000 calls deep.
  constexpr int kCount = 20'000;
  String text = u"<def name='First'><alias_list_ref ref='0'/></def>";
  for (int i = 0; i < kCount; ++i) {
    text += Format(u"<def name='%d'><alt ref='%d'/></def>", i, i + 1) +
            Format(u"<alias_list name='%d'><alias_list_ref ref='%d'/></alias_list>", i, i + 1);
  }
  text += Format(u"<def name='%d'><alt>x</alt></def>", kCount) +
          Format(
              u"<alias_list name='%d'><alias_def><alt>N</alt><alt>North</alt></alias_def>"
              u"</alias_list>",
              kCount);
  Grammar grammar = ReadGrammar(text);
  grammar.LoadAliasLists(nullptr, ReadDocument(text).Get());
  // North is spelled only in the last list, so finding it here shows that the references were
  // followed to the end.
  EXPECT_NE(grammar.alias_lists.at(0)->Find(u"North", nullptr), WordTrie::kNoKey);
  const uint32_t first = grammar.items[FirstAlternative(grammar, u"0").begin].symbol;
  std::vector<UnitSet> places;
  grammar.look_ahead.Read(u"xy", &places);
  // The symbol is def "1", whose only item refers to "2". What may start it is known only from the
  // "x" at the far end of the chain, so "x" may match and "y" may not.
  const uint32_t item = FirstAlternative(grammar, grammar.symbols[first].name).begin;
  EXPECT_TRUE(grammar.look_ahead.MayMatch(item, places[0]));
  EXPECT_FALSE(grammar.look_ahead.MayMatch(item, places[1]));
}

// A phrase that carries a value is followed by "=" and that symbol's name. A closing "…" marks an
// enumeration that was given up.
StringArray Phrases(const Grammar& grammar, std::u16string_view name) {
  StringArray phrases;
  const bool complete = grammar.ForEachPhrase(
      grammar.Find(name, Symbol::kDefinition), [&](const String& phrase, uint32_t value) {
        phrases.push_back(value == kNoIndex ? phrase : phrase + u"=" + grammar.symbols[value].name);
      });
  if (!complete) phrases.push_back(u"…");
  return phrases;
}

TEST(GrammarTest, DerivesAllPhrases) {
  Grammar grammar = ReadGrammar(
      u"<def name='All'><alt><elt ref='Dir'/><elt ref='Type'/></alt><alt>End</alt></def>"
      u"<def name='Dir'><alt ref='n'/><alt/></def>"
      u"<def name='n' is_alias_list='true'><alt>N</alt><alt>North</alt></def>"
      u"<def name='Type'><alt ref='st'/><alt selector='no'>Off</alt><alt>Way</alt></def>"
      u"<def name='st' is_alias_list='true'><alt>St</alt></def>"
      u"<def name='Endless'><alt>a</alt><alt><elt>b</elt><elt ref='Endless'/></alt></def>"
      u"<def name='Pattern'><alt>`a`</alt></def>");
  grammar.alternatives[Definition(grammar, u"Type").begin + 1].enabled = false;
  // Dir gives N, North or nothing, and Type gives St or Way once Off is disabled: 3 × 2 = 6
  // phrases, then End. The value is that of the leftmost alias list, so "N St" has n and only a
  // lone "St" has st.
  EXPECT_THAT(Phrases(grammar, u"All"), ElementsAre(u"N St=n", u"N Way=n", u"North St=n",
                                                    u"North Way=n", u"St=st", u"Way", u"End"));
  // Endless refers to itself after "b", so "a" is all that comes out before it is given up. A
  // pattern yields no phrase, even one as plain as this.
  EXPECT_THAT(Phrases(grammar, u"Endless"), ElementsAre(u"a", u"…"));
  EXPECT_THAT(Phrases(grammar, u"Pattern"), ElementsAre(u"…"));
}

String Repeat(std::u16string_view text, int count) {
  String all;
  while (count-- > 0) all += text;
  return all;
}

// Ten words at ten places make more phrases than any memory holds, and so do a thousand long ones. A
// long phrase needs a deep stack.
TEST(GrammarTest, GivesUpPhrasesWithoutNumber) {
  // Word has ten alternatives, though just two spellings, so Many has 10^10 derivations. Vast has
  // only 10^3, but each holds 5000 × 120 = 600,000 units of repeated text, 600 million together.
  const Grammar grammar = ReadGrammar(
      u"<def name='Many'><alt>" + Repeat(u"<elt ref='Word'/>", 10) +
      u"</alt></def><def name='Long'><alt>" + Repeat(u"<elt ref='One'/>", 50'000) +
      u"</alt></def><def name='Vast'><alt>" + Repeat(u"<elt ref='Word'/>", 3) +
      Repeat(u"<elt>" + String(120, u'x') + u"</elt>", 5000) + u"</alt></def><def name='Word'>" +
      Repeat(u"<alt>a</alt><alt>b</alt>", 5) + u"</def><def name='One'><alt>a</alt></def>");
  for (const char16_t* name : {u"Many", u"Long", u"Vast"}) {
    EXPECT_FALSE(grammar.ForEachPhrase(grammar.Find(name, Symbol::kDefinition),
                                       [](const String&, uint32_t) {}));
  }
}

// New words reach the dictionaries that hold them, and no others.
TEST(GrammarTest, FillsDictionariesAgainForNewWords) {
  Grammar grammar = ReadGrammar(
      u"<def name='Both' optimize='true'><alt ref='and'/><alt>or</alt></def>"
      u"<def name='Other' optimize='true'><alt ref='n'/></def>"
      u"<def name='n' is_alias_list='true'><alt>N</alt><alt>North</alt></def>"
      u"<def name='and'><alt>at</alt></def>");
  EXPECT_EQ(Definition(grammar, u"n").standard, u"N");
  // Sharing ownership keeps the old dictionary alive, so a new one cannot get its address and pass
  // for it in the comparison below.
  const std::shared_ptr<const TerminalDict> other = Definition(grammar, u"Other").words;
  grammar.Define(u"and", {u"&", u"and"});
  grammar.FillDictionaries([](const Symbol&, TerminalDict*) { return true; });
  EXPECT_EQ(Definition(grammar, u"Other").words, other);
  // Looked up after the fill, because a refilled symbol may hold another dictionary than before.
  const TerminalDict& words = *Definition(grammar, u"Both").words;
  EXPECT_NE(words.Find(u"&", nullptr), WordTrie::kNoKey);
  EXPECT_NE(words.Find(u"or", nullptr), WordTrie::kNoKey);
  EXPECT_EQ(words.Find(u"at", nullptr), WordTrie::kNoKey);
}

}  // namespace

}  // namespace Vrel
