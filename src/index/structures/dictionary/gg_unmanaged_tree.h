// The tree of a dictionary's words, whole in memory: the fastest to search, but nothing to trim.
// Used like CGGTree (gg_tree.h). The first search unfolds it; until then the compressed array stays
// where it is.
//
// Measured with 177,000 place and street names: half of the memory that a table with an entry of 16
// bytes for each node takes, and as fast, for what a search reads lies close together.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_UNMANAGED_TREE_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_UNMANAGED_TREE_H_

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <vector>

#include "index/structures/component.h"

class UnmanagedTreeNodeP;

class CGGTree_ final : public Component<CGGMemoryConsumerI> {
 public:
  using Node = UnmanagedTreeNodeP;

  // The array begins at the stream's position. Throws CException when there is no sound tree.
  explicit CGGTree_(const CHndl<IStreamAdapter>& stream);

  // Throws CException when the tree is damaged.
  UnmanagedTreeNodeP GetRoot();
  uint32_t GetWordCount() const { return word_count_; }

 private:
  void Unfold();

  uint32_t word_count_;
  std::atomic<bool> unfolded_{false};
  HmCriticalSection unfolding_;
  CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> array_;  // until it is unfolded

  // Nodes, each behind its children, in units and numbers of 16 bits:
  //
  //   n                     children; 0 where one word is left
  //   length
  //   units[n]              ascending; 0, which comes first, ends a word
  //   places[n]             of the children: how far before this node they begin
  //   ids[n]                of the first word of each, less that of the node's first word
  //   text[length]          what all words go on with before they part, the last unit first
  //
  // One word alone is only its text and a zero. Where numbers do not fit, n is 0 and the real n
  // comes next; places and ids then have 32 bits, the low ones first.
  std::vector<char16_t> nodes_;
  size_t root_ = 0;
};

class UnmanagedTreeNodeP {
 public:
  class Children;

  UnmanagedTreeNodeP() = default;

  uint32_t GetFirstId() const { return first_; }
  uint32_t GetLastId() const { return last_; }
  bool EndsWord() const;
  bool HasOneWord() const { return first_ == last_; }
  void AppendRest(String* text) const { text->append(node_ + position_); }
  bool operator==(const UnmanagedTreeNodeP& other) const = default;

 private:
  friend CGGTree_;
  // Of a node with several words.
  struct Branch {
    explicit Branch(const char16_t* node)
        : wide(node[0] == 0), count(node[wide]), length(node[wide + 1]), units(node + wide + 2) {}
    // The unit at a position below the length.
    const char16_t* GetText(uint32_t position) const {
      return units + count + (2 * count << wide) + (length - 1 - position);
    }
    bool wide;
    uint32_t count;
    uint32_t length;
    const char16_t* units;
  };
  static uint32_t ReadWide(const char16_t* number) { return number[0] | uint32_t{number[1]} << 16; }
  UnmanagedTreeNodeP(const char16_t* node, uint32_t position, uint32_t first, uint32_t last)
      : node_(node), position_(position), first_(first), last_(last) {}

  const char16_t* node_ = nullptr;
  uint32_t position_ = 0;  // in its text
  uint32_t first_ = 0;
  uint32_t last_ = 0;
};

class UnmanagedTreeNodeP::Children {
 public:
  void Load(const UnmanagedTreeNodeP& node);

  uint32_t GetCount() const { return count_; }
  char16_t GetUnit(uint32_t i) const { return units_[i]; }
  UnmanagedTreeNodeP GetChild(uint32_t i) const {
    if (!places_) {
      return UnmanagedTreeNodeP(parent_.node_, parent_.position_ + 1, parent_.first_,
                                parent_.last_);
    }
    const uint32_t last = i + 1 < count_ ? GetId(i + 1) - 1 : parent_.last_;
    return UnmanagedTreeNodeP(parent_.node_ - Get(places_, i), 0, GetId(i), last);
  }
  uint32_t Find(char16_t unit) const;
  uint32_t FindId(uint32_t id) const;

 private:
  uint32_t Get(const char16_t* numbers, uint32_t i) const {
    return wide_ ? ReadWide(numbers + 2 * i) : numbers[i];
  }
  uint32_t GetId(uint32_t i) const { return parent_.first_ + Get(ids_, i); }

  UnmanagedTreeNodeP parent_;
  uint32_t count_ = 0;
  bool wide_ = false;
  const char16_t* units_ = nullptr;
  const char16_t* places_ = nullptr;  // null inside a text: there is one child, at its next unit
  const char16_t* ids_ = nullptr;
};

inline bool UnmanagedTreeNodeP::EndsWord() const {
  if (HasOneWord()) return node_[position_] == 0;
  const Branch branch(node_);
  return position_ == branch.length && branch.units[0] == 0;
}

inline void UnmanagedTreeNodeP::Children::Load(const UnmanagedTreeNodeP& node) {
  parent_ = node;
  places_ = nullptr;
  if (node.HasOneWord()) {
    units_ = node.node_ + node.position_;
    count_ = *units_ != 0;
    return;
  }
  const Branch branch(node.node_);
  if (node.position_ < branch.length) {
    units_ = branch.GetText(node.position_);
    count_ = 1;
    return;
  }
  const uint32_t end = branch.units[0] == 0;  // the word's end is no child here
  wide_ = branch.wide;
  count_ = branch.count - end;
  units_ = branch.units + end;
  places_ = branch.units + branch.count + (end << wide_);
  ids_ = places_ + (branch.count << wide_);
}

// Without branches that cannot be foretold: they would take half of the time.
inline uint32_t UnmanagedTreeNodeP::Children::Find(char16_t unit) const {
  const char16_t* found = units_;
  for (uint32_t left = count_; left > 1;) {
    const uint32_t half = left / 2;
    found += found[half] <= unit ? half : 0;
    left -= half;
  }
  return count_ > 0 && *found == unit ? static_cast<uint32_t>(found - units_) : count_;
}

inline uint32_t UnmanagedTreeNodeP::Children::FindId(uint32_t id) const {
  if (!places_) return 0;
  uint32_t low = 0;
  for (uint32_t high = count_; high - low > 1;) {
    const uint32_t middle = (low + high) / 2;
    (GetId(middle) <= id ? low : high) = middle;
  }
  return low;
}

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_UNMANAGED_TREE_H_
