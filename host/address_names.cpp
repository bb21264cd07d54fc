#include "address_names.h"

#include <algorithm>

#include "spellings.h"

namespace Host {

void AddSharedNames(KnownNames* known) {
  known->Add(kOther, {u"id", u"objectid", u"fid", u"key", u"cross_street", u"cross_street_1",
                      u"cross_street_2", u"intersection_street_1", u"intersection_street_2"});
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

String WithGroupInFront(const String& name) {
  const size_t open = name.rfind(u'(');
  return name.ends_with(u')') && open != name.npos ? name.substr(open) + name.substr(0, open)
                                                   : name;
}

NameReading ReadName(const KnownNames& known, const String& name) {
  const auto is_place = [](const NameReading& reading) {
    const StringArray places = {kCity, kState, kZip, kCountry};
    return !reading.kinds.empty() && std::ranges::count(places, reading.kinds[0]) > 0;
  };
  for (size_t at = 0; at < name.size(); ++at) {
    const auto end = BeginsWord(name, at) ? known.Find(name, at) : std::nullopt;
    if (!end || (at > 0 && end->meaning == kCounter)) continue;  // "Customer No" counts no houses
    const NameReading reading = {{end->meaning}, Folded(name.substr(0, at)), end->rank};
    NameReading before = is_place(reading) ? ReadName(known, name.substr(0, at)) : NameReading();
    if (!is_place(before)) return reading;
    // "Zip/Postal Code" has one kind.
    if (std::ranges::count(before.kinds, end->meaning) == 0) before.kinds.push_back(end->meaning);
    return before;
  }
  return {};
}

}  // namespace Host
