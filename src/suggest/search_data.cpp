// The first stage: the words of an input in all forms in which they are searched.

#include <algorithm>
#include <tuple>

#include "suggest/suggestion_search.h"

namespace Vrel {

namespace {

constexpr size_t kMostWords = 16;
constexpr std::u16string_view kSeparators = u" ,";
constexpr size_t kMostCountryWords = 11, kMostStreetWords = 2;

void LimitWords(StringArray* words) {
  if (words->size() > kMostWords) words->resize(kMostWords);
}

// Shorter texts first; of equal ones that for the most words stays.
void SortAliases(AliasCandidates* aliases) {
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

String LastWords(const StringArray& words, size_t count) {
  return JoinWords(StringArray(words.end() - static_cast<ptrdiff_t>(count), words.end()));
}

}  // namespace

StringArray FindPostalCodes(std::u16string_view text, const StringArray& formats) {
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
    if (last_start != String::npos && start == last_end + 1) look(last_start, end);
    last_start = start;
    last_end = start = end;
  }
  return codes;
}

void SuggestionSearch::GenerateSearchData() {
  SearchData& data = data_;
  timer_.Start();
  String text = request_.text;
  data.ends_with_separator = !text.empty() && kSeparators.find(text.back()) != kSeparators.npos;
  data.has_cjk = HasCJKCharacters(text);
  if (index_.has_postal_codes) {
    data.postal_tokens = FindPostalCodes(text, words_.postal_code_formats);
    for (String& token : data.postal_tokens) generator_.NormalizeText(false, &token);
  }
  if (data.has_cjk || SplitWordsCJK(text, kSeparators).size() > 1) SplitHouseNumber(&text);
  if (!data.house_tokens.empty()) data.house_number = data.house_tokens.front();

  // Labels go through the same steps (CIndexGenerator::GetSearchWords).
  generator_.NormalizeText(false, &text);
  data.words = SplitWordsCJK(text, kSeparators);
  generator_.NormalizeOrdinals(&data.words, !data.ends_with_separator);
  if (data.words.empty()) return;
  if (data.has_cjk) data.cjk_tail = SplitWordsCJK(text.substr(1), kSeparators);

  String input = request_.text;
  MakeUpper(&input);
  data.upper_words = SplitWordsCJK(input, kSeparators);
  data.is_short_number_nearby = near_ && data.house_tokens.empty() &&
                                data.upper_words.size() == 1 && data.upper_words[0].size() <= 3 &&
                                IsAllDigits(data.upper_words[0]);
  data.input_words = SplitWordsCJK(Normalized(input), kSeparators);
  data.mapped_words = data.words;
  generator_.ApplyAllMappings(&data.mapped_words);
  data.split_words = data.words;
  generator_.GenerateSearchData(&data.split_words);
  generator_.ApplyAllMappings(&data.split_words);
  data.ends_with_number =
      !data.ends_with_separator && data.words.size() > 1 && IsAllDigits(data.words.back());
  for (StringArray* words : {&data.upper_words, &data.input_words, &data.words, &data.mapped_words,
                             &data.split_words, &data.cjk_tail}) {
    LimitWords(words);
  }
  data.input_text = JoinWords(data.input_words);

  SplitLastWord();
  CollectAliases();

  if (!data.house_number.empty()) {
    StringArray house_words = SplitWordsCJK(Normalized(data.house_number), kSeparators);
    const size_t longest = std::max({data.words.size(), data.mapped_words.size(),
                                     data.split_words.size(), data.split_last_word.size()});
    if (longest + house_words.size() < kMostWords) data.house_words = std::move(house_words);
  }
  if (data.split_words == data.words || data.split_words == data.mapped_words) {
    data.split_words.clear();
  }
  if (data.mapped_words == data.words) data.mapped_words.clear();

  timer_.StopAndLog("_GenerateSearchData");
  if (!timer_.Writes()) return;
  const auto log_words = [&](const char16_t* name, const StringArray& words) {
    timer_.Log(name + FormatWordList(words));
  };
  const auto log_aliases = [&](const char16_t* name, const AliasCandidates& aliases) {
    StringArray texts;
    for (const AliasCandidate& alias : aliases) texts.push_back(alias.text);
    log_words(name, texts);
  };
  log_words(u"Words in input", data.input_words);
  log_words(u"Words in input (without HN)", data.words);
  log_words(u"Additional words for search (formatted HN)", data.house_words);
  log_words(u"Words for search", data.mapped_words);
  log_words(u"Words for search (street titles splitted)", data.split_words);
  log_words(u"Words for search (last word splitted)", data.split_last_word);
  log_aliases(u"Last word candidates as alias", data.last_word_aliases);
  log_aliases(u"Input as alias candidates", data.input_aliases);
  log_words(u"House tokens", data.house_tokens);
  log_words(u"Postal tokens", data.postal_tokens);
}

void SuggestionSearch::SplitHouseNumber(String* text) {
  if (!index_.has_house_numbers) return;
  StringArray& tokens = data_.house_tokens;
  if (data_.has_cjk) {
    String number = SplitTrailingHouseNumber(text);
    if (!number.empty()) tokens.push_back(std::move(number));
    return;
  }
  String rest = *text;
  for (String number; !(number = ExtractHouseNumber(&rest)).empty();) {
    // Behind the street some people type the number of the house, too.
    if (tokens.empty() && !text->starts_with(number) &&
        (IsPostalCode(number) || IsPartOfName(number, *text))) {
      continue;
    }
    if (tokens.empty()) *text = rest;  // the others may be names of streets, or postal codes
    tokens.push_back(std::move(number));
  }
  if (tokens.size() < 2 || !IsFraction(tokens[1])) return;
  const String whole = tokens[0] + u' ' + tokens[1];
  if (request_.text.find(whole) == String::npos) return;
  ExtractHouseNumber(text);
  tokens[0] = whole;
  tokens.erase(tokens.begin() + 1);
}

// "route 100": any two of the words stand together in some label.
bool SuggestionSearch::IsPartOfName(const String& number, const String& text) const {
  StringArray words = generator_.GetSearchWords(text);
  if (!data_.ends_with_separator && words.size() > 1 && !text.ends_with(number)) {
    words.pop_back();
  }
  if (words.size() < 2 || words.size() > kMostWords) return false;
  const auto pairs = generator_.ExpandEntryLists(std::move(words));
  return std::all_of(pairs.begin(), pairs.end(), [&](const CIndexGenerator::WordGroup& pair) {
    uint32_t key;
    return pair.weight < 2 ||
           index_.search_keys->FindIndex(pair.text.c_str(), pair.text.size(), &key);
  });
}

bool SuggestionSearch::IsPostalCode(const String& number) const {
  const String text = Normalized(number);
  return std::any_of(
      data_.postal_tokens.begin(), data_.postal_tokens.end(), [&](const String& code) {
        const StringArray parts = SplitWords(code, kSeparators);
        return (code == text || std::find(parts.begin(), parts.end(), text) != parts.end()) &&
               !FindWords(parts[0], true, index_.words, 1).empty();
      });
}

void SuggestionSearch::SplitLastWord() {
  constexpr size_t kShortest = 4, kShortestTitle = 2;
  SearchData& data = data_;
  const String last = data.words.back();
  if (data.ends_with_separator || !index_.street_splitters || data.split_words.back() != last ||
      IsAllDigits(last) || last.size() < kShortest) {
    return;
  }
  StringArray words = data.split_words;
  for (size_t stem = kShortestTitle; stem + kShortestTitle <= last.size(); ++stem) {
    StringArray titles = FindWords(last.substr(stem), false, index_.street_splitters, 1);
    if (titles.empty()) continue;
    words.back().resize(stem);
    words.push_back(std::move(titles[0]));
    generator_.ApplyStreetTypeMapping(&words);
    break;
  }
  if (words == data.split_words) {
    // The last character may be the first one of a street title.
    const String stem = last.substr(0, last.size() - 1);
    if (FindWords(stem, true, index_.words, 1).empty()) return;
    words.back() = stem;
    words.push_back(last.substr(stem.size()));
  }
  LimitWords(&words);
  if (words != data.words && words != data.mapped_words && words != data.split_words) {
    data.split_last_word = std::move(words);
  }
}

void SuggestionSearch::CollectAliases() {
  constexpr size_t kUsualAliases = 10;
  SearchData& data = data_;
  const size_t most = index_.uses_ranks ? kNoLimit : kUsualAliases;
  const String text = JoinWords(data.words), &last = data.words.back();
  if (data.house_tokens.empty() || text.size() > 2) {
    AddAliasCandidates(text, most, true, &data.input_aliases);
  }
  if (data.input_aliases.empty() && index_.street_aliases) {
    for (size_t count = 1; count < data.words.size(); ++count) {
      AliasCandidates found;
      AddAliasCandidates(LastWords(data.words, count), kUsualAliases, true, &found);
      if (found.empty() && !data.last_word_aliases.empty()) break;
      if (!found.empty()) data.last_word_aliases = std::move(found);
    }
  }
  if (data.mapped_words.size() == 1 && !data.input_aliases.empty() &&
      data.mapped_words[0] == data.input_aliases[0].text) {
    data.input_aliases.erase(data.input_aliases.begin());
  }
  if (data.words.size() > 1 || last.size() > 1) {
    AddAliasCandidates(text, most, false, &data.input_aliases);
  }
  if (data.words.size() == 1 && (last.size() == 2 || last.size() == 3)) {
    String country = last;
    if (generator_.FindCountryByIso2(&country)) data.input_aliases.push_back({country, 1});
    AddStateCandidates(last, &data.input_aliases);
  }
  if (data.input_aliases.empty()) {
    AddStateCandidates(last, &data.last_word_aliases);
    if (last.size() > 1) AddAliasCandidates(last, kUsualAliases, false, &data.last_word_aliases);
    SortAliases(&data.last_word_aliases);
  }
  SortAliases(&data.input_aliases);
}

void SuggestionSearch::AddAliasCandidates(const String& text, size_t most, bool of_streets,
                                          AliasCandidates* candidates) const {
  const CHndl<CGGDictionaryI>& dictionary = of_streets ? index_.street_aliases : index_.aliases;
  const StringArray found = FindWords(text, false, dictionary, kNoId);
  if (found.empty() || (!of_streets && found[0] == text)) return;
  const auto count = static_cast<uint32_t>(SplitWordsCJK(text, kSeparators).size());
  const CIndexGenerator::Tables& tables = generator_.tables();
  AliasCandidates aliases;
  for (const String& alias : found) {
    StringArray words = SplitWordsCJK(alias, kSeparators);
    if (of_streets) {
      generator_.ReplaceWordSequences(kMostCountryWords, tables.country_names, &words);
    } else {
      generator_.ApplyStreetTypeMapping(&words);
      generator_.ReplaceWordSequences(kMostStreetWords, tables.street_prefixes, &words);
    }
    String mapped = JoinWords(words);
    if (mapped != text) aliases.push_back({std::move(mapped), count});
  }
  SortAliases(&aliases);
  if (aliases.size() > most) aliases.resize(most);
  candidates->insert(candidates->end(), aliases.begin(), aliases.end());
}

std::vector<StringArray> SuggestionSearch::GetStateWords(const String& word) const {
  std::vector<StringArray> lists;
  StringArray names;
  if (!generator_.FindState(word, &names)) return lists;
  const CIndexGenerator::Tables& tables = generator_.tables();
  for (const String& name : names) {
    StringArray words = SplitWordsCJK(name, kSeparators);
    generator_.ReplaceWordSequences(kMostStreetWords, tables.street_prefixes, &words);
    generator_.ReplaceWordSequences(kMostCountryWords, tables.country_names, &words);
    lists.push_back(std::move(words));
  }
  return lists;
}

void SuggestionSearch::AddStateCandidates(const String& word, AliasCandidates* candidates) const {
  for (const StringArray& words : GetStateWords(word)) {
    candidates->push_back({JoinWords(words), 1});
  }
}

StringArray SuggestionSearch::FindWords(const String& text, bool is_complete,
                                        const CHndl<CGGDictionaryI>& dictionary,
                                        uint32_t most) const {
  StringArray words;
  std::vector<CGGSDHit> hits;
  if (!dictionary ||
      !dictionary->SearchIdsDefault(text.c_str(), is_complete, index_.strategy, most, &hits)) {
    return words;
  }
  for (const CGGSDHit& hit : hits) {
    String word;
    if (dictionary->CopyWord(hit.id, &word)) words.push_back(std::move(word));
  }
  return words;
}

uint32_t SuggestionSearch::FindWord(const CHndl<CGGDictionaryI>& dictionary,
                                    const String& text) const {
  std::vector<CGGSDHit> hits;
  if (!dictionary || text.empty() ||
      !dictionary->SearchIdsDefault(text.c_str(), true, index_.strategy, 1, &hits)) {
    return kNoId;
  }
  return hits.empty() ? kNoId : hits[0].id;
}

}  // namespace Vrel
