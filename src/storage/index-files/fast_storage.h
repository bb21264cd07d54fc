// Value storages that need no decoding: CFastStorage holds all values in memory, CFUCompStorage
// finds them in a mapped component.
//
//   auto counts = MakeEngineObject<CFastStorage<uint32_t>>(std::move(vector));
//   auto ids = MakeEngineObject<CFastStorage<uint32_t>>(bit_stream, start);  // compressed there
//   auto words = MakeEngineObject<CFUCompStorage<uint32_t>>(mapped_stream, count);
//
// Any number of threads may read them, without a lock.
#ifndef STORAGE_INDEX_FILES_FAST_STORAGE_H_
#define STORAGE_INDEX_FILES_FAST_STORAGE_H_

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "interfaces/storage/index-files/read_only_array.h"
#include "storage/index-files/value_blocks.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

template <class T>
class PlainStorage : public EngineObject<QBIndex::CReadOnlyArrayI<T>> {
 public:
  uint64_t GetCount() final { return values_.GetCount(); }
  T GetAt(uint64_t index) final { return values_[index]; }
  void GetRange(uint64_t first, size_t count, T* out) final { values_.CopyTo(out, first, count); }

 protected:
  StreamArray<T> values_;
};

template <class T>
class CFastStorage final : public PlainStorage<T> {
 public:
  explicit CFastStorage(std::vector<T> values) {
    this->values_ = StreamArray<T>(std::move(values));
  }
  // The whole of the compressed storage that begins at byte `start`. Throws as ValueBlocks.
  CFastStorage(CHndl<CCompFileStream> stream, uint64_t start)
      : CFastStorage(ValueBlocks<T>(std::move(stream), start).DecodeAll()) {}
};

template <class T>
class CFUCompStorage final : public PlainStorage<T> {
 public:
  // The next `count` values. Throws CNotSupportedException when the component holds fewer.
  CFUCompStorage(const CHndl<IStreamAdapter>& stream, uint64_t count) {
    const uint64_t position = stream->Tell();
    this->values_.Attach(stream, count, position);
  }
};

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_FAST_STORAGE_H_
