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
  GetRange(index, 1, &missed);
  return missed;
}

template <class T>
template <class Use>
void CFCCompStorage<T>::UseBlock(uint32_t block, Use&& use) {
  if (this->UseCached(block, use)) return;
  this->UseLoaded(
      block, [&](ValueBlock<T>& values) { blocks_.Decode(block, values); }, use);
}

template <class T>
void CFCCompStorage<T>::GetRange(uint64_t first, size_t count, T* out) {
  if (first > GetCount() || count > GetCount() - first) throw CNotSupportedException();
  while (count > 0) {
    const auto [block, place] = blocks_.Find(first);
    const size_t here = std::min<size_t>(count, blocks_.GetBlockSize() - place);
    UseBlock(block, [&, place = place](typename ValueBlock<T>::View values) {
      values.CopyTo(out, place, here);
    });
    first += here;
    out += here;
    count -= here;
  }
}

// The numbers at those indexes that come first and lie in a block with `count` values from `begin` on. Gives how many
// they are.
template <class View>
static size_t CopyNumbers(View values, uint32_t begin, uint32_t count,
                          std::span<const uint32_t> indexes, int32_t* out) {
  size_t i = 0;
  for (; i < indexes.size() && indexes[i] - begin < count; ++i)
    out[i] = values.GetNumber(indexes[i] - begin);
  return i;
}

template <class T>
bool CFCCompStorage<T>::GetNumbers(std::span<const uint32_t> indexes, int32_t* out) {
  // All at first, so that nobody waits for memory at each block. Neighbours mostly share a cache line.
  const bool is_run = !indexes.empty() && indexes.back() - indexes.front() + 1 == indexes.size();
  for (size_t i = 1; !is_run && i < indexes.size(); ++i) {
    if (indexes[i] == indexes[i - 1] + 1) continue;
    Prefetch(indexes[i - 1]);
    Prefetch(indexes[i]);
  }
  for (size_t i = 0; i < indexes.size();) {
    if (indexes[i] >= GetCount()) throw CNotSupportedException();
    const uint32_t block = blocks_.Find(indexes[i]).first;
    UseBlock(block, [&](const typename ValueBlock<T>::View values) {
      i += CopyNumbers(values, block * blocks_.GetBlockSize(), blocks_.GetValueCount(block),
                       indexes.subspan(i), out + i);
    });
  }
  return true;
}

template <class T>
void CFCCompStorage<T>::Prefetch(uint64_t index) {
  if (index >= GetCount()) return;
  const auto [block, place] = blocks_.Find(index);
  this->PrefetchCached(block, place);
}

template class CFCCompStorage<uint32_t>;
template class CFCCompStorage<uint64_t>;
template class CFCCompStorage<String>;

}  // namespace Vrel
