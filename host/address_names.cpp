/*
 * Reads from a column's name which parts of an address it holds and whose address that is.
 * AddSharedNames fills the list of known names, and ReadName looks there for the whole name first,
 * then for endings, then for beginnings. What is left of the name becomes the owner.
 */
#include "address_names.h"

#include <algorithm>

#include "spellings.h"

namespace Host {

void AddSharedNames(KnownNames* known) {
  // Without these, "cross_street" would be read by its ending, as the street of a "cross".
  known->Add(kOther, {u"id", u"objectid", u"fid", u"key", u"cross_street", u"cross_street_1",
                      u"cross_street_2", u"intersection_street_1", u"intersection_street_2",
                      u"estate", u"capacity", u"ethnicity",  // no state and no cities
                      u"first_name", u"last_name"});         // no "STNAME"
  known->Add(kAnyName, NamesOfColumns(kAnyName));
  for (const String& kind : {kCounter, kDirection, kLines[0], kLines[1]}) {
    known->Add(kind, NamesOfColumns(kind));
  }
  for (const auto& [kind, part] : {std::pair(kStreet, u"address"),
                                   {kCity, u"city"},
                                   {kState, u"state"},
                                   {kZip, u"zip"},
                                   {kCountry, u"country"},
                                   {kStreet, u"name"}}) {
    known->Add(kind, NamesOfColumns(part));
  }
  for (const String& kind : kOfStreet) known->Add(kind, NamesOfColumns(kind));
}

bool IsPlace(const String& kind) {
  return kind == kCity || kind == kState || kind == kZip || kind == kCountry;
}

NameReading ReadName(const KnownNames& known, const String& name) {
  constexpr size_t kLeast = 3;  // letters: "ST" ends many words
  StringArray parts = WordsIn(name);
  if (const auto whole = known.FindWhole(name)) {
    return {whole->meanings, {}, whole->rank};
  }
  // Within one word each letter may begin a part, as in "CITYGL" and "BILLINGCITY".
  const bool is_word = parts.size() == 1;
  if (is_word) {
    const String word = parts[0];
    parts.clear();
    for (const char16_t letter : word) parts.emplace_back(1, letter);
  }
  const auto find = [&](size_t from, size_t to) {
    const String part = Folded(parts, from, to);
    // Single letters are joined here, so short names would turn up inside unrelated words.
    if (is_word && part.size() < kLeast) return std::optional<KnownNames::Name>();
    return known.Find(is_word ? Folded(WordsIn(part)) : part,
                      !is_word && to == parts.size() && MayBeCut(name));
  };
  NameReading reading;
  size_t end = parts.size();
  // Starts with the longest ending, then moves `end` to where the found part begins and searches
  // again. "City State Zip" gives Zip, then State, then City; each goes in front, which keeps the
  // name's order, and no owner is left.
  for (size_t at = 0; at < end;) {  // "City State Zip" has three
    const auto found = find(at++, end);
    const bool is_place = found && IsPlace(found->meanings[0]);
    // After a first kind only places are added, so a street's name before "City" stays in the
    // owner.
    if (!found || (!reading.kinds.empty() && !is_place)) continue;
    // "Zip/Postal Code" has one kind.
    if (reading.kinds != found->meanings) {
      reading.kinds.insert(reading.kinds.begin(), found->meanings.begin(), found->meanings.end());
    }
    reading.rank = found->rank;
    end = at - 1;
    if (!is_place) break;
    at = 0;
  }
  // Tries the longest beginning first. A kind that is no place needs the closing bracket: "Street
  // (Billing)" is a street of "BILLING", but "Street Billing" stays unknown.
  for (size_t to = parts.size(); reading.kinds.empty() && to > 1;) {
    const auto found = find(0, --to);
    if (found && (IsPlace(found->meanings[0]) || name.ends_with(u')'))) {
      return {found->meanings, Folded(parts, to), found->rank};
    }
  }
  if (!reading.kinds.empty()) reading.owner = Folded(parts, 0, end);
  return reading;
}

}  // namespace Host
