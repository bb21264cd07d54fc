// Writes which ids belong to each key: the records of a value, or the keys of a word.
//
//   IdLists records(build.ScratchPath(u"l2rhc.la"));
//   for (…) records.Add(key, record);
//   records.Sort(build.tracker, 640);                   // not needed when the keys ascend
//   StoreRelationship(build, ComponentName(field, kRelationshipExt), {field}, records, key_count,
//                     200);
//
//   uint32 version            0x00010000
//   uint32 number of fields, uint32 fields
//   a value storage of uint32
//     number of keys
//     start of each key's list, as an index into these values, modulo 2^32
//     lists                   number of entries, entries
//   entry
//     v                       the id v, below 2^31
//     v + 2^31                v and v + 1
//     0xFFFFFFFF, v, n        v to v + n - 1, for n from 3 on
#ifndef INDEX_WRITERS_RELATIONSHIP_FILE_H_
#define INDEX_WRITERS_RELATIONSHIP_FILE_H_

#include <cstdint>
#include <string_view>
#include <vector>

#include "index/writers/gg_idx_builder.h"
#include "storage/sort/record_orders.h"
#include "storage/sort/tmp_file_array.h"

namespace Vrel {

// Ids by key, in a scratch file that goes with the object. Failures throw.
class IdLists {
 public:
  explicit IdLists(std::u16string_view path) { runs_.Create(path); }

  // Each pair once, ids below 2^31.
  void Add(uint32_t key, uint32_t id) { Add(key, id, id + 1); }
  // The ids from `begin` to `end` - 1, which take no more room than two.
  void Add(uint32_t key, uint32_t begin, uint32_t end);
  // By key, then by id. Without it a key's ids stay in the order in which they came.
  void Sort(const BuildTracker& tracker, uint32_t units);
  // Writes only the value storage, at the stream's next word. A key without ids gets an empty list.
  // Throws CNotSupportedException for keys that do not ascend or reach the count, CException when
  // the build is cancelled.
  void Store(uint32_t key_count, CCompFileStream& stream, uint32_t values_per_block, bool wide,
             const BuildTracker& tracker = {}, uint32_t units = 0);

 private:
  template <class Use>
  void CodeLists(uint32_t key_count, Use&& use);

  // {key, id * 2}: one id. {key, id * 2 + 1}: all from there to that of the next item, which has
  // the same key. Sorting leaves the two side by side, for no other id lies between them.
  CTmpFileArray<UIntPair> runs_;
};

// A new component of the build. `units` go to the tracker's progress.
void StoreRelationship(const CGGIdxBuilder& build, const String& name,
                       const std::vector<uint32_t>& fields, IdLists& ids, uint32_t key_count,
                       uint32_t units);

}  // namespace Vrel

#endif  // INDEX_WRITERS_RELATIONSHIP_FILE_H_
