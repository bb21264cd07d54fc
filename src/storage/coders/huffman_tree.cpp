/*
 * Builds a Huffman tree from symbol counts, writes it, and reads it back with checks. Nodes are
 * plain numbers: with n leaves, the root is 0, inner nodes run to n - 2 and leaves from n - 1 to
 * 2n - 2. The children of a node stand at twice its number and the place after it. Build numbers
 * inner nodes downwards, so a child has a higher number than its parent, and Read insists on that
 * order.
 */
#include "storage/coders/huffman_tree.h"

#include <algorithm>
#include <bit>
#include <bitset>

#include "storage/coders/group_code.h"

namespace Vrel {

namespace {

// Nodes not joined yet, the heaviest first.
class OpenNodes {
 public:
  // The weight is kept by node number, as it is needed again when the node is joined. Nodes stay
  // sorted by falling weight, so the lightest is taken from the end without a search.
  void Insert(uint32_t node, uint32_t weight) {
    weights_[node] = weight;
    uint32_t place = FindPlace(weight);
    std::copy_backward(nodes_ + place, nodes_ + size_, nodes_ + size_ + 1);
    nodes_[place] = static_cast<uint16_t>(node);
    ++size_;
  }
  uint32_t TakeLightest() { return nodes_[--size_]; }
  uint32_t WeightOf(uint32_t node) const { return weights_[node]; }

 private:
  // Halves the range until two neighbours are left. Equal weights stop the search where they are
  // met, not at the edge of their run: among five nodes of weight 5, a new 5 gets place 1. Which
  // equal node is joined first therefore depends on this search, and so does the shape of the
  // tree.
  uint32_t FindPlace(uint32_t weight) const {
    if (size_ == 0) return 0;
    uint32_t low = 0, high = size_ - 1;
    while (high - low >= 2) {
      uint32_t middle = (low + high) / 2;
      uint32_t found = weights_[nodes_[middle]];
      if (found == weight) {
        low = middle - 1;
        high = middle;
      } else if (found > weight) {
        low = middle;
      } else {
        high = middle;
      }
    }
    if (weight >= weights_[nodes_[low]]) return low;
    return weight >= weights_[nodes_[high]] ? high : high + 1;
  }

  // Room for inner nodes and leaves together; nodes_ needs less, since a join takes two nodes out
  // before it puts one in.
  uint32_t weights_[2 * CHuffmanTree::kMaxLeaves - 1];
  uint16_t nodes_[CHuffmanTree::kMaxLeaves];
  uint32_t size_ = 0;
};

// The number of bits that a child's number takes.
uint32_t NodeBits(uint32_t leaf_count) {
  // The highest number is 2 * (n - 1): 5 leaves reach 8, which takes 4 bits.
  return leaf_count == 1 ? 1 : static_cast<uint32_t>(std::bit_width(2 * (leaf_count - 1)));
}

}  // namespace

void CHuffmanTree::Build(std::span<const uint32_t> counts) {
  if (counts.empty() || counts.size() > kMaxLeaves) throw CNotSupportedException();
  leaf_count_ = static_cast<uint32_t>(counts.size());
  OpenNodes open;
  for (uint32_t i = 0; i < leaf_count_; ++i) {
    open.Insert(leaf_count_ - 1 + i, counts[i]);
    entries_[i] = static_cast<uint8_t>(i);
  }
  // Counts 5, 1, 2 give the leaves 2, 3, 4. Node 1 joins 3 and 4 with weight 3, then node 0 joins
  // 1 and 2. A single leaf is itself node 0, and nothing is joined.
  for (uint32_t node = leaf_count_ - 1; node-- > 0;) {
    uint32_t lightest = open.TakeLightest(), next = open.TakeLightest();
    children_[2 * node] = static_cast<uint16_t>(lightest);
    children_[2 * node + 1] = static_cast<uint16_t>(next);
    open.Insert(node, open.WeightOf(lightest) + open.WeightOf(next));
  }
}

void CHuffmanTree::Write(HeaderLayout layout, CCompStream& stream) const {
  // The width of the entries is written along with the count; that of the children is not, as the
  // reader derives it from the count.
  const uint32_t entry_bits = std::bit_width(leaf_count_), node_bits = NodeBits(leaf_count_);
  for (uint32_t size : {leaf_count_, entry_bits}) {
    if (layout == HeaderLayout::kFirst) {
      stream.WriteUInt32(size);
    } else {
      WriteGroupCode(5, size, stream);
    }
  }
  for (uint32_t i = 0; i < 2 * (leaf_count_ - 1); ++i) stream.Write(children_[i], node_bits);
  for (uint32_t i = 0; i < leaf_count_; ++i) stream.Write(entries_[i], entry_bits);
}

void CHuffmanTree::Read(HeaderLayout layout, CBitWindow& stream) {
  // Set again only at the end, so a read that throws leaves a tree without leaves, and the
  // caller's stream where it was.
  leaf_count_ = 0;
  CBitWindow window = stream;  // in registers
  auto read_size = [&] {
    return static_cast<uint32_t>(layout == HeaderLayout::kFirst ? window.Read(32)
                                                                : ReadGroupCode(5, window));
  };
  const uint32_t count = read_size(), entry_bits = read_size();
  if (count == 0 || count > kMaxLeaves || entry_bits > 32) throw CArchiveException();

  const uint32_t node_bits = NodeBits(count);
  std::bitset<2 * kMaxLeaves> taken;
  for (uint32_t i = 0; i < 2 * (count - 1); ++i) {
    uint64_t child = window.Read(node_bits);
    // Slot i belongs to node i / 2. Higher numbers for children rule out loops, and since 2 * (n -
    // 1) slots hold as many different nodes, each node but the root has one parent. A walk from
    // the root thus ends at a leaf. The range is tested before the bitset is indexed.
    if (child <= i / 2 || child > 2 * (count - 1) || taken[child]) throw CArchiveException();
    taken.set(child);
    children_[i] = static_cast<uint16_t>(child);
  }
  for (uint32_t i = 0; i < count; ++i) {
    uint64_t entry = window.Read(entry_bits);
    // An entry is the index of a symbol, and there are as many symbols as leaves.
    if (entry >= count) throw CArchiveException();
    entries_[i] = static_cast<uint8_t>(entry);
  }
  leaf_count_ = count;
  stream = window;
}

}  // namespace Vrel
