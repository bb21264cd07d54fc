// Finds the rows of a table by the values of some of its fields, one after the other, for answers
// that go into rows which are there already.
//
//   RowsByKey rows(table, {{u"Number"}});
//   if (HRESULT hr = rows.Find({number}, cursor.Out(), row.Out()); Failed(hr)) return hr;
//   row->SetValue(…);
//   cursor->UpdateRow(row.Get());
//
// A table without an index for these fields is read as a whole for each row. When that takes long,
// the identifiers of all rows are read once and kept by a hash of their keys, 16 bytes for each.
#ifndef LOCATORS_BATCH_ROWS_BY_KEY_H_
#define LOCATORS_BATCH_ROWS_BY_KEY_H_

#include <chrono>
#include <utility>
#include <vector>

#include "platform/core/values.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"

namespace Vrel {

class RowsByKey {
 public:
  RowsByKey() = default;  // without a table nothing may be looked for
  RowsByKey(ComPtr<ITable> table, StringArray fields);

  // The first row with this key, a value for each field, and the cursor that can update it. Where
  // there is none, or a value is missing, it is E_FAIL with a sentence. One thread at a time.
  HRESULT Find(const std::vector<Variant>& key, ICursor** cursor, IRow** row);

 private:
  HRESULT Open(const String& condition, ICursor** cursor, IRow** row) const;
  void ReadKeys();

  ComPtr<ITable> table_;
  StringArray fields_;
  StringArray sql_names_;         // of the fields, in a condition
  String identifier_, sql_name_;  // empty for a table without identifiers
  std::chrono::steady_clock::duration spent_{0};
  uint32_t searches_ = 0;  // that have taken this time
  bool has_keys_ = false;
  std::vector<std::pair<size_t, int64_t>> keys_;  // hashes and identifiers, in order
};

}  // namespace Vrel

#endif  // LOCATORS_BATCH_ROWS_BY_KEY_H_
