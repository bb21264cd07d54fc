// The code of every sequence of integers in an index.
//
//   CNumLenCompDispatcher out(stream);          CNumLenDecompDispatcher in(stream);
//   out.BeginScan();                            in.BeginDecode();
//   for (uint32_t v : values) out.Scan(v);      in.DecodeBlock(values, count);
//   out.EndScan();
//   out.BeginCompress();
//   for (uint32_t v : values) out.Compress(v);
//   out.EndCompress();
//
// Each value becomes its difference from the one before (or from a base), and the difference a
// symbol that says how long it is, followed by the bits the symbol leaves open. The symbols have a
// prefix code made for the sequence, so it takes two passes: Scan counts them, Compress writes.
//
//   base      00, then 1 bit, 1 when there is one, and the base as G5; 00
//   tree      of the prefix code (huffman_tree.h)
//   symbols   of the entries of the tree's alphabet: their count as G5, in the first layout a 1, and
//             each as G5
//   values    each: the code of its symbol and the open bits
//
// G5 is the group code of width 5 (group_code.h).
//
// The symbol of a difference d: of p = d >> 1, or ~d >> 1 when d is negative, L bits are left
// without leading zeros. The symbol is 4 L + 2 (d negative) + (lowest bit of d), and open are the
// lower L - 1 bits of p. All arithmetic is modulo 2^32 or 2^64.
//
// The count of values stands nowhere here. Several sequences can share a stream and take turns.
#ifndef STORAGE_CODERS_NUM_LEN_H_
#define STORAGE_CODERS_NUM_LEN_H_

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "storage/coders/huffman_tree.h"
#include "storage/streams/bit_window.h"

namespace Vrel {

// A difference as its symbol and the bits that the symbol leaves open.
template <class T>
struct NumLenParts {
  explicit NumLenParts(T difference) {
    const bool negative = std::bit_width(difference) == 8 * sizeof(T);
    const T payload = static_cast<T>((negative ? ~difference : difference) >> 1);
    const uint32_t length = static_cast<uint32_t>(std::bit_width(payload));
    symbol = 4 * length + 2 * negative + (difference & 1);
    open_bits = length > 1 ? length - 1 : 0;
    open = payload & ((T{1} << open_bits) - 1);
  }
  uint32_t symbol;
  uint32_t open_bits;
  T open;
};

template <class T, HeaderLayout kLayout>
class NumLenCompDisp {
 public:
  explicit NumLenCompDisp(CCompStream& stream, std::optional<T> base = {})
      : stream_(stream), base_(base) {}

  void BeginScan();
  void Scan(T value) {
    ++counts_[NumLenParts<T>(Difference(value)).symbol];
    ++scanned_;
  }
  void EndScan();
  // Writes everything that stands before the values.
  void BeginCompress();
  // The same values in the same order.
  void Compress(T value);
  // Throws CNotSupportedException when they were not as many.
  void EndCompress();

 private:
  struct Code {
    uint64_t bits;  // the root's branch lowest
    uint32_t size;  // kNone: the symbol was not scanned
  };
  static constexpr uint32_t kNone = 0xFFFFFFFF;

  T Difference(T value) {
    const T difference = value - base_.value_or(previous_);
    previous_ = value;
    return difference;
  }

  CCompStream& stream_;
  const std::optional<T> base_;
  T previous_ = 0;
  uint64_t scanned_ = 0;  // values still to be written
  std::array<uint32_t, CHuffmanTree::kMaxLeaves> counts_{};
  std::array<uint8_t, CHuffmanTree::kMaxLeaves> symbols_;  // of the alphabet's entries
  std::array<Code, CHuffmanTree::kMaxLeaves> codes_;       // by symbol
  uint32_t alphabet_size_ = 0;
  CHuffmanTree tree_;
};

template <class T, HeaderLayout kLayout>
class NumLenDecompDisp {
 public:
  explicit NumLenDecompDisp(CCompStream& stream) : stream_(stream) { Clear(); }

