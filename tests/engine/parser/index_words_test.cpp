/*
 * Searches a small index of four streets for the keys that may start at a place of a text, with
 * and without aliases. The fixture builds the index, loads the grammar and its alias lists, marks
 * Street as indexed and only then opens IndexWords on both. A search then takes two steps: Begin
 * sets the grammar and the text, and Find asks for one grammar item at one place. The tests check
 * the matches, their lengths in the text, and that repeated or similar questions get the right
 * answers.
 */
#include "engine/parser/index_words.h"

#include <gmock/gmock.h>

#include "engine/parser/test_grammar.h"
#include "index/access/data_manager.h"
#include "index/town_index.h"
#include "test_definition.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::u16string_view kDefinition =
    u"<def name='Road'><alt ref='Street'/><alt ref='Street' override_alias_list=''/>"
    u"<alt ref='Street' override_alias_list='letters'/><alt ref='Street' "
    u"search_exact='true'/></def>"
    u"<def name='Street'><alias_list_ref ref='types'/></def>"
    u"<alias_list name='types'><alias_def><alt>Street</alt><alt>St</alt></alias_def>"
    u"<alias_def><alt>North</alt><alt>N</alt></alias_def></alias_list>"
    u"<alias_list name='letters' use_separators='false'><alias_def><alt>Street</alt><alt>St</alt>"
    u"</alias_def></alias_list>";
// The values are positions among the alternatives of Road, so both must keep the same order. The
// fixed underlying type lets a test cast larger positions to it as well.
enum Element : int { kAliases, kNoAliases, kLetters, kExact };

struct IndexWordsTest : testing::Test {
  IndexWordsTest()
      : town({u"Street", u"Shape"}, {{{u"Main Street", u""}, PointShape(0, 0)},
                                     {{u"North Elm", u""}, PointShape(1, 0)},
                                     {{u"N Main", u""}, PointShape(2, 0)},
                                     {{u"Ulm", u""}, PointShape(3, 0)}}) {
    town.Build({u"Street"}, {});
    EXPECT_EQ(CreateDataManager({definition.Get(), town.storage.Get()}, index.Out()), S_OK);
    const ComPtr<IXMLDOMDocument> document = ReadDocument(kDefinition);
    grammar.LoadDefinitions(document.Get());
    grammar.LoadAliasLists(definition.Get(), document.Get());
    Symbol& street = grammar.symbols[grammar.Find(u"Street", Symbol::kDefinition)];
    // The XML does not say that Street is indexed, so it is set by hand, before Open sees the
    // grammar. Field 0 is also the one whose dictionary Find reads key texts from.
    street.is_indexed = true;
    street.dictionary_field = 0;
    words.Open({.index = index.Get(), .definition = definition.Get()}, grammar);
  }

  // "length:key text" of the matches at a place, longest first.
  std::vector<std::string> Find(Element element, std::u16string_view text, uint32_t at = 0,
                                bool exact_only = false) {
    // The span points at the parameter itself, which lives until the matches have been turned into
    // strings.
    words.Begin(&grammar, std::span(&text, 1), exact_only);
    const Symbol& road = grammar.symbols[grammar.Find(u"Road", Symbol::kDefinition)];
    const GrammarItem& item =
        grammar.items[grammar.alternatives[road.begin + static_cast<uint32_t>(element)].begin];
    std::vector<std::string> found;
    ComPtr<IDictionary> dictionary;
    EXPECT_EQ(index->GetDictionary(0, dictionary.Out()), S_OK);
    // Only the first key of each match is named, so further keys of the same length would not show
    // in the result.
    for (const IndexMatch& match : words.Find(item, 0, 0, at)) {
      BString name;
      EXPECT_EQ(dictionary.As<IDictionaryEx>()->GetKeyText(match.keys->keys[0].id, name.Out()),
                S_OK);
      found.push_back(std::to_string(match.length) + ":" + ToUtf8(name.Str()));
    }
    return found;
  }

  TownIndex town;
  ComPtr<TestDefinition> definition = MakeObject<TestDefinition>();
  ComPtr<IDataManager> index;
  Grammar grammar;
  // Declared last and so destroyed first, while the index and the grammar it was opened with still
  // exist.
  IndexWords words;
};

