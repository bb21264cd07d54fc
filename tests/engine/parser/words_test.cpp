// Patterns, dictionaries of phrases and alias lists.

#include <gmock/gmock.h>

#include "engine/definition/character_equivalency_table.h"
#include "engine/parser/normalizer.h"
#include "engine/parser/test_grammar.h"
#include "index/search/search_strategies.h"
#include "interfaces/engine/definition/string_enum.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Not the same as 0, which is a real match of no units, as `$` gives on an empty text.
constexpr size_t kNo = CharPattern::kNoMatch;

// A match starts at the first unit and gives the number of units it covers, so `[0-9]+` on "123A"
// gives 3. Repetition takes all it can and gives nothing back: in `a+a` on "aa" the `a+` uses up
// both letters and the last `a` finds none. A hyphen at either edge of a set stands for itself,
// while one inside makes a range unless a backslash precedes it. A malformed or empty pattern
// doesn't throw, it just matches nothing.
TEST(CharPatternTest, MatchesAtTheBeginning) {
  const struct {
    const char16_t* pattern;
    const char16_t* text;
    size_t length;
  } kCases[] = {
      {u"[0-9]+", u"123A", 3},
      {u"[0-9]+$", u"123A", kNo},
      {u"[0-9]+$", u"123", 3},
      {u"a+a", u"aa", kNo},
      {u"a+b", u"aaab", 4},
      {u"ab", u"a", kNo},
      {u"a+", u"a", 1},
      {u"a", u"A", kNo},
      {u".b", u"xb", 2},
      {u"[^0-9]+", u"a b1", 3},
      {u"[-a]+", u"a-b", 2},
      {u"[a-]+", u"-a", 2},
      {u"[a\\-c]+", u"a-cb", 3},
      {u"'+'t", u"+\t", 2},
      {u"[\\]]", u"]", 1},
      {u"$", u"", 0},
      {u"$", u"a", kNo},
      // No patterns.
      {u"", u"", kNo},
      {u"+a", u"a", kNo},
      {u"$a", u"a", kNo},
      {u"[z-a]", u"b", kNo},
      {u"[a-b-c]", u"b", kNo},
      {u"[a", u"a", kNo},
      {u"[]", u"a", kNo},
      {u"a'", u"a", kNo},
      {u"[a\\", u"a", kNo},
  };
  for (const auto& each : kCases) {
    EXPECT_EQ(CharPattern(each.pattern).Match(each.text), each.length)
        << ToUtf8(each.pattern) << " in " << ToUtf8(each.text);
  }
}

// The rules are wrapped in one element, because the table reads itself from an element and not
// from loose entries. The strategy is made from that table and then moved into the result, so the
// caller needs to keep only the LetterSpellings.
std::unique_ptr<LetterSpellings> Spellings(const char16_t* rules) {
  ComPtr<IXMLDOMDocument> document;
  Check(LoadXmlDocumentFromText((u"<t>" + String(rules) + u"</t>").c_str(), document.Out()));
  ComPtr<IXMLDOMNode> element;
  Check(GetFirstChildElement(document.Get(), element.Out()));
  auto table = MakeObject<LE::CharacterEquivalencyTable>();
  table->ReadXml(element.Get());
  ComPtr<ISearchStrategy> strategy;
  Check(CreateSoundexLikeStrategy(table.Get(), nullptr, strategy.Out()));
  return std::make_unique<LetterSpellings>(std::move(strategy));
}

// Lengths count units of the searched text, not of the key, and stay in the order in which the
// trie reports them. The tests compare that order too.
std::vector<size_t> Prefixes(const WordTrie& trie, std::u16string_view text,
                             LetterSpellings* spellings = nullptr) {
  std::vector<size_t> lengths;
  trie.FindPrefixes(text, spellings, [&](size_t length, int32_t) { lengths.push_back(length); });
  return lengths;
}

