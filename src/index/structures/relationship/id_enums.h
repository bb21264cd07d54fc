// The ids of one key, as the relationships hand them out. Each owns what it reads, so it stays
// valid when its relationship is gone.
#ifndef INDEX_STRUCTURES_RELATIONSHIP_ID_ENUMS_H_
#define INDEX_STRUCTURES_RELATIONSHIP_ID_ENUMS_H_

#include <cstdint>
#include <cstring>
#include <memory>

#include "interfaces/index/structures/gg_search_result.h"
#include "interfaces/storage/index-files/read_only_array.h"
#include "interfaces/storage/streams/stream_adapter.h"

namespace Vrel {

// Ids in which neighbours are folded. An entry is
//
//   v                       the id v, below 2^31
//   v + 2^31                v and v + 1
//   0xFFFFFFFF, v, n        v to v + n - 1
class CCompIDEnum final : public EngineObject<CGGSearchResultI> {
 public:
  // The entries from `first` on; of a list, which begins with their number. Throws CException when
  // the values hold fewer, or no sound ones.
  CCompIDEnum(QBIndex::CReadOnlyArrayI<uint32_t>& values, uint64_t first, uint32_t count);
  CCompIDEnum(QBIndex::CReadOnlyArrayI<uint32_t>& values, uint64_t list);

  void Reset(const XYExtent*) override {
    place_ = 0;
    next_id_ = run_end_ = 0;
  }
  bool Next(uint32_t* id) override {
    if (next_id_ == run_end_ && !FindRun()) return false;
    *id = next_id_++;
    return true;
  }
  bool Take(size_t most, std::vector<uint32_t>* out) override;
  uint32_t GetCount() override { return id_count_; }
  bool IsSpatial() override { return false; }

 private:
  static constexpr uint32_t kPair = 0x80000000;
  static constexpr uint32_t kRun = 0xFFFFFFFF;

  void Read(QBIndex::CReadOnlyArrayI<uint32_t>& values, uint64_t first);
  uint32_t CountIds() const;
  bool FindRun();

  uint32_t count_;
  uint32_t place_ = 0;    // of the next entry
  uint32_t next_id_ = 0;  // up to run_end_ of the entry before it
  uint32_t run_end_ = 0;
  uint32_t id_count_;
  const uint32_t* entries_;
  uint32_t few_[4];  // mostly they fit in here
  std::unique_ptr<uint32_t[]> many_;
};

// Plain ids, read where they lie in a mapped component.
class CURIDEnum final : public EngineObject<CGGSearchResultI> {
 public:
  // Throws CArchiveException when the component does not hold them.
  CURIDEnum(CHndl<IStreamAdapter> stream, uint64_t offset, uint32_t count);

  void Reset(const XYExtent*) override { place_ = 0; }
  bool Next(uint32_t* id) override {
    if (place_ == count_) return false;
    std::memcpy(id, ids_ + uint64_t{place_++} * 4, 4);
    return true;
  }
  uint32_t GetCount() override { return count_; }
  bool IsSpatial() override { return false; }

 private:
  CHndl<IStreamAdapter> stream_;
  const uint8_t* ids_;
  uint32_t count_;
  uint32_t place_ = 0;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_ID_ENUMS_H_
