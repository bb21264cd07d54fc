// The tree of a dictionary's words, unfolded in memory.
//
//   auto tree = MakeEngineObject<CGGTree>(stream);
//   if (uint32_t id; FindWord(tree->GetRoot(), word, &id)) …
//
// gg_tree_writer.h shows the array that a component has. The first search that comes to some thousand
// words with the same beginning unfolds them; until then the array stays where it is. So the first
// suggestion of a process need not wait for all streets of a country. Any number of threads may read.
//
// What a search does is mostly waiting for memory, so the tree is packed. Measured with 177,000
// place and street names, it takes 13 bytes for each: a third of a table with 16 bytes for each
// node.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_TREE_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_TREE_H_

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <cstring>
#include <deque>
#include <string_view>
#include <vector>

#include "index/structures/component.h"

namespace Vrel {

class CGGTreeNode;

class CGGTree final : public Component<CGGMemoryConsumerI> {
 public:
  // The array begins at the stream's position. To unfold a word takes about a microsecond. Throws
  // CException when there is no sound tree.
  explicit CGGTree(const CHndl<IStreamAdapter>& stream, uint32_t words_at_once = 16384);
  explicit CGGTree(std::vector<uint32_t> array);

  // Throws CException when the tree is damaged. So does a step from one node to another where it
  // comes to words that are not unfolded yet.
  CGGTreeNode GetRoot();
  uint32_t GetWordCount() const { return word_count_; }

 private:
  friend CGGTreeNode;

  // A node of the array whose words may not be unfolded yet.
  struct Subtree {
    uint32_t begin = 0;   // where the records of all its nodes begin,
    uint32_t record = 0;  // and its own, which is the last of them
    uint32_t first = 0;   // words
    uint32_t last = 0;
    std::atomic<const uint8_t*> node{nullptr};  // once it is unfolded
  };
  // What one call has unfolded: either all words of a subtree, or the node alone.
  struct Unfolded {
    CGGTree* tree;
    std::vector<uint8_t> nodes;
    std::vector<Subtree> children;  // of a node alone
  };

  void ReadRoot();
  static const uint8_t* GetChildNode(const uint8_t* parent, uint32_t child);
  const uint8_t* GetNode(Subtree& subtree);
  size_t UnfoldAll(const Subtree& subtree, Unfolded* out);  // both return where the node begins
  size_t UnfoldNode(const Subtree& subtree, Unfolded* out);

  const uint32_t words_at_once_ = 16384;
  uint32_t word_count_;
  HmCriticalSection unfolding_;
  CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> array_;
  Subtree root_;
  std::deque<Unfolded> unfolded_;

  // Nodes, each behind its children. The first byte says how many bytes the others take: bits 0 and
  // 1 for numbers, bit 2 for units and their counts; 0: one, 1: two, 2: four.
  //
  //   sizes
  //   unit count            of children; 0 where one word is left and ends
  //   unit length
  //   unit units[count]     ascending; 0, which comes first, ends a word
  //   number places[count]  of the children: how many bytes before this node they begin; 0 for all
  //                         of a node that was unfolded alone
  //   number ids[count]     of the first word of each, less that of the node's first word
  //   unit text[length]     what all words go on with before they part, the last unit first
  //
  // A node that was unfolded alone has no text. The address of its Unfolded stands there.
};

// Numbers of 1, 2 or 4 bytes. Up to 4 bytes behind them are read too.
struct PackedNumbers {
  uint32_t operator[](uint32_t i) const {
    uint32_t number;
    std::memcpy(&number, data + (size_t{i} << shift), sizeof(number));
    return number & 0xFFFFFFFF >> (32 - (8 << shift));
  }
  PackedNumbers From(uint32_t i) const { return {data + (size_t{i} << shift), shift}; }
  const uint8_t* data = nullptr;
  uint32_t shift = 0;  // 1 << shift bytes each
};

// The words with a common beginning. A node is valid as long as its tree.
class CGGTreeNode {
 public:
  class Children;

