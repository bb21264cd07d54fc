// The tree of a dictionary's words, read record by record from where its array lies: in decoded
// blocks, of which the memory manager says how many stay, in a mapped file or in memory.
//
//   auto tree = MakeEngineObject<CGGTree>(stream);
//   if (uint32_t id; FindWord(tree->GetRoot(), word, &id)) …
//
// gg_tree_writer.h shows the array. Any number of threads may read.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_TREE_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_TREE_H_

#include <cstdint>
#include <string_view>
#include <vector>

#include "index/structures/component.h"

namespace Vrel {

class CGGTree;

// The words with a common beginning. A node is valid as long as its tree.
class ManagedTreeNodeP {
 public:
  class Children;

  ManagedTreeNodeP() = default;

  // The ids of the words are neighbours.
  uint32_t GetFirstId() const { return first_; }
  uint32_t GetLastId() const { return last_; }
  // The beginning is itself a word: the one with the first id.
  bool EndsWord() const { return next_ == 0; }
  // When only one word is left, AppendRest gives what follows in it.
  bool HasOneWord() const { return first_ == last_; }
  void AppendRest(String* text) const;
  // Follows the text by one unit or several and removes these from it. False when no word goes on
  // like that. `children` is only scratch memory.
  bool Follow(std::u16string_view* text, Children* children);
  bool operator==(const ManagedTreeNodeP& other) const = default;

 private:
  friend CGGTree;
  ManagedTreeNodeP(const CGGTree* tree, uint32_t record, uint32_t below, uint32_t first,
                   uint32_t last);
  template <class Take>
  void ReadRest(Take take) const;  // unit by unit, until `take` answers false

  const CGGTree* tree_ = nullptr;
  uint32_t record_ = 0;  // where it begins
  uint32_t first_ = 0;
  uint32_t last_ = 0;
  uint32_t count_ = 0;     // units in the record
  uint32_t position_ = 0;  // of the first unit to come, in the record of one word
  char16_t next_ = 0;      // that unit
};

// The nodes that are longer by one unit, ascending. Keep one object for many nodes: it keeps its
// memory.
class ManagedTreeNodeP::Children {
 public:
  void Load(const ManagedTreeNodeP& node);

  bool FollowText(std::u16string_view, uint32_t*) const { return true; }  // consumes no units
  bool EndsWord() const { return node_.EndsWord(); }
  uint32_t GetCount() const { return count_; }
  char16_t GetUnit(uint32_t i) const { return static_cast<char16_t>(units_[i]); }
  ManagedTreeNodeP GetChild(uint32_t i) const;
  // The index of the child with this unit, or GetCount().
  uint32_t Find(char16_t unit) const;
  // The index of the child that has this word below it, or GetCount().
  uint32_t FindId(uint32_t id) const;

 private:
  ManagedTreeNodeP node_;
  uint32_t count_ = 0;
  const uint32_t* units_ = nullptr;
  const uint32_t* records_ = nullptr;
  uint32_t only_unit_ = 0;
  std::vector<uint32_t> buffer_;
};

class CGGTree final : public Component<CGGMemoryConsumerI> {
 public:
  using Node = ManagedTreeNodeP;

  // The array begins at the stream's position. Throws CException when there is no sound tree.
  explicit CGGTree(const CHndl<IStreamAdapter>& stream);
  explicit CGGTree(std::vector<uint32_t> array);

  ManagedTreeNodeP GetRoot() const { return root_; }
  uint32_t GetWordCount() const { return root_.GetLastId() + 1; }

 private:
  friend ManagedTreeNodeP;
  friend ManagedTreeNodeP::Children;
  void ReadRoot();

  CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> array_;
  uint64_t size_ = 0;  // of the array
  ManagedTreeNodeP root_;
  std::vector<uint32_t> root_children_;  // their units and records: each search begins there
};

// The id of the word that is spelled exactly so. Node is ManagedTreeNodeP or UnmanagedTreeNodeP.
template <class Node>
bool FindWord(Node node, std::u16string_view word, uint32_t* id) {
  typename Node::Children children;
  while (!word.empty()) {
    if (!node.Follow(&word, &children)) return false;
  }
  *id = node.GetFirstId();
  return node.EndsWord();
}

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_TREE_H_
