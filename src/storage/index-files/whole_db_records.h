// Every record of an index: ids 0 to count - 1.
#ifndef STORAGE_INDEX_FILES_WHOLE_DB_RECORDS_H_
#define STORAGE_INDEX_FILES_WHOLE_DB_RECORDS_H_

#include <cstdint>

#include "interfaces/index/structures/gg_search_result.h"

namespace Vrel {

// Hands out ids upwards from 0, one per Next, until the count is reached. Reset starts again at 0
// and ignores the extent, and GetCount gives the full number however far Next has come.
class CWholeDBRecords final : public EngineObject<CGGSearchResultI> {
 public:
  explicit CWholeDBRecords(uint32_t count) : count_(count) {}
  void Reset(const XYExtent*) override { next_ = 0; }
  bool Next(uint32_t* id) override {
    if (next_ >= count_) return false;
    *id = next_++;
    return true;
  }
  uint32_t GetCount() override { return count_; }
  bool IsSpatial() override { return false; }

 private:
  uint32_t next_ = 0;
  const uint32_t count_;
};

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_WHOLE_DB_RECORDS_H_
