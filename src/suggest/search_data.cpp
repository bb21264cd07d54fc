/*
 * Turns typed text into a SearchData: numbers that may be the house or a postal code, the other
 * words in several spellings, and aliases for the input or its last words. MakeSearchData runs one
 * SearchDataMaker, whose steps share `data_` and depend on their order: postal codes are found
 * before the house number is chosen, the word lists come from the text left after that, and splits
 * and aliases come from those lists. Lists that repeat another are emptied only at the end, when
 * no step reads them any more. The remaining functions work on the result or on parts of it: they
 * choose or vary a list, guess other texts with the pair keys of the index, and match typed
 * numbers to a label.
 */
#include "suggest/search_data.h"

#include <algorithm>
#include <span>
#include <tuple>

namespace Vrel {

namespace {

void LimitWords(StringArray* words) {
  if (words->size() > kMostSearchWords) words->resize(kMostSearchWords);
}

// Sorts shorter texts first. Of equal texts the one that replaces the most words stays.
void SortAliases(AliasCandidates* aliases) {
  // The complement turns the order of the counts round: of two equal texts with 3 and 1 words, the
  // one with 3 comes first, and std::unique keeps the first of a run. Size and text must precede
  // it in the key, so that equal texts are neighbours.
  const auto key = [](const AliasCandidate& alias) {
    return std::tuple(alias.text.size(), std::u16string_view(alias.text), ~alias.words);
  };
  std::sort(aliases->begin(), aliases->end(),
            [&](const AliasCandidate& a, const AliasCandidate& b) { return key(a) < key(b); });
  const auto same = [](const AliasCandidate& a, const AliasCandidate& b) {
    return a.text == b.text;
  };
  aliases->erase(std::unique(aliases->begin(), aliases->end(), same), aliases->end());
}

bool IsFraction(std::u16string_view text) {
  return text.size() == 3 && IsDigit(text[0]) && text[1] == u'/' && IsDigit(text[2]);
}

// Counts how often a word stands between blanks, commas or the ends of the text.
ptrdiff_t CountWord(std::u16string_view text, std::u16string_view word) {
  // For a word at the start of the text, `at - 1` wraps round to the largest size_t, which is not
  // below the size and so counts as a border. In "VT ROUTE 100" the word 100 counts once, in
  // "ROUTE 1001" not at all.
  const auto is_border = [&](size_t at) {
    return at >= text.size() || text[at] == u' ' || text[at] == u',';
  };
  ptrdiff_t count = 0;
  for (size_t at = 0; (at = text.find(word, at)) != text.npos; ++at) {
    if (is_border(at - 1) && is_border(at + word.size())) ++count;
  }
  return count;
}

// `count` must not exceed the number of words.
String LastWords(const StringArray& words, size_t count) {
  return JoinWords(StringArray(words.end() - static_cast<ptrdiff_t>(count), words.end()));
}

// Returns the names of the state that a code stands for, each in words as search labels have them.
std::vector<StringArray> GetStateNames(const SuggestionWords& definition, const String& code) {
  std::vector<StringArray> lists;
  StringArray names;
  if (!definition.generator.FindState(code, &names)) return lists;
  for (const String& name : names) {
    StringArray words = SplitWordsCJK(name, kWordSeparators);
    definition.generator.ApplyAllMappings(&words);
    lists.push_back(std::move(words));
  }
  return lists;
}

// Whether for each of the others there is a label that has it and the word.
bool StandsWithAll(const SearchScope& scope, const String& word, std::span<const String> others) {
  // A key holds two words in ascending order, so NORTH and MAIN are looked up as "MAIN NORTH",
  // whichever was typed first. Without others the result is true.
  return std::ranges::all_of(others, [&](const String& other) {
    const String key = std::min(word, other) + u' ' + std::max(word, other);
    uint32_t id;
    return scope.index.search_keys->Find(key, &id);
  });
}

// Whether for any two of the words there is a label that has both.
bool StandTogether(const SearchScope& scope, const StringArray& words) {
  // Comparing a word with those before it covers each pair once: three words take at most three
  // lookups. One word or none passes. The pairs may come from different labels, so this does not
  // prove that one label has all the words.
  for (size_t i = 1; i < words.size(); ++i) {
    if (!StandsWithAll(scope, words[i], std::span(words).first(i))) return false;
  }
  return true;
}

// Returns the words of the index that may be meant by a typed one and have labels in common with each
// of the others.
std::set<String> FindMeantWords(const SearchScope& scope, const String& typed, bool is_complete,
                                const StringArray& others,
                                const CHndl<CGGSearchStrategyI>& strategy) {
  constexpr uint32_t kMostWords = 1000;
  std::set<String> meant;
  // A single character or a plain number is not guessed at. If the other words do not fit each
  // other, replacing this one cannot help, so the dictionaries are not read.
  if (typed.size() < 2 || IsAllDigits(typed) || !StandTogether(scope, others)) return meant;
  const SuggestionsIndex& index = scope.index;
  for (const auto& dictionary : {index.words, index.street_words, index.region_names}) {
    for (String& word : index.FindWords(dictionary, typed, is_complete, kMostWords, strategy)) {
      StringArray written = {std::move(word)};  // as in labels: N for NORTH
      if (dictionary != index.words) scope.words.generator.ApplyAllMappings(&written);
      // The typed word itself is no guess. The set merges words that several dictionaries yield in
      // the same written form.
      if (written[0] != typed && StandsWithAll(scope, written[0], others)) {
        meant.insert(std::move(written[0]));
      }
    }
  }
  return meant;
}

// Fills in a SearchData, in the order of its functions.
class SearchDataMaker {
 public:
  SearchDataMaker(const SearchScope& scope, const String& text)
      : scope_(scope),
        index_(scope.index),
        generator_(scope.words.generator),
        text_(RemoveUnits(text)) {}

