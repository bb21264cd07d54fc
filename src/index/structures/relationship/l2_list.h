// The groups of one key of a two-level relationship, read where they are stored.
//
//   for (uint32_t i = 0; i < list.GetCount(); ++i) {
//     members.clear();
//     list.AppendMembers(i, &members);
//     … list.GetGroup(i) …
//   }
//
// In words, the last one of a sequence with 2^31 added:
//
//   groups, for each of them where its members begin in the list or, + 2^31, its only one; members
//
// or, when one member is all that every group has: member, groups.
#ifndef INDEX_STRUCTURES_RELATIONSHIP_L2_LIST_H_
#define INDEX_STRUCTURES_RELATIONSHIP_L2_LIST_H_

#include <cstdint>
#include <vector>

#include "storage/streams/stream_array.h"

namespace Vrel {

class L2List {
 public:
  L2List() = default;  // without groups
  // `words` begin with the list and go on to the end of all lists. Members throw CException when
  // they do not hold a sound one.
  L2List(PackedValues<uint32_t> words, bool has_common_member);

  bool HasCommonMember() const { return has_common_member_; }
  uint32_t GetCount() const { return count_; }  // of groups
  uint32_t GetGroup(uint32_t index) const { return words_[index + has_common_member_] & ~kMark; }
  void AppendMembers(uint32_t index, std::vector<uint32_t>* ids);

 private:
  static constexpr uint32_t kMark = 0x80000000;
  static constexpr uint64_t kFewMembers = 1 << 20;

  uint64_t FindEnd(uint64_t first) const;  // behind the sequence

  PackedValues<uint32_t> words_;
  bool has_common_member_ = false;
  uint32_t count_ = 0;
  // Members that may still be read. Groups may share theirs, but a damaged list in which many share
  // very many must not fill the memory.
  uint64_t members_left_ = 0;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_L2_LIST_H_
