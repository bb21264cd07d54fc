// The step that stores the values of each record, to show the records that a search found.
//
//   BuildReverseRelationship(build, {u"Shape", u"Street", u"Number"});
//
// 0_2_5.rev    the fields 0, 2 and 5 (rev_rel_columns_writer.h)
//
// What a field holds of a record:
//
// - its key, kNoId without one, when the field has a dictionary; of shapes their number;
// - else, if all its values are plain numbers, the number: in 32 bits when none has more than 9
//   digits, in 64 bits up to 19 digits, and 0 for an empty value;
// - else the text.
#ifndef INDEX_WRITERS_REVERSE_RELATIONSHIP_STEP_H_
#define INDEX_WRITERS_REVERSE_RELATIONSHIP_STEP_H_

#include "index/writers/build_context.h"

namespace Vrel {

// The order of the names does not matter, nor does one that comes twice.
void BuildReverseRelationship(BuildContext& build, const StringArray& field_names);

}  // namespace Vrel

#endif  // INDEX_WRITERS_REVERSE_RELATIONSHIP_STEP_H_
