// The step that writes the spatial indexes, by which a search finds the records nearest to a point.
// It reads the shapes and stored values that earlier steps wrote.
//
// spandex_cell_2.bin, spandex_val_2.bin, spandex_rec_2.bin    the records of field 2 (spat_index.h)
#ifndef INDEX_WRITERS_SPATIAL_INDEX_STEP_H_
#define INDEX_WRITERS_SPATIAL_INDEX_STEP_H_

#include "index/writers/build_context.h"
#include "interfaces/engine/definition/string_enum.h"

namespace Vrel {

// Of ISpatialIndexDesc; null or empty: there are none to write.
void BuildSpatialIndex(BuildContext& build, const ComPtr<IUnknownEnum>& descriptions);

}  // namespace Vrel

#endif  // INDEX_WRITERS_SPATIAL_INDEX_STEP_H_
