// Lists the labels of one key of a two-level relationship, whose groups are cells of the map and
// whose members are labels: those that hold a term, or those nearest to a location.
//
//   LabelCollector collector;
//   collector.proximity = filter.HasLocation() ? &filter : nullptr;
//   collector.labels = labels;
//   collector.most_labels = 20;
//   std::vector<LabelHit> hits;
//   collector.CollectList(relationship->GetGroups(category), &hits);
#ifndef INDEX_STRUCTURES_RELATIONSHIP_LABEL_COLLECTOR_H_
#define INDEX_STRUCTURES_RELATIONSHIP_LABEL_COLLECTOR_H_

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "index/structures/proximity/proximity_filter.h"
#include "index/structures/relationship/l2_list.h"
#include "interfaces/index/structures/labels/gg_address_labels_collection.h"

namespace Vrel {

struct LabelHit {
  uint32_t id = 0;  // of the member
  String label;
};

struct LabelCollector {
  // Null: groups come in their own order. Else the nearest ones first, each with all its labels,
  // and none that is farther than 1000 km.
  const ProximityFilter* proximity = nullptr;
  // The first one must occur in the label; alone and with less than 3 units, at its beginning.
  std::span<const String> terms;
  // Writes a label as search terms are written.
  std::function<void(String*)> normalize;
  CHndl<CGGAddressLabelsCollectionI> labels;
  uint32_t most_labels = 0;

  void CollectList(L2List list, std::vector<LabelHit>* hits) const;

 private:
  std::vector<uint32_t> FindNearestGroups(const L2List& list) const;  // their indexes
  void AddLabel(uint32_t id, std::vector<LabelHit>* hits) const;      // if it is wanted
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_LABEL_COLLECTOR_H_
