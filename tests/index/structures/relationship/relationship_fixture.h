// Relationships from keys to ids for tests.
//
//   auto relationship = MakeEngineObject<CGGRelationship>();
//   relationship->Load(MappedRelationship({{7, 8, 9}, {}, {5}}));
#ifndef TESTS_INDEX_STRUCTURES_RELATIONSHIP_RELATIONSHIP_FIXTURE_H_
#define TESTS_INDEX_STRUCTURES_RELATIONSHIP_RELATIONSHIP_FIXTURE_H_

#include "index/structures/component_fixture.h"
#include "index/structures/relationship/gg_relationship.h"

namespace Vrel {

// The ids of each key; the key is made of the fields 4 and 7.
inline CHndl<IStreamAdapter> MappedRelationship(const std::vector<std::vector<uint32_t>>& ids) {
  std::string head = NumberBytes(2, 4, 7, static_cast<uint32_t>(ids.size())), lists;
  const uint64_t start = head.size() + (ids.size() + 1) * 8;
  for (const auto& list : ids) {
    head += NumberBytes(start + lists.size());
    lists.append(reinterpret_cast<const char*>(list.data()), list.size() * 4);
  }
  return MappedComponent(head + NumberBytes(start + lists.size()) + lists);
}

}  // namespace Vrel

#endif  // TESTS_INDEX_STRUCTURES_RELATIONSHIP_RELATIONSHIP_FIXTURE_H_
