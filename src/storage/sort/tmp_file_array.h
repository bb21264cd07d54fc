// Lists of fixed-size records that outgrow memory: what the steps of an index build gather.
//
//   CTmpFileArray<UIntPair> pairs;
//   pairs.Create(JoinPath(folder, u"l1rel.la"));
//   for (…) pairs.Append({key, record});
//   ExternalSort(pairs, CompareUIntPairLess());              // external_sort.h
//   for (uint64_t i = 0; i < pairs.GetCount(); ++i) … pairs.At(i) …
//
// The records lie one behind the other in a scratch file, which goes with the array. In memory are
// some blocks of it: reading along the array, and appending meanwhile, costs a file access for each
// block; so does every jump to a block that is not at hand. One thread uses an array. Failures of
// the file throw CFileException, an index beyond the count CNotSupportedException.
#ifndef STORAGE_SORT_TMP_FILE_ARRAY_H_
#define STORAGE_SORT_TMP_FILE_ARRAY_H_

#include <cstring>
#include <type_traits>
#include <vector>

#include "platform/system/files.h"
#include "platform/system/pages.h"

namespace Vrel {

// What both kinds of arrays have in common.
class CTmpFileBlocks {
 public:
  static constexpr uint32_t kShift = 18;        // 2^18 records in a block
  static constexpr uint32_t kCachedBlocks = 4;  // besides the one that is appended to

  CTmpFileBlocks(const CTmpFileBlocks&) = delete;
  CTmpFileBlocks& operator=(const CTmpFileBlocks&) = delete;

  uint64_t GetCount() const { return count_; }
  // Keeps the first `count` records.
  void Truncate(uint64_t count);
  // Frees the memory and the file. The array is empty until it is created again.
  void Close();

 protected:
  CTmpFileBlocks() = default;
  ~CTmpFileBlocks() = default;

  void Create(std::u16string_view path, uint32_t record_size, uint32_t shift,
              uint32_t cached_blocks);
  // Room for one more record, to be filled at once.
  uint8_t* Add(uint32_t record_size) {
    if (next_ == next_end_) [[unlikely]]
      OpenLastBlock();
    uint8_t* place = next_;
    next_ += record_size;
    ++count_;
    return place;
  }
  // Valid until the next call is over.
  uint8_t* Find(uint64_t index, uint32_t record_size) {
    if (index >= count_ || index >> shift_ != found_->index) [[unlikely]]
      FindBlock(index);
    return found_->data + (index & Mask()) * record_size;
  }
  uint8_t* FindToChange(uint64_t index, uint32_t record_size) {
    uint8_t* place = Find(index, record_size);
    found_->is_changed = true;
    return place;
  }

 private:
  friend class CRunSorter;

  static constexpr uint64_t kNoBlock = ~uint64_t{0};
  struct Block {
    uint64_t index = kNoBlock;
    uint64_t last_use = 0;
    uint8_t* data = nullptr;
    bool is_changed = false;
  };

  uint64_t Mask() const { return (uint64_t{1} << shift_) - 1; }
  uint64_t GetBlockSize() const { return uint64_t{record_size_} << shift_; }
  uint32_t GetUsedSize(uint64_t index) const;  // bytes of the block that hold records
  void OpenLastBlock();
  void FindBlock(uint64_t index);
  Block& Get(uint64_t index);
  void Store(Block& block);
  void Forget();
  // Brings all changes to the file and leaves the memory to whoever called.
  void Flush();

  CFile file_;
  uint32_t record_size_ = 0;  // in bytes
  uint32_t shift_ = 0;
  uint64_t count_ = 0;
  PageMemory memory_;  // of all blocks
  std::vector<Block> blocks_;
  uint64_t uses_ = 0;
  Block none_;
  Block* found_ = &none_;    // by the last look-up; stays in memory, like the next
  Block* last_ = nullptr;    // the one appended to, when it is in memory
  uint8_t* next_ = nullptr;  // room for the next record in it
  uint8_t* next_end_ = nullptr;
};

// Records of a type that is copied byte by byte.
template <class T>
class CTmpFileArray : public CTmpFileBlocks {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  // Empty. The file replaces what has the path. Blocks are made smaller while memory is short.
  void Create(std::u16string_view path, uint32_t shift = kShift,
              uint32_t cached_blocks = kCachedBlocks) {
    CTmpFileBlocks::Create(path, sizeof(T), shift, cached_blocks);
  }
  void Append(const T& value) { std::memcpy(Add(sizeof(T)), &value, sizeof(T)); }
  T At(uint64_t index) {
    T value;
    std::memcpy(&value, Find(index, sizeof(T)), sizeof(T));
    return value;
  }
  void Set(uint64_t index, const T& value) {
    std::memcpy(FindToChange(index, sizeof(T)), &value, sizeof(T));
  }
};

// Records of as many 32-bit words as the array is created for.
class CTmpFileRecordArray : public CTmpFileBlocks {
 public:
  void Create(std::u16string_view path, uint32_t words, uint32_t shift = kShift,
              uint32_t cached_blocks = kCachedBlocks) {
    CTmpFileBlocks::Create(path, words * 4, shift, cached_blocks);
    words_ = words;
  }
  uint32_t GetWords() const { return words_; }
  void Append(const uint32_t* record) { std::memcpy(Add(words_ * 4), record, words_ * 4); }
  // Valid until the next call is over, so a record can be handed on: Append(At(0)).
  const uint32_t* At(uint64_t index) {
    return reinterpret_cast<const uint32_t*>(Find(index, words_ * 4));
  }
  void Set(uint64_t index, const uint32_t* record) {
    std::memcpy(FindToChange(index, words_ * 4), record, words_ * 4);
  }

 private:
  uint32_t words_ = 0;
};

}  // namespace Vrel

#endif  // STORAGE_SORT_TMP_FILE_ARRAY_H_