// Three spaces in the text match the single one in the key, so "Main Street" covers 4 + 3 + 6 = 13
// units of "MAIN   street 5". The empty key isn't reported as a prefix, though HasEmptyKey and an
// exact Find both know it.
TEST(WordTrieTest, FindsKeysWhateverCaseAndSpaces) {
  WordTrie trie;
  for (const char16_t* key : {u"Main", u"Main Street", u"", u"Mainz", u"Élan"}) trie.Add(key);
  // Gives the trie a branch for each letter from a to z, so that the search for "kx" has to pick
  // one among many.
  for (char16_t unit = u'a'; unit <= u'z'; ++unit) trie.Add(String(1, unit) + u"x");
  trie.Build();
  EXPECT_THAT(Prefixes(trie, u"MAIN   street 5"), ElementsAre(4, 13));
  EXPECT_THAT(Prefixes(trie, u"kx"), ElementsAre(2));
  EXPECT_THAT(Prefixes(trie, u"Mai"), IsEmpty());
  EXPECT_TRUE(trie.HasEmptyKey());
  EXPECT_NE(trie.Find(u"main street", nullptr), WordTrie::kNoKey);
  EXPECT_NE(trie.Find(u"éLAN", nullptr), WordTrie::kNoKey);
  EXPECT_NE(trie.Find(u"", nullptr), WordTrie::kNoKey);
  // Find wants a whole key: "main str" only begins one, which isn't enough.
  EXPECT_EQ(trie.Find(u"main str", nullptr), WordTrie::kNoKey);
}

// One letter may also be written as two, and a key has to use up the whole text.
TEST(WordTrieTest, FindsOtherSpellings) {
  // The first rule makes é and e equal, the second lets one letter stand for two.
  const auto spellings = Spellings(
      u"<entry type='group' from='é' to='e'/>"
      u"<entry from='ß' to='ss'/>");
  TerminalDict trie;
  for (const char16_t* key : {u"N", u"Café", u"Strasse"}) trie.Add(key, TerminalDict::kNoSymbol);
  trie.Build();
  // The key is written with é, the text with a plain e. Only "Café" among the three keys fits
  // either spelling, so both searches have to lead to the same meaning.
  const int32_t cafe = trie.Find(u"Cafe", spellings.get());
  EXPECT_NE(cafe, WordTrie::kNoKey);
  EXPECT_TRUE(trie.MeanTheSame(cafe, trie.Find(u"café", spellings.get())));
  EXPECT_FALSE(trie.MeanTheSame(cafe, trie.Find(u"N", spellings.get())));
  // The key "Strasse" has 7 letters, but the text spells it with 6, and the length of the text is
  // what counts.
  EXPECT_THAT(Prefixes(trie, u"STRAßE 1", spellings.get()), ElementsAre(6));
  EXPECT_EQ(trie.Find(u"NE", spellings.get()), WordTrie::kNoKey);
}

// One letter may be missing, added, replaced or swapped with its neighbour, even at the start of
// the word, and extra spaces cost nothing: "Sate  Road" lacks one t and still fits. "Stet" and
// "Sret" lack two letters each. The short key "Rd" is found only as it is written, and a digit
// isn't accepted as the one wrong letter, so "Street5" and "5treet" fail.
TEST(WordTrieTest, FindsWordsWithOneTypingError) {
  WordTrie trie;
  for (const char16_t* key : {u"Street", u"State Road", u"Rd"}) trie.Add(key);
  trie.Build();
  const auto finds = [&](std::u16string_view text) {
    bool found = false;
    // The search also reports matches that cover just the beginning of the text. Only one that
    // reaches its end counts here, otherwise a key found inside a longer text would pass.
    trie.FindMisspelt(text, 3, [&](size_t length, int32_t) { found |= length == text.size(); });
    return found;
  };
  for (const char16_t* text : {u"street", u"Steet", u"Sttreet", u"Strete", u"Strent", u"Stree",
                               u"Streett", u"treet", u"Tsreet", u"Sate  Road", u"Rd"}) {
    EXPECT_TRUE(finds(text)) << ToUtf8(text);
  }
  for (const char16_t* text : {u"Stet", u"Sret", u"Rdd", u"R", u"Street5", u"", u"5treet"}) {
    EXPECT_FALSE(finds(text)) << ToUtf8(text);
  }
}

// ---- Alias lists -------------------------------------------------------------------------------