  // Reads everything that stands before the values.
  void BeginDecode();
  T Decode() {
    CBitWindow window(stream_);
    T value = Decode(window);
    window.Finish();
    return value;
  }
  void DecodeBlock(T* out, size_t count);
  // For readers of several sequences that take turns in one stream.
  T Decode(CBitWindow& window) {
    window.Fill();
    current_ = base_.value_or(current_) + ReadDifference(window, {table_.get(), table_mask_});
    return current_;
  }
  // The next two.
  std::pair<T, T> DecodeTwo(CBitWindow& window) {
    if (base_) [[unlikely]] {
      const T first = Decode(window);
      return {first, Decode(window)};
    }
    const LookUp table{table_.get(), table_mask_};
    window.Fill();
    const T first = current_ + ReadDifference(window, table);
    current_ = first + ReadDifference(window, table);
    return {first, current_};
  }

 private:
  // What the next bits of the stream say: a symbol, up to its open bits.
  struct Entry {
    uint8_t size;       // code and open bits together
    uint8_t code_bits;  // kLong: more than a look-up takes
    uint8_t open_bits;
    T difference;  // with all open bits 0

    bool IsOneBit() const { return size <= 1 && open_bits == 0; }  // or even none
  };
  static constexpr uint8_t kLong = 255;
  // Measured: 8 to 10 are equally fast on blocks of 512 values, for each of which the table is made
  // anew.
  static constexpr uint32_t kMaxTableBits = 10;

  struct LookUp {
    const Entry* entries;
    uint64_t mask;
  };

  void DecodeRuns(CBitWindow& window, T* out, size_t count);
  void Clear();
  void MakeTable();
  void Reserve(size_t entries);
  static Entry EntryOf(uint32_t symbol, uint32_t code_bits);

  // Fill the window before, for one difference or for two.
  T ReadDifference(CBitWindow& window, LookUp table) const {
    Entry entry = table.entries[window.Bits() & table.mask];
    if (entry.size > window.Count()) [[unlikely]] {
      window.Fill();
      entry = table.entries[window.Bits() & table.mask];
      if (entry.size > window.Count()) {
        const Slow slow = ReadSlowly(window);
        window = slow.window;
        return slow.difference;
      }
    }
    const uint64_t open =
        (window.Bits() >> entry.code_bits) & ((uint64_t{1} << entry.open_bits) - 1);
    window.Consume(entry.size);
    return entry.difference ^ static_cast<T>(open << 1);
  }
  // Long codes, long differences, and the last bits that are buffered. By value, so that the
  // caller's window stays in registers.
  struct Slow {
    CBitWindow window;
    T difference;
  };
  Slow ReadSlowly(CBitWindow window) const;

  CCompStream& stream_;
  std::optional<T> base_;
  T current_ = 0;
  uint64_t table_mask_ = 0;
  std::unique_ptr<Entry[]> table_;  // by the next bits of the stream
  size_t table_capacity_ = 0;
  CHuffmanTree tree_;
  std::array<uint8_t, CHuffmanTree::kMaxLeaves> symbols_;  // of the alphabet's entries
};

using CNumLenCompDispatcher = NumLenCompDisp<uint32_t, HeaderLayout::kFirst>;
using CNumLenCompDispatcher2 = NumLenCompDisp<uint32_t, HeaderLayout::kSecond>;
using CNumLenDecompDispatcher = NumLenDecompDisp<uint32_t, HeaderLayout::kFirst>;
using CNumLenDecompDispatcher2 = NumLenDecompDisp<uint32_t, HeaderLayout::kSecond>;

extern template class NumLenCompDisp<uint32_t, HeaderLayout::kFirst>;
extern template class NumLenCompDisp<uint32_t, HeaderLayout::kSecond>;
extern template class NumLenCompDisp<uint64_t, HeaderLayout::kSecond>;
extern template class NumLenDecompDisp<uint32_t, HeaderLayout::kFirst>;
extern template class NumLenDecompDisp<uint32_t, HeaderLayout::kSecond>;
extern template class NumLenDecompDisp<uint64_t, HeaderLayout::kSecond>;

}  // namespace Vrel

#endif  // STORAGE_CODERS_NUM_LEN_H_
