#include "columns.h"

#include <algorithm>

namespace Host {

namespace {

// The words of a text that consists of known ones alone, such as "STRNUM", in full; none for all others. At the end of a
// name "ST" may be a state.
StringArray KnownWords(std::u16string_view text, bool is_end) {
  static const std::vector<StringArray> kWords = {{u"NUMBER", u"NUM", u"NO", u"NBR", u"NR", u"#"},
                                                  {u"STREET", u"STR", u"ST"},
                                                  {u"ROAD", u"RD"},
                                                  {u"ADDRESS", u"ADDR", u"ADR"},
                                                  {u"HOUSE", u"HSE"},
                                                  {u"BUILDING", u"BLDG"},
                                                  {u"CIVIC"},
                                                  {u"LOCATION", u"LOC"},
                                                  {u"NAME", u"NAM", u"NM"},
                                                  {u"TYPE", u"TYP"},
                                                  {u"SUFFIX", u"SFX", u"SUF"},
                                                  {u"DIRECTION", u"DIR"},
                                                  {u"TOWN", u"TWN"}};
  if (is_end && text == u"ST") return {u"ST"};
  for (const StringArray& ways : kWords) {
    for (const String& way : ways) {
      if (!text.starts_with(way)) continue;
      StringArray words = KnownWords(text.substr(way.size()), is_end);
      if (words.empty() && text != way) continue;
      words.insert(words.begin(), ways[0]);
      return words;
    }
  }
  return {};
}

// As "City" does in "BillingCity" and in "billing-city".
bool BeginsWord(std::u16string_view name, size_t at) {
  const auto is_of_word = [](char16_t unit) { return IsAlnum(unit) || unit == u'#'; };
  const auto is_capital = [](char16_t unit) { return IsAlpha(unit) && ToUpper(unit) == unit; };
  if (!is_of_word(name[at]) || at == 0 || !IsAlnum(name[at - 1])) return is_of_word(name[at]);
  return IsDigit(name[at]) != IsDigit(name[at - 1]) ||
         (is_capital(name[at]) && !is_capital(name[at - 1]));
}

}  // namespace

StringArray WordsIn(std::u16string_view name) {
  StringArray words;
  for (size_t at = 0, end; at < name.size(); at = end) {
    String word;
    for (end = at; end < name.size() && (end == at || !BeginsWord(name, end)); ++end) {
      if (IsAlnum(name[end]) || name[end] == u'#') word += ToUpper(name[end]);
    }
    if (word.empty()) continue;
    StringArray known = KnownWords(word, end == name.size());
    const bool may_count_all = word.size() == name.size() && known == StringArray{u"NUMBER"};
    if (known.empty() || may_count_all) known = {word};  // "No" alone is no "Number"
    words.insert(words.end(), known.begin(), known.end());
  }
  return words;
}

String Folded(const StringArray& words, size_t from, size_t to) {
  String folded;
  for (size_t i = from; i < std::min(to, words.size()); ++i) folded += words[i];
  return folded;
}

void KnownNames::Add(const String& meaning, const StringArray& names) {
  for (const String& name : names) {
    parts_.try_emplace(Folded(WordsIn(name)), Name{{meaning}, parts_.size() + whole_.size()});
  }
}

void KnownNames::AddWhole(const String& meaning, const StringArray& names) {
  for (const String& name : names) {
    Name& known = whole_.try_emplace(Folded(WordsIn(name)), Name{{}, whole_.size()}).first->second;
    if (!IsIn(known.meanings, meaning)) known.meanings.push_back(meaning);
  }
}

std::optional<KnownNames::Name> KnownNames::FindIn(const Names& names, const String& folded,
                                                   bool may_be_cut) {
  constexpr size_t kLeast = 4;
  const auto known = names.lower_bound(folded);
  if (known == names.end() || !known->first.starts_with(folded)) return {};
  Name name = known->second;
  name.is_cut = known->first != folded;
  if (name.is_cut && (!may_be_cut || folded.size() < kLeast)) return {};
  return name;
}

std::optional<KnownNames::Name> KnownNames::Find(const String& folded, bool may_be_cut) const {
  return FindIn(parts_, folded, may_be_cut);
}

std::optional<KnownNames::Name> KnownNames::FindWhole(const String& column) const {
  String small = column;
  MakeLower(&small);  // as most lists have "fromaddr_l"
  for (const Names* names : {&whole_, &parts_}) {
    for (const String& name : {column, small}) {
      if (auto found = FindIn(*names, Folded(WordsIn(name)), MayBeCut(column))) return found;
    }
  }
  return {};
}

StringArray ColumnsOf(ITable* table) {
  StringArray columns;
  ForEachField(table, [&](IField*, const String& name, int32_t type) {
    if (type != kFieldGeometry && type != kFieldIdentifier) columns.push_back(name);
  });
  return columns;
}

String PlainName(const String& field) {
  static const std::vector<StringArray> kMeanings = {{u"Street", u"Address"},
                                                     {u"City"},
                                                     {u"State", u"Region"},
                                                     {u"Zip", u"Postal", u"Zone"},
                                                     {u"Country", u"CountryCode"}};
  for (const StringArray& names : kMeanings) {
    if (IsIn(names, field)) return names[0];
  }
  return field;
}

bool MeanTheSame(const String& field, const String& other) {
  return CompareNoCase(PlainName(field), PlainName(other)) == 0;
}

std::string ListColumns(ITable* table) { return Joined(ColumnsOf(table)); }

bool IsSpoiltNumber(std::u16string_view text) {
  for (const std::u16string_view month : {u"Jan", u"Feb", u"Mar", u"Apr", u"May", u"Jun", u"Jul",
                                          u"Aug", u"Sep", u"Oct", u"Nov", u"Dec"}) {
    const size_t at = text.find(month), end = at + month.size();
    if (at != text.npos && (at == 0 || !IsAlnum(text[at - 1])) &&
        (end == text.size() || !IsAlnum(text[end]))) {
      return true;
    }
  }
  return std::ranges::count(text, u'/') > 1 || text.find(u"E+") != text.npos;
}

bool IsHouseNumber(std::u16string_view text) {
  constexpr std::u16string_view kNever = u",;:&+=*_!()'\"";
  constexpr std::u16string_view kNotInside =
      u".\u00A0\u202F";  // as in "1.234"; "12 Apt. 3" has one
  for (size_t i = 1; i + 1 < text.size(); ++i) {
    if (kNotInside.find(text[i]) != kNotInside.npos && IsDigit(text[i - 1]) &&
        IsDigit(text[i + 1])) {
      return false;
    }
  }
  return std::ranges::any_of(text, IsDigit) && text.find_first_of(kNever) == text.npos &&
         !IsSpoiltNumber(text);
}

std::string TellOddNumbers(const CellsAlike& numbers) {
  return "In " + Counted(numbers.rows, "row", "rows") +
         " the house number cannot be used, such as \"" + Excerpt(ToUtf8(numbers.first)) +
         "\" in the column " + Excerpt(ToUtf8(numbers.column)) +
         ": no such row will be found by it. Where a spreadsheet has changed the numbers, format "
         "their column as text and fill it again.";
}

bool HasNumberAndStreet(std::u16string_view text) {
  const size_t end = text.find_first_not_of(u"0123456789");
  return end > 0 && end != text.npos && text.find(u' ', end) <= end + 1 &&
         std::ranges::any_of(text, IsAlpha) &&             // "802 555 0143" is a telephone
         !(IsDigit(text.back()) && IsSpoiltNumber(text));  // "12 May 2024"
}

}  // namespace Host
