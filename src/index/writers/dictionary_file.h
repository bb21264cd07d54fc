// Writes the keys of a dictionary as a tree file.
//
//   StoreDictionary(build, ComponentName(field, kDictionaryExt), field, keys, 100);
//
//   uint32 version            0x00010000
//   uint32 field
//   the tree's array          (gg_tree_writer.h) as a value storage of uint32, 8192 in a block
#ifndef INDEX_WRITERS_DICTIONARY_FILE_H_
#define INDEX_WRITERS_DICTIONARY_FILE_H_

#include "index/writers/file_string_storage.h"
#include "index/writers/gg_idx_builder.h"

namespace Vrel {

// A new component of the build. The keys are distinct and in the order of code units, which
// NumberedTexts gives them; key i gets the number i. Without keys there is the empty one. `units`
// go to the tracker's progress.
void StoreDictionary(const CGGIdxBuilder& build, const String& name, uint32_t field,
                     CFileStringStorage& keys, uint32_t units);
// The same as a plain file in a folder, where the scratch file lies, too.
void StoreDictionary(const String& folder, const String& name, uint32_t field,
                     CFileStringStorage& keys);
// Writes only the tree, to a stream that stands behind the header. `scratch` is a path for the
// array while it is made.
void StoreGGTree(CCompFileStream& stream, const String& scratch, CFileStringStorage& keys,
                 bool wide, const BuildTracker& tracker = {}, uint32_t units = 0);

}  // namespace Vrel

#endif  // INDEX_WRITERS_DICTIONARY_FILE_H_
