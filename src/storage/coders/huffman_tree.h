// The prefix code of one coded sequence, as a tree that stands in the stream before the values.
//
//   CHuffmanTree tree;
//   tree.Build(counts);                    // writer: a count for each entry of the alphabet
//   tree.Write(HeaderLayout::kFirst, stream);
//   tree.Read(HeaderLayout::kFirst, window);            // reader: never builds from counts
//
//   n, bit length of n       32 bits each, or G5 each in the second layout
//   n - 1 inner nodes        the numbers of both children, each in as many bits as 2(n - 1) has
//   n leaves                 the entry each stands for, in as many bits as n has
//
// Nodes 0 to n - 2 are the inner ones, 0 the root; nodes n - 1 to 2n - 2 are the leaves. A child's
// number is always above its parent's. A bit of a code chooses the child, the root's first.
//
// Which of equal weights are joined first decides the bits of every file, so Build keeps to its
// search of the place to insert at, step by step.
#ifndef STORAGE_CODERS_HUFFMAN_TREE_H_
#define STORAGE_CODERS_HUFFMAN_TREE_H_

#include <cstdint>
#include <span>

#include "storage/streams/bit_window.h"

namespace Vrel {

// Nothing in a stream tells the two apart; its writer and its reader know.
enum class HeaderLayout { kFirst, kSecond };

class CHuffmanTree {
 public:
  // Alphabets hold symbols of lengths (num_len.h), and 64-bit numbers have 252 of them.
  static constexpr uint32_t kMaxLeaves = 252;

  void Build(std::span<const uint32_t> counts);  // 1 to kMaxLeaves
  void Write(HeaderLayout layout, CCompStream& stream) const;
  // CArchiveException for anything but one tree whose leaves all stand for entries.
  void Read(HeaderLayout layout, CBitWindow& window);
  void Clear() { leaf_count_ = 0; }

  uint32_t LeafCount() const { return leaf_count_; }
  bool IsLeaf(uint32_t node) const { return node + 1 >= leaf_count_; }
  uint32_t Child(uint32_t node, uint32_t bit) const { return children_[2 * node + bit]; }
  uint32_t EntryOf(uint32_t leaf_node) const { return entries_[leaf_node + 1 - leaf_count_]; }

 private:
  uint32_t leaf_count_ = 0;  // 0 until built or read
  uint16_t children_[2 * (kMaxLeaves - 1)];
  uint8_t entries_[kMaxLeaves];
};

}  // namespace Vrel

#endif  // STORAGE_CODERS_HUFFMAN_TREE_H_
