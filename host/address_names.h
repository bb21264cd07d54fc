// What the name of a column says: which part of an address it holds, and whose address that is.
//
//   KnownNames known;
//   AddSharedNames(&known);
//   ReadName(known, u"Billing Town")     // {{kCity}, "BILLING"}
#ifndef HOST_ADDRESS_NAMES_H_
#define HOST_ADDRESS_NAMES_H_

#include "columns.h"

namespace Host {

// A field of requests, or what the styles' shared lists call a part of the address. Others are none.
inline const String kStreet = u"Street", kCity = u"City", kState = u"State", kZip = u"Zip",
                    kCountry = u"Country", kNumber = u"number", kCounter = u"counter",
                    kType = u"suffix_type", kDirection = u"direction", kOther = u"other",
                    kAnyName = u"customer";  // of a street as well
inline const StringArray kLines = {u"line_2", u"line_3"};
inline const StringArray kOfStreet = {
    kNumber, u"number_suffix", u"prefix_dir", u"prefix_type", kStreet, kType, u"suffix_dir"};
bool IsPlace(const String& kind);  // of those that tell where a street lies

struct NameReading {
  StringArray kinds = {};      // none for an unknown name, several for "City State Zip"
  String owner = {};           // "BILLING"; empty for "City"
  size_t rank = String::npos;  // less for a more usual name

  bool Is(const String& kind) const { return kinds == StringArray{kind}; }  // and nothing else
};

void AddSharedNames(KnownNames* known);
// By the longest known name at its end ("Street Number" is no number of a "STREET"), else at its beginning, as in
// "City (Billing)" and "Ville de livraison".
NameReading ReadName(const KnownNames& known, const String& name);

}  // namespace Host

#endif  // HOST_ADDRESS_NAMES_H_
