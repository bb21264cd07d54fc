// The columns of a table, and what they hold.
#ifndef HOST_COLUMNS_H_
#define HOST_COLUMNS_H_

#include <algorithm>
#include <functional>
#include <vector>

#include "library.h"

namespace Host {

// So begins the name of each column with answers that "table" makes: none of the customer's own gives way to it,
// whatever a locator calls its answers, and other programs keep it.
inline const String kAnswer = u"vrel_";

// The names of all columns but the shape, the identifier and answers; as a text for messages.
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

inline bool HasDigit(const StringArray& texts) { return std::ranges::any_of(texts[0], IsDigit); }

// Some rows from all over a table, by which its columns are known. They are read once, and that takes a moment
// however large the table is.
//
//   const TableSample sample(table.Get());
//   if (sample.HoldsMostly({u"Nr"}, [](const StringArray& texts) { return IsHouseNumber(texts[0]); })) …
class TableSample {
 public:
  using Condition = std::function<bool(const StringArray& texts)>;

  explicit TableSample(const ComPtr<ITable>& table);

  // Whether a condition holds for more than this share of the first hundred rows that have a value in each of the
  // columns.
  bool HoldsMostly(const StringArray& columns, const Condition& condition,
                   double share = 0.5) const;
  bool HoldsNumbersAndStreets(const String& column) const;  // as "12 Elm St"
  bool HoldsManyNames(
      const String& column) const;  // at the ends of its texts, as "12 Elm" has, and not "3 boxes"
  bool IsEmpty(const String& column) const;  // in all rows of the table, if there are any

 private:
  const ComPtr<ITable> table_;
  StringArray columns_;
  std::vector<StringArray> rows_;  // in any order; without pictures, and long texts are cut
};

}  // namespace Host

#endif  // HOST_COLUMNS_H_
