// Texts, lists of words and choices among words. How the tables are read from a definition stands
// in index_generator_tables.cpp, the categories in index_generator_categories.cpp.
#include "build/index_generator.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "interfaces/index/search/find_result.h"

namespace Vrel {

namespace {

// The limits count list items, not words: an item that already holds blanks, such as a replaced
// phrase, counts as one. Each start position costs up to that many lookups in FindRuns.
constexpr size_t kMostCountryWords = 11, kMostStreetWords = 2;

// The table is built while compiling, so a separator of 128 or above would index past the array
// and be refused by the compiler.
constexpr std::array<bool, 128> MarkUnits(std::u16string_view units) {
  std::array<bool, 128> marks{};
  for (const char16_t unit : units) marks[unit] = true;
  return marks;
}
constexpr auto kSeparators = MarkUnits(u"!@#$%^&*()[]<>_+-=\"/?;:,|\n\r");

// The range test has to come first, as the table covers only the first 128 units. The full stop is
// not in it, since NormalizeText treats that by its own flag.
bool IsSeparator(char16_t unit) { return unit < 128 && kSeparators[unit]; }
bool IsApostrophe(char16_t unit) {
  return unit == u'\'' || unit == u'`' || unit == 0xB4 || unit == 0x2018 || unit == 0x2019 ||
         unit == 0x2BB || unit == 0x2BC;
}

// Calls visit(value, length) for each run of words from `first` on that is a key, shortest first.
template <class Visit>
void FindRuns(const TextMap& map, const StringArray& words, size_t first, size_t longest,
              Visit&& visit) {
  // The run grows by one word per step, so the visitor sees nested runs: for NEW, SOUTH, WALES it
  // is asked about NEW, NEW SOUTH and NEW SOUTH WALES. A visitor that keeps the last call
  // therefore ends with the longest match.
  String run;
  for (size_t length = 1; length <= longest && first + length <= words.size(); ++length) {
    if (length > 1) run += u' ';
    run += words[first + length - 1];
    if (auto found = map.find(run); found != map.end()) visit(found->second, length);
  }
}

}  // namespace

// ---- Texts -------------------------------------------------------------------------------------

CIndexGenerator::CIndexGenerator() : characters_(65536) {
  // Each unit stands for itself until a definition says otherwise. With 65536 entries, every
  // char16_t is a valid index and the lookups need no range test.
  std::iota(characters_.begin(), characters_.end(), char16_t{0});
}

// The order matters. Replacements see upper case text that still has its apostrophes and
// separators, and each works on the result of those before it. Apostrophes vanish without a gap
// while separators leave a blank: "O'Neill-Str., " becomes "ONEILL STR." when the tables change
// nothing. Blanks at the front stay.
void CIndexGenerator::NormalizeText(bool dots_to_blanks, String* text) const {
  for (char16_t& unit : *text) unit = ToUpper(characters_[unit]);
  for (const auto& [from, to] : replacements_) ReplaceAll(text, from, to);
  std::erase_if(*text, IsApostrophe);
  for (char16_t& unit : *text) {
    if (IsSeparator(unit) || (dots_to_blanks && unit == u'.')) unit = u' ';
  }
  // For a text of blanks only, find_last_not_of gives npos, and npos + 1 wraps to 0, so the whole
  // text is erased.
  text->erase(text->find_last_not_of(u' ') + 1);
}

String CIndexGenerator::Normalized(std::u16string_view text) const {
  String normalized(text);
  NormalizeText(false, &normalized);
  return normalized;
}

// Ordinals are shortened first, then endings are cut off, and the mappings come last, so that they
// also see the endings that GenerateSearchData made into words. Labels and inputs both depend on
// this order; a change here calls for indexes to be built anew.
StringArray CIndexGenerator::GetSearchWords(std::u16string_view text) const {
  StringArray words = SplitWordsCJK(Normalized(text), u" ,");
  NormalizeOrdinals(&words);
  GenerateSearchData(&words);
  ApplyAllMappings(&words);
  return words;
}

// The words are compared as they come: nothing is normalized here, so the caller passes text in
// the form in which the ignorable words are stored. A word with a digit stays only if it has the
// form of a house number.
StringArray CIndexGenerator::GetTellingWords(std::u16string_view text,
                                             std::u16string_view separators) const {
  StringArray words = SplitWords(text, separators);
  std::erase_if(words, [&](const String& word) {
    return word.size() < 2 || IsIgnorableWord(word) ||
           (std::ranges::any_of(word, IsDigit) && !IsHouseNumberToken(word));
  });
  // std::ranges::unique drops equal neighbours only, so the words must be sorted before it.
  std::ranges::sort(words);
  const auto repeated = std::ranges::unique(words);
  words.erase(repeated.begin(), repeated.end());
  return words;
}

// Formats are matched against a mask of the text in which digits are 9 and letters X: "Ulm 89073"
// becomes " XXX 99999 ". The mask is as long as the padded text, so a position found in one holds
// in the other. The first format that fits wins, and the outputs are written only then.
bool CIndexGenerator::ExtractPostalCode(std::u16string_view text, String* rest,
                                        String* code) const {
  const String padded = u" " + String(text) + u" ";
  String mask = padded;
  for (char16_t& unit : mask) {
    if (IsDigit(unit)) {
      unit = u'9';
    } else if (IsSpace(unit)) {
      unit = u' ';
    } else if (unit == u'#') {
      unit = u'-';
    } else if (IsAlpha(unit)) {
      unit = u'X';
    }
  }
  for (const auto& [pattern, form] : tables_.postal_code_formats) {
    const size_t start = mask.find(pattern);
    // The code must stand as a word of its own. The blanks added at both ends let it be the first
    // or last word; the test for 0 keeps the look at the unit in front within the text.
    if (start == String::npos || start == 0 || mask[start - 1] != u' ') continue;
    const size_t end = start + pattern.size();
    if (end >= mask.size() || mask[end] != u' ') continue;
    *code = padded.substr(start, pattern.size());
    if (!form.empty()) {
      // Each digit takes the place of a 9 of the form; what stands behind the last one is left out.
      String formed;
      size_t place = 0;
      for (const char16_t unit : *code) {
        if (!IsDigit(unit)) continue;
        // With the form "999 99", the code 12345 becomes "123 45": the fourth digit finds its 9 at
        // place 4 and brings along the blank at place 3. When no 9 is left, the remainder of the
        // form is appended and further digits are dropped.
        const size_t next = form.find(u'9', place);
        formed.append(form, place, next - place);
        if (next == String::npos) break;
        formed += unit;
        place = next + 1;
      }
      *code = std::move(formed);
    }
    *rest = padded.substr(0, start) + padded.substr(end);
    return true;
  }
  return false;
}

// ---- Lists of words ----------------------------------------------------------------------------

void CIndexGenerator::NormalizeOrdinals(StringArray* words, bool is_typing) const {
  if (tables_.ordinals.empty()) return;
  for (String& word : *words) {
    // A last unit that is no digit also ends the count of digits below before the end of the word.
    if (word.empty() || IsDigit(word.back())) continue;
    size_t digits = 0;
    while (IsDigit(word[digits])) ++digits;
    if (digits == 0) continue;
    const std::u16string_view number = std::u16string_view(word).substr(0, digits);
    auto found = tables_.ordinals.find(number);
    // The whole number is looked up before its last digit, so that an entry for 11 can differ from
    // the one for 1. For 21ST without an entry "21", the entry "1" decides.
    if (found == tables_.ordinals.end()) found = tables_.ordinals.find(number.substr(digits - 1));
    if (found == tables_.ordinals.end()) continue;
    const std::u16string_view ending = std::u16string_view(word).substr(digits);
    // The suffixes are sorted, so the first one not less than the ending is either the ending
    // itself or, if there is any, one that continues it. While typing, 21S finds ST and becomes
    // 21.
    const auto suffix = found->second.lower_bound(ending);
    if (suffix == found->second.end()) continue;
    const bool is_begun = is_typing && &word == &words->back() && suffix->starts_with(ending);
    if (is_begun || *suffix == ending) word.resize(digits);
  }
}

// The splitters are stored backwards, so an ending is a beginning of the reversed word: BERGWEG
// turns into GEWGREB, and GEW is found at length 3. The shortest ending wins, even if a longer one
// would fit, too. Both callers ask for at least three units in all, which is what the first test
// relies on.
size_t CIndexGenerator::FindEnding(const String& word, size_t shortest, size_t kept) const {
  if (word.size() < 3 || tables_.street_splitters.empty()) return 0;
  const String backwards(word.rbegin(), word.rend());
  for (size_t length = shortest; length + kept <= word.size(); ++length) {
    if (tables_.street_splitters.contains(std::u16string_view(backwards).substr(0, length))) {
      return length;
    }
  }
  return 0;
}

void CIndexGenerator::GenerateSearchData(StringArray* words) const {
  for (size_t i = 0; i < words->size(); ++i) {
    const size_t ending = FindEnding((*words)[i], 2, 1);
    if (ending == 0) continue;
    const size_t stem = (*words)[i].size() - ending;
    // The ending is copied before the word is shortened. Insertion may move the whole list, hence
    // the access by index and not by reference.
    String title = (*words)[i].substr(stem);
    (*words)[i].resize(stem);
    // The index moves on to the inserted ending, and the loop then steps past it, so neither the
    // stem nor the ending is split again.
    words->insert(words->begin() + ++i, std::move(title));
  }
}

// Here an ending of one unit will do, but at least two units must remain in front, and the
// dictionary must give at least one entry for them. A lookup that fails counts as not found and
// leaves the word whole. Only the shortest ending is tried; if its stem is unknown, no longer one
// is.
void CIndexGenerator::GenerateSearchKeys(IDictionaryEx* dictionary, ISearchStrategy* strategy,
                                         StringArray* words) const {
  for (size_t i = 0; i < words->size(); ++i) {
    const size_t ending = FindEnding((*words)[i], 1, 2);
    if (ending == 0) continue;
    const String stem = (*words)[i].substr(0, (*words)[i].size() - ending);
    ComPtr<IFindResult> found;
    uint32_t id = 0;
    if (dictionary->Find(stem.c_str(), static_cast<uint32_t>(stem.size()), strategy, found.Out()) !=
            S_OK ||
        !found || Failed(found->Reset()) || found->Next(&id) != S_OK) {
      continue;
    }
    String title = (*words)[i].substr(stem.size());
    (*words)[i] = stem;
    words->insert(words->begin() + ++i, std::move(title));
  }
}

void CIndexGenerator::ReplaceWordSequences(size_t longest, const TextMap& phrases,
                                           StringArray* words) {
  if (phrases.empty()) return;
  StringArray replaced;
  for (size_t i = 0; i < words->size();) {
    const String* value = nullptr;
    size_t count = 1;
    FindRuns(phrases, *words, i, longest, [&](const String& found, size_t length) {
      // Later calls bring longer runs, so the longest one overwrites the others. The pointer leads
      // into the map, which does not change meanwhile.
      value = &found;
      count = length;
    });
    // An empty value means no replacement: the first word is kept and the search goes on at the
    // next one, even if a shorter run had a value.
    if (value && !value->empty()) {
      replaced.push_back(*value);
      i += count;
    } else {
      // Moving the word out is fine because later runs start behind it. Replaced items are not
      // looked up again in this pass.
      replaced.push_back(std::move((*words)[i++]));
    }
  }
  *words = std::move(replaced);
}

// Phrases are looked up among the words that the first pass left. Where STREET has become ST, only
// a phrase spelled with ST matches.
void CIndexGenerator::ApplyStreetTypeMapping(StringArray* words) const {
  for (String& word : *words) {
    const auto found = tables_.street_types.find(word);
    if (found != tables_.street_types.end()) word = found->second;
  }
  ReplaceWordSequences(kMostStreetWords, tables_.street_type_phrases, words);
}

void CIndexGenerator::ApplyAllMappings(StringArray* words) const {
  ApplyStreetTypeMapping(words);
  ReplaceWordSequences(kMostCountryWords, tables_.country_names, words);
  ReplaceWordSequences(kMostStreetWords, tables_.street_prefixes, words);
}

// Only single items are looked up. Unlike the other mappings, an alias of several words ends up as
// several items, because the list is split again at blanks. If no alias applies, the list stays
// untouched, including items that hold blanks.
void CIndexGenerator::ApplyCityAliases(StringArray* words) const {
  StringArray aliases = *words;
  ReplaceWordSequences(1, tables_.city_aliases, &aliases);
  if (aliases == *words) return;
  words->clear();
  for (const String& alias : aliases) {
    for (String& part : SplitWordsCJK(alias, u" ")) words->push_back(std::move(part));
  }
}

bool CIndexGenerator::IsIgnorableWord(std::u16string_view word) const {
  return tables_.ignorable_words.contains(word);
}

bool CIndexGenerator::IsUnitWord(std::u16string_view word) const {
  // The test for an empty table saves normalizing the word when the definition names no units.
  return !tables_.unit_words.empty() && tables_.unit_words.contains(Normalized(word));
}

// ---- Choices among words -----------------------------------------------------------------------

std::vector<CIndexGenerator::WordGroup> CIndexGenerator::ExpandEntryLists(StringArray words) const {
  constexpr size_t kMostWords = 31;
  std::vector<WordGroup> groups;
  if (words.size() > kMostWords) return groups;
  std::sort(words.begin(), words.end());
  // Only the group added last is compared, so it is the sorting that brings repeats together: A,
  // B, B gives A B, B B, A and B.
  const auto add = [&](String text, uint32_t count) {
    const bool is_repeated = !groups.empty() && groups.back().text == text;
    if (!text.empty() && !is_repeated) groups.push_back({std::move(text), count});
  };
  for (size_t i = 0; i < words.size(); ++i) {
    for (size_t j = i + 1; j < words.size(); ++j) add(words[i] + u' ' + words[j], 2);
  }
  // The single words are moved into their groups, so this has to follow the pairs, which still
  // read them.
  for (String& word : words) add(std::move(word), 1);
  return groups;
}

namespace {

using WordGroup = CIndexGenerator::WordGroup;

// The texts of some words, by the number of words.
void CollectWordCombinations(const StringArray& words, size_t next, const String& text,
                             size_t count, std::vector<StringArray>* lists) {
  // Each step appends only words that stand behind the last one taken, so a choice appears in one
  // order only. `count` is the number of words in `text`; the depth ends with the last list.
  for (size_t i = next; i < words.size(); ++i) {
    const String longer = count == 0 ? words[i] : text + u' ' + words[i];
    (*lists)[count + 1].push_back(longer);
    if (count + 2 < lists->size()) CollectWordCombinations(words, i + 1, longer, count + 1, lists);
  }
}

}  // namespace

std::vector<WordGroup> CIndexGenerator::BuildWordGroups(StringArray words, uint32_t largest) const {
  // The cut comes before the sorting, so the first 32 words in the caller's order are kept, not
  // the first of the alphabet.
  if (words.size() > 32) words.resize(32);
  for (String& word : words) {
    for (char16_t& unit : word) unit = characters_[ToUpper(unit)];
  }
  std::sort(words.begin(), words.end());
  std::vector<WordGroup> groups;
  // List n takes the texts made of n items, so list 0 stays empty. For A, B, C and a `largest` of
  // 2, the result is A B, A C, B C, then A, B, C. The number of texts grows steeply: 32 words
  // without a limit would give 2^32 - 1.
  std::vector<StringArray> lists(std::min<size_t>(largest, words.size()) + 1);
  if (lists.size() > 1) CollectWordCombinations(words, 0, {}, 0, &lists);
  for (size_t count = lists.size(); count-- > 0;) {
    for (String& text : lists[count]) {
      // A word of the list may hold blanks itself.
      const auto blanks = std::count(text.begin(), text.end(), u' ');
      groups.push_back({std::move(text), static_cast<uint32_t>(blanks) + 1});
    }
  }
  return groups;
}

// Goes from the choices of size - 1 words to those of `size`. Multiplying first keeps the division
// exact. For 5 words and a `largest` of 3: 5 * 4 / 2 = 10, then 10 * 3 / 3 = 10, together 20.
// Single words are not counted, so fewer than two words give 0.
uint64_t CIndexGenerator::CountWordCombinations(uint32_t words, uint32_t largest) {
  uint64_t count = 0, choices = words;
  for (uint32_t size = 2; size <= std::min(largest, words); ++size) {
    choices = choices * (words - size + 1) / size;
    count += choices;
  }
  return count;
}

// ---- Countries and states ----------------------------------------------------------------------

StringArray CIndexGenerator::FindCountryNames(std::u16string_view text) const {
  const StringArray words = SplitWords(text, u" ");
  StringArray codes;
  for (size_t i = 0; i < words.size(); ++i) {
    // Every run that is a name counts, also one inside a longer name: if both GUINEA and GUINEA
    // BISSAU are keys, the longer text gives both codes.
    FindRuns(tables_.country_names, words, i, kMostCountryWords,
             [&](const String& code, size_t) { codes.push_back(code); });
  }
  return codes;
}

bool CIndexGenerator::FindCountryByIso2(String* code) const {
  if (code->size() != 2) return false;
  const auto found = tables_.country_iso2.find(*code);
  if (found == tables_.country_iso2.end()) return false;
  *code = found->second;
  return true;
}

bool CIndexGenerator::FindCountryName(std::u16string_view name, String* code,
                                      String* country) const {
  country->clear();
  const auto found = tables_.country_names.find(name);
  if (found == tables_.country_names.end()) return false;
  // The answer does not matter: a code that is not two known letters stays as it is and is then
  // tried as a country's code or the beginning of a name. A replacement made here remains even
  // when the function answers false.
  FindCountryByIso2(code);
  if (found->second == *code) {
    *country = *code;
    return true;
  }
  const String* best = nullptr;
  const auto [first, last] = tables_.country_code_names.equal_range(found->second);
  for (auto each = first; each != last; ++each) {
    const String& form = each->second;
    // Forms of fewer than four units are passed over, so abbreviations do not win as the shortest
    // name. With GERM and the form GERMANY, `code` becomes that name as written. Of equally short
    // forms the first is kept.
    if (form.size() >= 4 && form.starts_with(*code) && (!best || form.size() < best->size())) {
      best = &form;
    }
  }
  // Each name in country_code_names needs its entry in country_name_texts, as the lookup that
  // follows is not tested for a miss.
  if (!best) return false;
  *code = tables_.country_name_texts.find(*best)->second;
  *country = found->second;
  return true;
}

// The list is replaced, not extended, and a miss empties it, so no names of an earlier call
// remain.
bool CIndexGenerator::FindState(std::u16string_view word, StringArray* names) const {
  const auto found = tables_.states.find(word);
  if (found == tables_.states.end()) {
    names->clear();
    return false;
  }
  *names = found->second;
  return true;
}

// ---- What an index keeps of it -----------------------------------------------------------------

namespace {

// Both the long and the short forms are kept, each once: STREET and STR, both mapped to ST, give
// three texts.
void AddKeysAndValues(const TextMap& map, TextSet* texts) {
  for (const auto& [key, value] : map) {
    texts->insert(key);
    texts->insert(value);
  }
}

}  // namespace

TextSet CIndexGenerator::GetStreetTypeWords() const {
  TextSet texts;
  AddKeysAndValues(tables_.street_types, &texts);
  AddKeysAndValues(tables_.street_type_phrases, &texts);
  AddKeysAndValues(tables_.street_prefixes, &texts);
  return texts;
}

// The values of country_names are codes, so the set holds the countries' codes next to the names
// of countries and states.
TextSet CIndexGenerator::GetRegionNames() const {
  TextSet texts = tables_.state_names;
  AddKeysAndValues(tables_.country_names, &texts);
  return texts;
}

TextSet CIndexGenerator::GetStreetSplitters() const {
  TextSet texts;
  for (const String& backwards : tables_.street_splitters) {
    // Turns the endings round again, from GEW to WEG, so the result reads forwards, unlike the
    // table that FindEnding uses.
    texts.emplace(backwards.rbegin(), backwards.rend());
  }
  return texts;
}

StringArray CIndexGenerator::GetPostalCodeFormats() const {
  StringArray patterns;
  for (const auto& format : tables_.postal_code_formats) patterns.push_back(format.first);
  return patterns;
}

}  // namespace Vrel
