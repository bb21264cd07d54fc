// A component that any number of threads read a few bytes at a time, here and there. The pages that
// were used last stay in memory: a megabyte, however large the component is.
//
//   const auto pages = MakeEngineObject<ComponentPages>(stream);
//   ComponentReader in(pages->OpenAt(offset));           // for one thread
//   std::vector<uint32_t> ids;
//   in.ReadList(in.Read<uint32_t>(), &ids);
#ifndef STORAGE_INDEX_FILES_COMPONENT_PAGES_H_
#define STORAGE_INDEX_FILES_COMPONENT_PAGES_H_

#include <cstdint>
#include <vector>

#include "storage/index-files/block_cache.h"
#include "storage/index-files/block_memory.h"
#include "storage/streams/component_stream.h"

namespace Vrel {

struct ComponentPage {
  struct View {
    View(const void* data, uint8_t) : bytes(static_cast<const uint8_t*>(data)) {}
    const uint8_t* bytes;
  };
  uint64_t GetMemory() const { return words.capacity() * sizeof(uint32_t); }
  const void* GetData() const { return words.data(); }
  uint8_t GetDataShift() const { return 0; }

  std::vector<uint32_t, BlockAllocator<uint32_t>> words;
};

class ComponentPages final : public EngineObject<>, private BlockCache<ComponentPage> {
 public:
  explicit ComponentPages(CHndl<IStreamAdapter> stream);

  uint64_t GetSize() const { return size_; }  // in bytes
  // Throws CArchiveException beyond the end.
  void Copy(uint64_t offset, uint32_t bytes, void* out);
  CHndl<IStreamAdapter> OpenAt(uint64_t offset);

 private:
  void Load(uint32_t number, ComponentPage* page) const;

  const CHndl<IStreamAdapter> stream_;
  const uint64_t size_;
};

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_COMPONENT_PAGES_H_
