#include "engine/parser/word_trie.h"

#include <deque>

namespace Vrel {

void WordTrie::Add(std::u16string_view key, int32_t value) {
  if (key.size() > kLongestKey) return;
  String folded;
  folded.reserve(key.size());
  for (size_t i = 0; i < key.size(); i = Skip(key, i)) folded += Fold(key[i]);
  adding_.emplace_back(std::move(folded), value);
}

void WordTrie::Build() {
  std::vector<const String*> keys;
  value_ends_.assign(1, 0);
  values_.clear();
  std::stable_sort(adding_.begin(), adding_.end(),
                   [](const auto& a, const auto& b) { return a.first < b.first; });
  for (const auto& [key, value] : adding_) {
    if (keys.empty() || *keys.back() != key) {
      keys.push_back(&key);
      value_ends_.push_back(value_ends_.back());
    }
    const auto known = values_.begin() + value_ends_.end()[-2];
    if (value == kNoValue || values_.end() - known == kMostValues ||
        std::find(known, values_.end(), value) != values_.end()) {
      continue;
    }
    values_.push_back(value);
    ++value_ends_.back();
  }

  // Level by level: the keys [first, last) share the letters on the way to a node.
  struct Range {
    size_t first, last, depth;
  };
  std::deque<Range> ranges{{0, keys.size(), 0}};  // of the nodes from `at` on
  nodes_.assign(keys.empty() ? 0 : 1, Node{});
  for (size_t at = 0; at < nodes_.size(); ++at) {
    auto [first, last, depth] = ranges.front();
    ranges.pop_front();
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
  adding_ = {};
}

}  // namespace Vrel
