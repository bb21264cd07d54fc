// Reads the names of columns as a person would: "House No" and "HOUSE_NO" are the column "house_no", and so is the
// beginning of a longer name that a Shapefile has cut to ten letters. "Billing Town" is somebody's town.
//
//   KnownNames known;
//   known.AddShared();
//   known.Read(u"Billing Town")     // {{kCity}, "BILLING"}
#ifndef HOST_COLUMN_NAMES_H_
#define HOST_COLUMN_NAMES_H_

#include <map>

#include "library.h"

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

// Locators give several names to a part of an address, such as Zip and Postal: the first of them, or the given one.
String PlainName(const String& field);
bool MeanTheSame(const String& field, const String& other);

// In capitals, without accents, blanks and signs, and with usual words in full: the same for "HSE_NUM" and "House #".
String Folded(std::u16string_view name);

struct NameReading {
  StringArray kinds = {};      // none for an unknown name, several for "City State Zip"
  String owner = {};           // "BILLING"; empty for "City"
  size_t rank = String::npos;  // less for a more usual name

  bool Is(const String& kind) const { return kinds == StringArray{kind}; }  // and nothing else
};

class KnownNames {
 public:
  struct Name {
    String meaning;
    size_t rank;    // less for one that was added earlier
    size_t length;  // of the whole name
  };
  void Add(const String& meaning, const StringArray& names);  // a name keeps its first meaning
  void AddShared();                                           // the lists of the installed styles

  // By the longest known name at its end ("Street Number" is no number of a "STREET"), else at its beginning, as in
  // "City (Billing)" and "Ville de livraison".
  NameReading Read(const String& name) const;
  const Name* FindWhole(const String& name) const;  // null for an unknown one

 private:
  const Name* Find(const String& folded, bool may_be_cut = false) const;

  std::map<String, Name> names_;  // folded
};

}  // namespace Host

#endif  // HOST_COLUMN_NAMES_H_
