// The array in which a level-2 dictionary keeps its compound keys, and how it is searched.
//
//   CGGMDArray array(numbers);
//   uint32_t id;
//   if (array.Lookup(key, &id)) …
//
//   const uint32_t any_city[] = {street, kNoId};
//   for (KeyWalk walk(array, any_city, street, street + 1); walk.Next();) {
//     … walk.GetCount() keys from walk.GetFirstId() on …
//   }
//
// It is a tree. Each node holds the components that follow those on the way to it:
//
//   root         number of components of a key, at least 2
//                c, the number of first components: they are 0 to c - 1
//                position of the node of each, as an index into the array
//   inner node   c
//                c components, ascending
//                position of the node of each
//   last node    id of its first key
//                c
//                c last components, ascending; the ids of their keys are neighbours
//
// Nodes stand in the order of their keys, and a parent before its children. Empty ones, of which no
// key comes, may stand anywhere. Any number of threads may read the array.
#ifndef INDEX_STRUCTURES_RELATIONSHIP_GG_MD_ARRAY_H_
#define INDEX_STRUCTURES_RELATIONSHIP_GG_MD_ARRAY_H_

#include <cstdint>
#include <utility>
#include <vector>

#include "interfaces/index/structures/gg_search_result.h"
#include "interfaces/storage/index-files/read_only_array.h"

namespace Vrel {

class CGGMDArray {
 public:
  using Numbers = QBIndex::CReadOnlyArrayI<uint32_t>;

  // Throws CException when there is no sound root. Nodes are checked when they are read.
  explicit CGGMDArray(CHndl<Numbers> numbers);

  uint32_t GetDimensionCount() const { return dimension_count_; }
  uint32_t GetFirstCount() const { return first_count_; }  // of first components
  // kNoId is a component like any other. A key that is missing gives kNoId, or leaves the id alone
  // when not even its first component exists. Throws CException for a damaged array.
  bool Lookup(const uint32_t* key, uint32_t* id) const;

 private:
  friend class KeyWalk;
  class Window;
  struct Node;
  static constexpr uint32_t kMostDimensions = 1000;

  CHndl<Numbers> numbers_;
  uint64_t size_;
  uint32_t dimension_count_;
  uint32_t first_count_;
};

// Numbers of the array that stand side by side, read in one call.
class CGGMDArray::Window {
 public:
  explicit Window(const CGGMDArray& array) : array_(&array) {}

  uint32_t operator[](uint64_t position) {
    if (position - start_ >= count_) Move(position);
    return numbers_[position - start_];
  }
  // The place of `wanted` among `count` ascending numbers from `first` on; `count` when it is none
  // of them.
  uint32_t Find(uint64_t first, uint32_t count, uint32_t wanted);

 private:
  static constexpr uint32_t kSize = 16;

  void Move(uint64_t position);

  const CGGMDArray* array_;
  uint64_t start_ = 0;
  uint32_t count_ = 0;
  uint32_t numbers_[kSize];
};

struct CGGMDArray::Node {
  Node() = default;
  // Throws CException when the array ends before it.
  Node(const CGGMDArray& array, Window& window, uint64_t position, bool is_last);

  uint32_t first_id = 0;  // last nodes only
  uint32_t count = 0;
  uint64_t components = 0;  // where they begin
  uint64_t children = 0;    // where their positions begin
  uint64_t end = 0;
};

// Visits, in their order, the keys that match one in which kNoId stands for any component.
class KeyWalk {
 public:
  // Visits only keys whose first component is one from `begin` to `end` - 1, whatever that of `key`
  // is. Array and key outlive the walk.
  KeyWalk(const CGGMDArray& array, const uint32_t* key, uint32_t begin, uint32_t end);

  // The next ones that differ only in their last component; false at the end. Throws CException for
  // a damaged array.
  bool Next();
  uint32_t GetFirstId() const { return first_id_; }
  uint32_t GetCount() const { return count_; }
  // Gives the i-th of these keys.
  void GetKey(uint32_t i, uint32_t* key);

 private:
  struct Level {
    explicit Level(const CGGMDArray& array) : window(array) {}
    CGGMDArray::Window window;
    CGGMDArray::Node node;
    // Places of the matching components that are still to be visited.
    uint32_t next = 0;
    uint32_t end = 0;
  };
  void Enter(uint64_t position);

  const CGGMDArray& array_;
  const uint32_t* key_;
  std::vector<Level> levels_;
  uint32_t depth_ = 0;  // of the node that the walk is in
  // The end of the last node entered. The next one must begin behind it, so that the walk ends even
  // in a damaged array.
  uint64_t end_;
  uint32_t first_id_ = 0;
  uint32_t count_ = 0;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_GG_MD_ARRAY_H_
