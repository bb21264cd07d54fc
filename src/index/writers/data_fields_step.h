// The steps that write which fields the records have: datafieldsinfo.fld.
//
//   uint32 version                    0x00010000
//   uint32 number of fields
//   for each field, nothing aligned:
//     uint32 length, uint16 units     its name
//     uint32 length, uint16 units     the name of its type
#ifndef INDEX_WRITERS_DATA_FIELDS_STEP_H_
#define INDEX_WRITERS_DATA_FIELDS_STEP_H_

#include "index/writers/build_context.h"
#include "interfaces/index/search/gg_data_manager.h"

namespace Vrel {

void StoreDataFieldsInfo(BuildContext& build);
// The fields of another index, for an extract of it.
void CopyDataFieldsInfo(BuildContext& build, CGGDataManagerI& from);

}  // namespace Vrel

#endif  // INDEX_WRITERS_DATA_FIELDS_STEP_H_
