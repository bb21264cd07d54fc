// What the loaded components of an index have in common: a name, figures for the memory manager,
// and a careful way to read their file.
//
//   class CGGRelationship final : public Component<CGGRelationshipI> {
//    public:
//     void Load(const CHndl<IStreamAdapter>& stream) {
//       ComponentReader in(stream);
//       in.Read<uint32_t>();                                    // version
//       fields_ = in.ReadList<uint32_t>(in.Read<uint32_t>());
//       values_ = this->OpenValues<uint32_t>(stream, in.Tell());
//     }
//     uint32_t GetIdCount(uint32_t key) override { return values_->GetAt(values_->GetAt(1 + key)); }
//     …
//     CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> values_;
//   };
//
// One class so reads a component whether it is compressed or mapped. Members throw CException for
// what they cannot read, so that a failure is never taken for "there is none". The figures are the sum of the
// fixed part and of the caches of the storages that it opened; without any it is not trimmable. ComponentPages do not
// count: they keep to their megabyte, where a share of the budget could be the whole component.
#ifndef INDEX_STRUCTURES_COMPONENT_H_
#define INDEX_STRUCTURES_COMPONENT_H_

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "interfaces/storage/index-files/read_only_array.h"
#include "interfaces/storage/streams/stream_adapter.h"
#include "platform/core/lock.h"
#include "platform/core/text.h"
#include "platform/system/errors.h"
#include "storage/index-files/fast_storage.h"
#include "storage/index-files/fc_comp_storage.h"
#include "storage/streams/component_stream.h"

namespace Vrel {

// ---- Reading a component's file ----------------------------------------------------------------

// Headers and lists, from the stream's position on. Throws CException where the file ends too
// early; a damaged count takes no memory.
class ComponentReader {
 public:
  explicit ComponentReader(CHndl<IStreamAdapter> stream) : stream_(std::move(stream)) {
    if (!stream_) throw CNotSupportedException();
  }

  uint64_t Tell() const { return stream_->Tell(); }  // in bytes from the component's start
  uint64_t GetSize() const { return stream_->GetSize(); }
  void Seek(uint64_t position);  // throws beyond the end

  // A number of 2, 4 or 8 bytes.
  template <class T>
  T Read();
  template <class T>
  std::vector<T> ReadList(uint64_t count);
  template <class T>
  void ReadList(uint64_t count, std::vector<T>* list);  // which keeps its memory
  String ReadText(uint64_t units);

  // Throws unless `count` items of `size` bytes can follow: before memory is taken for them.
  void CheckRoom(uint64_t count, uint64_t size) const {
    const uint64_t position = Tell(), end = stream_->GetSize();
    if (position > end || count > (end - position) / size) throw CArchiveException();
  }

 private:
  void ReadInto(void* out, uint64_t bytes);

  CHndl<IStreamAdapter> stream_;
};

// ---- The component itself ----------------------------------------------------------------------

// The caches of a component's storages as one.
class ValueCaches {
 public:
  void Add(CHndl<BlockCacheI> cache) { caches_.push_back(std::move(cache)); }
  bool IsEmpty() const { return caches_.empty(); }

  uint64_t GetMemoryWanted() const;
  uint64_t GetMemoryUsed() const;
  uint64_t GetMemoryLimit() const;
  // Each keeps what it has; the rest is divided by what each still wants. When there is too little
  // for that, all lose the same share.
  void SetMemoryLimit(uint64_t bytes) const;
  void AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) const;

 private:
  uint64_t Sum(uint64_t (BlockCacheI::*figure)() const) const;

  std::vector<CHndl<BlockCacheI>> caches_;
};

// The values that begin at byte `position`: a compressed storage, or those up to the end of a
// mapped component. Of decoded blocks `most_blocks` stay in memory until a limit is set. T is
// uint32_t, uint64_t or, compressed only, String. Throws CException when there are none.
template <class T>
CHndl<QBIndex::CReadOnlyArrayI<T>> OpenComponentValues(const CHndl<IStreamAdapter>& stream,
                                                       uint64_t position,
                                                       ValueCaches* caches = nullptr,
                                                       uint32_t most_blocks = 1000);

// Interface begins with the slots of CGGMemoryConsumerI. Loaded by one thread, then read by many.
template <class... Interfaces>
class Component : public EngineObject<Interfaces...> {
 public:
  bool IsTrimmable() override { return !caches_.IsEmpty(); }
  uint64_t GetMemoryWanted() override { return fixed_memory_ + caches_.GetMemoryWanted(); }
  uint64_t GetMemoryUsed() override { return fixed_memory_ + caches_.GetMemoryUsed(); }
  uint64_t GetMemoryLimit() override { return fixed_memory_ + caches_.GetMemoryLimit(); }
  void SetMemoryLimit(uint64_t bytes) override {
    const uint64_t fixed = fixed_memory_;
    caches_.SetMemoryLimit(bytes - std::min(bytes, fixed));
  }
  void AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) override {
    caches_.AttachMemoryManager(consumer, manager);
  }
  void SetName(const char16_t* name) override { name_ = ViewOf(name); }
  const char16_t* GetName() override { return name_.c_str(); }

 protected:
  // As OpenComponentValues; the cache then counts as the component's.
  template <class T>
  CHndl<QBIndex::CReadOnlyArrayI<T>> OpenValues(const CHndl<IStreamAdapter>& stream,
                                                uint64_t position, uint32_t most_blocks = 1000) {
    return OpenComponentValues<T>(stream, position, &caches_, most_blocks);
  }

  std::atomic<uint64_t> fixed_memory_{0};  // bytes beside the caches
  ValueCaches caches_;

 private:
  String name_;
};

// ---- Implementation ----------------------------------------------------------------------------

template <class T>
T ComponentReader::Read() {
  static_assert(std::is_arithmetic_v<T>);
  T value;
  stream_->ReadBytes(sizeof(value), &value);
  return value;
}
template <class T>
std::vector<T> ComponentReader::ReadList(uint64_t count) {
  std::vector<T> list;
  ReadList(count, &list);
  return list;
}

template <class T>
void ComponentReader::ReadList(uint64_t count, std::vector<T>* list) {
  static_assert(std::is_arithmetic_v<T>);
  CheckRoom(count, sizeof(T));
  list->resize(count);
  ReadInto(list->data(), count * sizeof(T));
}

template <class T>
CHndl<QBIndex::CReadOnlyArrayI<T>> OpenComponentValues(const CHndl<IStreamAdapter>& stream,
                                                       uint64_t position, ValueCaches* caches,
                                                       uint32_t most_blocks) {
  if (!stream) throw CNotSupportedException();
  if (stream->IsMapped()) {
    if constexpr (std::is_arithmetic_v<T>) {
      ComponentReader(stream).Seek(position);
      return MakeEngineObject<CFUCompStorage<T>>(stream,
                                                 (stream->GetSize() - position) / sizeof(T));
    } else {
      throw CNotSupportedException();
    }
  }
  auto storage = MakeEngineObject<CFCCompStorage<T>>(GetBitStream(stream), position, most_blocks);
  if (caches) caches->Add(storage);
  return storage;
}

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_COMPONENT_H_
