// The list of records of a spatial index (spat_index.h), which is as long as the table. In a mapped
// component it stays where it is; else it is read in blocks, when somebody wants a record of theirs.
//
//   const auto records = MakeEngineObject<SpatialRecords>(stream, count, offset);
//   memory.RegisterConsumer(records);                // its blocks then share the index's memory
//   std::vector<uint32_t> ids(50);
//   records->Read(first, ids.size(), ids.data());
//
// Any number of threads may read.
#ifndef INDEX_STRUCTURES_SPATIAL_SPATIAL_RECORDS_H_
#define INDEX_STRUCTURES_SPATIAL_SPATIAL_RECORDS_H_

#include "index/structures/component.h"

namespace Vrel {

class SpatialRecords final : public Component<CGGMemoryConsumerI> {
 public:
  // `count` records from byte `offset` of the component on, which must hold so many.
  SpatialRecords(const CHndl<IStreamAdapter>& stream, uint64_t count, uint64_t offset);

  uint64_t GetCount() const { return count_; }
  void Read(uint64_t first, size_t count, uint32_t* out) const {
    records_->GetRange(first, count, out);
  }

 private:
  const uint64_t count_;
  CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> records_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SPATIAL_SPATIAL_RECORDS_H_