  CGGTreeNode() = default;

  // The ids of the words are neighbours.
  uint32_t GetFirstId() const { return first_; }
  uint32_t GetLastId() const { return last_; }
  // The beginning is itself a word: the one with the first id.
  bool EndsWord() const;
  // When only one word is left, AppendRest gives what follows in it.
  bool HasOneWord() const { return first_ == last_; }
  void AppendRest(String* text) const;
  // Follows the text by one unit or several and removes these from it. False when no word goes on
  // like that.
  bool Follow(std::u16string_view* text);
  bool operator==(const CGGTreeNode& other) const = default;

 private:
  friend CGGTree;
  // Only what is asked for is computed: mostly the units alone.
  struct Parts {
    Parts() = default;
    explicit Parts(const uint8_t* node) {
      const PackedNumbers head{node + 1, uint32_t{*node} >> 2};
      count = head[0];
      length = head[1];
      units = head.From(2);
      number_shift = *node & 3;
    }
    PackedNumbers GetPlaces() const { return {units.From(count).data, number_shift}; }
    PackedNumbers GetIds() const { return GetPlaces().From(count); }
    // The unit at a position below the length.
    PackedNumbers GetText(uint32_t position) const {
      return PackedNumbers{GetIds().From(count).data, units.shift}.From(length - 1 - position);
    }
    uint32_t Find(char16_t unit) const;  // its place among the units, or `count`
    // 1 when the first child is only the end of a word.
    uint32_t GetEnd() const { return count > 0 && units[0] == 0; }

    uint32_t count = 0;
    uint32_t length = 0;
    PackedNumbers units;
    uint32_t number_shift = 0;
  };
  CGGTreeNode GetChild(const Parts& parts, uint32_t i) const {
    const PackedNumbers ids = parts.GetIds();
    const uint32_t next = first_ + ids[i + 1], place = parts.GetPlaces()[i];
    const uint8_t* const node =
        place > 0 ? node_ - place : CGGTree::GetChildNode(ids.From(parts.count).data, i);
    return CGGTreeNode(node, 0, first_ + ids[i], i + 1 < parts.count ? next - 1 : last_);
  }

  CGGTreeNode(const uint8_t* node, uint32_t position, uint32_t first, uint32_t last)
      : node_(node), position_(position), first_(first), last_(last) {}

  const uint8_t* node_ = nullptr;
  uint32_t position_ = 0;  // in its text
  uint32_t first_ = 0;
  uint32_t last_ = 0;
};

// The nodes that are longer by one unit, ascending.
class CGGTreeNode::Children {
 public:
  void Load(const CGGTreeNode& node) {
    parent_ = node;
    parts_ = Parts(node.node_);
    in_text_ = node.position_ < parts_.length;
    if (in_text_) {
      unit_ = static_cast<char16_t>(parts_.GetText(node.position_)[0]);
    } else {
      end_ = parts_.GetEnd();
    }
  }

  uint32_t GetCount() const { return in_text_ ? 1 : parts_.count - end_; }
  char16_t GetUnit(uint32_t i) const {
    return in_text_ ? unit_ : static_cast<char16_t>(parts_.units[i + end_]);
  }
  CGGTreeNode GetChild(uint32_t i) const {
    if (!in_text_) return parent_.GetChild(parts_, i + end_);
    return CGGTreeNode(parent_.node_, parent_.position_ + 1, parent_.first_, parent_.last_);
  }
  // Follows the text from `position` on, in either case, to the next node with several children or
  // the end of a word. False when the text differs before that.
  bool FollowText(std::u16string_view text, uint32_t* position);
  bool EndsWord() const { return !in_text_ && (parts_.count == 0 || end_ == 1); }  // of the node
  // The index of the child with this unit, or GetCount().
  uint32_t Find(char16_t unit) const {
    if (in_text_) return unit == unit_ ? 0 : 1;
    return unit == 0 ? GetCount() : parts_.Find(unit) - end_;
  }
  // The index of the child that has this word, which is one of the node's, below it.
  uint32_t FindId(uint32_t id) const;

