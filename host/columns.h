// Finds columns by their names as a person would: "House No" and "HOUSE_NO" are the column
// "house_no", and so is the beginning of a longer name that a Shapefile has cut to ten letters.
//
//   for (const String& column : ColumnsLike(table.Get(), {u"house_no", u"house_number"})) …
//
//   KnownNames known;
//   known.Add(u"city", {u"town", u"post_town"});
//   known.Find(u"Post Town")->meaning             // "city"
#ifndef HOST_COLUMNS_H_
#define HOST_COLUMNS_H_

#include <algorithm>
#include <map>
#include <optional>

#include "library.h"

namespace Host {

// The letters and digits of a name in upper case, so that "House No" equals "HOUSE_NO" and "House #".
String Folded(std::u16string_view name);
// Whether a word of a name begins there, as "City" does in "BillingCity" and in "billing-city".
bool BeginsWord(std::u16string_view name, size_t at);

class KnownNames {
 public:
  struct Name {
    String meaning;
    size_t rank;  // less for one that was added earlier
    bool is_cut;
  };
  void Add(const String& meaning, const StringArray& names);  // a name keeps its first meaning
  // What a column is called from this letter on.
  std::optional<Name> Find(std::u16string_view column, size_t at = 0) const;

 private:
  std::map<String, std::pair<String, size_t>> names_;  // folded, with their meanings and ranks
};

// In the order of the table. Cut names count only when there is no whole one.
StringArray ColumnsLike(ITable* table, const StringArray& names);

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
