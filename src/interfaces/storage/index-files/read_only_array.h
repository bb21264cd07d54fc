// A long numbered sequence of values, read by index: decoded from a component block by block, read
// in place from a mapped file, or simply held in memory. T is uint32_t, uint64_t or String.
#ifndef INTERFACES_STORAGE_INDEX_FILES_READ_ONLY_ARRAY_H_
#define INTERFACES_STORAGE_INDEX_FILES_READ_ONLY_ARRAY_H_

#include <cstddef>
#include <cstdint>
#include <span>

#include "interfaces/module/core/counting.h"

namespace Vrel {

namespace QBIndex {

template <class T>
struct CReadOnlyArrayI {
  virtual uint64_t GetCount() = 0;
  virtual T GetAt(uint64_t index) = 0;  // throws CNotSupportedException from GetCount() on
  // `count` neighbouring values. Whoever reads more than one or two of them saves most of the time.
  virtual void GetRange(uint64_t first, size_t count, T* out) = 0;
  // The values at many places as numbers, as IRecordBatch gives them; false for an array that only
  // reads them one by one.
  virtual bool GetNumbers(std::span<const uint32_t> /*indexes*/, int32_t* /*out*/) { return false; }
  // Announces a read of this value. Whoever needs one from each of several arrays then waits for
  // memory only once. An index beyond the count does no harm.
  virtual void Prefetch(uint64_t /*index*/) {}
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CReadOnlyArrayI() = default;
};

}  // namespace QBIndex

}  // namespace Vrel

#endif  // INTERFACES_STORAGE_INDEX_FILES_READ_ONLY_ARRAY_H_
