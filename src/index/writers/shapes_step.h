// The steps that take the shapes of all records and store them.
//
//   InitShapeSaver(build);
//   build.source->CacheData(build.shape_saver);       // hands in the shape of each record
//   StoreShapes(build);
//
// 7.shs    the shapes of field 7, "Shape"
// 7.rel    from each shape to its records
// 7.ggh    in the build's folder: uint32 field, then as a value storage the shape of each record
#ifndef INDEX_WRITERS_SHAPES_STEP_H_
#define INDEX_WRITERS_SHAPES_STEP_H_

#include "index/writers/build_context.h"

namespace Vrel {

struct ShapeSaverFiles;

void InitShapeSaver(BuildContext& build);
void StoreShapes(BuildContext& build);

// What a shape saver needs to write 7.shs, 7.ggh and 7.tmp, a scratch file; no 7.rel.
ShapeSaverFiles CreateShapeFiles(const BuildContext& build, uint32_t field);

}  // namespace Vrel

#endif  // INDEX_WRITERS_SHAPES_STEP_H_
