// The tolerant walk through a word tree that all searches of a dictionary share.
//
// It goes through the input unit by unit and keeps all nodes whose beginnings the input so far can
// stand for, each with its errors and their cost. A strategy says which units a word may carry in
// place of the next one, whether that may be dropped as noise, where a word may have one unit more,
// and which longer spellings begin there.
//
//   CGGFrontier frontier;
//   frontier.Start(tree->GetRoot());
//   for (uint32_t i = 0; i < length; ++i) frontier.Advance(text, length, i, strategy, strategy);
//   for (const auto& path : frontier.GetPaths()) {
//     if (path.errors <= strategy.GetAllowedErrors(length) && path.node.EndsWord()) …
//   }
//
// Keep one object for many searches: it keeps its memory.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_FRONTIER_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_FRONTIER_H_

#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

#include "index/structures/dictionary/gg_tree.h"
#include "interfaces/index/search/search_strategy.h"

namespace Vrel {

// A path through the tree that fits the input so far.
struct CGGSDPath {
  CGGTreeNode node;
  uint32_t depth = 0;    // units from the root to the node
  uint32_t pending = 0;  // units of the input that a longer spelling has taken in advance
  uint32_t errors = 0;
  double cost = 0.0;  // of the errors
};

class CGGFrontier {
 public:
  using Path = CGGSDPath;

  void Start(const CGGTreeNode& root);  // leaves one path, at the root
  void Add(const Path& path) { paths_.push_back(path); }
  // The paths are in no particular order, and several may end at the same node.
  const std::vector<Path>& GetPaths() const { return paths_; }

  uint64_t GetMemory() const { return memory_; }  // in bytes, at the last start; from any thread

  // Extends the paths by the unit at `position` of the text. `chosen` gives the alternatives to it,
  // `current`, mostly the same strategy, the allowed errors and the costs. Throws CException.
  void Advance(const char16_t* text, uint32_t length, uint32_t position, CGGSearchStrategyI& chosen,
               CGGSearchStrategyI& current);

 private:
  using Children = CGGTreeNode::Children;
  static constexpr uint32_t kRemoved = 0xFFFFFFFF;  // errors of a path that a better one replaces
  static constexpr size_t kFewPaths = 100;          // too few to look for such

  // The steps of Advance, in this order:
  void Substitute(const WordSubstitution& spelling, CGGSearchStrategyI& strategy);
  void RemoveRepeated();
  void TakeUnit(char16_t unit);
  bool IsAccepted(char16_t unit) const;
  void FollowSameLetters(const Path& from, const Children& children);
  void FollowOtherLetters(const Path& from, const Children& children, CGGSearchStrategyI& strategy);
  void FollowBehindOneMore(const Path& path, uint32_t budget, CGGSearchStrategyI& strategy);

  std::vector<Path> paths_;
  std::vector<Path> before_;             // those that the current unit continues
  std::vector<Path> reached_, further_;  // by another spelling
  CharAlternatives spelled_;             // to a unit of it
  char16_t unit_ = 0;                    // the current one
  CharAlternatives alternatives_;        // to it
  std::array<uint64_t, 2> accepted_;     // a bit for each of them below 128: most are
  // The alternatives that are no error: the same letter in either case.
  std::array<char16_t, 3> same_letters_;
  uint32_t same_letter_count_ = 0;
  std::vector<uint32_t> known_;  // by a hash of the node, the path's index in before_ + 1
  Children children_;
  Children grandchildren_;
  std::atomic<uint64_t> memory_{0};
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_FRONTIER_H_
