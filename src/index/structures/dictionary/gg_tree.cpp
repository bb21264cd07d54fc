/*
 * Turns a tree stored as an array of 32-bit values into compact byte nodes for searches, each part
 * when it is first reached. ReadRoot finds the root record; GetNode hands out the node of a
 * subtree and builds it under a lock if it is not there yet. A subtree with few words is unfolded
 * whole by UnfoldAll, a larger one by UnfoldNode for its top node alone, whose children follow
 * through GetChildNode. Both check the records against each other and throw CArchiveException
 * where they disagree.
 */
#include "index/structures/dictionary/gg_tree.h"

#include <span>
#include <utility>

namespace Vrel {

namespace {

// First id, last id and number of units. Behind the units stand as many positions of child
// records.
constexpr uint32_t kHead = 3;  // values of a record before its units

// Reads along an array, some thousand values at a time but none far behind the last record.
class ForwardReader {
 public:
  ForwardReader(QBIndex::CReadOnlyArrayI<uint32_t>& array, uint32_t last_record)
      : array_(array), size_(array.GetCount()), last_record_(last_record) {}

  // Valid until the next call.
  const uint32_t* Read(uint64_t position, uint64_t count) {
    if (position > size_ || count > size_ - position) throw CArchiveException();
    if (position < begin_ || position + count > begin_ + values_.size()) {
      begin_ = position;
      // Reading ahead stops at the head of the last record; `count` below still covers its units.
      // Without the inner min the difference would wrap for those units, as they lie behind
      // last_record_.
      const uint64_t left = last_record_ - std::min(position, last_record_) + kHead;
      values_.resize(std::min(std::max(count, std::min(left, kAtOnce)), size_ - position));
      array_.GetRange(begin_, values_.size(), values_.data());
    }
    return values_.data() + (position - begin_);
  }

 private:
  static constexpr uint64_t kAtOnce = 16384;

  QBIndex::CReadOnlyArrayI<uint32_t>& array_;
  const uint64_t size_;
  const uint64_t last_record_;
  uint64_t begin_ = 0;
  std::vector<uint32_t> values_;
};

// A node whose parent has not come yet.
struct OpenNode {
  uint32_t record = 0;
  uint32_t first = 0;
  uint32_t last = 0;
  size_t place = 0;  // in the nodes
};

// Writes nodes as gg_tree.h shows them.
class NodeWriter {
 public:
  // Both return where the node begins.
  size_t AddWord(const uint32_t* rest, const uint32_t* end) {
    uint32_t all = 0;
    for (const uint32_t* unit = rest; unit != end; ++unit) all |= *unit;
    if (all > 0xFFFF) throw CArchiveException();
    const size_t length = std::min<size_t>(end - rest, 0xFFFF);
    const uint32_t shift = length > 0xFF || all > 0xFF;
    size_t place = size_;
    uint8_t* to = MakeRoom(3 + length);
    *to++ = static_cast<uint8_t>(shift << 2);
    to = Put(0, shift, to);
    to = Put(length, shift, to);
    // The text stands back to front, so that AddUnit can put a unit before it by appending to the
    // bytes.
    for (const uint32_t* first = end - length; end != first;) to = Put(*--end, shift, to);
    // Of a word with 65,540 units the last 65,535 are in the node now. The five at the front go
    // through AddUnit, which begins a branch with one child once the node is full.
    size_ = to - nodes_.data();
    while (end != rest) place = AddUnit(*--end, {.place = place});
    return place;
  }
  size_t AddBranch(const uint32_t* units, std::span<const OpenNode> children) {
    const size_t place = size_, count = children.size();
    const uint32_t first = children.front().first;
    // The first child lies farthest back and the last one has the highest first id, so these two
    // bound all numbers below. Up to 255 they take one byte each, with 300 two (shift 1), with
    // 70,000 four (shift 2).
    const size_t most =
        std::max(place - children.front().place, size_t{children.back().first} - first);
    if (most > 0xFFFFFFFF) throw CNotSupportedException();
    const uint32_t number_shift = (most > 0xFF) + (most > 0xFFFF);
    const uint32_t unit_shift = count > 0xFF || units[count - 1] > 0xFF;
    uint8_t* to = MakeRoom(3 + 3 * count);
    *to++ = static_cast<uint8_t>(unit_shift << 2 | number_shift);
    to = Put(count, unit_shift, to);
    to = Put(0, unit_shift, to);
    for (size_t i = 0; i < count; ++i) to = Put(units[i], unit_shift, to);
    for (const OpenNode& child : children) to = Put(place - child.place, number_shift, to);
    for (const OpenNode& child : children) to = Put(child.first - first, number_shift, to);
    size_ = to - nodes_.data();
    return place;
  }
  // Lets the words of the node written last begin with one more unit; returns where it begins then.
  size_t AddUnit(uint32_t unit, const OpenNode& node) {
    // Making room may move the nodes, so it comes before `length` is taken as a pointer into them.
    uint8_t* to = MakeRoom(1);
    const uint32_t shift = nodes_[node.place] >> 2, most = shift > 0 ? 0xFFFF : 0xFF;
    uint8_t* length = &nodes_[node.place + 1 + (size_t{1} << shift)];
    const uint32_t next = length[0] + (shift > 0 ? length[1] << 8 : 0) + 1;
    if (unit > most || next > most) return AddBranch(&unit, {&node, 1});
    length[0] = static_cast<uint8_t>(next);
    if (shift > 0) length[1] = static_cast<uint8_t>(next >> 8);
    size_ = Put(unit, shift, to) - nodes_.data();
    return node.place;
  }
  // Behind a node without text.
  void AddAddress(const void* address) {
    MakeRoom(sizeof(address) / sizeof(uint32_t));
    std::memcpy(&nodes_[size_], &address, sizeof(address));
    size_ += sizeof(address);
  }
  std::vector<uint8_t> Finish() {
    nodes_.resize(size_ + 20);  // as far as a search reads
    nodes_.shrink_to_fit();
    return std::move(nodes_);
  }

