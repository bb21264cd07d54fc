/*
 * Codes sequences of integers as differences, with a prefix code made for each sequence. For
 * writing, the scan fills counts_, EndScan turns them into an alphabet, a tree and a code for each
 * symbol, and Compress must then get the same values, since a symbol that was not counted has no
 * code. For reading, BeginDecode takes in the tree and its symbols, and MakeTable spreads them
 * over a look-up table; ReadSlowly steps in where one look-up is not enough. current_ carries the
 * last value from call to call.
 */
#include "storage/coders/num_len.h"

#include <algorithm>

#include "storage/coders/group_code.h"

namespace Vrel {

// ---- Writing -----------------------------------------------------------------------------------

template <class T, HeaderLayout kLayout>
void NumLenCompDisp<T, kLayout>::BeginScan() {
  counts_.fill(0);
  previous_ = 0;
  scanned_ = 0;
}

template <class T, HeaderLayout kLayout>
void NumLenCompDisp<T, kLayout>::EndScan() {
  if (scanned_ == 0) {
    Scan(0);  // no alphabet is empty
    // The 0 was not a value of the sequence, so EndCompress must not wait for it.
    scanned_ = 0;
  }
  uint32_t weights[CHuffmanTree::kMaxLeaves];
  alphabet_size_ = 0;
  uint32_t last = CHuffmanTree::kMaxLeaves - 1;
  while (counts_[last] == 0) --last;
  for (uint32_t symbol = 0; symbol <= last; ++symbol) {
    if (counts_[symbol] == 0) continue;
    symbols_[alphabet_size_] = static_cast<uint8_t>(symbol);
    weights[alphabet_size_++] = counts_[symbol];
  }
  tree_.Build({weights, alphabet_size_});

  // From the root down; a child's number is above its parent's. Weights of 32 bits keep the codes
  // of what was counted far below 64 bits.
  codes_.fill({0, kNone});
  Code codes[2 * CHuffmanTree::kMaxLeaves - 1];
  codes[0] = {0, 0};
  for (uint32_t node = 0; node < 2 * alphabet_size_ - 1; ++node) {
    const Code code = codes[node];
    if (tree_.IsLeaf(node)) {
      uint32_t symbol = symbols_[tree_.EntryOf(node)];
      if (counts_[symbol] > 0) codes_[symbol] = code;
    } else {
      // The newest branch goes on top, because the root's is read first, from the lowest bit:
      // branch 1 and then branch 0 make the number 1 with size 2.
      codes[tree_.Child(node, 0)] = {code.bits, code.size + 1};
      codes[tree_.Child(node, 1)] = {code.bits | uint64_t{1} << (code.size & 63), code.size + 1};
    }
  }
}

template <class T, HeaderLayout kLayout>
void NumLenCompDisp<T, kLayout>::BeginCompress() {
  stream_.Write(0, 2);
  stream_.WriteBit(base_.has_value());
  if (base_) WriteGroupCode(5, *base_, stream_);
  stream_.Write(0, 2);
  tree_.Write(kLayout, stream_);
  WriteGroupCode(5, alphabet_size_, stream_);
  if (kLayout == HeaderLayout::kFirst) stream_.WriteBit(1);
  for (uint32_t i = 0; i < alphabet_size_; ++i) WriteGroupCode(5, symbols_[i], stream_);
  // Starts over as BeginScan did, so that the same values give the symbols that were counted.
  previous_ = 0;
}

template <class T, HeaderLayout kLayout>
void NumLenCompDisp<T, kLayout>::Compress(T value) {
  const NumLenParts<T> parts(Difference(value));
  --scanned_;
  const Code code = codes_[parts.symbol];
  if (code.size == kNone) throw CNotSupportedException();
  // The difference 20 has p = 10, so symbol 16 and the 3 open bits 010. Behind a code of bits 1
  // and size 2 they make 1 | 2 << 2 = 9 in 5 bits. A 64-bit difference can leave 61 bits open,
  // which may need a second write.
  if (code.size + parts.open_bits <= 64) [[likely]] {
    stream_.Write(code.bits | uint64_t{parts.open} << code.size, code.size + parts.open_bits);
  } else {
    stream_.Write(code.bits, code.size);
    stream_.Write(parts.open, parts.open_bits);
  }
}

template <class T, HeaderLayout kLayout>
void NumLenCompDisp<T, kLayout>::EndCompress() {
  // Compress counts scanned_ down: too few values leave a rest, too many wrap it round, and both
  // end here.
  if (scanned_ != 0) throw CNotSupportedException();
}

// ---- Reading -----------------------------------------------------------------------------------

template <class T, HeaderLayout kLayout>
void NumLenDecompDisp<T, kLayout>::BeginDecode() {
  Clear();
  bool is_known = stream_.Read(2) == 0;
  base_.reset();
  if (stream_.ReadBit()) base_ = ReadGroupCode<T>(5, stream_);
  is_known = stream_.Read(2) == 0 && is_known;
  if (!is_known) throw CArchiveException();

  CBitWindow head(stream_);
  tree_.Read(kLayout, head);
  const uint32_t count = tree_.LeafCount();
  CBitWindow window = head;  // in registers
  if (ReadGroupCode<uint64_t>(5, window) != count) throw CArchiveException();
  if (kLayout == HeaderLayout::kFirst && !window.Read(1)) throw CArchiveException();
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t symbol = ReadGroupCode(5, window);
    // No difference is longer than its type less the lowest bit and the sign.
    if (symbol / 4 > 8 * sizeof(T) - 2) throw CNotSupportedException();
    symbols_[i] = static_cast<uint8_t>(symbol);
  }
  window.Finish();
  MakeTable();
}

