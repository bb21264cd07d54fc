/*
 * Keeps a few blocks of a scratch file in memory and moves them in and out on demand. Look-ups and
 * appends both go through Get, which gives up the block unused for longest once Store has written
 * its changes. count_ decides how much of a block is real, so lowering it is enough to drop
 * records.
 */
#include "storage/sort/tmp_file_array.h"

#include <algorithm>

namespace Vrel {

void CTmpFileBlocks::Create(std::u16string_view path, uint32_t record_size, uint32_t shift,
                            uint32_t cached_blocks) {
  constexpr uint64_t kMaxBlock = 1 << 30;  // what a file reads at once
  Close();
  if (record_size == 0) throw CNotSupportedException();
  // At least three blocks: Get may evict neither last_ nor found_, so a third must be free to
  // take.
  const uint64_t count = std::max(cached_blocks, 2u) + 1;
  record_size_ = record_size;
  for (shift_ = std::min(shift, 30u);; --shift_) {
    if (shift_ < 1) throw std::bad_alloc();
    if (GetBlockSize() <= kMaxBlock && (memory_ = TakePages(count * GetBlockSize()))) break;
  }
  if (!file_.CreateScratch(path)) throw CFileException(LastError(), path);
  blocks_.resize(count);
  for (uint64_t i = 0; i < count; ++i) blocks_[i].data = memory_.get() + i * GetBlockSize();
}

void CTmpFileBlocks::Close() {
  file_.Abort();
  count_ = 0;
  Forget();
  blocks_.clear();
  memory_.reset();
}

void CTmpFileBlocks::Truncate(uint64_t count) {
  if (count >= count_) return;
  count_ = count;
  // The next Add then finds no room and reopens the block in which count_ now ends.
  last_ = nullptr;
  next_ = next_end_ = nullptr;
}

void CTmpFileBlocks::Flush() {
  for (Block& block : blocks_) Store(block);
  Forget();
}

void CTmpFileBlocks::Forget() {
  for (Block& block : blocks_) block.index = kNoBlock;
  // none_ has the index kNoBlock, so the next Find goes through FindBlock.
  found_ = &none_;
  last_ = nullptr;
  next_ = next_end_ = nullptr;
}

void CTmpFileBlocks::OpenLastBlock() {
  last_ = nullptr;  // so that Get may reuse its memory
  next_ = next_end_ = nullptr;
  Block& block = Get(count_ >> shift_);
  block.is_changed = true;
  last_ = &block;
  next_ = block.data + (count_ & Mask()) * record_size_;
  next_end_ = block.data + GetBlockSize();
}

void CTmpFileBlocks::FindBlock(uint64_t index) {
  if (index >= count_) throw CNotSupportedException();
  found_ = &Get(index >> shift_);
}

CTmpFileBlocks::Block& CTmpFileBlocks::Get(uint64_t index) {
  Block* chosen = nullptr;
  for (Block& block : blocks_) {
    if (block.index == index) {
      block.last_use = ++uses_;
      return block;
    }
    if (&block == last_ || &block == found_) continue;
    if (!chosen || block.last_use < chosen->last_use) chosen = &block;
  }
  if (!chosen) throw CFileException(kErrorNotOpen);
  Store(*chosen);
  // If the read throws, the half-filled memory must not pass for the old block.
  chosen->index = kNoBlock;
  if (const uint32_t size = GetUsedSize(index)) {
    file_.Seek(index * GetBlockSize());
    if (file_.Read(chosen->data, size) != size) throw CNotSupportedException();
  }
  chosen->index = index;
  chosen->last_use = ++uses_;
  return *chosen;
}

void CTmpFileBlocks::Store(Block& block) {
  if (!block.is_changed) return;
  if (const uint32_t size = GetUsedSize(block.index)) {
    file_.Seek(block.index * GetBlockSize());
    file_.Write(block.data, size);
  }
  block.is_changed = false;
}

// With shift_ 2 and 10 records, block 2 starts at record 8 and holds two, block 3 none; for such a
// block Get reads and Store writes nothing.
uint32_t CTmpFileBlocks::GetUsedSize(uint64_t index) const {
  const uint64_t first = index << shift_;
  return first < count_ ? static_cast<uint32_t>(std::min(count_ - first, Mask() + 1) * record_size_)
                        : 0;
}

}  // namespace Vrel
