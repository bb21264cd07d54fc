// The step that writes all a field's values as a dictionary, and the key of each record.
#ifndef INDEX_WRITERS_L1_DICTIONARIES_H_
#define INDEX_WRITERS_L1_DICTIONARIES_H_

#include "index/writers/build_context.h"

namespace Vrel {

// 3.ggd    the distinct values, trimmed: the keys of field 3
// 3.ggh    in the build's folder: uint32 field, then as a value storage the key of each record
// 3.std    with a standardizer: the forms of the keys; 3.str leads from them to the keys
// 3.ggw    with separators: the words of the keys; 3.wdr leads from them to the keys
//
// - The values of the field are sorted, each run of equal ones with the record where it begins.
// - The distinct ones become the tree of the dictionary;
// - back in the order of records, their numbers are the key of each record.
// - The words of the keys are sorted and stored in the same way.
void BuildL1Dictionaries(BuildContext& build, const String& field_name,
                         const CHndl<CStandardizerI>& standardizer, const String& word_separators);

}  // namespace Vrel

#endif  // INDEX_WRITERS_L1_DICTIONARIES_H_
