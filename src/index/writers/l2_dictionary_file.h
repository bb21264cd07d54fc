// Writes the compound keys of several fields as a component.
//
//   CTmpFileRecordArray keys;                             // of each, its key in every field
//   …
//   StoreL2Dictionary(build, ComponentName(fields, kL2DictionaryExt), fields, keys, street_count,
//                     400);
//
//   uint32 version            0x00010000
//   uint32 number of keys
//   uint32 number of fields, uint32 fields
//   the tree                  (gg_md_array.h) as a value storage of uint32
#ifndef INDEX_WRITERS_L2_DICTIONARY_FILE_H_
#define INDEX_WRITERS_L2_DICTIONARY_FILE_H_

#include <cstdint>
#include <vector>

#include "index/writers/gg_idx_builder.h"
#include "storage/sort/tmp_file_array.h"

namespace Vrel {

// A new component of the build. The keys are distinct and ascending, at least two fields wide and
// without kNoId, which asks for any key; key i gets the number i. `first_key_count` is the number
// of keys that the first field has, whether or not a compound key begins with them. `units` go to
// the tracker's progress.
void StoreL2Dictionary(const CGGIdxBuilder& build, const String& name,
                       const std::vector<uint32_t>& fields, CTmpFileRecordArray& keys,
                       uint32_t first_key_count, uint32_t units);

}  // namespace Vrel

#endif  // INDEX_WRITERS_L2_DICTIONARY_FILE_H_