 private:
  CGGTreeNode parent_;
  Parts parts_;
  bool in_text_ = false;  // there is one child: the same node, with its next unit
  char16_t unit_ = 0;     // that unit
  uint32_t end_ = 0;      // 1 when the first unit is the end of a word, which is no child here
};

inline bool CGGTreeNode::EndsWord() const {
  const Parts parts(node_);
  return position_ == parts.length && (parts.count == 0 || parts.GetEnd() == 1);
}

// Has few branches, since they could not be predicted: it always compares eight units, even where
// some of them lie behind the last one.
inline uint32_t CGGTreeNode::Parts::Find(char16_t unit) const {
  uint32_t first = 0, left = count, found = 8;
  if (units.shift > 0) {
    for (uint32_t half; left > 8; left -= half) {
      half = left / 2;
      first += units[first + half] <= unit ? half : 0;
    }
    const PackedNumbers rest = units.From(first);
    for (uint32_t i = 8; i-- > 0;) found = rest[i] == unit ? i : found;
  } else {
    if (unit > 0xFF) return count;
    for (uint32_t half; left > 8; left -= half) {
      half = left / 2;
      first += units.data[first + half] <= unit ? half : 0;
    }
    // The lowest byte that becomes 0 is the first equal unit: borrows only spoil higher bytes.
    constexpr uint64_t kOnes = 0x0101010101010101, kTops = kOnes << 7;
    uint64_t eight;
    std::memcpy(&eight, units.data + first, sizeof(eight));
    eight ^= kOnes * unit;
    found = std::countr_zero((eight - kOnes) & ~eight & kTops) / 8;
  }
  return found < left ? first + found : count;
}

inline bool CGGTreeNode::Follow(std::u16string_view* text) {
  const Parts parts(node_);
  size_t done = 0;
  if (position_ < parts.length) {
    const size_t most = std::min<size_t>(text->size(), parts.length - position_);
    for (PackedNumbers unit = parts.GetText(position_); done < most; ++done) {
      if (unit[0] != (*text)[done]) return false;
      unit.data -= size_t{1} << unit.shift;
    }
    position_ += static_cast<uint32_t>(most);
  }
  if (done < text->size()) {
    const char16_t unit = (*text)[done++];
    const uint32_t i = parts.Find(unit);
    if (i == parts.count || unit == 0) return false;
    *this = GetChild(parts, i);
  }
  text->remove_prefix(done);
  return true;
}

inline bool CGGTreeNode::Children::FollowText(std::u16string_view text, uint32_t* position) {
  if (!in_text_) return true;
  const uint32_t count = parts_.length - parent_.position_;
  if (count > text.size() - *position) return false;
  PackedNumbers unit = parts_.GetText(parent_.position_);
  for (uint32_t i = 0; i < count; ++i, unit.data -= size_t{1} << unit.shift) {
    const char16_t wanted = text[*position + i];
    if (unit[0] != ToUpper(wanted) && unit[0] != ToLower(wanted)) return false;
  }
  *position += count;
  parent_.position_ = parts_.length;
  in_text_ = false;
  end_ = parts_.GetEnd();
  return true;
}

inline uint32_t CGGTreeNode::Children::FindId(uint32_t id) const {
  if (in_text_) return 0;
  const PackedNumbers ids = parts_.GetIds();
  uint32_t low = end_;
  for (uint32_t high = parts_.count; high - low > 1;) {
    const uint32_t middle = (low + high) / 2;
    (parent_.first_ + ids[middle] <= id ? low : high) = middle;
  }
  return low - end_;
}

// The id of the word that is spelled exactly so.
inline bool FindWord(CGGTreeNode node, std::u16string_view word, uint32_t* id) {
  while (!word.empty()) {
    if (!node.Follow(&word)) return false;
  }
  *id = node.GetFirstId();
  return node.EndsWord();
}

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_TREE_H_
