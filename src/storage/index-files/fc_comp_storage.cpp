#include "storage/index-files/fc_comp_storage.h"

#include <algorithm>
#include <utility>

namespace Vrel {

template <class T>
CFCCompStorage<T>::CFCCompStorage(CHndl<CCompFileStream> stream, uint64_t start,
                                  uint32_t most_blocks)
    : blocks_(std::move(stream), start) {
  constexpr uint64_t kValue = std::is_same_v<T, String> ? 16 : sizeof(T);
  this->StartCache(blocks_.GetBlockCount(), sizeof(*this) + blocks_.GetMemory(), most_blocks,
                   kValue * std::min<uint64_t>(blocks_.GetBlockSize(), blocks_.GetCount()));
}

template <class T>
T CFCCompStorage<T>::GetAt(uint64_t index) {
  if (index >= GetCount()) throw CNotSupportedException();
  const auto [block, place] = blocks_.Find(index);
  T value;
  if (this->UseCached(block, [&, place = place](typename ValueBlock<T>::View values) {
        if constexpr (std::is_same_v<T, String>) {
          values.CopyTo(&value, place, 1);
        } else {
          value = values[place];
        }
      })) [[likely]]
    return value;
  T missed;  // apart, so that the other one stays in a register
  CopyMissed(block, place, 1, &missed);
  return missed;
}

template <class T>
void CFCCompStorage<T>::GetRange(uint64_t first, size_t count, T* out) {
  CopyRange(first, count, out);
}

template <class T>
bool CFCCompStorage<T>::GetNumbers(uint64_t first, size_t count, int32_t* out) {
  if constexpr (std::is_same_v<T, String>) CopyRange(first, count, out);
  return std::is_same_v<T, String>;
}

template <class T>
template <class Value>
void CFCCompStorage<T>::CopyRange(uint64_t first, size_t count, Value* out) {
  if (first > GetCount() || count > GetCount() - first) throw CNotSupportedException();
  while (count > 0) {
    const auto [block, place] = blocks_.Find(first);
    const size_t here = std::min<size_t>(count, blocks_.GetBlockSize() - place);
    if (!this->UseCached(block, [&, place = place](typename ValueBlock<T>::View values) {
          values.CopyTo(out, place, here);
        })) {
      CopyMissed(block, place, here, out);
    }
    first += here;
    out += here;
    count -= here;
  }
}

template <class T>
void CFCCompStorage<T>::Prefetch(uint64_t index) {
  if (index >= GetCount()) return;
  const auto [block, place] = blocks_.Find(index);
  this->PrefetchCached(block, place);
}

template <class T>
template <class Value>
void CFCCompStorage<T>::CopyMissed(uint32_t block, uint32_t place, size_t count, Value* out) {
  this->UseLoaded(
      block, [&](ValueBlock<T>& values) { blocks_.Decode(block, values); },
      [&](typename ValueBlock<T>::View values) { values.CopyTo(out, place, count); });
}

template class CFCCompStorage<uint32_t>;
template class CFCCompStorage<uint64_t>;
template class CFCCompStorage<String>;

}  // namespace Vrel
