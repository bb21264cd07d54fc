// The values of one field in record order, kept in a temporary file while an index is built.
//
//   values->BeginRead();
//   for (const char16_t* value = nullptr; values->Next(&value);) …
//
// False means the end; a failure throws. A text stays until the next call.
#ifndef INTERFACES_INDEX_STRUCTURES_BUILDCACHE_RLE_STRING_STORAGE_H_
#define INTERFACES_INDEX_STRUCTURES_BUILDCACHE_RLE_STRING_STORAGE_H_

#include <cstdint>

#include "interfaces/module/core/counting.h"

namespace Vrel {

struct CRLEStringStorageI {
  struct Stats {
    uint32_t shortest = 0;  // length of a value
    uint32_t longest = 0;
    uint32_t all_numbers = 0;  // 1: every value is a plain number
  };
  virtual void BeginRead() = 0;  // back to the first value; ends writing
  virtual bool Next(const char16_t** value) = 0;
  virtual bool NextRunValue(const char16_t** value) = 0;  // the next run's, without its repeats
  virtual uint32_t GetCount() = 0;                        // values
  virtual uint32_t GetStoredCount() = 0;                  // calls of NextRunValue until the end
  virtual bool GetStats(Stats* out) = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CRLEStringStorageI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_BUILDCACHE_RLE_STRING_STORAGE_H_
