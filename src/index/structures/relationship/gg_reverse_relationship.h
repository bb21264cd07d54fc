// The values that an index keeps of each record, to show those that a search found.
//
//   auto values = MakeEngineObject<CGGReverseRelationship>();
//   values->Load(stream);
//   uint32_t key;
//   if (!values->GetUInt32(record, field, &key)) …     // the field is of another type
//
// "Field" is a position among the stored fields; GetDataFieldIndex gives the data field that it
// holds. Threads may share one: texts are copied into the caller's string. Members throw what they
// cannot read.
//
// Compressed components (.rev):
//
//   uint32 version
//   uint32 F, the number of fields
//   uint32 data field that each holds
//   uint32 number of records
//   uint32 F
//   uint32 type of each field                           FieldType, no doubles
//   uint32 start of each field's values, in bytes
//   compressed storages of uint32, uint64 or texts, with one value for each record
//
// Mapped components (.urev):
//
//   uint32 1
//   uint32 number of records
//   uint32 F
//   for each field
//     uint32 type
//     uint32 first bit in the row, or 0xFFFFFFFF        (fu_row_storage.h)
//     uint32 bits of the number, or of each unit
//     uint32 field
//     uint32 data field that it holds
//     uint32 column, 0 to F - 1 as they stand in the row
//   rows
#ifndef INDEX_STRUCTURES_RELATIONSHIP_GG_REVERSE_RELATIONSHIP_H_
#define INDEX_STRUCTURES_RELATIONSHIP_GG_REVERSE_RELATIONSHIP_H_

#include <cstdint>
#include <span>
#include <variant>
#include <vector>

#include "index/structures/component.h"
#include "interfaces/index/structures/gg_search_result.h"

namespace Vrel {

class CGGReverseRelationship final : public Component<CGGMemoryConsumerI> {
 public:
  enum FieldType : uint32_t {
    kKeyId = 0,  // 32 bits: the word's id in the field's dictionary
    kUInt64 = 1,
    kText = 2,
    kDouble = 3,
  };

  void Load(const CHndl<IStreamAdapter>& stream);

  // Numbers as "%u", "%I64u" and "%.17f".
  bool GetValueText(uint32_t record, uint32_t field, String* out);
  bool GetUInt64(uint32_t record, uint32_t field, uint64_t* out);  // kUInt64 only
  bool GetUInt32(uint32_t record, uint32_t field, uint32_t* out);  // kKeyId only
  // The values of many records as IRecordBatch::GetNumbers gives them; only for kKeyId, which then
  // holds numbers, and kText.
  bool GetNumbers(std::span<const uint32_t> records, uint32_t field, int32_t* out);
  void Prefetch(uint32_t record, uint32_t field);  // tells that this value will be asked for soon
  uint32_t GetFieldCount() const { return static_cast<uint32_t>(fields_.size()); }
  uint32_t GetRecordCount() const { return record_count_; }
  uint32_t GetDataFieldIndex(uint32_t field) const;  // 0xFFFFFFFF beyond the count, as for the type
  uint32_t GetFieldType(uint32_t field) const;       // a FieldType
  // Which of the fields holds the data field: 0xFFFFFFFF when none does.
  uint32_t FindField(uint32_t data_field) const;

 private:
  template <class T>
  using Values = CHndl<QBIndex::CReadOnlyArrayI<T>>;
  struct Field {
    uint32_t type = kNoId;
    uint32_t data_field = kNoId;
    // Of all records; of doubles their bits.
    std::variant<Values<uint32_t>, Values<uint64_t>, Values<String>> values;
  };
  static constexpr uint32_t kMostBlocks = 2000;  // of each field, until there is a limit

  void LoadStorages(const CHndl<IStreamAdapter>& stream, ComponentReader& in);
  void LoadRows(const CHndl<IStreamAdapter>& stream, ComponentReader& in);
  // `open` gives the values for one of the type that it is called with.
  template <class Open>
  static Field OpenField(uint32_t type, uint32_t data_field, Open&& open);
  template <class T>
  QBIndex::CReadOnlyArrayI<T>& GetValues(uint32_t field) const {
    return *std::get<Values<T>>(fields_[field].values);
  }

  uint32_t record_count_ = 0;
  std::vector<Field> fields_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_GG_REVERSE_RELATIONSHIP_H_
