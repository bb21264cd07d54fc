// Writes the components of a suggestions index into its folder.
//
//   CTmpFileArray<uint64_t> keys;                         // HashText of each search key, ascending
//   CTmpFileArray<UIntPair> addresses;                    // {key, address}, by key
//   CFileStringStorage labels;                            // what users see
//   …
//   StoreSearchKeys(keys, folder);
//   BuildKeyToAddresses(addresses, folder);
//   BuildAddressLabels(labels, folder);
//
// After a failure, which throws, a part of the file may be there. None of them holds in memory what
// grows with the addresses; only BuildAddressLabels keeps the distinct words of the labels.
//
// Texts of a dictionary are distinct and in the order of code units, else it is not written: text i
// gets the number i.
#ifndef INDEX_WRITERS_SUGGESTION_FILES_H_
#define INDEX_WRITERS_SUGGESTION_FILES_H_

#include "index/writers/file_string_storage.h"
#include "storage/sort/record_orders.h"
#include "storage/sort/tmp_file_array.h"

namespace Vrel {

// ---- Dictionaries ------------------------------------------------------------------------------

// `name`.ggd
void StoreFieldDictionary(CFileStringStorage& keys, const String& name, const String& folder);
void StoreFieldDictionary(const StringArray& keys, const String& name, const String& folder);

// searchkeys.hggd (gg_hashed_dictionary.h). The hashes ascend, each once.
void StoreSearchKeys(CTmpFileArray<uint64_t>& hashes, const String& folder);

// ---- Relationships -----------------------------------------------------------------------------

// The pairs are {key, id}, by key, from 0 on and without gaps; ids below 2^31 stay in their order.

// KeyToAddresses.rel (relationship_file.h).
void BuildKeyToAddresses(CTmpFileArray<UIntPair>& pairs, const String& folder);
// `name`.flrel (flat_relationship.h). Fails without pairs. A key with several ids may
// have any.
void BuildFlatRelationship(CTmpFileArray<UIntPair>& pairs, const String& folder,
                           const String& name);

// ---- Labels ------------------------------------------------------------------------------------

// Labels.csa (label_text_store.h).
void BuildAddressLabels(CFileStringStorage& labels, const String& folder);

}  // namespace Vrel

#endif  // INDEX_WRITERS_SUGGESTION_FILES_H_
