#include "index/structures/relationship/gg_md_array.h"

#include <algorithm>

#include "platform/system/errors.h"

namespace Vrel {

// ---- CGGMDArray --------------------------------------------------------------------------------

CGGMDArray::CGGMDArray(CHndl<Numbers> numbers)
    : numbers_(std::move(numbers)),
      size_(numbers_->GetCount()),
      dimension_count_(numbers_->GetAt(0)),
      first_count_(numbers_->GetAt(1)) {
  if (dimension_count_ < 2 || dimension_count_ > kMostDimensions || first_count_ > size_ - 2) {
    throw CArchiveException();
  }
}

bool CGGMDArray::Lookup(const uint32_t* key, uint32_t* id) const {
  if (key[0] >= first_count_) return false;
  *id = kNoId;
  uint64_t position = numbers_->GetAt(uint64_t{2} + key[0]);
  Window window(*this);
  for (uint32_t level = 1;; ++level) {
    const bool is_last = level + 1 == dimension_count_;
    const Node node(*this, window, position, is_last);
    const uint32_t place = window.Find(node.components, node.count, key[level]);
    if (place == node.count) return false;
    if (is_last) {
      *id = node.first_id + place;
      return true;
    }
    position = window[node.children + place];
  }
}

CGGMDArray::Node::Node(const CGGMDArray& array, Window& window, uint64_t position, bool is_last) {
  if (is_last) first_id = window[position++];
  count = window[position++];
  components = position;
  children = components + count;
  end = is_last ? children : children + count;
  if (end > array.size_ || first_id > kNoId - count) throw CArchiveException();
}

// ---- Window ------------------------------------------------------------------------------------

void CGGMDArray::Window::Move(uint64_t position) {
  count_ = 0;
  if (position >= array_->size_) throw CArchiveException();
  const uint32_t count = static_cast<uint32_t>(std::min<uint64_t>(array_->size_ - position, kSize));
  array_->numbers_->GetRange(position, count, numbers_);
  start_ = position;
  count_ = count;
}

uint32_t CGGMDArray::Window::Find(uint64_t first, uint32_t count, uint32_t wanted) {
  uint32_t begin = 0, end = count;
  while (end - begin > kSize) {
    const uint32_t middle = begin + (end - begin) / 2;
    (array_->numbers_->GetAt(first + middle) <= wanted ? begin : end) = middle;
  }
  if (begin == end) return count;
  if (first + begin < start_ || first + end > start_ + count_) Move(first + begin);
  const uint32_t* from = numbers_ + (first + begin - start_);
  const uint32_t* to = from + (end - begin);
  const uint32_t* found = std::lower_bound(from, to, wanted);
  return found != to && *found == wanted ? begin + static_cast<uint32_t>(found - from) : count;
}

// ---- KeyWalk -----------------------------------------------------------------------------------

KeyWalk::KeyWalk(const CGGMDArray& array, const uint32_t* key, uint32_t begin, uint32_t end)
    : array_(array),
      key_(key),
      levels_(array.dimension_count_, Level(array)),
      end_(uint64_t{2} + array.first_count_) {
  levels_[0].node.children = 2;
  levels_[0].next = begin;
  levels_[0].end = end;
}

bool KeyWalk::Next() {
  count_ = 0;
  for (;;) {
    Level& level = levels_[depth_];
    if (level.next == level.end) {
      if (depth_ == 0) return false;
      --depth_;
    } else if (depth_ + 1 < levels_.size()) {
      Enter(level.window[level.node.children + level.next++]);
    } else {
      first_id_ = level.node.first_id + level.next;
      count_ = level.end - level.next;
      level.next = level.end;
      return true;
    }
  }
}

void KeyWalk::Enter(uint64_t position) {
  const uint32_t wanted = key_[++depth_];
  Level& level = levels_[depth_];
  level.next = level.end = 0;
  level.node = CGGMDArray::Node(array_, level.window, position, depth_ + 1 == levels_.size());
  const auto& [first_id, count, components, children, end] = level.node;
  if (count == 0) return;
  if (position < end_) throw CArchiveException();
  end_ = end;
  if (wanted == kNoId) {
    level.end = count;
  } else if (const uint32_t place = level.window.Find(components, count, wanted); place < count) {
    level.next = place;
    level.end = place + 1;
  }
}

void KeyWalk::GetKey(uint32_t i, uint32_t* key) {
  const uint32_t last = static_cast<uint32_t>(levels_.size()) - 1;
  key[0] = levels_[0].next - 1;
  for (uint32_t k = 1; k <= last; ++k) {
    Level& level = levels_[k];
    const uint32_t place = k < last ? level.next - 1 : level.end - count_ + i;
    key[k] = level.window[level.node.components + place];
  }
}

}  // namespace Vrel
