#include "index/structures/relationship/l2_list.h"

#include <algorithm>

namespace Vrel {

L2List::L2List(PackedValues<uint32_t> words, bool has_common_member)
    : words_(words),
      has_common_member_(has_common_member),
      members_left_(std::max(words.GetCount(), kFewMembers)) {
  const uint64_t count = FindEnd(has_common_member) - has_common_member;
  if (count > 0xFFFFFFFF) throw CArchiveException();
  count_ = static_cast<uint32_t>(count);
}

void L2List::AppendMembers(uint32_t index, std::vector<uint32_t>* ids) {
  const uint64_t place = has_common_member_ ? 0 : uint64_t{count_} + index;
  const uint32_t word = words_[place];
  if (has_common_member_ || word >= kMark) {
    ids->push_back(word & ~kMark);
    return;
  }
  const uint64_t count = FindEnd(word) - word;
  const size_t before = ids->size();
  if (count > members_left_) throw CArchiveException();
  members_left_ -= count;
  ids->resize(before + count);
  words_.CopyTo(ids->data() + before, word, count);
  ids->back() &= ~kMark;
}

uint64_t L2List::FindEnd(uint64_t first) const {
  while (words_[first++] < kMark) {
  }
  return first;
}

}  // namespace Vrel