template <class T, HeaderLayout kLayout>
void NumLenDecompDisp<T, kLayout>::DecodeBlock(T* out, size_t count) {
  CBitWindow window(stream_);
  if (base_) {
    for (size_t i = 0; i < count; ++i) out[i] = Decode(window);
  } else if (table_[0].IsOneBit() || table_[table_mask_ & 1].IsOneBit()) {
    // A code of one bit fills all even or all odd entries, so entries 0 and 1 show whether there
    // is one. With a lone symbol the mask is 0 and both looks go to entry 0.
    DecodeRuns(window, out, count);
  } else {
    const LookUp table{table_.get(), table_mask_};
    T current = current_;
    for (size_t i = 0; i < count; ++i) {
      // Measured: 20 % faster than filling before each value.
      if (i % 2 == 0) window.Fill();
      current += ReadDifference(window, table);
      out[i] = current;
    }
    current_ = current;
  }
  window.Finish();
}

// Where a difference takes one bit or none, most values have it: 0 in the town of each house. Its
// runs are counted in the bits, not decoded one by one. Measured with ten million houses: an address
// that is asked for the first time takes a sixth less.
template <class T, HeaderLayout kLayout>
void NumLenDecompDisp<T, kLayout>::DecodeRuns(CBitWindow& window, T* out, size_t count) {
  const LookUp table{table_.get(), table_mask_};
  T current = current_;
  for (T* const end = out + count; out < end;) {
    window.Fill();
    const uint64_t bits = window.Bits();
    const Entry entry = table.entries[bits & table.mask];
    if (!entry.IsOneBit() || entry.size > window.Count()) {
      *out++ = current += ReadDifference(window, table);
      continue;
    }
    uint32_t run = static_cast<uint32_t>(end - out);
    if (entry.size == 1) {
      // A run ends at the last bit the window holds or the last value wanted. If 1 is the code of
      // the difference 2, bits that end in 0111 are a run of 3, and from 10 come 12, 14 and 16.
      const uint32_t equal = std::countr_zero(bits & 1 ? ~bits : bits);
      run = std::min({run, equal, window.Count()});
      window.Consume(run);
    }
    for (uint32_t i = 0; i < run; ++i) out[i] = current + (i + 1) * entry.difference;
    current += run * entry.difference;
    out += run;
  }
  current_ = current;
}

// The state in which nothing can be decoded.
template <class T, HeaderLayout kLayout>
void NumLenDecompDisp<T, kLayout>::Clear() {
  current_ = 0;
  tree_.Clear();
  Reserve(1);
  // Every look-up lands on this entry, which asks for more bits than a window has, so it ends in
  // ReadSlowly, and that throws while the tree has no leaves.
  table_[0] = {kLong, kLong, 0, 0};
  table_mask_ = 0;
}

template <class T, HeaderLayout kLayout>
void NumLenDecompDisp<T, kLayout>::Reserve(size_t entries) {
  if (table_capacity_ >= entries) return;
  table_ = std::make_unique_for_overwrite<Entry[]>(entries);
  table_capacity_ = entries;
}