  SearchData Make();

 private:
  String RemoveUnits(const String& text) const;
  void SplitHouseNumber(String* text);
  void TakeFraction(String* number, String* rest) const;
  bool IsPartOfName(const String& number, const String& text) const;
  bool IsPostalCode(const String& number) const;
  void MakeWordLists(const String& text);
  void SplitLastWord();
  void CollectAliases();
  void AddAliases(const String& text, size_t most, const CHndl<CGGDictionaryI>& dictionary,
                  AliasCandidates* candidates) const;
  void AddStateNames(const String& code, AliasCandidates* candidates) const;
  void KeepHouseWords();
  void Log() const;

  // A reference, so the scope must outlive the maker.
  const SearchScope& scope_;
  const SuggestionsIndex& index_;
  const CIndexGenerator& generator_;
  // Members are initialized in the order of declaration, and RemoveUnits reads `generator_`, so
  // this one must stay behind it.
  const String text_;
  // Make moves this out, so a maker serves for one call.
  SearchData data_;
};

SearchData SearchDataMaker::Make() {
  scope_.timer.Start();
  String text = text_;
  data_.ends_with_separator =
      !text.empty() && kWordSeparators.find(text.back()) != kWordSeparators.npos;
  data_.has_cjk = HasCJKCharacters(text);
  // The formats are compared with the text as typed, so this precedes normalization. The codes are
  // normalized afterwards because IsPostalCode compares them with normalized numbers, and
  // SplitHouseNumber needs them complete.
  data_.postal_tokens = FindPostalCodes(text, scope_.words.postal_code_formats);
  for (String& token : data_.postal_tokens) generator_.NormalizeText(false, &token);
  // A single word stays whole, even if it is a number: without other words there is nothing that
  // it could be the house number of.
  if (data_.has_cjk || SplitWordsCJK(text, kWordSeparators).size() > 1) SplitHouseNumber(&text);
  if (!data_.house_tokens.empty()) data_.house_number = data_.house_tokens.front();

  // CIndexGenerator::GetSearchWords prepares the labels by the same steps.
  generator_.NormalizeText(false, &text);
  data_.words = SplitWordsCJK(text, kWordSeparators);
  generator_.NormalizeOrdinals(&data_.words, !data_.ends_with_separator);
  // The steps below read the last word and so need at least one. The numbers found so far are
  // returned anyway.
  if (data_.words.empty()) return std::move(data_);
  MakeWordLists(text);
  SplitLastWord();
  CollectAliases();
  KeepHouseWords();
  // This waits until SplitLastWord and CollectAliases are done, since they read `split_words` and
  // `mapped_words` even where these repeat another list.
  if (data_.split_words == data_.words || data_.split_words == data_.mapped_words) {
    data_.split_words.clear();
  }
  if (data_.mapped_words == data_.words) data_.mapped_words.clear();
  // No comparison with `mapped_words` is needed: `begun_words` is filled only when the two end
  // differently.
  if (data_.begun_words == data_.words) data_.begun_words.clear();
  scope_.timer.StopAndLog("_GenerateSearchData");
  if (scope_.timer.Writes()) Log();
  // A plain return would copy, since `data_` is a member and not a local variable.
  return std::move(data_);
}

// ---- House numbers -----------------------------------------------------------------------------

// Takes "apt 4" and "#4b" out of the text: no label has them.
String SearchDataMaker::RemoveUnits(const String& text) const {
  // The views point into `text`, so the distance of their data from its start is a position in it.
  std::vector<std::u16string_view> words;
  FindWordsCJK(text, kWordSeparators, &words);
  const auto has_number = [&](size_t i) {
    return i < words.size() && std::ranges::any_of(words[i], IsDigit);
  };
  String rest;
  size_t end = 0;  // of the last unit
  for (size_t i = 0; i < words.size(); ++i) {
    // A first word with the sign goes only if a number follows: "#4b 12 main" becomes "12 main",
    // while "#4b elm" stays as it is.
    const bool has_sign = words[i][0] == u'#' && (i > 0 || has_number(i + 1));
    if (!has_sign && !(has_number(i + 1) && generator_.IsUnitWord(words[i]))) continue;
    // Separators around a unit stay. "12 main st apt 4" becomes "12 main st " with the blank at
    // its end, so Make takes "st" for a complete word.
    rest += text.substr(end, words[i].data() - text.data() - end);
    if (!has_sign) ++i;
    end = words[i].data() + words[i].size() - text.data();
  }
  rest += text.substr(end);
  // Separators left at the front go, as in "apt 4, 12 main". If nothing else is left, the position
  // is npos and the whole text is erased.
  return rest.erase(0, rest.find_first_not_of(kWordSeparators));
}

// Takes the house number out of the text. Numbers behind it stay there, since they may be names of
// streets or postal codes, but are candidates for the house, too.
void SearchDataMaker::SplitHouseNumber(String* text) {
  // `text` changes only when the first token is accepted. Numbers found later become tokens but
  // stay in the text, so "100 VT Route 100" yields two tokens and keeps the second 100 among the
  // words.
  if (!index_.has_house_numbers) return;
  StringArray& tokens = data_.house_tokens;
  // Here the number is looked for at the end of the text, and there is at most one.
  if (data_.has_cjk) {
    String number = SplitTrailingHouseNumber(text);
    if (!number.empty()) tokens.push_back(std::move(number));
    return;
  }
  // `before` is the text up to the last number that is no house.
  String before, rest = *text;
  for (bool comes_first = true;;) {  // with nothing but postal codes before it
    const String all = rest;
    size_t place = 0;
    String number = ExtractHouseNumber(&rest, &place);
    if (number.empty()) return;
    if (tokens.empty()) {
      // Once another word precedes a number, this stays false for the rest of the text. A skipped
      // postal code leaves it true, because `rest` then begins behind that code.
      comes_first = comes_first && all.find_first_not_of(kWordSeparators) == place;
      const bool begins_code = number.starts_with(u'0') && index_.has_postal_codes;
      if (begins_code) data_.postal_tokens.push_back(generator_.Normalized(number));
      String behind = rest.substr(place);
      size_t next = 0;
      // Whether only separators lie between this number and another one.
      const bool has_next = !ExtractHouseNumber(&behind, &next).empty() &&
                            rest.find_first_not_of(kWordSeparators, place) == place + next;
      // A number in front is passed over only if it is a postal code with another number right
      // behind it. If 99999 is a format and the index has the code, "12345 100 Main St" has the
      // house 100, but "12345 Main St" has the house 12345. A number behind other words is also
      // refused if it begins with a zero in an index with postal codes, or belongs to a name.
      if (((!comes_first || has_next) && IsPostalCode(number)) ||
          (!comes_first && (begins_code || IsPartOfName(number, *text)))) {
        // The skipped number moves to `before` with all that precedes it, so that it is still in
        // the text when a later number is taken out.
        rest.erase(0, place);
        before += all.substr(0, all.size() - rest.size());
        continue;
      }
      TakeFraction(&number, &rest);
      *text = before + rest;
    }
    tokens.push_back(std::move(number));
  }
}

// Moves a fraction from the rest of the text to the house number, as in "47 1/2 Main St".
void SearchDataMaker::TakeFraction(String* number, String* rest) const {
  // The next number may stand anywhere in the rest, so the joined text must also occur in the
  // input: "47 1/2 Main St" has "47 1/2", but "47 Main 1/2" does not and is left unchanged.
  String behind = *rest;
  const String whole = *number + u' ' + ExtractHouseNumber(&behind);
  if (!IsFraction(std::u16string_view(whole).substr(number->size() + 1)) ||
      text_.find(whole) == String::npos) {
    return;
  }
  *number = whole;
  *rest = std::move(behind);
}

// Whether the number belongs to the name of a street, as in "route 100".
bool SearchDataMaker::IsPartOfName(const String& number, const String& text) const {
  // The last word may be incomplete and would then share no label with the others, so "route 100
  // burl" is tested without it. A number at the end is kept, since it is what the question is
  // about. At least two words are required because StandTogether accepts a single one.
  StringArray words = generator_.GetSearchWords(text);
  if (!data_.ends_with_separator && words.size() > 1 && !text.ends_with(number)) {
    words.pop_back();
  }
  return words.size() >= 2 && words.size() <= kMostSearchWords &&
         StandTogether(scope_, std::move(words));
}

// Whether the number is a postal code of the input, or a part of one, and the index has that code or
// none at all.
bool SearchDataMaker::IsPostalCode(const String& number) const {
  const String text = generator_.Normalized(number);
  // The index is asked for the first part only, as a complete word. For the code AB1 2CD, the
  // number 2CD matches the second part and AB1 is looked up.
  return std::any_of(
      data_.postal_tokens.begin(), data_.postal_tokens.end(), [&](const String& code) {
        const StringArray parts = SplitWords(code, kWordSeparators);
        return (code == text || std::find(parts.begin(), parts.end(), text) != parts.end()) &&
               (!index_.has_postal_codes ||
                !index_.FindWords(index_.words, parts[0], true, 1).empty());
      });
}

// ---- Lists of words ----------------------------------------------------------------------------

void SearchDataMaker::MakeWordLists(const String& text) {
  constexpr size_t kLongestShortNumber = 3;
  // The text has at least one character here, since Make returns early when there are no words.
  if (data_.has_cjk) data_.cjk_tail = SplitWordsCJK(text.substr(1), kWordSeparators);
  String input = text_;
  MakeUpper(&input);
  // Made from the input with its house number, unlike `words`.
  data_.upper_words = SplitWordsCJK(input, kWordSeparators);
  data_.is_short_number_nearby =
      scope_.is_near && data_.house_tokens.empty() && data_.upper_words.size() == 1 &&
      data_.upper_words[0].size() <= kLongestShortNumber && IsAllDigits(data_.upper_words[0]);
  data_.input_words = SplitWordsCJK(generator_.Normalized(input), kWordSeparators);
  data_.mapped_words = data_.words;
  generator_.ApplyAllMappings(&data_.mapped_words);
  // The words before the last are mapped without it, so that a mapping of several words cannot
  // take it in. In NORTH MAIN ROAD, only NORTH MAIN is mapped and ROAD is put back as typed.
  if (!data_.ends_with_separator && !data_.HasSameLastWord(data_.mapped_words)) {
    data_.begun_words.assign(data_.words.begin(), data_.words.end() - 1);
    generator_.ApplyAllMappings(&data_.begun_words);
    data_.begun_words.push_back(data_.words.back());
  }
  data_.split_words = data_.words;
  generator_.GenerateSearchData(&data_.split_words);
  // Mapped again, since the split can yield words that have a mapping of their own.
  generator_.ApplyAllMappings(&data_.split_words);
  data_.ends_with_number =
      !data_.ends_with_separator && data_.words.size() > 1 && IsAllDigits(data_.words.back());
  for (StringArray* words :
       {&data_.upper_words, &data_.input_words, &data_.words, &data_.mapped_words,
        &data_.begun_words, &data_.split_words, &data_.cjk_tail}) {
    LimitWords(words);
  }
  // Joined after the cut, so this text has no more words than the lists.
  data_.input_text = JoinWords(data_.input_words);
}

void SearchDataMaker::SplitLastWord() {
  constexpr size_t kShortestTitle = 2, kShortest = 2 * kShortestTitle;
  const String last = data_.words.back();
  // If the last word of `split_words` differs from the typed one, it has already been split or
  // mapped. Stem and title need two characters each, hence at least four in all.
  if (data_.ends_with_separator || !index_.street_splitters || data_.split_words.back() != last ||
      IsAllDigits(last) || last.size() < kShortest) {
    return;
  }
  StringArray words = data_.split_words;
  // The stem grows from its shortest length, so the longest ending that begins a street type wins.
  // If the dictionary has STRASSE and no longer ending of HAUPTSTR fits, the stem reaches HAUPT,
  // and STR is replaced by STRASSE.
  for (size_t stem = kShortestTitle; stem + kShortestTitle <= last.size(); ++stem) {
    StringArray titles = index_.FindWords(index_.street_splitters, last.substr(stem), false, 1);
    if (titles.empty()) continue;
    words.back().resize(stem);
    words.push_back(std::move(titles[0]));
    generator_.ApplyStreetTypeMapping(&words);
    break;
  }
  if (words == data_.split_words) {
    // The last character may be the first one of a street type.
    const String stem = last.substr(0, last.size() - 1);
    // The loop tries endings of two or more characters, so this covers a single one: HAUPTS
    // becomes HAUPT and S, but only if HAUPT is a complete word of the index.
    if (index_.FindWords(index_.words, stem, true, 1).empty()) return;
    words.back() = stem;
    words.push_back(last.substr(stem.size()));
  }
  LimitWords(&words);
  if (words != data_.words && words != data_.mapped_words && words != data_.split_words) {
    data_.split_last_word = std::move(words);
  }
}

// The search by keys puts the house number in front of each list, so all lists need room for it.
void SearchDataMaker::KeepHouseWords() {
  if (data_.house_number.empty()) return;
  StringArray words = SplitWordsCJK(generator_.Normalized(data_.house_number), kWordSeparators);
  // Must run after SplitLastWord, whose list counts here. The sum has to stay below the limit of
  // 16: beside a list of 14 words, one house word is kept, but two are not.
  const size_t longest = std::max({data_.words.size(), data_.mapped_words.size(),
                                   data_.split_words.size(), data_.split_last_word.size()});
  if (longest + words.size() < kMostSearchWords) data_.house_words = std::move(words);
}

// ---- Aliases -----------------------------------------------------------------------------------

void SearchDataMaker::CollectAliases() {
  constexpr size_t kUsualAliases = 10;  // each one costs a search of its own
  const size_t most = index_.uses_ranks ? kNoLimit : kUsualAliases;
  const String text = JoinWords(data_.words), &last = data_.words.back();
  AliasCandidates &of_input = data_.input_aliases, &of_last_words = data_.last_word_aliases;
  // Behind a house number, one or two characters are too little for a lookup of regions, as in "12
  // ma".
  if (data_.house_tokens.empty() || text.size() > 2) {
    AddAliases(text, most, index_.region_names, &of_input);
  }
  if (of_input.empty()) {
    // Takes one more word from the end in each round, and a longer match replaces a shorter one.
    // For MAIN NEW YORK, a match of NEW YORK replaces one of YORK. Misses before the first match
    // do not end the loop; the first one after it does.
    for (size_t count = 1; count < data_.words.size(); ++count) {
      AliasCandidates found;
      AddAliases(LastWords(data_.words, count), kUsualAliases, index_.region_names, &found);
      if (found.empty() && !of_last_words.empty()) break;
      if (!found.empty()) of_last_words = std::move(found);
    }
  }
  // Searching for this alias would repeat the search for the only mapped word.
  if (data_.mapped_words.size() == 1 && !of_input.empty() &&
      data_.mapped_words[0] == of_input[0].text) {
    of_input.erase(of_input.begin());
  }
  if (data_.words.size() > 1 || last.size() > 1) {
    AddAliases(text, most, index_.street_words, &of_input);
  }
  // A lone word of this length may be a code. The alias stands for that one word, hence the 1.
  if (data_.words.size() == 1 && (last.size() == 2 || last.size() == 3)) {
    String country = last;
    if (generator_.FindCountryByIso2(&country)) of_input.push_back({country, 1});
    AddStateNames(last, &of_input);
  }
  // Other meanings of the last word are added only if the whole input has none. They join what the
  // loop above found, so the list is sorted again and loses its duplicates.
  if (of_input.empty()) {
    AddStateNames(last, &of_last_words);
    if (last.size() > 1) AddAliases(last, kUsualAliases, index_.street_words, &of_last_words);
    SortAliases(&of_last_words);
  }
  SortAliases(&of_input);
}

// Adds what labels have for the words in a dictionary that begin with the text.
void SearchDataMaker::AddAliases(const String& text, size_t most,
                                 const CHndl<CGGDictionaryI>& dictionary,
                                 AliasCandidates* candidates) const {
  // Read without a limit, since the list is cut only after sorting: the shortest aliases shall
  // stay, not the first ones of the dictionary.
  const StringArray found = index_.FindWords(dictionary, text, false, kNoId);
  // A street word that was typed in full gets no aliases, as MakeWordLists has already applied the
  // mappings to it.
  if (found.empty() || (dictionary == index_.street_words && found[0] == text)) return;
  // Counts the typed words that an alias replaces, not its own: for NEW YOR this is 2, whatever
  // the alias is.
  const auto count = static_cast<uint32_t>(SplitWordsCJK(text, kWordSeparators).size());
  AliasCandidates aliases;
  for (const String& alias : found) {
    StringArray words = SplitWordsCJK(alias, kWordSeparators);
    generator_.ApplyAllMappings(&words);
    String mapped = JoinWords(words);
    if (mapped != text) aliases.push_back({std::move(mapped), count});
  }
  SortAliases(&aliases);
  if (aliases.size() > most) aliases.resize(most);
  candidates->insert(candidates->end(), aliases.begin(), aliases.end());
}

void SearchDataMaker::AddStateNames(const String& code, AliasCandidates* candidates) const {
  for (const StringArray& words : GetStateNames(scope_.words, code)) {
    candidates->push_back({JoinWords(words), 1});
  }
}

// ---- Log ---------------------------------------------------------------------------------------

void SearchDataMaker::Log() const {
  // Make calls this after it has emptied the lists that repeat another, so an empty list in the
  // log may mean just that.
  const auto log_words = [&](const char16_t* name, const StringArray& words) {
    scope_.timer.Log(name + FormatWordList(words));
  };
  const auto log_aliases = [&](const char16_t* name, const AliasCandidates& aliases) {
    StringArray texts;
    for (const AliasCandidate& alias : aliases) texts.push_back(alias.text);
    log_words(name, texts);
  };
  log_words(u"Words in input", data_.input_words);
  log_words(u"Words in input (without HN)", data_.words);
  log_words(u"Additional words for search (formatted HN)", data_.house_words);
  log_words(u"Words for search", data_.mapped_words);
  log_words(u"Words for search (last word as typed)", data_.begun_words);
  log_words(u"Words for search (street titles splitted)", data_.split_words);
  log_words(u"Words for search (last word splitted)", data_.split_last_word);
  log_aliases(u"Last word candidates as alias", data_.last_word_aliases);
  log_aliases(u"Input as alias candidates", data_.input_aliases);
  log_words(u"House tokens", data_.house_tokens);
  log_words(u"Postal tokens", data_.postal_tokens);
}

}  // namespace

SearchData MakeSearchData(const SearchScope& scope, const String& text) {
  return SearchDataMaker(scope, text).Make();
}

namespace {

// Of "12elm" and "12 a elm", with the blank where it belongs: "12 elm" and "12a elm". Empty for others,
// such as "12th elm" and "12 e elm".
String MoveBlankOfHouse(const CIndexGenerator& generator, const SearchData& input) {
  String text = input.input_text + (input.ends_with_separator ? u" " : u"");
  // The number of leading digits. The next line ensures that the two characters behind them and
  // one more exist, so the accesses below stay within the text.
  const size_t end = std::ranges::find_if_not(text, IsDigit) - text.begin();
  if (end == 0 || end + 2 >= text.size() || !IsAlpha(text[end + 1])) return {};
  if (IsAlpha(text[end])) {
    const StringArray words = generator.GetSearchWords(text);  // none where a definition says so
    // In "12TH ELM" the first search word is 12, as long as the digits alone, so the letters
    // belong to an ordinal. For "12ELM" it is longer, and a blank is inserted at 2.
    const bool is_ordinal = !words.empty() && words[0].size() == end;
    return is_ordinal ? String() : text.insert(end, 1, u' ');
  }
  // "12 A ELM" loses the blank at 2. "12 E ELM" keeps it if E is a street prefix.
  const bool is_letter = text[end] == u' ' && text[end + 2] == u' ' &&
                         !generator.tables().street_prefixes.contains(text.substr(end + 1, 1));
  return is_letter ? text.erase(end, 1) : String();
}

}  // namespace

StringArray GuessTexts(const SearchScope& scope, const SearchData& input) {
  constexpr size_t kMostTexts = 5;  // each costs a search of its own
  // This list ends with the last word as typed, which FindMeantWords must get to complete it.
  const StringArray& words = input.ChooseSearchWords(true);
  StringArray texts;
  if (String text = MoveBlankOfHouse(scope.words.generator, input); !text.empty())
    texts.push_back(std::move(text));
  // Lets the loop below tell guessed words from the text with the moved blank, which does not end
  // the search for others.
  const size_t moved = texts.size();
  if (words.empty() || words.size() > kMostWordsWithAlias) return texts;
  StringArray complete = words;
  if (!input.ends_with_separator) complete.pop_back();
  // Words that have a label in common are right.
  const bool are_right = complete.size() > 1 && StandTogether(scope, complete);
  for (const CHndl<CGGSearchStrategyI>& strategy : scope.index.forgiving) {
    // The last word comes first: only that one is compared with all others.
    for (size_t i = words.size(); i-- > (are_right ? complete.size() : 0);) {
      const bool is_complete = i < complete.size();
      StringArray others = complete;
      if (is_complete) others.erase(others.begin() + static_cast<ptrdiff_t>(i));
      for (const String& word : FindMeantWords(scope, words[i], is_complete, others, strategy)) {
        StringArray guess = words;
        guess[i] = word;
        // `words` lacks the house number, so it is put back in front.
        if (!input.house_number.empty()) guess.insert(guess.begin(), input.house_number);
        texts.push_back(JoinWords(guess) + (input.ends_with_separator ? u" " : u""));
        if (texts.size() == kMostTexts) return texts;
      }
    }
    // The first strategy that yields a guess ends the loop, and the ones after it are not tried.
    if (texts.size() > moved) break;
  }
  return texts;
}

const String* FindHouseToken(const StringArray& tokens, std::u16string_view label,
                             const String* code) {
  for (const String& token : tokens) {
    // `code` is compared by address, so it must point into `tokens`; an equal number elsewhere in
    // the list is still considered.
    if (&token == code || token.empty()) continue;
    const auto before = std::count(tokens.data(), &token, token);
    // Equal tokens before this one use up the occurrences in the label. For the tokens 100 and 100
    // and the label "VT ROUTE 100", the first one meets 1 <= 0 and is passed over, the second
    // meets 1 <= 1 and is the house. The result points into `tokens`.
    if (CountWord(label, token) <= before) return &token;
  }
  return nullptr;
}

const StringArray& SearchData::ChooseSearchWords(bool with_same_last_word) const {
  for (const StringArray* list : {&split_words, &mapped_words, &begun_words}) {
    // For "12 north main road" and true, `mapped_words` ends with RD, so `begun_words` with ROAD
    // is chosen. For false that list is left out, since it is further from reference data. The
    // result refers to a member and lives as long as this object.
    const bool is_wanted = with_same_last_word ? HasSameLastWord(*list) : list != &begun_words;
    if (!list->empty() && is_wanted) return *list;
  }
  return words;
}

std::vector<StringArray> SearchData::ReplaceLastWords(const StringArray& words) const {
  std::vector<StringArray> lists;
  for (const auto& [text, count] : last_word_aliases) {
    // An alias for more words than the list has cannot be applied. For MAIN NEW YOR, the alias NEW
    // YORK with a count of 2 gives MAIN NEW YORK. A list that gets too long is dropped, not cut.
    if (count > words.size()) continue;
    StringArray list(words.begin(), words.end() - static_cast<ptrdiff_t>(count));
    for (String& word : SplitWordsCJK(text, kWordSeparators)) list.push_back(std::move(word));
    if (list.size() <= kMostSearchWords) lists.push_back(std::move(list));
  }
  return lists;
}

StringArray FindPostalCodes(std::u16string_view text, const StringArray& formats) {
  // The pattern keeps the length of the text, so positions in one are valid in the other: "AB1
  // 2CD" becomes "XX9 9XX", and the code is copied from the text as typed.
  String pattern(text);
  for (char16_t& unit : pattern) {
    if (unit == u',') {
      unit = u' ';
    } else if (unit != u'-' && !IsSpace(unit)) {
      unit = IsDigit(unit) ? u'9' : u'X';
    }
  }
  StringArray codes;
  const auto look = [&](size_t start, size_t end) {
    const auto part = std::u16string_view(pattern).substr(start, end - start);
    if (std::find(formats.begin(), formats.end(), part) != formats.end()) {
      codes.emplace_back(text.substr(start, end - start));
    }
  };
  size_t last_start = String::npos, last_end = 0;
  for (size_t start = 0; (start = pattern.find_first_not_of(u' ', start)) != String::npos;) {
    const size_t end = std::min(pattern.find(u' ', start), pattern.size());
    look(start, end);
    // Two parts are also tried together if exactly one blank or comma separates them. "AB1, 2CD"
    // has two separators and is not joined. Formats of three parts do not match.
    if (last_start != String::npos && start == last_end + 1) look(last_start, end);
    last_start = start;
    last_end = start = end;
  }
  return codes;
}

std::vector<StringArray> ReplaceStateCode(const SuggestionWords& definition,
                                          const StringArray& words) {
  std::vector<StringArray> lists;
  if (words.size() < 2) return lists;
  // The first of three or more words belongs to a name, as in "La Porte IN".
  const size_t first = words.size() == 2 ? 0 : 1;
  // Runs from the last word but one to the front and ends at the first code found. In BURLINGTON
  // VT 05401, `i` starts at 1, and VT is replaced by the words of each name of the state.
  for (size_t i = words.size() - 1; i-- > first && lists.empty();) {
    for (const StringArray& name : GetStateNames(definition, words[i])) {
      StringArray replaced(words.begin(), words.begin() + static_cast<ptrdiff_t>(i));
      replaced.insert(replaced.end(), name.begin(), name.end());
      replaced.insert(replaced.end(), words.begin() + static_cast<ptrdiff_t>(i) + 1, words.end());
      LimitWords(&replaced);
      lists.push_back(std::move(replaced));
    }
  }
  return lists;
}

}  // namespace Vrel
