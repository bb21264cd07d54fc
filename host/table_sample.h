// Some rows from all over a table, by which its columns are known. They are read once, and that takes a moment
// however large the table is.
//
//   const TableSample sample(table.Get());
//   if (sample.HoldsMostly({u"Nr"}, [](const StringArray& texts) { return IsHouseNumber(texts[0]); })) …
#ifndef HOST_TABLE_SAMPLE_H_
#define HOST_TABLE_SAMPLE_H_

#include <algorithm>
#include <functional>
#include <vector>

#include "library.h"

namespace Host {

inline bool HasDigit(const StringArray& texts) { return std::ranges::any_of(texts[0], IsDigit); }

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

#endif  // HOST_TABLE_SAMPLE_H_
