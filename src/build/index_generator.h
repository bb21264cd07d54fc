// What a locator's definition says of the words in its suggestions: which characters are alike,
// how street types and countries are abbreviated, what a postal code looks like, which categories
// there are. Labels and inputs go through the same functions, else what was indexed is not found.
//
//   CIndexGenerator words;
//   if (HRESULT hr = words.SetConfigurableInternals(definition, u"", true); Failed(hr)) return hr;
//   StringArray search = words.GetSearchWords(u"21st Street, Ulm");       // 21, ST, ULM
//
// The grammar sections of the definition fill the tables; each is named by its "desc":
//
//   <section desc="Street mapping"><def name="ST"><alt>STREET</alt><alt>STR</alt></def></section>
//   <section desc="Ignorable words"><alt>OF</alt><alt>THE</alt></section>
//
// Once configured, nothing in it changes: any number of threads may ask. Functions throw
// std::bad_alloc; those that give a HRESULT return it.
#ifndef BUILD_INDEX_GENERATOR_H_
#define BUILD_INDEX_GENERATOR_H_

#include <map>
#include <set>
#include <utility>

#include "build/search_text.h"
#include "interfaces/module/diag/logger.h"
#include "platform/com/com.h"

namespace Vrel {

struct ICharacterEquivalencyTable;
struct IConfiguration;
struct IDictionaryEx;
struct ISearchStrategy;
struct IXMLDOMNode;

using TextSet = std::set<String, std::less<>>;
using TextMap = std::map<String, String, std::less<>>;
using TextPairs = std::vector<std::pair<String, String>>;

class CIndexGenerator {
 public:
  using Log = Geocoding::CRefHandle<Geocoding::CLoggerI>;

  // Each table holds the first value that the definition gives for a key. "Normalized" texts went
  // through NormalizeText; the others stand as they are written.
  struct Tables {
    TextMap street_types;         // one word to its street type
    TextMap street_type_phrases;  // several words to their street type
    TextMap street_prefixes;      // normalized prefix to its short form
    TextSet street_splitters;     // endings that are words of their own, written backwards
    TextSet ignorable_words, poi_words, valid_street_types;
    TextMap country_names;  // normalized name to the country's code
    std::multimap<String, String, std::less<>> country_code_names;  // code to normalized names
    TextMap country_name_texts;                         // normalized name to the name as written
    TextMap country_iso2;                               // two letters to the country's code
    TextSet state_names;                                // normalized
    std::map<String, StringArray, std::less<>> states;  // a state's code to its normalized names
    TextSet unit_words;                                 // normalized, such as APT
    TextMap city_aliases;                               // name to normalized city
    TextPairs postal_code_formats;                      // pattern and template, sorted
    TextMap category_keys;   // normalized text to the first one of its category
    TextMap category_texts;  // normalized text to the text as written
    // The categories that are asked for and all below them.
    TextMap supported_categories;  // to the parent, which is in the table, too; "" for none
    TextMap category_aliases;      // to the category
    std::multimap<String, String, std::less<>>
        category_members;                             // all categories and aliases below
    std::map<String, TextSet, std::less<>> ordinals;  // "1" to its suffixes, such as "ST"
  };

  CIndexGenerator();

  // `categories` are separated by commas, "" for none. Without `read_ordinals` 21ST stays 21ST.
  // After a failure the object is of no use. E_INVALIDARG without a definition or its document,
  // E_FAIL when that is no definition of a locator or lacks a name where there has to be one.
  HRESULT SetConfigurableInternals(IConfiguration* definition, std::u16string_view categories,
                                   bool read_ordinals, Log log = {});

  const Tables& tables() const { return tables_; }

  // ---- Texts -----------------------------------------------------------------------------------

  // Letters without accents, in upper case; separators as blanks, no apostrophes, no blanks at the
  // end. Full stops stay, unless they are to become blanks.
  void NormalizeText(bool dots_to_blanks, String* text) const;
  String Normalized(std::u16string_view text) const;  // with its full stops
  // The words under which a label or an input is searched, from its text as written.
  StringArray GetSearchWords(std::u16string_view text) const;
  // The distinct words that tell texts apart, sorted: none of one unit, no plain numbers and no
  // ignorable words.
  StringArray GetTellingWords(std::u16string_view text, std::u16string_view separators) const;
  // False, and all as it was, when no format fits. `rest` is the text without the code, with blanks
  // around it.
  bool ExtractPostalCode(std::u16string_view text, String* rest, String* code) const;

