// Makes an index for an area out of an opened one: with the records whose shapes touch the area,
// and only with the keys that these have. All numbers are given anew, without gaps and in the order
// of the source, shapes excepted.
//
//   if (!ExtractIndex(build, source, selection)) …                  // nothing lies there
//
// - The shapes in the selection are stored; they tell which records stay.
// - The relationships are copied with those records, and keep the keys that still have any.
// - A dictionary keeps the keys that stored values and relationships still have, and of its words
//   those that lead to them; a dictionary of compound keys those of its relationship.
// - The stored values of the records are copied with the new numbers.
// - The spatial indexes are built from the extract itself.
//
// In memory are a few bits for each record, shape and key of the source.
#ifndef INDEX_WRITERS_EXTRACT_INDEX_EXTRACTION_H_
#define INDEX_WRITERS_EXTRACT_INDEX_EXTRACTION_H_

#include "index/search/gg_data_manager.h"
#include "index/writers/gg_idx_builder.h"

namespace Vrel {

// The selection has the coordinates of the source's shapes. False when none of them touches it; all
// failures throw. Others may search the source meanwhile, with next to no caches, but nobody may
// extract from it.
bool ExtractIndex(CGGIdxBuilder& build, CGGDataManager& source, IGeometry* selection);

}  // namespace Vrel

#endif  // INDEX_WRITERS_EXTRACT_INDEX_EXTRACTION_H_
