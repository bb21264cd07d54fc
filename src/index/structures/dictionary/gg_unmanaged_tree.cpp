#include "index/structures/dictionary/gg_unmanaged_tree.h"

#include <span>
#include <utility>

namespace {

constexpr uint32_t kHead = 3;  // values of a record before its units

// Reads an array from its start on, some thousand values at a time.
class ForwardReader {
 public:
  explicit ForwardReader(QBIndex::CReadOnlyArrayI<uint32_t>& array)
      : array_(array), size_(array.GetCount()) {}

  // Valid until the next call.
  const uint32_t* Read(uint64_t position, uint64_t count) {
    if (position > size_ || count > size_ - position) throw CArchiveException();
    if (position < begin_ || position + count > begin_ + values_.size()) {
      begin_ = position;
      values_.resize(std::min(std::max(count, kAtOnce), size_ - position));
      array_.GetRange(begin_, values_.size(), values_.data());
    }
    return values_.data() + (position - begin_);
  }

 private:
  static constexpr uint64_t kAtOnce = 16384;

  QBIndex::CReadOnlyArrayI<uint32_t>& array_;
  const uint64_t size_;
  uint64_t begin_ = 0;
  std::vector<uint32_t> values_;
};

// A node whose parent has not come yet.
struct OpenNode {
  uint32_t record;
  uint32_t first;
  uint32_t last;
  size_t place;  // in the nodes
};

// Appends the node in which the children part; returns where it begins.
size_t AppendBranch(const uint32_t* units, std::span<const OpenNode> children,
                    std::vector<char16_t>& nodes) {
  const size_t place = nodes.size();
  const uint32_t first = children.front().first;
  const bool wide =
      std::max(place - children.front().place, size_t{children.back().first} - first) > 0xFFFF;
  if (place - children.front().place > 0xFFFFFFFF) throw CNotSupportedException();
  const auto append = [&](size_t number) {
    nodes.push_back(static_cast<char16_t>(number));
    if (wide) nodes.push_back(static_cast<char16_t>(number >> 16));
  };
  if (wide) nodes.push_back(0);
  nodes.push_back(static_cast<char16_t>(children.size()));
  nodes.push_back(0);
  nodes.insert(nodes.end(), units, units + children.size());
  for (const OpenNode& child : children) append(place - child.place);
  for (const OpenNode& child : children) append(child.first - first);
  return place;
}

// Lets the text of the last node begin with one more unit. False when it is full.
bool AppendText(uint32_t unit, size_t place, std::vector<char16_t>& nodes) {
  char16_t& length = nodes[place + (nodes[place] == 0 ? 2 : 1)];
  if (length == 0xFFFF) return false;
  ++length;
  nodes.push_back(static_cast<char16_t>(unit));
  return true;
}

}  // namespace

CGGTree_::CGGTree_(const CHndl<IStreamAdapter>& stream) {
  if (!stream) throw CNotSupportedException();
  array_ = OpenComponentValues<uint32_t>(stream, stream->Tell(), nullptr, 10);
  const uint64_t last = array_->GetAt(uint64_t{array_->GetAt(0)} + 1);
  // Each word has a record of its own.
  if (last >= array_->GetCount() / kHead) throw CArchiveException();
  word_count_ = static_cast<uint32_t>(last) + 1;
}

UnmanagedTreeNodeP CGGTree_::GetRoot() {
  if (!unfolded_.load(std::memory_order_acquire)) {
    HmAutoLock guard(unfolding_);
    if (!unfolded_) Unfold();
  }
  return UnmanagedTreeNodeP(nodes_.data() + root_, 0, 0, word_count_ - 1);
}

// The records as they stand, each behind those of its children. So the children of a record are the
// last open nodes, and no record is met twice.
void CGGTree_::Unfold() {
  const uint32_t root = array_->GetAt(0);
  ForwardReader in(*array_);
  std::vector<char16_t> nodes;
  std::vector<OpenNode> open;
  for (uint64_t record = 1; record <= root;) {
    const uint32_t* head = in.Read(record, kHead);
    OpenNode node{static_cast<uint32_t>(record), head[0], head[1], nodes.size()};
    const size_t count = head[2];
    const uint32_t* units = in.Read(record + kHead, uint64_t{count} * 2);
    const uint32_t* records = units + count;
    record += kHead + uint64_t{count} * 2;

    const bool one_word = node.first == node.last;
    const bool only_end = count == 1 && units[0] == 0;
    const size_t child_count = one_word ? only_end && records[0] != 0 : count;
    if (node.first > node.last || node.last >= word_count_ || child_count > open.size() ||
        (!one_word && (count == 0 || count > 0xFFFF || only_end))) {
      throw CArchiveException();
    }
    const std::span<const OpenNode> children(open.end() - child_count, open.end());
    uint32_t next = node.first;
    for (size_t i = 0; i < child_count; ++i) {
      const OpenNode& child = children[i];
      if (child.record != records[i] || child.first != next || units[i] > 0xFFFF ||
          (i > 0 && units[i] <= units[i - 1]) || (units[i] == 0 && child.last != next)) {
        throw CArchiveException();
      }
      next = child.last + 1;
    }
    if (child_count > 0 && next != node.last + 1) throw CArchiveException();

    if (one_word && child_count == 1) {
      node.place = children[0].place;  // the end alone
    } else if (one_word) {
      nodes.insert(nodes.end(), units, std::find(units, records, 0u));
      nodes.push_back(0);
    } else if (!(count == 1 && AppendText(units[0], children[0].place, nodes))) {
      node.place = AppendBranch(units, children, nodes);
    } else {
      node.place = children[0].place;
    }
    open.resize(open.size() - child_count);
    open.push_back(node);
  }
  if (open.size() != 1 || open[0].record != root || open[0].first != 0 ||
      open[0].last != word_count_ - 1) {
    throw CArchiveException();
  }
  nodes.shrink_to_fit();
  root_ = open[0].place;
  nodes_ = std::move(nodes);
  fixed_memory_ = nodes_.size() * sizeof(char16_t);
  array_.Reset();
  unfolded_.store(true, std::memory_order_release);
}
