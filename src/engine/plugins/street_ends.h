// Where the lines of streets begin and end. Streets cross where they have an end in common.
//
//   KnownStreetEnds known;                                 // for all requests
//   const StreetEnds ends = known.Find(ids, records, {});
//   for (const StreetEnd& end : *ends) … end.street …      // its place among the ids
#ifndef ENGINE_PLUGINS_STREET_ENDS_H_
#define ENGINE_PLUGINS_STREET_ENDS_H_

#include <memory>
#include <mutex>
#include <span>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"

namespace Vrel {

struct IRecordBatch;

struct StreetEnd : ShapeSummary::End {
  bool has_z;
  int32_t street;  // its number in its list
  bool is_last;    // of the points of that street

  auto GetPlace() const { return std::tie(x, y, z); }
};
// Sorted by place. Requests share them.
using StreetEnds = std::shared_ptr<const std::vector<StreetEnd>>;

StreetEnds SortEnds(std::span<const ShapeSummary> streets);

// The lines of a country's Main St lie everywhere in its index, and requests for crossings did little else than read
// them. Those of long lists are kept when they are read a second time. From any thread.
class KnownStreetEnds {
 public:
  // Those in boxes that the filter does not want may be missing.
  StreetEnds Find(const std::vector<uint32_t>& records, IRecordBatch* batch,
                  const BoxFilter& wants);

 private:
  static constexpr size_t kLong = 200;        // records
  static constexpr size_t kMost = 2'000'000;  // of both: 64 MB, and the last list
  // To compare long lists in order took longer than to find where they cross.
  struct Hash {
    size_t operator()(const std::vector<uint32_t>& records) const {  // never empty
      return records.size() + 31 * (records.front() + 31 * size_t{records.back()});
    }
  };

  std::mutex lock_;
  std::unordered_map<std::vector<uint32_t>, StreetEnds, Hash> known_;  // null: read once
  size_t count_ = 0;  // of the records and ends in it
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_STREET_ENDS_H_
