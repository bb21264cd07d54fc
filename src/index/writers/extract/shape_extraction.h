// The first step of an extraction: which records go into the extract, and their shapes.
//
//   Renumbering records;
//   if (!ExtractShapes(build, *from, *values, selection, &records)) …             // none is there
//
// - The shapes that have something in common with the selection go to a shape saver, which numbers
//   them anew.
// - The records that have one of them stay.
// - Sorting brings the numbers of the saver to the records.
#ifndef INDEX_WRITERS_EXTRACT_SHAPE_EXTRACTION_H_
#define INDEX_WRITERS_EXTRACT_SHAPE_EXTRACTION_H_

#include "index/structures/relationship/gg_reverse_relationship.h"
#include "index/structures/shape/shape_storage.h"
#include "index/writers/extract/renumbering.h"
#include "index/writers/gg_idx_builder.h"
#include "storage/sort/record_orders.h"
#include "storage/sort/tmp_file_array.h"

namespace Vrel {

// Writes 7.shs and 7.rel of the shapes' field 7. The selection has the coordinates of the shapes.
// Fills `records`, and the build knows the shape of each record of the extract. False, and nothing is
// good for anything, when no shape lies in the selection; all failures throw.
bool ExtractShapes(CGGIdxBuilder& build, CGGShapeStorage& from, CGGReverseRelationship& values,
                   IGeometry* selection, Renumbering* records);

}  // namespace Vrel

#endif  // INDEX_WRITERS_EXTRACT_SHAPE_EXTRACTION_H_
