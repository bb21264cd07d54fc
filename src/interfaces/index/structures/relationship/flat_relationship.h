// The relationships of a suggestions index: from a key to ids, and from a key to groups of ids. The
// data manager hands out an own one for each caller. A key beyond the last one has none; members
// throw what they cannot read.
#ifndef INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_FLAT_RELATIONSHIP_H_
#define INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_FLAT_RELATIONSHIP_H_

#include <cstdint>
#include <set>
#include <vector>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "interfaces/module/core/counting.h"
#include "platform/core/text.h"

namespace Vrel {

struct LabelCollector;
struct RankedIdCollector;

struct CFlatRelationshipI : CGGMemoryConsumerI {
  virtual void GetIds(uint32_t key, std::vector<uint32_t>* ids) = 0;  // replaces the content
  virtual uint32_t GetKeyCount() = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CFlatRelationshipI() = default;
};

struct L2Group {
  uint32_t id = 0;
  std::vector<uint32_t> members;
};

struct LabelHit {
  uint32_t id = 0;  // of the member
  String label;
};

// Groups, members and the filters given in are ascending.
struct CGGL2RelationshipI : CGGMemoryConsumerI {
  virtual void GetGroups(uint32_t key, std::vector<L2Group>* groups) = 0;
  // Feeds all members: the collector keeps the best-ranked and the nearest ones.
  virtual void CollectRanked(uint32_t key, RankedIdCollector* collector) = 0;
  // The labels of the members that the collector wants, nearest groups first.
  virtual void CollectLabels(uint32_t key, LabelCollector* collector,
                             std::vector<LabelHit>* labels) = 0;
  // Adds the members of those groups to the set.
  virtual void GetMemberIdsOfGroups(uint32_t key, const std::vector<uint32_t>& groups,
                                    std::set<uint32_t>* ids) = 0;
  virtual void GetGroupsIn(uint32_t key, const std::vector<uint32_t>& filter,
                           std::vector<L2Group>* groups) = 0;
  virtual uint64_t GetKeyCount() = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGL2RelationshipI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_FLAT_RELATIONSHIP_H_
