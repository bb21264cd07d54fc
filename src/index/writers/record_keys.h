// The keys that each record has in some fields, read in the order of the records.
//
//   RecordKeys keys(build, {street, city});
//   for (const uint32_t* key; (key = keys.Next());) {
//     … key[0], key[1], kNoId where the record has none …
//   }
#ifndef INDEX_WRITERS_RECORD_KEYS_H_
#define INDEX_WRITERS_RECORD_KEYS_H_

#include <cstdint>
#include <vector>

#include "index/writers/build_context.h"
#include "interfaces/storage/index-files/read_only_array.h"

namespace Vrel {

// The number of keys in the field's dictionary. Throws CNotSupportedException when it has none.
uint32_t GetKeyCount(const BuildContext& build, uint32_t field);

class RecordKeys {
 public:
  // From the helping caches, as of the last Reload. Throws CNotSupportedException when a field has
  // none, or one for another number of records.
  RecordKeys(const BuildContext& build, const std::vector<uint32_t>& fields);

  // Null behind the last record. Valid until the next call.
  const uint32_t* Next() {
    if (next_ == keys_.size() && !ReadMore()) return nullptr;
    const uint32_t* key = keys_.data() + next_;
    next_ += caches_.size();
    return key;
  }

 private:
  bool ReadMore();

  std::vector<CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>> caches_;
  uint32_t record_count_;
  uint32_t read_ = 0;           // records of which keys_ has held the keys
  std::vector<uint32_t> keys_;  // of some records, those of each side by side
  size_t next_ = 0;             // an index into them
  std::vector<uint32_t> column_;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_RECORD_KEYS_H_