TEST_F(IndexWordsTest, FindsWhatMayAlsoBeWrittenSo) {
  // The length counts units of the text, 7 for "Main St", not the 11 of the key "Main Street".
  EXPECT_THAT(Find(kAliases, u"Main St Ulm"), ElementsAre("7:Main Street"));
  EXPECT_THAT(Find(kLetters, u"Main St Ulm"), ElementsAre("7:Main Street"));
  EXPECT_THAT(Find(kAliases, u"N Elm"), ElementsAre("5:North Elm"));
  EXPECT_THAT(Find(kAliases, u"N Main St"), ElementsAre("6:N Main"));
  // "Ulm" starts at unit 12 of 15; place 15 is the end of the text, where nothing can match.
  EXPECT_THAT(Find(kAliases, u"Main Street Ulm", 12), ElementsAre("3:Ulm"));
  EXPECT_THAT(Find(kAliases, u"Main Street Ulm", 15), IsEmpty());
}

TEST_F(IndexWordsTest, KeepsDifferentQuestionsApart) {
  const std::u16string_view text = u"Main St Ulm";
  // The second round repeats each question after the others have been asked, so an answer kept
  // without regard to aliases or exactness would turn up in the wrong place.
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(Find(kNoAliases, text), IsEmpty());
    EXPECT_THAT(Find(kAliases, text), ElementsAre("7:Main Street"));
    EXPECT_THAT(Find(kAliases, text, 0, true), IsEmpty());
  }
  EXPECT_THAT(Find(kNoAliases, u"Main Street"), ElementsAre("11:Main Street"));
}

TEST_F(IndexWordsTest, HasRoomForTheAliasesOfAllCountries) {
  const auto open = [&](int lists, int separators) {
    String all = u"<def name='Street'/><def name='Road'>";
    for (int i = 0; i < separators; ++i) {
      all += Format(u"<alt><elt ref='Street' separator_list='%d'/></alt>", i);
    }
    for (int i = 0; i < lists; ++i) {
      all += Format(u"<alt ref='Street' override_alias_list='%d'/>", i);
    }
    all += u"</def>";
    for (int i = 0; i < lists; ++i) {
      all += Format(
          u"<alias_list name='%d'><alias_def><alt>Street</alt><alt>St</alt></alias_def>"
          u"</alias_list>",
          i);
    }
    const ComPtr<IXMLDOMDocument> document = ReadDocument(all);
    // Starts from an empty grammar, since the fixture's own Road and Street would otherwise still
    // be there.
    grammar = {};
    grammar.LoadDefinitions(document.Get());
    grammar.LoadAliasLists(definition.Get(), document.Get());
    grammar.symbols[grammar.Find(u"Street", Symbol::kDefinition)].is_indexed = true;
    grammar.symbols[grammar.Find(u"Street", Symbol::kDefinition)].dictionary_field = 0;
    words.Open({.index = index.Get(), .definition = definition.Get()}, grammar);
  };
  // The alternatives with separators come first, so 15 + 2500 - 1 = 2514 is the position of the
  // last alias list.
  constexpr int kTwiceAll = 2 * 250 * 5, kSeparators = 15;
  open(kTwiceAll, kSeparators);
  EXPECT_THAT(Find(static_cast<Element>(kSeparators + kTwiceAll - 1), u"Main St Ulm"),
              ElementsAre("7:Main Street"));
  // Each count alone is below what a grammar accepts, 10,000 alias lists and 1000 separator lists.
  EXPECT_THROW(open(5000, 30), StatusError);
}

// The same objects each time: searches with them are the same search.
TEST_F(IndexWordsTest, LooksOnce) {
  const std::u16string_view text = u"Main St Ulm";
  // Begin is called once for both searches, unlike in the fixture's Find, which begins anew each
  // time.
  words.Begin(&grammar, std::span(&text, 1), false);
  const Symbol& road = grammar.symbols[grammar.Find(u"Road", Symbol::kDefinition)];
  const GrammarItem& item = grammar.items[grammar.alternatives[road.begin].begin];
  const std::span<const IndexMatch> first = words.Find(item, 0, 0, 0);
  ASSERT_EQ(first.size(), 1);
  EXPECT_EQ(words.Find(item, 0, 0, 0)[0].keys, first[0].keys);
  EXPECT_EQ(words.Describe(grammar.symbols[item.symbol], first[0], text),
            u">>>> Dictionary match (Symbol: Street):\n>>>> input text: 'Main St Ulm'\n"
            u">>>>                     ^\n>>               [0](1.000) 'Main Street'\n");
}

}  // namespace

}  // namespace Vrel
