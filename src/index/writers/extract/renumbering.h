// Which ids of an index go into its extract, and their numbers there: those that stay keep their
// order and get the numbers from 0 on.
//
//   Renumbering keys(dictionary->GetWordCount());
//   for (…) keys.Keep(key);
//   keys.Finish();
//   keys[key]                                     // kNoId for one that does not stay
//
// Takes two bits for each id of the index. Ids beyond them throw CNotSupportedException.
#ifndef INDEX_WRITERS_EXTRACT_RENUMBERING_H_
#define INDEX_WRITERS_EXTRACT_RENUMBERING_H_

#include <bit>
#include <cstdint>
#include <vector>

#include "interfaces/index/structures/gg_search_result.h"
#include "platform/system/errors.h"

namespace Vrel {

class Renumbering {
 public:
  explicit Renumbering(uint32_t size = 0) : size_(size), blocks_((uint64_t{size} + 63) / 64) {}

  // In any order, also more than once.
  void Keep(uint32_t id) { blocks_[FindBlock(id)].kept |= Bit(id); }
  void Finish() {
    count_ = 0;
    for (Block& block : blocks_) {
      block.before = count_;
      count_ += static_cast<uint32_t>(std::popcount(block.kept));
    }
  }

  uint32_t GetSize() const { return size_; }    // of the index
  uint32_t GetCount() const { return count_; }  // of those that stay
  // kNoId stands for no id at all, and stays that.
  uint32_t operator[](uint32_t id) const {
    if (id == kNoId) return kNoId;
    const Block& block = blocks_[FindBlock(id)];
    if (!(block.kept & Bit(id))) return kNoId;
    return block.before + static_cast<uint32_t>(std::popcount(block.kept & (Bit(id) - 1)));
  }

 private:
  struct Block {  // of 64 ids
    uint64_t kept = 0;
    uint32_t before = 0;  // how many stay of all ids before
  };

  static uint64_t Bit(uint32_t id) { return uint64_t{1} << (id % 64); }
  size_t FindBlock(uint32_t id) const {
    if (id >= size_) throw CNotSupportedException();
    return id / 64;
  }

  uint32_t size_;
  uint32_t count_ = 0;
  std::vector<Block> blocks_;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_EXTRACT_RENUMBERING_H_
