// From a record to the stored values of its fields. "Field" is a position among the stored fields;
// GetDataFieldIndex gives the data field that it holds.
//
// Threads may share one: texts are copied into the caller's string. Members throw what they cannot
// read; false means that the field is of another type.
#ifndef INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_GG_REVERSE_RELATIONSHIP_H_
#define INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_GG_REVERSE_RELATIONSHIP_H_

#include <cstdint>
#include <span>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "interfaces/module/core/counting.h"
#include "platform/core/text.h"

namespace Vrel {

struct CGGReverseRelationshipI : CGGMemoryConsumerI {
  enum FieldType : uint32_t {
    kKeyId = 0,  // 32 bits: the word's id in the field's dictionary
    kUInt64 = 1,
    kText = 2,
    kDouble = 3,
  };
  // Numbers as "%u", "%I64u" and "%.17f".
  virtual bool GetValueText(uint32_t record, uint32_t field, String* out) = 0;
  virtual bool GetUInt64(uint32_t record, uint32_t field, uint64_t* out) = 0;  // kUInt64 only
  virtual bool GetUInt32(uint32_t record, uint32_t field, uint32_t* out) = 0;  // kKeyId only
  // The values of many records as IRecordBatch::GetNumbers gives them; only for kKeyId, which then
  // holds numbers, and kText.
  virtual bool GetNumbers(std::span<const uint32_t> records, uint32_t field, int32_t* out) = 0;
  // Tells that this value will be asked for soon.
  virtual void Prefetch(uint32_t /*record*/, uint32_t /*field*/) {}
  virtual uint32_t GetFieldCount() = 0;
  virtual uint32_t GetRecordCount() = 0;
  virtual uint32_t GetDataFieldIndex(uint32_t field) = 0;  // 0xFFFFFFFF beyond the count
  virtual uint32_t GetFieldType(uint32_t field) = 0;       // a FieldType
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGReverseRelationshipI() = default;
};

// Which of the fields holds the data field: 0xFFFFFFFF when none does.
inline uint32_t FindStoredField(CGGReverseRelationshipI& values, uint32_t data_field) {
  const uint32_t count = values.GetFieldCount();
  for (uint32_t field = 0; field < count; ++field) {
    if (values.GetDataFieldIndex(field) == data_field) return field;
  }
  return 0xFFFFFFFF;
}

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_GG_REVERSE_RELATIONSHIP_H_
