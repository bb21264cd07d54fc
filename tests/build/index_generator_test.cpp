/*
 * Feeds small XML definitions to CIndexGenerator and checks how it folds text, maps and splits
 * words, finds postal codes, lists word groups, and names countries, states and categories.
 * Section and Configure put together the definition that SetConfigurableInternals loads, and
 * loading has to come before the calls whose answers depend on it. Each test makes its own
 * generator, so no settings pass from one test to another. Where stems have to be looked up, Stems
 * plays the dictionary with a fixed set of texts.
 */
#include "build/index_generator.h"

#include <gmock/gmock.h>

#include "definitions.h"
#include "interfaces/index/search/find_result.h"
#include "module/core/basic_enumerator.h"

namespace Vrel {

// GoogleTest finds this by argument-dependent lookup in the namespace of the type, so it has to
// stand in Vrel itself. Inside the unnamed namespace below it would not be found.
static void PrintTo(const CIndexGenerator::WordGroup& group, std::ostream* out) {
  *out << ToUtf8(group.text) << " x " << group.weight;
}

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using WordGroup = CIndexGenerator::WordGroup;

// Both texts go into the markup as they are, so a quote in the description would end the attribute
// early, and the content has to be well-formed XML.
String Section(const String& description, const String& content) {
  return u"<section desc='" + description + u"'>" + content + u"</section>";
}

// The markup in others becomes a sibling in front of the grammar element, which is where the
// category tree of a later test has to stand. The definition object is a temporary and lives until
// the call returns.
HRESULT Configure(CIndexGenerator* words, const String& grammar, const String& others = {},
                  const char16_t* categories = u"") {
  return words->SetConfigurableInternals(
      MakeDefinition(others + u"<grammar>" + grammar + u"</grammar>").Get(), categories, true);
}

// NormalizeText changes its argument in place, so the text is taken by value and handed back.
String Normalize(const CIndexGenerator& words, String text, bool dots = false) {
  words.NormalizeText(dots, &text);
  return text;
}

// Which stems a dictionary knows.
class Stems final : public ComObject<IDictionaryEx> {
 public:
  explicit Stems(TextSet stems) : stems_(std::move(stems)) {}
  // The text is looked up by its length, so it need not end in a null character, and the stem has
  // to match it as a whole.
  HRESULT Find(const char16_t* text, uint32_t length, ISearchStrategy*,
               IFindResult** out) override {
    struct Result final : ComObject<IFindResult> {
      explicit Result(bool left) : left_(left) {}
      HRESULT Reset() override { return S_OK; }
      HRESULT Next(uint32_t* id) override {
        *id = 1;
        // A known stem gives one id and then S_FALSE; an unknown one gives S_FALSE at once. Reset
        // does not bring the id back, so a result can be walked only once.
        return std::exchange(left_, false) ? S_OK : S_FALSE;
      }
      bool left_;
    };
    return MakeObject<Result>(stems_.contains(std::u16string_view(text, length))).CopyTo(out);
  }
  HRESULT GetKeyCount(uint32_t*) override { return E_NOTIMPL; }
  HRESULT GetKeyText(uint32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetKeyFrequency(uint32_t, uint32_t*) override { return E_NOTIMPL; }
  HRESULT GetCharFrequency(char16_t, uint32_t*) override { return E_NOTIMPL; }

 private:
  const TextSet stems_;
};

TEST(IndexGenerator, FoldsTexts) {
  CIndexGenerator words;
  ASSERT_EQ(S_OK, Configure(&words, u""));
  // The accent and the apostrophe go, the hyphen becomes a blank and the dot stays. The blank and
  // the bracket before OLD leave two blanks, since runs are not joined; the closing bracket is
  // trimmed off at the end.
  EXPECT_EQ(Normalize(words, u"Ágnes O’Brien-St. (old)"), u"AGNES OBRIEN ST.  OLD");
  // With dots set, a dot turns into a blank too, and the one left at the end is trimmed.
  EXPECT_EQ(Normalize(words, u"St.Ives.", true), u"ST IVES");
  EXPECT_EQ(Normalize(words, u",;!"), u"");
  EXPECT_EQ(Normalize(words, u"Baß"), u"BAS");  // the table has an entry that makes B itself

  // The definition's own table takes the place of the built-in one. Replacements go by their
  // from-texts, and none sees its own result again.
  ASSERT_EQ(S_OK, Configure(&words,
                            u"<spelling><character_equivalency_table name='suggest'>"
                            u"<entry type='group' from='ß' to='ss'/>"
                            u"<entry type='simple' from='B' to='BC'/>"
                            u"<entry type='simple' from='AB' to='B'/>"
                            u"<entry type='simple' from='AB' to='-'/>"
                            u"<entry type='simple' from='' to='X'/>"
                            u"</character_equivalency_table>"
                            u"<character_equivalency_table name='default'>"
                            u"<entry type='group' from='q' to='w'/>"
                            u"</character_equivalency_table></spelling>"));
  // ß gives a single S although its entry says ss, q is only put in upper case because the entry
  // in the second table does not apply, and Á keeps its accent now that the built-in table is out.
  EXPECT_EQ(Normalize(words, u"ßqÁ"), u"SQÁ");
  // AB becomes B, and that B becomes BC. The second entry for AB and the one with an empty
  // from-text leave no trace.
  EXPECT_EQ(Normalize(words, u"ab"), u"BC");
}

TEST(IndexGenerator, MapsTheWordsOfLabelsAndInputs) {
  CIndexGenerator words;
  ASSERT_EQ(S_OK,
            Configure(&words,
                      Section(u"Street mapping",
                              u"<def name='PLACE'><alt>PL</alt><!-- a --><alt>PLACE DE</alt></def>"
                              u"<def name='ST'><alt>STREET</alt><alt>PL</alt></def>") +
                          Section(u"Street splitters", u"<alt>STRASSE</alt>") +
                          Section(u"Country names",
                                  u"<!-- a --><def name='USA'><alt>United States"
                                  u"</alt><alt>States</alt></def>") +
                          Section(u"Street prefixes", u"<def name='N'><alt>North</alt></def>") +
                          Section(u"City aliases",
                                  u"<def name='NYC'><alt/><alt>New York</alt></def>"
                                  u"<def name='NYC'><alt>Other</alt></def>") +
                          u"<ordinals><suffices ref='1' list='ST, st'/>"
                          u"<suffices ref='11' list='TH'/></ordinals>"));
  // 21 ends in 1, so its ST is cut off as an ordinal ending. The splitter parts BERG from STRASSE,
  // and the dot of SQ. outlives the comma beside it.
  EXPECT_THAT(words.GetSearchWords(u"21st north Bergstrasse, sq. street"),
              ElementsAre(u"21", u"N", u"BERG", u"STRASSE", u"SQ.", u"ST"));
  // The entry for 11 goes before the one for 1 and allows only TH, so 11ST stays whole. PL is
  // listed under both PLACE and ST, and the first definition wins. United States is taken as one
  // name, though States alone would do as well.
  EXPECT_THAT(words.GetSearchWords(u"11st pl de, pl, the United States"),
              ElementsAre(u"11ST", u"PLACE", u"PLACE", u"THE", u"USA"));
  // Both alternates, the whole name and STATES within it, occur in the text, and the repeated code
  // is kept.
  EXPECT_THAT(words.FindCountryNames(u"UNITED STATES"), ElementsAre(u"USA", u"USA"));

  // NYC takes its first alternate that is not empty, and its second definition adds nothing. An
  // entry without an alias is still cut into words, but PL is not mapped to PLACE here.
  StringArray cities = {u"NYC", u"SQ PL"};
  words.ApplyCityAliases(&cities);
  EXPECT_THAT(cities, ElementsAre(u"NEW", u"YORK", u"SQ", u"PL"));
  // Names and alternates of the mapping and the prefixes come sorted and without repeats; the
  // splitter STRASSE is not among them.
  EXPECT_THAT(words.GetStreetTypeWords(),
              ElementsAre(u"N", u"NORTH", u"PL", u"PLACE", u"PLACE DE", u"ST", u"STREET"));
  EXPECT_THAT(words.GetRegionNames(), ElementsAre(u"STATES", u"UNITED STATES", u"USA"));
  EXPECT_THAT(words.GetStreetSplitters(), ElementsAre(u"STRASSE"));
}

TEST(IndexGenerator, SplitsCompoundStreetNames) {
  CIndexGenerator words;
  ASSERT_EQ(S_OK, Configure(&words, Section(u"Street splitters",
                                            u"<alt>WEG</alt><alt>EG</alt>"
                                            u"<alt>S</alt>")));
  // EG is shorter than WEG and so is the ending that is cut off: FELDWEG gives FELDW and EG. ROADS
  // is not split at S here, and EG alone has nothing in front of it.
  StringArray split = {u"FELDWEG", u"XWEG", u"ROADS", u"EG"};
  words.GenerateSearchData(&split);
  EXPECT_THAT(split, ElementsAre(u"FELDW", u"EG", u"XW", u"EG", u"ROADS", u"EG"));

  // Only the shortest ending is tried, and two letters have to stay in front of it.
  const auto dictionary = MakeObject<Stems>(TextSet{u"FELD", u"BERGW", u"ROAD", u"X"});
  // With a dictionary the front part must be a known stem. FELDWEG stays whole because FELDW is
  // unknown, and FELD with WEG is not tried. X is a known stem, but a single letter is too short
  // for XEG to be split.
  StringArray keys = {u"FELDWEG", u"BERGWEG", u"ROADS", u"XEG"};
  words.GenerateSearchKeys(dictionary.Get(), nullptr, &keys);
  EXPECT_THAT(keys, ElementsAre(u"FELDWEG", u"BERGW", u"EG", u"ROAD", u"S", u"XEG"));
}

TEST(IndexGenerator, FindsPostalCodesByTheirFormats) {
  CIndexGenerator words;
  // In a format 9 stands for a digit and X for a letter. The format given twice is listed once
  // below.
  ASSERT_EQ(S_OK, Configure(&words, Section(u"Postal code formats",
                                            u"<alt>99999</alt><alt>X9X 9X9</alt><alt>99999</alt>"
                                            u"<alt convert_to='99-99'>9999</alt>")));
  EXPECT_THAT(words.GetPostalCodeFormats(), ElementsAre(u"9999", u"99999", u"X9X 9X9"));
  const struct {
    // The text is padded with a blank at each end before the code is cut out, so the rest of a
    // text that is nothing but a code is two blanks.
    const char16_t *text, *code, *rest;
  } cases[] = {
      {u"MAIN 12345 CITY", u"12345", u" MAIN  CITY "},
      {u"K1A 0B1", u"K1A 0B1", u"  "},
      {u"1234", u"12-34", u"  "},
      {u"123456 12345", u"none", u"none"},  // only the first place that looks right is tried
      {u"A12345", u"none", u"none"},
  };
  for (const auto& each : cases) {
    // Both start as "none", so the cases without a match also prove that a failed search leaves
    // its outputs alone.
    String code = u"none", rest = u"none";
    const bool is_found = words.ExtractPostalCode(each.text, &rest, &code);
    EXPECT_EQ(is_found, code != u"none");
    EXPECT_EQ(code, each.code) << ToUtf8(each.text);
    EXPECT_EQ(rest, each.rest);
  }
}

TEST(IndexGenerator, ListsChoicesAmongWords) {
  // Listing groups needs no definition, so this generator is never configured.
  const CIndexGenerator words;
  EXPECT_THAT(words.ExpandEntryLists({u"B", u"A", u"C"}),
              ElementsAre(WordGroup{u"A B", 2}, WordGroup{u"A C", 2}, WordGroup{u"B C", 2},
                          WordGroup{u"A", 1}, WordGroup{u"B", 1}, WordGroup{u"C", 1}));
  EXPECT_THAT(words.ExpandEntryLists({u"A", u"A"}),
              ElementsAre(WordGroup{u"A A", 2}, WordGroup{u"A", 1}));
  StringArray many;
  // 31 different words give 31 * 30 / 2 = 465 pairs and 31 single words. One word more goes past
  // the limit, and the answer is then empty instead of cut short.
  for (int i = 0; i < 31; ++i) many.push_back(Format(u"%02d", i));
  EXPECT_EQ(words.ExpandEntryLists(many).size(), 465u + 31u);
  many.push_back(u"X");
  EXPECT_THAT(words.ExpandEntryLists(many), IsEmpty());

  EXPECT_THAT(words.BuildWordGroups({u"b", u"C", u"A"}, 2),
              ElementsAre(WordGroup{u"A B", 2}, WordGroup{u"A C", 2}, WordGroup{u"B C", 2},
                          WordGroup{u"A", 1}, WordGroup{u"B", 1}, WordGroup{u"C", 1}));

  // Single words are not counted: five words give 10 pairs and 10 triples, and a lone word gives
  // nothing.
  EXPECT_EQ(CIndexGenerator::CountWordCombinations(5, 3), 20u);
  EXPECT_EQ(CIndexGenerator::CountWordCombinations(1, 5), 0u);
  EXPECT_EQ(CIndexGenerator::CountWordCombinations(40, 4), 780u + 9880u + 91390u);
}

TEST(IndexGenerator, NamesCountriesAndStates) {
  CIndexGenerator words;
  ASSERT_EQ(S_OK,
            Configure(&words,
                      Section(u"Country names",
                              u"<def name='DEU'><alt>Deutschland</alt>"
                              u"<alt>Germany</alt><alt>Ger</alt></def>") +
                          Section(u"Country names ISO2", u"<def name='DEU'><alt>DE</alt></def>") +
                          Section(u"State names", u"<def name='ME'><alt>Maine</alt><alt/></def>")));
  const struct {
    const char16_t *name, *input, *changed, *country;
  } cases[] = {
      {u"GERMANY", u"DE", u"DEU", u"DEU"},
      {u"GERMANY", u"GE", u"Germany", u"DEU"},  // "Ger" is too short to be offered
      {u"GERMANY", u"", u"Germany", u"DEU"},
      {u"GERMANY", u"X", u"X", u""},
      {u"FRANCE", u"DE", u"DE", u""},
  };
  for (const auto& each : cases) {
    // The old value shows that the country is cleared when nothing is found, while the input keeps
    // its text.
    String input = each.input, country = u"old";
    // An expected country that begins with the null character is empty, which means that the
    // search has to fail.
    EXPECT_EQ(words.FindCountryName(each.name, &input, &country), *each.country != 0);
    EXPECT_EQ(input, each.changed);
    EXPECT_EQ(country, each.country);
  }
  StringArray names;
  EXPECT_TRUE(words.FindState(u"ME", &names));
  EXPECT_THAT(names, ElementsAre(u"MAINE"));
  // States are found by their code and not by their name, and a failed search empties the list
  // left over from the call before.
  EXPECT_FALSE(words.FindState(u"MAINE", &names));
  EXPECT_THAT(names, IsEmpty());
}

TEST(IndexGenerator, KnowsTheTreeOfCategories) {
  const String tree =
      u"<categories><category name='Place'><category name='Food'><category name='Bakery'/>"
      u"</category><category name='Park'/></category><category name='Other'/>"
      u"<alias_list><def><alt>Bakery</alt><alt>Baker</alt><alt>Bakers</alt></def>"
      u"<def><alt>Food</alt><alt>Baker</alt><alt>Meals</alt></def></alias_list></categories>";
  CIndexGenerator words;
  // The blank after the comma does not count, and Shop is accepted though the tree has no such
  // category.
  ASSERT_EQ(S_OK, Configure(&words, u"", tree, u"Food, Shop"));
  const auto members = [&](const char16_t* name) {
    StringArray names;
    const auto [first, last] = words.tables().category_members.equal_range(name);
    for (auto each = first; each != last; ++each) names.push_back(each->second);
    return names;
  };
  // BAKERS stands beside BAKER for the same category.
  EXPECT_THAT(members(u"FOOD"), ElementsAre(u"BAKER", u"MEALS", u"BAKERY"));
  EXPECT_THAT(members(u"BAKERY"), ElementsAre(u"BAKER"));
  // PLACE lies above the supported FOOD, so it gets no members of its own.
  EXPECT_THAT(members(u"PLACE"), IsEmpty());

  String name = u"BAKERS", root;
  EXPECT_TRUE(words.IsCategoryAlias(&name));
  EXPECT_EQ(name, u"BAKERY");
  // The name is BAKERY by now, which is the category itself and no longer an alias.
  EXPECT_FALSE(words.IsCategoryAlias(&name));
  // The root is the supported category above, here FOOD, and not the top of the tree. PARK has
  // none above it and so fails.
  EXPECT_TRUE(words.GetRootCategory(name, &root));
  EXPECT_EQ(root, u"FOOD");
  EXPECT_FALSE(words.GetRootCategory(u"PARK", &root));
  StringArray above;
  // FOOD is on the supported list itself, but nothing above it is.
  EXPECT_FALSE(words.FindSupportedCategory(u"FOOD", &above));
  TextSet requested = {u"FOOD", u"BAKERY", u"PARK", u"SHOP"};
  // BAKERY goes because FOOD already covers it, and PARK because no supported category does. SHOP
  // is supported and stays.
  EXPECT_TRUE(words.PruneRequestedCategories(&requested));
  EXPECT_THAT(requested, ElementsAre(u"FOOD", u"SHOP"));

  // Bakery lies below Food, and two supported categories may not lie one within the other.
  CIndexGenerator twice;
  EXPECT_EQ(E_UNEXPECTED, Configure(&twice, u"", tree, u"Food,Bakery"));
}

TEST(IndexGenerator, RefusesDefinitionsWithoutTheNamesItNeeds) {
  const struct {
    String grammar;
    HRESULT result;
  } cases[] = {
      {u"", S_OK},
      {u"<section><alt>A</alt></section>", E_FAIL},  // may be any section
      {Section(u"Street mapping", u"<!-- a --><def name='A'/>"), S_OK},
      {Section(u"State names", u"<def/>"), E_FAIL},
      {u"<ordinals><suffices ref='1'/></ordinals>", E_FAIL},
      {u"<ordinals><suffices ref='1' list=''/></ordinals>", E_UNEXPECTED},
  };
  for (const auto& each : cases) {
    // A new generator for each case, so that a refused definition cannot affect the next.
    CIndexGenerator words;
    EXPECT_EQ(each.result, Configure(&words, each.grammar)) << ToUtf8(each.grammar);
  }
  CIndexGenerator words;
  EXPECT_EQ(E_INVALIDARG, words.SetConfigurableInternals(nullptr, u"", true));
  // A configuration into which nothing was loaded is refused just like a null one.
  EXPECT_EQ(E_INVALIDARG,
            words.SetConfigurableInternals(MakeObject<LE::Configuration>().Get(), u"", true));
}

}  // namespace

}  // namespace Vrel
