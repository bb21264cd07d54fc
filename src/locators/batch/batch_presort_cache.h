// Reads the rows of a batch in blocks and sorts each by some of its address fields, so that
// addresses which follow each other need the same part of the index.
//
//   "BatchPresortInputs"      the locator's inputs to sort by: one name or a list
//   "BatchPresortCacheSize"   rows of a block, 50000 when it is not set
//
// Blocks are sorted up and down in turn: the last rows of one lie near the first ones of the next.
#ifndef LOCATORS_BATCH_BATCH_PRESORT_CACHE_H_
#define LOCATORS_BATCH_BATCH_PRESORT_CACHE_H_

#include <utility>
#include <vector>

#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"

namespace Vrel {

// A cursor that is not asked again after its end or a failure: it repeats that answer, with what
// was said about it.
class BatchInput {
 public:
  void Open(ComPtr<ICursor> cursor) {
    cursor_ = std::move(cursor);
    ended_ = S_OK;
    row_count_ = 0;
    error_.Reset();
  }
  ICursor* cursor() const { return cursor_.Get(); }
  // E_PENDING: there will be more, ask again.
  HRESULT Next(IRow** out);
  int32_t row_count() const { return row_count_; }  // up to now

 private:
  ComPtr<ICursor> cursor_;
  HRESULT ended_ = S_OK;
  ComPtr<IErrorInfo> error_;
  int32_t row_count_ = 0;
};

class BatchPresortCache {
 public:
  // The places of the inputs to sort by among the locator's address fields; none when it does not
  // ask for it. A failure when its settings cannot be read or name an input that it does not have.
  HRESULT Configure(IUnknown* locator, std::vector<int32_t>* inputs);
  // The columns of those inputs, -1 for one that the rows do not have.
  void SetKeyColumns(std::vector<int32_t> columns) { key_columns_ = std::move(columns); }

  // As BatchInput::Next. Rows that were read before a failure come first. `number` becomes that of
  // the row in the input, from 1 on.
  HRESULT NextRow(BatchInput& input, IRow** out, int32_t* number);

 private:
  HRESULT ReadBlock(BatchInput& input);
  void SortBlock();

  std::vector<int32_t> key_columns_;
  size_t block_size_ = 50000;
  std::vector<std::pair<ComPtr<IRow>, int32_t>> block_;  // with their numbers
  size_t next_ = 0;                                      // in the block
  bool ascending_ = true;                                // the next one
};

}  // namespace Vrel

#endif  // LOCATORS_BATCH_BATCH_PRESORT_CACHE_H_
