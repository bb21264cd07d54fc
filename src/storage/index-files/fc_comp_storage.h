// A compressed value storage, read by index. Its blocks are decoded when a value of theirs is asked
// for, and those used last stay in memory.
//
//   auto ids = MakeEngineObject<CFCCompStorage<uint32_t>>(stream, stream->Tell(), 1000);
//   uint32_t id = ids->GetAt(i);
//   ids->GetRange(first, list.size(), list.data());    // one call for neighbours
//
// Any number of threads may read, also from several storages of one stream: nobody waits for a
// block that another one decodes.
//
// A component that keeps its values so is a memory consumer, and answers as its storage does:
//
//   uint64_t GetMemoryUsed() override { return ids_->GetMemoryUsed(); }
//
// CCompStorageWriter writes it.
#ifndef STORAGE_INDEX_FILES_FC_COMP_STORAGE_H_
#define STORAGE_INDEX_FILES_FC_COMP_STORAGE_H_

#include <cstddef>
#include <cstdint>

#include "interfaces/storage/index-files/read_only_array.h"
#include "storage/index-files/block_cache.h"
#include "storage/index-files/value_blocks.h"

namespace Vrel {

// T is uint32_t, uint64_t or String.
template <class T>
class CFCCompStorage final : public EngineObject<QBIndex::CReadOnlyArrayI<T>>,
                             public BlockCache<ValueBlock<T>> {
 public:
  // The storage that begins at byte `start`; throws CException when there is none. It keeps
  // `most_blocks` decoded blocks, at least one, until a memory limit is set.
  CFCCompStorage(CHndl<CCompFileStream> stream, uint64_t start, uint32_t most_blocks);

  uint64_t GetCount() override { return blocks_.GetCount(); }
  T GetAt(uint64_t index) override;
  // Texts keep their memory when they are overwritten.
  void GetRange(uint64_t first, size_t count, T* out) override;
  bool GetNumbers(std::span<const uint32_t> indexes, int32_t* out) override;
  void Prefetch(uint64_t index) override;

 private:
  // Calls use(view) for a block, which is decoded if it is not cached.
  template <class Use>
  void UseBlock(uint32_t block, Use&& use);

  const ValueBlocks<T> blocks_;
};

extern template class CFCCompStorage<uint32_t>;
extern template class CFCCompStorage<uint64_t>;
extern template class CFCCompStorage<String>;

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_FC_COMP_STORAGE_H_
