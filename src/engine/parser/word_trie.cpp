#include "engine/parser/word_trie.h"

namespace Vrel {

void WordTrie::Add(std::u16string_view key, int32_t value) {
  String folded;
  for (size_t i = 0; i < key.size(); i = Skip(key, i)) folded += Fold(key[i]);
  std::vector<int32_t>& values = adding_[std::move(folded)];
  if (value == kNoValue || std::find(values.begin(), values.end(), value) != values.end()) return;
  values.push_back(value);
}

void WordTrie::Build() {
  std::vector<const String*> keys;
  value_ends_.assign(1, 0);
  values_.clear();
  for (const auto& [key, values] : adding_) {
    keys.push_back(&key);
    values_.insert(values_.end(), values.begin(), values.end());
    value_ends_.push_back(static_cast<uint32_t>(values_.size()));
  }

  // Level by level: the keys [first, last) share the letters on the way to a node.
  struct Range {
    size_t first, last, depth;
  };
  std::vector<Range> ranges{{0, keys.size(), 0}};
  nodes_.assign(keys.empty() ? 0 : 1, Node{});
  for (size_t at = 0; at < nodes_.size(); ++at) {
    auto [first, last, depth] = ranges[at];
    if (keys[first]->size() == depth) nodes_[at].key = static_cast<int32_t>(first++);
    nodes_[at].first = static_cast<uint32_t>(nodes_.size());
    while (first < last) {
      const char16_t unit = (*keys[first])[depth];
      size_t next = first;
      while (next < last && (*keys[next])[depth] == unit) ++next;
      ranges.push_back({first, next, depth + 1});
      nodes_.push_back({unit});
      ++nodes_[at].count;
      first = next;
    }
  }
  adding_.clear();
}

}  // namespace Vrel
