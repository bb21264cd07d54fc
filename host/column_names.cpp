#include "column_names.h"

#include <algorithm>

#include "platform/core/plain_text.h"
#include "spellings.h"

namespace Host {

namespace {

// As a Shapefile does.
bool MayBeCut(std::u16string_view name) { return name.size() == 10; }

// The words of a text that consists of known ones alone, such as "STRNUM", in full; none for all others. At the end of a
// name "ST" may be a state.
StringArray KnownWords(std::u16string_view text, bool is_end) {
  static const std::vector<StringArray> kWords = {{u"NUMBER", u"NUM", u"NO", u"NBR", u"NR", u"#"},
                                                  {u"STREET", u"STR", u"ST"},
                                                  {u"ROAD", u"RD"},
                                                  {u"ADDRESS", u"ADDR", u"ADD", u"ADR"},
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

// In capitals, and in full: "House No", "HSE_NUM" and "House #" are HOUSE and NUMBER.
StringArray WordsIn(std::u16string_view name) {
  name = name.substr(0, 100);  // what somebody has sent may have millions of letters
  StringArray words;
  for (size_t at = 0, end; at < name.size(); at = end) {
    String word;
    for (end = at; end < name.size() && (end == at || !BeginsWord(name, end)); ++end) {
      if (IsAlnum(name[end]) || name[end] == u'#') word += ToUpper(WithoutAccent(name[end]));
    }
    if (word.empty()) continue;
    StringArray known = KnownWords(word, end == name.size());
    const bool may_count_all = word.size() == name.size() && known == StringArray{u"NUMBER"};
    if (known.empty() || may_count_all) known = {word};  // "No" alone is no "Number"
    words.insert(words.end(), known.begin(), known.end());
  }
  return words;
}

// Those in between as one.
String Joint(const StringArray& words, size_t from = 0, size_t to = String::npos) {
  String joint;
  for (size_t i = from; i < std::min(to, words.size()); ++i) joint += words[i];
  return joint;
}

}  // namespace

String Folded(std::u16string_view name) { return Joint(WordsIn(name)); }

bool IsPlace(const String& kind) {
  return kind == kCity || kind == kState || kind == kZip || kind == kCountry;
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

void KnownNames::Add(const String& meaning, const StringArray& names) {
  for (const String& name : names) {
    const String folded = Folded(name);
    names_.try_emplace(folded, Name{meaning, names_.size(), folded.size()});
  }
}

const KnownNames::Name* KnownNames::Find(const String& folded, bool may_be_cut) const {
  constexpr size_t kLeast = 4;
  const auto known = names_.lower_bound(folded);
  const bool is_like = known != names_.end() && known->first.starts_with(folded) &&
                       (known->first == folded || (may_be_cut && folded.size() >= kLeast));
  return is_like ? &known->second : nullptr;
}

const KnownNames::Name* KnownNames::FindWhole(const String& name) const {
  String bare;  // as the lists have "lfromadd"
  for (const char16_t unit : name) {
    if (IsAlnum(unit) || unit == u'#') bare += ToLower(unit);
  }
  const Name* const found = Find(Folded(name), MayBeCut(name));
  return found ? found : Find(Folded(bare), MayBeCut(name));
}

void KnownNames::AddShared() {
  Add(kOther, {u"id", u"objectid", u"fid", u"key", u"cross_street", u"cross_street_1",
               u"cross_street_2", u"intersection_street_1", u"intersection_street_2", u"estate",
               u"capacity", u"ethnicity",      // no state and no cities
               u"first_name", u"last_name"});  // no "STNAME"
  Add(kAnyName, NamesOfColumns(kAnyName));
  for (const String& kind : {kCounter, kDirection, kLines[0], kLines[1]}) {
    Add(kind, NamesOfColumns(kind));
  }
  for (const auto& [kind, part] : {std::pair(kStreet, u"address"),
                                   {kCity, u"city"},
                                   {kState, u"state"},
                                   {kZip, u"zip"},
                                   {kCountry, u"country"},
                                   {kStreet, u"name"}}) {
    Add(kind, NamesOfColumns(part));
  }
  for (const String& kind : kOfStreet) Add(kind, NamesOfColumns(kind));
}

NameReading KnownNames::Read(const String& name) const {
  constexpr size_t kLeast = 3;  // letters: "ST" ends many words
  StringArray parts = WordsIn(name);
  if (const auto whole = FindWhole(name)) return {{whole->meaning}, {}, whole->rank};
  // Within one word each letter may begin a part, as in "CITYGL" and "BILLINGCITY".
  const bool is_word = parts.size() == 1;
  if (is_word) {
    const String word = parts[0];
    parts.clear();
    for (const char16_t letter : word) parts.emplace_back(1, letter);
  }
  const auto find = [&](size_t from, size_t to) -> const Name* {
    const String part = Joint(parts, from, to);
    if (!is_word) return Find(part, to == parts.size() && MayBeCut(name));
    return part.size() < kLeast ? nullptr : Find(Folded(part));
  };
  NameReading reading;
  size_t end = parts.size();
  for (size_t at = 0; at < end;) {  // "City State Zip" has three
    const auto found = find(at++, end);
    if (!found || (!reading.kinds.empty() && !IsPlace(found->meaning))) continue;
    // "Zip/Postal Code" has one kind.
    if (!reading.Is(found->meaning)) reading.kinds.insert(reading.kinds.begin(), found->meaning);
    reading.rank = found->rank;
    end = at - 1;
    if (!IsPlace(found->meaning)) break;
    at = 0;
  }
  for (size_t to = parts.size(); reading.kinds.empty() && to > 1;) {
    const auto found = find(0, --to);
    if (found && (IsPlace(found->meaning) || name.ends_with(u')'))) {
      return {{found->meaning}, Joint(parts, to), found->rank};
    }
  }
  if (!reading.kinds.empty()) reading.owner = Joint(parts, 0, end);
  return reading;
}

}  // namespace Host