  // ---- Lists of words --------------------------------------------------------------------------

  // Turns 21ST into 21. When the last word is still being typed, 21S is enough.
  void NormalizeOrdinals(StringArray* words, bool is_typing = false) const;
  // Cuts off endings such as WEG. With a dictionary only where what stands in front is a word in
  // it.
  void GenerateSearchData(StringArray* words) const;
  void GenerateSearchKeys(IDictionaryEx* dictionary, ISearchStrategy* strategy,
                          StringArray* words) const;
  void ApplyStreetTypeMapping(StringArray* words) const;
  // Street types, then names of countries, then prefixes.
  void ApplyAllMappings(StringArray* words) const;
  void ApplyCityAliases(StringArray* words) const;
  // Replaces the longest run of at most `longest` words, joined by blanks, that is a key. A value
  // of several words becomes one item of the list.
  static void ReplaceWordSequences(size_t longest, const TextMap& phrases, StringArray* words);
  bool IsIgnorableWord(std::u16string_view word) const;
  bool IsUnitWord(std::u16string_view word) const;  // "Apt.", as it was typed

  // ---- Choices among words ---------------------------------------------------------------------

  struct WordGroup {
    String text;
    uint32_t weight;
    bool operator==(const WordGroup&) const = default;
  };
  // Each pair of words and each single word of the sorted list, joined by a blank, with the number
  // of its words. Nothing for 32 words and more.
  std::vector<WordGroup> ExpandEntryLists(StringArray words) const;

  // 1 to `largest` of the first 32 words, in upper case, sorted and joined by blanks; larger groups
  // first.
  std::vector<WordGroup> BuildWordGroups(StringArray words, uint32_t largest) const;
  // How many choices of 2 to `largest` among so many words there are.
  static uint64_t CountWordCombinations(uint32_t words, uint32_t largest);

  // ---- Countries and states --------------------------------------------------------------------

  // The codes of all countries that a normalized text names, each as often as it is named.
  StringArray FindCountryNames(std::u16string_view text) const;
  bool FindCountryByIso2(String* code) const;  // replaces two letters by the country's code
  // Whether a normalized name is that of the country whose code or beginning of a name `code` is.
  // A beginning is replaced by the shortest name that continues it.
  bool FindCountryName(std::u16string_view name, String* code, String* country) const;
  bool FindState(std::u16string_view word, StringArray* names) const;

  // ---- Categories, all normalized --------------------------------------------------------------

  TextSet LoadCategoryNames(std::u16string_view list) const;  // separated by commas
  bool IsCategoryAlias(String* name) const;                   // replaces an alias by its category
  // Those above it, nearest first. False when there is none.
  bool FindSupportedCategory(std::u16string_view name, StringArray* above) const;
  bool GetRootCategory(std::u16string_view name, String* root) const;
  // Leaves the supported ones that stand below no other of the set. False when none is left.
  bool PruneRequestedCategories(TextSet* names) const;

  // ---- What an index keeps of it ---------------------------------------------------------------

  TextSet GetStreetTypeWords() const;
  TextSet GetRegionNames() const;
  TextSet GetStreetSplitters() const;
  StringArray GetPostalCodeFormats() const;  // the patterns

 private:
  void InitTransitions(IConfiguration* definition);
  void InitTransitionTable(ICharacterEquivalencyTable* table);
  void InitOrdinals(IXMLDOMNode* locator);
  void ReadSections(IXMLDOMNode* locator);
  void LoadSupportedCategories(IXMLDOMNode* locator, std::u16string_view names);
  void LoadCategoryEntries(IXMLDOMNode* node, const String& parent);
  void LoadCategoryAliases(IXMLDOMNode* categories);
  void BuildCategoryMembers();

  // The length of the shortest ending of a word that is a word of its own, at least `shortest`,
  // with `kept` units in front of it; 0 when there is none.
  size_t FindEnding(const String& word, size_t shortest, size_t kept) const;

  Log log_;
  std::vector<char16_t> characters_;  // what each of the 65536 units becomes
  TextMap replacements_;
  Tables tables_;
};

}  // namespace Vrel

#endif  // BUILD_INDEX_GENERATOR_H_
