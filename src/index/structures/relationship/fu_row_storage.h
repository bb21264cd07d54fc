// The rows of a mapped index, one for each record, and each of their columns as a value storage.
//
//   auto rows = MakeEngineObject<CFURowStorage>(stream, stream->Tell(), count, columns);
//   CHndl<QBIndex::CReadOnlyArrayI<String>> names = MakeEngineObject<RowColumn<String>>(rows, 3);
//   String name = names->GetAt(record);
//
// Nothing is decoded before it is asked for. Any number of threads may read.
//
//   uint64 start of each row, in bytes from that of the component
//   rows    columns one after the other, as bits from the lowest of each byte on
//     number    as many bits as its column has; a double as the number with its bits
//     text      16 bits: number of units; 16 bits for each unit
#ifndef INDEX_STRUCTURES_RELATIONSHIP_FU_ROW_STORAGE_H_
#define INDEX_STRUCTURES_RELATIONSHIP_FU_ROW_STORAGE_H_

#include <concepts>
#include <cstdint>
#include <utility>
#include <vector>

#include "index/structures/relationship/gg_reverse_relationship.h"
#include "interfaces/storage/index-files/read_only_array.h"
#include "storage/index-files/mm_file.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

class CFURowStorage final : public EngineObject<> {
 public:
  // A text may begin where the column before it ends, which lies elsewhere in each row.
  static constexpr uint32_t kFollows = 0xFFFFFFFF;
  struct Column {
    uint32_t type;       // a FieldType
    uint32_t first_bit;  // in the row, or kFollows
    uint32_t bits;       // of the number, or of each unit
  };

  // Throws CException for columns that no row can have, and when the component ends before that
  // many rows.
  CFURowStorage(const CHndl<IStreamAdapter>& stream, uint64_t start, uint32_t row_count,
                std::vector<Column> columns);

  uint64_t GetRowCount() const { return rows_.GetCount(); }
  // Throw CException for a row beyond the count, and where the component ends before the value.
  template <std::unsigned_integral T>
  void Read(uint64_t row, uint32_t column, T* out) const {
    *out = static_cast<T>(ReadNumber(row, columns_[column]));
  }
  void Read(uint64_t row, uint32_t column, String* out) const;

 private:
  uint64_t ReadNumber(uint64_t row, const Column& column) const;
  uint64_t ReadBits(uint64_t start, uint64_t first_bit, uint32_t bits) const {
    return stream_->ReadNumberAt(start + first_bit / 8, first_bit % 8, bits);
  }
  uint64_t GetStart(uint64_t row) const;  // in bytes

  CHndl<CMMFStream> stream_;
  StreamArray<uint64_t> rows_;
  std::vector<Column> columns_;
};

// T is uint32_t, uint64_t or String, as the column's type asks.
template <class T>
class RowColumn final : public EngineObject<QBIndex::CReadOnlyArrayI<T>> {
 public:
  RowColumn(CHndl<CFURowStorage> rows, uint32_t column) : rows_(std::move(rows)), column_(column) {}

  uint64_t GetCount() override { return rows_->GetRowCount(); }
  T GetAt(uint64_t row) override {
    T value;
    rows_->Read(row, column_, &value);
    return value;
  }
  void GetRange(uint64_t first, size_t count, T* out) override {
    for (size_t i = 0; i < count; ++i) rows_->Read(first + i, column_, out + i);
  }

 private:
  const CHndl<CFURowStorage> rows_;
  const uint32_t column_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_FU_ROW_STORAGE_H_
