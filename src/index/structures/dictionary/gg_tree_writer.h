// Turns the sorted words of a dictionary into the array of a tree, in one pass and without holding
// more than two words.
//
//   std::vector<uint32_t> array{0};
//   GGTreeWriter writer([&](uint32_t value) { array.push_back(value); });
//   for (const String& word : words) writer.Add(word);       // word i gets id i
//   array[0] = writer.Finish();
//
// A node stands for all words with its beginning. Their ids are a range, for the words are sorted
// by their units. The array:
//
//   uint32 position of the root's record      counted in values from the start of the array
//   records                                   each behind those of its children
//
//   uint32 first id, last id                  of the words below the node
//   uint32 n
//   uint32 units[n]                           ascending; 0 ends a word
//   uint32 positions[n]                       of the children's records
//
// Where one word is left, its record holds the rest of it as units, with zeros as positions, and no
// further records follow. Only an empty rest is written as a child with the unit 0.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_TREE_WRITER_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_TREE_WRITER_H_

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/core/text.h"
#include "platform/system/errors.h"

namespace Vrel {

// Append takes the array's values one after the other, from index 1 on.
template <class Append>
class GGTreeWriter {
 public:
  explicit GGTreeWriter(Append append) : append_(std::move(append)) {}

  // Throws CNotSupportedException when the word does not come after the one before, and when the
  // array gets longer than 2^32 values.
  void Add(std::u16string_view word) {
    if (count_ > 0) {
      const size_t shared =
          std::mismatch(word.begin(), word.end(), last_.begin(), last_.end()).first - word.begin();
      if (word.substr(shared) <= std::u16string_view(last_).substr(shared)) {
        throw CNotSupportedException();
      }
      Place(shared, std::max(shared, shared_));
      shared_ = shared;
    }
    last_ = word;
    ++count_;
  }

  // Returns the position of the root's record, 0 without any word.
  uint32_t Finish() {
    if (count_ == 0) return 0;
    if (count_ == 1) return WriteRest(0);
    Place(0, shared_);
    return WriteRecord(open_[0]);
  }

 private:
  struct Node {
    uint32_t first = 0;
    std::vector<uint32_t> units;
    std::vector<uint32_t> positions;
  };

  // Writes the last word below the node of its first `branch` units, the most that it shares with a
  // neighbour. Then writes the records of all open nodes with more than `stay` units.
  void Place(size_t stay, size_t branch) {
    const uint32_t id = count_ - 1;
    while (depth_ <= branch) {
      if (depth_ == open_.size()) open_.emplace_back();
      open_[depth_++].first = id;
    }
    if (branch == last_.size()) {
      AddChild(branch, 0, WriteEnd());
    } else {
      AddChild(branch, last_[branch], WriteRest(branch + 1));
    }
    for (; depth_ > stay + 1; --depth_) {
      AddChild(depth_ - 2, last_[depth_ - 2], WriteRecord(open_[depth_ - 1]));
    }
  }

  void AddChild(size_t depth, char16_t unit, uint32_t position) {
    open_[depth].units.push_back(unit);
    open_[depth].positions.push_back(position);
  }

  // The record of the last word's end, and of what follows its first `start` units.
  uint32_t WriteEnd() { return Write(count_ - 1, {}, {}); }
  uint32_t WriteRest(size_t start) {
    std::vector<uint32_t> units(last_.begin() + start, last_.end());
    std::vector<uint32_t> positions(units.size());
    if (units.empty()) {
      units = {0};
      positions = {WriteEnd()};
    }
    return Write(count_ - 1, units, positions);
  }
  uint32_t WriteRecord(Node& node) {
    const uint32_t position = Write(node.first, node.units, node.positions);
    node.units.clear();
    node.positions.clear();
    return position;
  }
  uint32_t Write(uint32_t first, const std::vector<uint32_t>& units,
                 const std::vector<uint32_t>& positions) {
    const uint64_t position = size_;
    size_ += 3 + 2 * units.size();
    if (size_ > 0xFFFFFFFF) throw CNotSupportedException();
    append_(first);
    append_(count_ - 1);
    append_(static_cast<uint32_t>(units.size()));
    for (uint32_t unit : units) append_(unit);
    for (uint32_t child : positions) append_(child);
    return static_cast<uint32_t>(position);
  }

  Append append_;
  uint64_t size_ = 1;  // of the array
  uint32_t count_ = 0;
  String last_;        // the last word, not yet written
  size_t shared_ = 0;  // units that it shares with the one before
  std::vector<Node> open_;
  size_t depth_ = 0;  // nodes in use: those of the last word's beginnings
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_TREE_WRITER_H_
