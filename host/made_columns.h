// A table with further columns, whose texts are made of the others when a row is read: nothing is copied.
//
//   const ComPtr<ITable> both = WithMadeColumns(
//       table, {{.name = u"All", .from = {u"Nr", u"Street"},
//                .make = [](const StringArray& texts) { return texts[0] + u' ' + texts[1]; }}});
#ifndef HOST_MADE_COLUMNS_H_
#define HOST_MADE_COLUMNS_H_

#include <functional>
#include <vector>

#include "library.h"

namespace Host {

struct MadeColumn {
  String name;
  StringArray from;
  // Called once for each row, on one thread at a time.
  std::function<String(const StringArray& texts)> make;
};

// It can only be read.
ComPtr<ITable> WithMadeColumns(const ComPtr<ITable>& table, std::vector<MadeColumn> columns);

}  // namespace Host

#endif  // HOST_MADE_COLUMNS_H_
