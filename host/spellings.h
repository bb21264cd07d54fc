// Names and words as people write them, from the lists of the installed styles.
//
//   kCountryNames.WaysToWrite(u"US")    // US, United States, USA, U.S.A …
#ifndef HOST_SPELLINGS_H_
#define HOST_SPELLINGS_H_

#include <vector>

#include "library.h"

namespace Host {

class Spellings {
 public:
  // A file of the styles, and the XPath of the groups of spellings in it, which are read when they are needed. There are
  // none where no styles are installed.
  Spellings(const char16_t* file, const char16_t* groups) : file_(file), xpath_(groups) {}

  // Also with a stop at its end, as "Rd." and "N.Y." have.
  bool Knows(const String& name) const {
    return WaysToWrite(name.substr(0, name.find_last_not_of(u'.') + 1)).size() > 1;
  }
  StringArray WaysToWrite(const String& name) const;   // the name itself among them
  StringArray AllBut(const StringArray& names) const;  // nor any other way to write these

 private:
  const std::vector<StringArray>& Groups() const;

  const char16_t *const file_, *const xpath_;
  mutable std::vector<StringArray> groups_;
};

inline const Spellings kCountryNames(u"countries.xml", u"countries/def"),
    kStateNames(u"street_words.xml",
                u"street_words/states/def"),  // of the United States and Canada
    kStreetTypes(u"street_words.xml", u"street_words/types/def"),
    kDirections(u"street_words.xml", u"street_words/directions/def");

// False where the styles are not installed: then tables are matched without these lists.
bool HasSharedLists();

// How tables call a part of an address, such as "city"; none without the lists.
StringArray NamesOfColumns(const String& part);
// The names of columns for an input of the installed styles, such as "City".
StringArray NamesOfInput(const String& name);

// As "104 St" and "5 Ave NW" are, which begin like "12 Elm St".
bool IsNumberedStreet(const String& text);

}  // namespace Host

#endif  // HOST_SPELLINGS_H_