SynonymDict Aliases(const std::vector<StringArray>& groups, bool use_separators = true) {
  // All groups have to be added before Build, and the first phrase of a group is its head, the
  // form that kHeads writes. Without separators an alias may also be found inside a word.
  SynonymDict aliases;
  aliases.use_separators = use_separators;
  for (const StringArray& group : groups) aliases.AddGroup(group);
  aliases.Build();
  return aliases;
}

// Next has to succeed before Text is read, the first time as well. The variants keep the order in
// which the matcher makes them.
StringArray Variants(const SynonymDict& aliases, std::u16string_view text,
                     SynonymMatcher::Mode mode) {
  SynonymMatcher matcher;
  matcher.Start(text, aliases, nullptr, mode, nullptr);
  StringArray variants;
  while (matcher.Next()) variants.push_back(matcher.Text());
  return variants;
}

// With kHeads the text itself comes first, its spaces reduced to one, and then the variants with
// heads put in. A phrase that is already a head stays as typed, so "north" doesn't become "N".
// "St" belongs to two groups and gives both heads. With kAllPhrases each group gives all its
// phrases, so "St" appears twice, as repeated variants aren't removed. A blank text still has one
// variant, the empty one.
TEST(SynonymMatcherTest, WritesATextInAllWays) {
  const SynonymDict aliases =
      Aliases({{u"North", u"N"}, {u"Street", u"St"}, {u"Saint", u"St"}, {u"New York", u"NY"}});
  using M = SynonymMatcher;
  EXPECT_THAT(Variants(aliases, u"N  Elm", M::kHeads), ElementsAre(u"N Elm", u"North Elm"));
  EXPECT_THAT(Variants(aliases, u"north St", M::kHeads),
              ElementsAre(u"north St", u"north Street", u"north Saint"));
  EXPECT_THAT(Variants(aliases, u"St", M::kAllPhrases),
              ElementsAre(u"Street", u"St", u"Saint", u"St"));
  EXPECT_THAT(Variants(aliases, u"new york ny", M::kHeads),
              ElementsAre(u"new york ny", u"new york New York"));
  EXPECT_THAT(Variants(aliases, u"Nord", M::kHeads), ElementsAre(u"Nord"));
  EXPECT_THAT(Variants(aliases, u" ", M::kHeads), ElementsAre(u""));
  // Not only whole words.
  EXPECT_THAT(Variants(Aliases({{u"strasse", u"str"}}, false), u"Hauptstr 5", M::kHeads),
              ElementsAre(u"Hauptstr 5", u"Hauptstrasse 5"));
}

// Each of many cities may have its "Downtown".
TEST(SynonymMatcherTest, KnowsAWordOfManyGroups) {
  std::vector<StringArray> groups;
  for (int i = 0; i < 300; ++i) groups.push_back({Format(u"City %d", i), u"Downtown"});
  // The 300 heads "City 0" to "City 299", and "Downtown" as it was typed.
  EXPECT_EQ(301, Variants(Aliases(groups), u"Downtown", SynonymMatcher::kHeads).size());
}

// How many units of the input a key of the index covers that was found in a variant.
TEST(SynonymMatcherTest, TellsWhereSegmentsEnd) {
  // The first Next gives the text unchanged, so the second one is needed to reach "Main Street
  // Ulm". There the end of "Main St" at unit 7 of the input belongs to the end of "Main Street" at
  // unit 11 of the variant. Replaced has one flag for each of the 15 units of the variant, set for
  // the six of "Street". Both ways of splitting have to agree on this.
  for (bool use_separators : {true, false}) {
    const SynonymDict aliases = Aliases({{u"Street", u"St"}}, use_separators);
    SynonymMatcher matcher;
    matcher.Start(u"Main St Ulm", aliases, nullptr, SynonymMatcher::kHeads, nullptr);
    ASSERT_TRUE(matcher.Next());
    ASSERT_TRUE(matcher.Next());
    EXPECT_EQ(matcher.Text(), u"Main Street Ulm");
    EXPECT_THAT(matcher.Ends(), testing::Contains(testing::AllOf(
                                    testing::Field(&SynonymMatcher::SegmentEnd::text, 7),
                                    testing::Field(&SynonymMatcher::SegmentEnd::variant, 11))));
    EXPECT_THAT(matcher.Replaced(), ElementsAre(0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0));
  }
}

