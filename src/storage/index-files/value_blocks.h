// The blocks of a compressed value storage, decoded one at a time: what its readers are made of.
//
//   ValueBlocks<uint32_t> blocks(stream, start);
//   ValueBlock<uint32_t> block;
//   blocks.Decode(i / blocks.GetBlockSize(), block);
//   const ValueBlock<uint32_t>::View values(block.GetData(), block.GetDataShift());
//   uint32_t value = values[i % blocks.GetBlockSize()];
//
// The layout is told in comp_storage_writer.h.
#ifndef STORAGE_INDEX_FILES_VALUE_BLOCKS_H_
#define STORAGE_INDEX_FILES_VALUE_BLOCKS_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>
#include <vector>

#include "interfaces/index/search/record_batch.h"
#include "storage/index-files/block_memory.h"
#include "storage/streams/comp_file_stream.h"

namespace Vrel {

// Numbers stand side by side in as few bytes as the largest one takes: mostly half of the memory,
// and what a search does is mostly waiting for memory.
template <class T>
class ValueBlock {
 public:
  class View {
   public:
    View(const void* data, uint8_t shift)
        : data_(static_cast<const uint8_t*>(data)), shift_(shift) {}
    T operator[](uint32_t i) const {
      T number;
      std::memcpy(&number, data_ + (size_t{i} << shift_), sizeof(T));
      return number & ~T{0} >> (8 * sizeof(T) - (8 << shift_));
    }
    void CopyTo(T* out, uint32_t first, size_t count) const;
    int32_t GetNumber(uint32_t i) const {  // as IRecordBatch has it
      constexpr T kMost = 999'999'999;
      const T number = (*this)[i];
      return number > kMost ? IRecordBatch::kNoNumber : static_cast<int32_t>(number);
    }

   private:
    const uint8_t* data_;
    uint8_t shift_;
  };

  void Assign(const std::vector<T>& values);
  uint64_t GetMemory() const { return bytes_.capacity(); }  // in bytes
  const void* GetData() const { return bytes_.data(); }
  uint8_t GetDataShift() const { return shift_; }

 private:
  // Padded, so that a whole T can be read at each value.
  std::vector<uint8_t, BlockAllocator<uint8_t>> bytes_;
  uint8_t shift_ = 0;  // 1 << shift_ bytes each
};

// A text as IRecordBatch gives it where numbers are wanted. One with zeros in front is none: other texts
// mean the same.
int32_t ToPlainNumber(std::u16string_view text);

// Texts stand in one, each with its place. Where all are plain numbers, as those of most houses, or
// empty, they stand as numbers: in a fifth of the memory, and ready for who compares them.
template <>
class ValueBlock<String> {
 public:
  class View {
   public:
    View(const void* data, uint8_t)
        : block_(*static_cast<const ValueBlock*>(data)),
          has_texts_(!block_.starts_.empty()),
          numbers_(block_.numbers_.GetData(), block_.numbers_.GetDataShift()) {}
    void CopyTo(String* out, uint32_t first, size_t count) const;
    int32_t GetNumber(uint32_t i) const {
      if (has_texts_) return ToPlainNumber(block_.GetText(i));
      const uint32_t number = numbers_[i];
      return number == 0 ? IRecordBatch::kEmpty : static_cast<int32_t>(number - 1);
    }

   private:
    const ValueBlock& block_;
    const bool has_texts_;
    const ValueBlock<uint32_t>::View numbers_;  // without texts
  };

  // The text holds `count` of them, with a line feed or a zero unit behind each but maybe the last
  // one. Throws CArchiveException when there are fewer.
  void Assign(std::u16string_view text, uint32_t count);
  uint64_t GetMemory() const {
    return text_.capacity() * 2 + starts_.capacity() * 4 + numbers_.GetMemory();
  }
  const void* GetData() const { return this; }
  uint8_t GetDataShift() const { return 0; }

 private:
  bool AssignNumbers(std::u16string_view text, uint32_t count);  // false: not all are
  std::u16string_view GetText(size_t i) const {
    return {text_.data() + starts_[i], starts_[i + 1] - starts_[i] - 1};
  }

  std::vector<char16_t, BlockAllocator<char16_t>> text_;
  std::vector<uint32_t, BlockAllocator<uint32_t>> starts_;  // empty when there are numbers
  ValueBlock<uint32_t> numbers_;  // each 1 more than it is; 0: an empty text
};

// T is uint32_t, uint64_t or String.
template <class T>
class ValueBlocks {
 public:
  // Throws CException when no sound storage begins at byte `start`.
  ValueBlocks(CHndl<CCompFileStream> stream, uint64_t start);

  uint64_t GetCount() const { return count_; }  // of values
  uint32_t GetBlockCount() const { return block_count_; }
  uint32_t GetBlockSize() const { return block_size_; }  // in values; the last block may have fewer
  uint32_t GetValueCount(uint32_t block) const {
    const uint64_t left = count_ - uint64_t{block} * block_size_;
    return static_cast<uint32_t>(std::min<uint64_t>(left, block_size_));
  }
  // Of an index below GetCount(): its block and its place there.
  std::pair<uint32_t, uint32_t> Find(uint64_t index) const {
    // Block sizes are powers of 2 but for a few odd ones, and a division takes as long as a lock.
    const uint64_t block = shift_ != kNoShift ? index >> shift_ : index / block_size_;
    return {static_cast<uint32_t>(block), static_cast<uint32_t>(index - block * block_size_)};
  }
  // Replaces what is in `out`, in its memory if that fits. Throws CException for a damaged block.
  // Any number of threads may decode: they wait for each other only while words are copied.
  void Decode(uint32_t block, ValueBlock<T>& out) const;
  std::vector<T> DecodeAll() const requires(!std::is_same_v<T, String>);
  uint64_t GetMemory() const { return offsets_.capacity(); }  // in bytes, apart from the object

 private:
  static constexpr uint8_t kNoShift = 0xFF;

  uint64_t GetPosition(uint32_t block) const;  // in bytes from the start of the stream
  // `in` stands at the block.
  void DecodeNumbers(CCompStream& in, uint32_t block, std::vector<T>& out) const
      requires(!std::is_same_v<T, String>);

  CHndl<CCompFileStream> stream_;
  uint64_t start_;
  uint64_t count_;
  uint32_t block_size_;
  uint32_t block_count_;
  uint8_t shift_;                 // block_size_ = 1 << shift_
  uint8_t offset_bytes_;          // of each entry in offsets_, as few as the last one takes
  std::vector<uint8_t> offsets_;  // of the blocks, in 32-bit words
};

extern template class ValueBlock<uint32_t>;
extern template class ValueBlock<uint64_t>;
extern template class ValueBlocks<uint32_t>;
extern template class ValueBlocks<uint64_t>;
extern template class ValueBlocks<String>;

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_VALUE_BLOCKS_H_