// Level by level: a table for codes of n bits, written twice, is one for n + 1 bits in which only
// the codes of that length are missing. Made for every block, so without branches that depend on
// the tree: both lists take each node, and one of them keeps it.
template <class T, HeaderLayout kLayout>
void NumLenDecompDisp<T, kLayout>::MakeTable() {
  struct Place {
    uint16_t node;
    uint16_t code;
  };
  Place inner[CHuffmanTree::kMaxLeaves], leaves[CHuffmanTree::kMaxLeaves + 1];
  const uint32_t longest = std::min(kMaxTableBits, tree_.LeafCount() - 1);
  Reserve(size_t{1} << longest);
  Entry* const table = table_.get();

  uint32_t depth = 0, begin = 0, end = 0;
  if (tree_.LeafCount() == 1) table[0] = EntryOf(symbols_[0], 0);
  if (tree_.LeafCount() > 1) inner[end++] = {0, 0};
  while (begin < end && depth < longest) {
    const size_t half = size_t{1} << depth++;
    // Take codes that read 0, 10 and 11 in the stream. The first level sets entry 0; doubling
    // repeats it in entry 2, and the second level, whose bit is worth 2, puts 10 in entry 1 and 11
    // in entry 3.
    std::copy_n(table, half, table + half);
    uint32_t leaf_count = 0;
    for (const uint32_t level_end = end; begin < level_end; ++begin) {
      for (uint32_t bit : {0, 1}) {
        const uint32_t child = tree_.Child(inner[begin].node, bit);
        const Place place{static_cast<uint16_t>(child),
                          static_cast<uint16_t>(inner[begin].code | bit * half)};
        // A place that is not kept is overwritten by the next or stays one past the end, hence the
        // spare slot in leaves. Inner nodes are at most 251, so 252 slots are enough for them.
        leaves[leaf_count] = place;
        inner[end] = place;
        leaf_count += tree_.IsLeaf(child);
        end += !tree_.IsLeaf(child);
      }
    }
    for (uint32_t i = 0; i < leaf_count; ++i) {
      table[leaves[i].code] = EntryOf(symbols_[tree_.EntryOf(leaves[i].node)], depth);
    }
  }
  for (; begin < end; ++begin) table[inner[begin].code] = {kLong, kLong, 0, 0};
  // The levels can run out before longest is reached: eight codes of 3 bits end at depth 3 with
  // the mask 7, though longest is 7.
  table_mask_ = (uint64_t{1} << depth) - 1;
}

template <class T, HeaderLayout kLayout>
auto NumLenDecompDisp<T, kLayout>::EntryOf(uint32_t symbol, uint32_t code_bits) -> Entry {
  // Symbol 16 with a code of 2 bits gives size 5 and the difference 16; the open bits 2, shifted
  // by one and XORed in, make it 20. For a negative difference the upper bits are inverted, so the
  // same XOR works: symbol 18 gives -18, and the open bits 1 make it -20.
  const uint32_t length = symbol / 4;
  T difference = length > 0 ? T{1} << length : 0;
  if (symbol & 2) difference ^= ~T{1};
  const uint32_t open_bits = length > 1 ? length - 1 : 0;
  return {static_cast<uint8_t>(code_bits + open_bits), static_cast<uint8_t>(code_bits),
          static_cast<uint8_t>(open_bits), static_cast<T>(difference | (symbol & 1))};
}

template <class T, HeaderLayout kLayout>
auto NumLenDecompDisp<T, kLayout>::ReadSlowly(CBitWindow window) const -> Slow {
  Entry entry = table_[window.Bits() & table_mask_];
  // An entry repeats for every value of the bits above its code, so it is right once the code
  // itself is in the window. Otherwise the tree is walked bit by bit, and the new entry gets 0
  // code bits because they are consumed.
  if (entry.code_bits <= window.Count()) {
    window.Consume(entry.code_bits);
  } else {
    if (tree_.LeafCount() == 0) throw CNotSupportedException();
    uint32_t node = 0;
    while (!tree_.IsLeaf(node)) node = tree_.Child(node, static_cast<uint32_t>(window.Read(1)));
    entry = EntryOf(symbols_[tree_.EntryOf(node)], 0);
  }
  uint64_t open = window.Read(std::min<uint32_t>(entry.open_bits, 32));
  if (entry.open_bits > 32) open |= window.Read(entry.open_bits - 32u) << 32;
  return {window, static_cast<T>(entry.difference ^ static_cast<T>(open << 1))};
}

// The members' bodies stand in this file, so a further combination of type and layout needs its
// own line here.
template class NumLenCompDisp<uint32_t, HeaderLayout::kFirst>;
template class NumLenCompDisp<uint32_t, HeaderLayout::kSecond>;
template class NumLenCompDisp<uint64_t, HeaderLayout::kSecond>;
template class NumLenDecompDisp<uint32_t, HeaderLayout::kFirst>;
template class NumLenDecompDisp<uint32_t, HeaderLayout::kSecond>;
template class NumLenDecompDisp<uint64_t, HeaderLayout::kSecond>;

}  // namespace Vrel
