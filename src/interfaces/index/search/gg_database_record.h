// One record: a row of a search result, or of the data source of a build.
#ifndef INTERFACES_INDEX_SEARCH_GG_DATABASE_RECORD_H_
#define INTERFACES_INDEX_SEARCH_GG_DATABASE_RECORD_H_

#include <cstdint>

#include "interfaces/module/core/counting.h"

namespace Vrel {

struct IPrimitiveShape;

struct CGGDatabaseRecordI {
  virtual uint32_t GetRecordId() = 0;
  // "" for a field that is not stored. The text stays until the record's next call.
  virtual bool GetFieldValue(uint32_t field, const char16_t** out) = 0;
  virtual bool GetShape(IPrimitiveShape** out) = 0;
  // As IDatabaseRecord::GetFieldKeys.
  virtual bool GetFieldKeys(const uint32_t* fields, uint32_t count, uint32_t* out) {
    (void)fields, (void)count, (void)out;
    return false;
  }
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGDatabaseRecordI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_GG_DATABASE_RECORD_H_
