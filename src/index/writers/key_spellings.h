// Other spellings of a field's keys, each with a relationship that leads to the keys. The step of
// the field's dictionary calls these when its keys are sorted.
#ifndef INDEX_WRITERS_KEY_SPELLINGS_H_
#define INDEX_WRITERS_KEY_SPELLINGS_H_

#include "index/writers/build_context.h"
#include "index/writers/file_string_storage.h"
#include "storage/sort/record_orders.h"
#include "storage/sort/tmp_file_array.h"

// The dictionary of all standardized forms of the keys (".std"), and from the forms to the keys
// (".str"). Neither of them when there is no form.
void BuildStandardizedKeys(const BuildContext& build, uint32_t field, CFileStringStorage& keys,
                           const CHndl<CStandardizerI>& standardizer);

// From the words of the keys to the keys (".wdr"). `keys_of_words` holds {word, key}, ascending and
// each pair once, and every one of the `word_count` words.
void BuildWordsToKeysRelationship(const BuildContext& build, uint32_t field, uint32_t word_count,
                                  CTmpFileArray<UIntPair>& keys_of_words);

#endif  // INDEX_WRITERS_KEY_SPELLINGS_H_
