#include "index/structures/dictionary/gg_tree.h"

#include <algorithm>
#include <utility>

#include "storage/index-files/fast_storage.h"

namespace Vrel {

namespace {

constexpr uint64_t kMappedTreeMemory = 208;  // in bytes
constexpr uint32_t kHead = 3;                // values of a record before its units

}  // namespace

// ---- CGGTree -----------------------------------------------------------------------------------

CGGTree::CGGTree(const CHndl<IStreamAdapter>& stream) {
  if (!stream) throw CNotSupportedException();
  array_ = OpenValues<uint32_t>(stream, stream->Tell());
  if (stream->IsMapped()) fixed_memory_ = kMappedTreeMemory;
  ReadRoot();
}

CGGTree::CGGTree(std::vector<uint32_t> array) {
  fixed_memory_ = array.size() * sizeof(uint32_t);
  array_ = MakeEngineObject<CFastStorage<uint32_t>>(std::move(array));
  ReadRoot();
}

void CGGTree::ReadRoot() {
  size_ = std::min<uint64_t>(array_->GetCount(), 0xFFFFFFFF);
  // Each word has a record of its own.
  const uint32_t most_words = static_cast<uint32_t>(size_ / kHead);
  if (most_words == 0) throw CArchiveException();
  root_ = ManagedTreeNodeP(this, array_->GetAt(0), static_cast<uint32_t>(size_), 0, most_words - 1);
  if (root_.first_ != 0) throw CArchiveException();
  if (!root_.HasOneWord()) {
    root_children_.resize(2 * size_t{root_.count_});
    array_->GetRange(root_.record_ + kHead, root_.count_ * 2, root_children_.data());
  }
}

// ---- ManagedTreeNodeP --------------------------------------------------------------------------

// The record lies before `below`, where that of the parent begins, so that a damaged tree has no
// cycles either. Its words are among those of the parent.
ManagedTreeNodeP::ManagedTreeNodeP(const CGGTree* tree, uint32_t record, uint32_t below,
                                   uint32_t first, uint32_t last)
    : tree_(tree), record_(record) {
  uint32_t head[kHead + 1] = {};
  const uint64_t left = tree->size_ - std::min<uint64_t>(record, tree->size_);
  if (record == 0 || record >= below || left < kHead) throw CArchiveException();
  tree->array_->GetRange(record, std::min<uint64_t>(left, kHead + 1), head);
  first_ = head[0];
  last_ = head[1];
  count_ = head[2];
  if (first_ < first || last_ > last || first_ > last_ || count_ > (left - kHead) / 2 ||
      (count_ == 0 && first_ != last_)) {
    throw CArchiveException();
  }
  if (count_ > 0) next_ = static_cast<char16_t>(head[kHead]);
}

template <class Take>
void ManagedTreeNodeP::ReadRest(Take take) const {
  uint32_t units[32];
  for (uint32_t i = position_; i < count_; i += std::size(units)) {
    const uint32_t here = std::min<uint32_t>(count_ - i, std::size(units));
    tree_->array_->GetRange(uint64_t{record_} + kHead + i, here, units);
    for (uint32_t k = 0; k < here; ++k) {
      if (units[k] == 0 || !take(static_cast<char16_t>(units[k]))) return;
    }
  }
}

void ManagedTreeNodeP::AppendRest(String* text) const {
  ReadRest([&](char16_t unit) { return text->push_back(unit), true; });
}

bool ManagedTreeNodeP::Follow(std::u16string_view* text, Children* children) {
  if (!HasOneWord()) {
    children->Load(*this);
    const uint32_t i = children->Find(text->front());
    if (i == children->GetCount()) return false;
    *this = children->GetChild(i);
    text->remove_prefix(1);
    return true;
  }
  uint32_t same = 0;
  next_ = 0;
  ReadRest([&](char16_t unit) {
    if (same == text->size()) next_ = unit;
    if (same == text->size() || unit != (*text)[same]) return false;
    ++same;
    return true;
  });
  position_ += same;
  text->remove_prefix(same);
  return text->empty();
}

// ---- Children ----------------------------------------------------------------------------------

void ManagedTreeNodeP::Children::Load(const ManagedTreeNodeP& node) {
  node_ = node;
  if (node.HasOneWord()) {
    only_unit_ = node.next_;
    units_ = &only_unit_;
    count_ = only_unit_ != 0;
    return;
  }
  const uint32_t* list = node.tree_->root_children_.data();
  if (node.record_ != node.tree_->root_.record_) {
    buffer_.resize(size_t{node.count_} * 2);
    node.tree_->array_->GetRange(node.record_ + kHead, buffer_.size(), buffer_.data());
    list = buffer_.data();
  }
  const uint32_t end = node.EndsWord();  // the word's end comes first and is no child here
  count_ = node.count_ - end;
  units_ = list + end;
  records_ = list + node.count_ + end;
}

ManagedTreeNodeP ManagedTreeNodeP::Children::GetChild(uint32_t i) const {
  if (!node_.HasOneWord()) {
    return ManagedTreeNodeP(node_.tree_, records_[i], node_.record_, node_.first_, node_.last_);
  }
  ManagedTreeNodeP child = node_;
  ++child.position_;
  child.next_ = 0;
  if (child.position_ < child.count_) {
    child.next_ = static_cast<char16_t>(
        node_.tree_->array_->GetAt(uint64_t{child.record_} + kHead + child.position_));
  }
  return child;
}

uint32_t ManagedTreeNodeP::Children::Find(char16_t unit) const {
  const uint32_t* found = std::lower_bound(units_, units_ + count_, uint32_t{unit});
  return found != units_ + count_ && *found == unit ? static_cast<uint32_t>(found - units_)
                                                    : count_;
}

uint32_t ManagedTreeNodeP::Children::FindId(uint32_t id) const {
  if (count_ == 0 || id < node_.first_ || id > node_.last_) return count_;
  if (node_.HasOneWord()) return 0;
  const uint32_t* after = std::partition_point(records_, records_ + count_, [&](uint32_t record) {
    return node_.tree_->array_->GetAt(record) <= id;
  });
  return after == records_ ? count_ : static_cast<uint32_t>(after - records_ - 1);
}

}  // namespace Vrel
