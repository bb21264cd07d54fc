// The steps that write an index, in their order, each once or several times (gg_idx_builder.h). A step
// reads what earlier ones have written, and throws when it fails or is cancelled.
#ifndef INDEX_WRITERS_BUILD_STEPS_H_
#define INDEX_WRITERS_BUILD_STEPS_H_

#include "index/search/gg_data_manager.h"
#include "index/writers/gg_idx_builder.h"
#include "index/writers/key_words.h"
#include "interfaces/engine/definition/string_enum.h"

namespace Vrel {

struct ShapeSaverFiles;

// ---- Fields and shapes -------------------------------------------------------------------------

// datafieldsinfo.fld    which fields the records have (data_fields_step.cpp)
void StoreDataFieldsInfo(CGGIdxBuilder& build);
// The fields of another index, for an extract of it.
void CopyDataFieldsInfo(CGGIdxBuilder& build, CGGDataManager& from);

// 7.shs    the shapes of field 7, "Shape"
// 7.rel    from each shape to its records
void InitShapeSaver(CGGIdxBuilder& build);  // then source->Read hands in the shapes
void StoreShapes(CGGIdxBuilder& build);
// What a shape saver needs to write 7.shs.
ShapeSaverFiles CreateShapeFiles(const CGGIdxBuilder& build, uint32_t field);

// ---- Keys --------------------------------------------------------------------------------------

// 3.ggd    the distinct values of field 3, trimmed: its keys
// 3.std    the other forms of the keys, if there are any; 3.str leads from them to the keys
// 3.ggw    with separators: the words of the keys; 3.wdr leads from them to the keys
void BuildL1Dictionaries(CGGIdxBuilder& build, const String& field_name, const KeyForms& forms = {},
                         const String& word_separators = {});

// 7.rel      from each key of field 7 to its records
void BuildL1Relationship(CGGIdxBuilder& build, const String& field_name);
void StoreRecordsOfKeys(CGGIdxBuilder& build, uint32_t field, uint32_t units);  // within a step
// 3_5.l2d    the compound keys of the fields 3 and 5: the pairs of keys that occur in the records
// 3_5.rel    from each compound key to its records
void BuildL2Relationship(CGGIdxBuilder& build, const StringArray& field_names);

// ---- Values and places -------------------------------------------------------------------------

// 0_2_5.rev    the values that each record has in the fields 0, 2 and 5 (rev_rel_columns_writer.h)
//
// - its key when the field has a dictionary; of shapes their number;
// - else, if all values of the field are plain numbers, the number: in 32 bits when none has more
//   than 9 digits, in 64 bits up to 19 digits, and 0 for an empty value;
// - else the text.
//
// The order of the names does not matter, nor does one that comes twice.
void BuildReverseRelationship(CGGIdxBuilder& build, const StringArray& field_names);

// spandex_cell_2.bin, spandex_val_2.bin, spandex_rec_2.bin    by which a search finds the records of
//                                                             field 2 nearest to a point (spat_index.h)
//
// The descriptions are of ISpatialIndexDesc; null or empty: there are none to write. Ends the index.
void BuildSpatialIndex(CGGIdxBuilder& build, const ComPtr<IUnknownEnum>& descriptions);

}  // namespace Vrel

#endif  // INDEX_WRITERS_BUILD_STEPS_H_
