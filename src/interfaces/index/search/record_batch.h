// The records of a search result by their ids, for whoever looks at many and wants few of them as
// rows. Results of the index have this interface beside ISearchResult.
//
//   const auto batch = records.As<IRecordBatch>();
//   std::vector<uint32_t> ids;
//   std::vector<int32_t> numbers;
//   while (batch->NextIds(1000, &ids) == S_OK) {
//     numbers.resize(ids.size());
//     if (batch->GetNumbers(ids, kHouse, numbers.data()) == S_OK) …
//     batch->GetRecord(ids[7], &row);
//   }
#ifndef INTERFACES_INDEX_SEARCH_RECORD_BATCH_H_
#define INTERFACES_INDEX_SEARCH_RECORD_BATCH_H_

#include <cstdint>
#include <span>
#include <vector>

#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "platform/com/com.h"

namespace Vrel {

struct IDatabaseRecord;
struct ShapeSummary;

struct IRecordBatch : IUnknown {
  static constexpr GUID kIid = Uuid("3E1C8F52-9A4D-4D0E-8B57-61C2F0A7D943");
  // The ids of the next records, at most so many, in place of ISearchResult::Next. S_FALSE, and
  // none, at the end.
  virtual HRESULT NextIds(uint32_t most, std::vector<uint32_t>* out) = 0;

  // The calls below take any record of the index, not only those of the result.

  virtual HRESULT GetRecord(uint32_t id, IDatabaseRecord** out) = 0;
  // With a filter, blocks of shapes that it does not want are not read, and theirs have no points.
  virtual HRESULT SummarizeShapes(std::span<const uint32_t> ids, std::vector<ShapeSummary>* out,
                                  const BoxFilter& wants = {}) = 0;
  // A field of each record as a number from 0 to 999,999,999. S_FALSE, and nothing, for a field
  // whose values cannot be read so at once.
  static constexpr int32_t kNoNumber = -1;  // a text that is more than the digits of a number
  static constexpr int32_t kEmpty = -2;     // an empty text
  virtual HRESULT GetNumbers(std::span<const uint32_t> ids, uint32_t field, int32_t* out) = 0;
  // As IDatabaseRecord::GetFieldKeys has them, of one field of each record.
  virtual HRESULT GetKeys(std::span<const uint32_t> ids, uint32_t field, uint32_t* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_RECORD_BATCH_H_
