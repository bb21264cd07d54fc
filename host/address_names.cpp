#include "address_names.h"

#include <algorithm>

#include "spellings.h"

namespace Host {

void AddSharedNames(KnownNames* known) {
  known->Add(kOther, {u"id", u"objectid", u"fid", u"key", u"cross_street", u"cross_street_1",
                      u"cross_street_2", u"intersection_street_1", u"intersection_street_2",
                      u"estate", u"capacity", u"ethnicity"});  // no state and no cities
  for (const String& kind : {kCustomer, kCounter, kLines[0], kLines[1]}) {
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
  constexpr size_t kLeast = 3;  // letters within a word: "St" ends many
  size_t words = 0;
  for (size_t i = 0; i < name.size(); ++i) words += BeginsWord(name, i);
  const auto may_part = [&](size_t at, size_t size, const KnownNames::Name& part) {
    return BeginsWord(name, at) ||
           (words == 1 && size >= kLeast && !part.is_cut && IsPlace(part.meaning));
  };
  for (size_t at = 0; at < name.size(); ++at) {
    const auto end = known.Find(name, at);
    if (!end || !may_part(at, name.size() - at, *end)) continue;
    const NameReading reading = {{end->meaning}, Folded(name.substr(0, at)), end->rank};
    NameReading before =
        IsPlace(end->meaning) ? ReadName(known, name.substr(0, at)) : NameReading();
    if (before.kinds.empty() || !IsPlace(before.kinds[0])) return reading;
    // "Zip/Postal Code" has one kind.
    if (std::ranges::count(before.kinds, end->meaning) == 0) before.kinds.push_back(end->meaning);
    return before;
  }
  for (size_t at = name.size(); at-- > 1;) {
    const auto begin = known.Find(name.substr(0, at));
    if (!begin || !may_part(at, at, *begin)) continue;
    const bool is_short = Folded(name.substr(0, at)).size() < kLeast;  // as in "ST_SUFFIX"
    if ((IsPlace(begin->meaning) && !is_short) || name.ends_with(u')')) {
      return {{begin->meaning}, Folded(name.substr(at)), begin->rank};
    }
  }
  return {};
}

}  // namespace Host
