// Writes the values that an index keeps of each record, as the component from which
// CGGReverseRelationship reads them.
//
//   using Type = CGGReverseRelationship::FieldType;
//   CRevRelColumnsWriter values(*stream, {2, 5}, {Type::kKeyId, Type::kText}, record_count, 1024,
//                               wide);
//   for (…) {
//     values.Add<uint32_t>(0, key);
//     values.Add<String>(1, text);
//   }
//   values.Finish();
//
//   uint32 version                     0x00010000
//   uint32 F, the number of columns
//   uint32 field that each holds
//   uint32 number of records
//   uint32 F
//   uint32 type of each column         a FieldType, no doubles
//   uint32 start of each column, in bytes
//   a value storage for each column    with one value for each record; their blocks lie mixed
#ifndef INDEX_WRITERS_REV_REL_COLUMNS_WRITER_H_
#define INDEX_WRITERS_REV_REL_COLUMNS_WRITER_H_

#include <cstdint>
#include <utility>
#include <variant>
#include <vector>

#include "index/structures/relationship/gg_reverse_relationship.h"
#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

class CRevRelColumnsWriter {
 public:
  using Type = CGGReverseRelationship::FieldType;

  // Writes to the start of the stream, which outlives the writer. Throws CNotSupportedException for
  // a column of doubles.
  CRevRelColumnsWriter(CCompFileStream& stream, const std::vector<uint32_t>& fields,
                       const std::vector<Type>& types, uint32_t record_count,
                       uint32_t values_per_block, bool wide);

  // T is uint32_t, uint64_t or String, as the column's type asks.
  template <class T>
  void Add(uint32_t column, T value) {
    std::get<QBIndex::CCompStorageWriter<T>>(columns_[column]).Add(std::move(value));
  }
  void Finish();

 private:
  using Column =
      std::variant<QBIndex::CCompStorageWriter<uint32_t>, QBIndex::CCompStorageWriter<uint64_t>,
                   QBIndex::CCompStorageWriter<String>>;
  std::vector<Column> columns_;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_REV_REL_COLUMNS_WRITER_H_
