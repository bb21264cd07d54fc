// The columns of a table, and the house numbers in them.
#ifndef HOST_COLUMNS_H_
#define HOST_COLUMNS_H_

#include <algorithm>

#include "library.h"

namespace Host {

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
