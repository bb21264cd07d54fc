// Finds columns by their names as a person would: "House No" and "HOUSE_NO" are the column
// "house_no", and so is the beginning of a longer name that a Shapefile has cut to ten letters.
//
//   KnownNames known;
//   known.Add(u"city", {u"town", u"post_town"});
//   known.Find(Folded(WordsIn(u"Post Town")))->meanings            // "city"
#ifndef HOST_COLUMNS_H_
#define HOST_COLUMNS_H_

#include <algorithm>
#include <map>
#include <optional>

#include "library.h"

namespace Host {

// In capitals, and in full: "House No", "HSE_NUM" and "House #" are HOUSE and NUMBER.
StringArray WordsIn(std::u16string_view name);
// Some of the words as one.
String Folded(const StringArray& words, size_t from = 0, size_t to = String::npos);
// As a Shapefile does.
inline bool MayBeCut(std::u16string_view name) { return name.size() == 10; }

class KnownNames {
 public:
  struct Name {
    StringArray meanings;
    size_t rank;  // less for one that was added earlier
    bool is_cut = false;
  };
  void Add(const String& meaning, const StringArray& names);  // a name keeps its first meaning
  // Of columns that are called just so. Such a name comes before the others, and may mean several things.
  void AddWhole(const String& meaning, const StringArray& names);
  std::optional<Name> Find(const String& folded, bool may_be_cut = false) const;
  std::optional<Name> FindWhole(const String& column) const;

 private:
  using Names = std::map<String, Name>;  // folded
  static std::optional<Name> FindIn(const Names& names, const String& folded, bool may_be_cut);

  Names parts_, whole_;
};

// Locators give several names to a part of an address, such as Zip and Postal: the first of them, or the given one.
String PlainName(const String& field);
bool MeanTheSame(const String& field, const String& other);

// The names of all columns but the shape and the identifier; as a text for messages.
StringArray ColumnsOf(ITable* table);
std::string ListColumns(ITable* table);

// What a spreadsheet has made of a house number: "2-Dec", "12/2/2024", "1.35E+04".
bool IsSpoiltNumber(std::u16string_view text);
// Whether a text may be a house number of reference data, such as "12A", "12-14", "12 1/2" or "N6W23001",
// and neither that nor "#REF!". Requests forgive more.
bool IsHouseNumber(std::u16string_view text);

// Cells of a table that have something in common, with the first one as an example.
struct CellsAlike {
  int64_t rows = 0;
  String first, column;
  // Counts a row in which the condition holds for a cell.
  template <class Condition>
  void Add(const StringArray& columns, const StringArray& texts, Condition condition) {
    const auto found = std::find_if(texts.begin(), texts.end(), condition);
    if (found == texts.end() || ++rows > 1) return;
    first = *found;
    column = columns[found - texts.begin()];
  }
};
// What to do about house numbers that are none.
std::string TellOddNumbers(const CellsAlike& numbers);

// Whether a text is such as "12A Elm St", and not "5th Ave".
bool HasNumberAndStreet(std::u16string_view text);

}  // namespace Host

#endif  // HOST_COLUMNS_H_