 private:
  // For so many numbers behind the nodes.
  uint8_t* MakeRoom(size_t count) {
    // One number more than asked for, because Put writes four bytes even where a number takes one
    // and so reaches past the end of the node.
    const size_t size = size_ + (count + 1) * sizeof(uint32_t);
    if (size > nodes_.size()) nodes_.resize(size + 4096);  // the vector doubles its own memory
    return nodes_.data() + size_;
  }
  // Returns where the next number goes; writes four bytes in any case.
  static uint8_t* Put(size_t number, uint32_t shift, uint8_t* to) {
    const auto bytes = static_cast<uint32_t>(number);
    std::memcpy(to, &bytes, sizeof(bytes));
    return to + (size_t{1} << shift);
  }

  std::vector<uint8_t> nodes_;
  size_t size_ = 0;  // of the nodes; what lies behind them is room
};

}  // namespace

CGGTree::CGGTree(const CHndl<IStreamAdapter>& stream, uint32_t words_at_once)
    : words_at_once_(words_at_once) {
  if (!stream) throw CNotSupportedException();
  array_ = OpenComponentValues<uint32_t>(stream, stream->Tell(), nullptr, 10);
  ReadRoot();
}

CGGTree::CGGTree(std::vector<uint32_t> array)
    : array_(MakeEngineObject<CFastStorage<uint32_t>>(std::move(array))) {
  ReadRoot();
}

void CGGTree::ReadRoot() {
  // The first value is the position of the root record, the one behind that record's start its
  // last id. An array of 10 values has room for three heads of 3 values, so the last id may be 2
  // at most.
  const uint64_t last = array_->GetAt(uint64_t{array_->GetAt(0)} + 1);
  // Each word has a record of its own.
  if (last >= array_->GetCount() / kHead) throw CArchiveException();
  word_count_ = static_cast<uint32_t>(last) + 1;
  root_.begin = 1;
  root_.record = array_->GetAt(0);
  root_.last = word_count_ - 1;
}

// Follows the first child only, so it gives a whole word just where a single one lies below the
// node.
void CGGTreeNode::AppendRest(String* text) const {
  CGGTreeNode node = *this;
  for (;;) {
    const Parts parts(node.node_);
    for (uint32_t i = node.position_; i < parts.length; ++i) {
      text->push_back(static_cast<char16_t>(parts.GetText(i)[0]));
    }
    if (parts.count == 0) return;
    text->push_back(static_cast<char16_t>(parts.units[0]));  // the text was too long for one node
    node = node.GetChild(parts, 0);
  }
}

CGGTreeNode CGGTree::GetRoot() { return CGGTreeNode(GetNode(root_), 0, 0, word_count_ - 1); }

// `address` points to the bytes that AddAddress wrote behind the parent. They may lie unaligned,
// hence the memcpy.
const uint8_t* CGGTree::GetChildNode(const uint8_t* address, uint32_t child) {
  Unfolded* parent;
  std::memcpy(&parent, address, sizeof(parent));
  return parent->tree->GetNode(parent->children[child]);
}

const uint8_t* CGGTree::GetNode(Subtree& subtree) {
  if (const uint8_t* node = subtree.node.load(std::memory_order_acquire)) return node;
  HmAutoLock guard(unfolding_);
  // Another thread may have built the node while this one waited for the lock. The release store
  // below pairs with the acquire load above, so whoever sees the pointer without the lock also
  // sees the finished bytes.
  if (const uint8_t* node = subtree.node) return node;
  Unfolded& unfolded = unfolded_.emplace_back();
  unfolded.tree = this;
  try {
    const bool all = subtree.last - subtree.first < words_at_once_;
    const size_t place = all ? UnfoldAll(subtree, &unfolded) : UnfoldNode(subtree, &unfolded);
    subtree.node.store(unfolded.nodes.data() + place, std::memory_order_release);
  } catch (...) {
    unfolded_.pop_back();
    throw;
  }
  fixed_memory_ += unfolded.nodes.size() + unfolded.children.size() * sizeof(Subtree);
  // The whole tree has been unfolded at once, so no subtree is left that would have to read the
  // array.
  if (&subtree == &root_ && unfolded.children.empty()) array_.Reset();
  return subtree.node;
}

// Its children are unfolded when a search comes to them.
size_t CGGTree::UnfoldNode(const Subtree& subtree, Unfolded* out) {
  uint32_t head[kHead];
  array_->GetRange(subtree.record, kHead, head);
  const uint32_t count = head[2];
  if (head[0] != subtree.first || head[1] != subtree.last || count == 0 || count > 0xFFFF) {
    throw CArchiveException();
  }
  std::vector<uint32_t> units(size_t{count} * 2);
  array_->GetRange(subtree.record + kHead, units.size(), units.data());
  const uint32_t* const records = &units[count];
  std::vector<OpenNode> children(count);
  out->children = std::vector<Subtree>(count);
  uint64_t begin = subtree.begin;
  uint32_t next = subtree.first;
  // The records of the children fill the space from subtree.begin to this record without a gap,
  // and their ids the range of the subtree. If a child's record is at 40 and has 2 units, it ends
  // at 40 + 3 + 4 = 47, where the records of the next child begin. Unit 0 may lead to one word
  // only.
  for (uint32_t i = 0; i < count; ++i) {
    if (records[i] < begin || records[i] >= subtree.record || units[i] > 0xFFFF ||
        (i > 0 && units[i] <= units[i - 1])) {
      throw CArchiveException();
    }
    array_->GetRange(records[i], kHead, head);
    const auto [first, last, child_count] = head;
    if (first != next || last < first || last > subtree.last || (units[i] == 0 && last != first)) {
      throw CArchiveException();
    }
    Subtree& child = out->children[i];
    child.begin = static_cast<uint32_t>(begin);
    child.record = records[i];
    child.first = children[i].first = first;
    child.last = last;
    begin = records[i] + kHead + uint64_t{child_count} * 2;
    next = last + 1;
  }
  if (next != subtree.last + 1 || begin != subtree.record) throw CArchiveException();
  NodeWriter nodes;
  // The children have no nodes yet, so their places are all 0 and the address behind the node
  // leads to them instead. It is the address of `out`, which therefore must not move while the
  // node is in use.
  const size_t place = nodes.AddBranch(units.data(), children);
  nodes.AddAddress(out);
  out->nodes = nodes.Finish();
  return place;
}

// The records as they stand, each behind those of its children. So the children of a record are the
// last open nodes, and no record is met twice.
size_t CGGTree::UnfoldAll(const Subtree& subtree, Unfolded* out) {
  ForwardReader in(*array_, subtree.record);
  NodeWriter nodes;
  std::vector<OpenNode> open;
  for (uint64_t record = subtree.begin; record <= subtree.record;) {
    const uint32_t* head = in.Read(record, kHead);
    // Copied now, since the next Read may replace the values behind `head`.
    OpenNode node{static_cast<uint32_t>(record), head[0], head[1], 0};
    const size_t count = head[2];
    const uint32_t* units = in.Read(record + kHead, uint64_t{count} * 2);
    const uint32_t* records = units + count;
    record += kHead + uint64_t{count} * 2;

    const bool one_word = node.first == node.last;
    const bool only_end = count == 1 && units[0] == 0;
    // A record with one word holds the rest of its text and has no children. The exception is a
    // single unit 0 with a position behind it: such a record stands for its child and gets no node
    // of its own.
    const size_t child_count = one_word ? only_end && records[0] != 0 : count;
    if (node.first > node.last || node.last >= word_count_ || child_count > open.size() ||
        (!one_word && (count == 0 || count > 0xFFFF || only_end))) {
      throw CArchiveException();
    }
    // Points into `open`, so it must be used up before the children are dropped below.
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
      node.place = children[0].place;
    } else if (one_word) {
      node.place = nodes.AddWord(units, std::find(units, records, 0u));
    } else if (count == 1) {
      // A lone unit joins the text of its child, which is the node written last, as AddUnit
      // requires. A chain of three such records thus adds three units to one node instead of three
      // nodes.
      node.place = nodes.AddUnit(units[0], children[0]);
    } else {
      node.place = nodes.AddBranch(units, children);
    }
    open.resize(open.size() - child_count);
    open.push_back(node);
  }
  if (open.size() != 1 || open[0].record != subtree.record || open[0].first != subtree.first ||
      open[0].last != subtree.last) {
    throw CArchiveException();
  }
  out->nodes = nodes.Finish();
  return open[0].place;
}

}  // namespace Vrel