// Each of the 41 words may stay "b" or become "a", which would make 2^41 variants. The matcher
// ends the list after 4096, so the loop in Variants comes to an end.
TEST(SynonymMatcherTest, StopsWhenThereAreTooManyWays) {
  const SynonymDict aliases = Aliases({{u"a", u"b"}});
  String text = u"b";
  for (int i = 0; i < 40; ++i) text += u" b";
  EXPECT_EQ(Variants(aliases, text, SynonymMatcher::kHeads).size(), 4096);
}

// The list "names" refers to "ways", which is defined after it, and has white space between its
// children; neither may matter. In "french" the empty phrase is the head, so "Rue" is replaced by
// nothing. The lists from "circle" on can't be turned into groups of phrases: one includes itself,
// one includes another twice, one holds a pattern, one a definition that refers to itself, and one
// a name that isn't defined.
constexpr char16_t kAliasLists[] =
    u"<def name='Way'><alt>Street</alt><alt>St</alt></def>"
    u"<def name='Digits'><alt>`[0-9]+`</alt></def><def name='Loop'><alt ref='Loop'/></def>"
    u"<alias_list name='names'><alias_def><alt>North</alt><alt>N</alt></alias_def>"
    u" <alias_list_ref ref='ways'/></alias_list>"
    u"<alias_list name='ways'><alias_def><alt ref='Way'/></alias_def></alias_list>"
    u"<alias_list name='french'><alias_def><alt/><alt>Rue</alt></alias_def></alias_list>"
    u"<alias_list name='circle'><alias_list_ref ref='circle'/></alias_list>"
    u"<alias_list name='twice'><alias_list_ref ref='ways'/><alias_list_ref ref='ways'/>"
    u"</alias_list>"
    u"<alias_list name='pattern'><alias_def><alt ref='Digits'/></alias_def></alias_list>"
    u"<alias_list name='endless'><alias_def><alt ref='Loop'/></alias_def></alias_list>"
    u"<alias_list name='unknown'><alias_def><alt ref='Nothing'/></alias_def></alias_list>";

TEST(NormalizerTest, GivesTheOtherFormsOfAText) {
  const ComPtr<IXMLDOMDocument> document = ReadDocument(kAliasLists);
  // Making the normalizer and using it are one step here, so a bad list may throw from either and
  // the test still sees it. The enumeration may be null when there are no forms, hence the test of
  // the pointer before Next.
  const auto standardize = [&](const char16_t* list, const char16_t* text) {
    const ComPtr<IStandardizer> normalizer = MakeNormalizer(nullptr, document.Get(), list);
    ComPtr<IStringEnum> found;
    Check(normalizer->Standardize(text, found.Out()));
    StringArray forms;
    for (BString form; found && found->Next(form.Out()) == S_OK;) forms.push_back(form.Str());
    return forms;
  };
  // Two words with two forms each make four combinations, and the input itself is left out, which
  // leaves three.
  EXPECT_THAT(standardize(u"names", u"N Main St"),
              ElementsAre(u"N Main Street", u"North Main St", u"North Main Street"));
  // Without its full stops the text already differs from the input, so here all four combinations
  // are listed.
  EXPECT_THAT(standardize(u"names", u"N. Main St."),
              ElementsAre(u"N Main St", u"N Main Street", u"North Main St", u"North Main Street"));
  EXPECT_THAT(standardize(u"french", u"Rue Main"), ElementsAre(u"Main"));
  // An empty list name is no error and gives no forms, unlike a name that no list has.
  EXPECT_THAT(standardize(u"", u"N"), IsEmpty());
  for (const char16_t* bad :
       {u"circle", u"twice", u"pattern", u"endless", u"unknown", u"no such list"}) {
    EXPECT_THROW(standardize(bad, u"N"), StatusError) << ToUtf8(bad);
  }
}

}  // namespace

}  // namespace Vrel
