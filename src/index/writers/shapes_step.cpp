// The steps that take the shapes of all records and store them.

#include "index/search/component_files.h"
#include "index/writers/build_steps.h"
#include "index/writers/shape/gg_shape_saver.h"

namespace Vrel {

ShapeSaverFiles CreateShapeFiles(const CGGIdxBuilder& build, uint32_t field) {
  ShapeSaverFiles files;
  files.storage = build.CreateComponent(ComponentName(field, kShapesExt));
  files.folder = build.folder;
  files.field_number = field;
  files.shape_block_size = build.options.shape_block_size;
  files.wide = build.options.wide;
  return files;
}

// Needs build.source, whose extent fixes the steps before the first shape comes in.
void InitShapeSaver(CGGIdxBuilder& build) {
  build.shape_saver = MakeEngineObject<CGGShapeSaver>();
  build.shape_saver->Init(build.source->extent, build.source->coordref,
                          CreateShapeFiles(build, build.FindField(u"Shape")));
}

// Expects that the source has handed in its shapes by now. A count other than the source's is
// refused before anything is stored, since keys are matched to records by position alone.
void StoreShapes(CGGIdxBuilder& build) {
  if (!build.source || !build.shape_saver) throw CNotSupportedException();
  build.StartStep();
  // The n-th shape is that of record n.
  if (build.shape_saver->GetShapeCount() != build.source->count) {
    throw CNotSupportedException();
  }
  const uint32_t field = build.FindField(u"Shape");
  RecordKeys& records = build.AddKeys(field);
  build.shape_saver->Store(build.tracker, 900, &records.keys);
  build.shape_saver->Close();
  // Asked after Store, when the count is that of distinct stored shapes. Before it, the count
  // would be that of the records.
  records.key_count = build.shape_saver->GetShapeCount();
  StoreRecordsOfKeys(build, field, 100);
  build.EndStep();
}

}  // namespace Vrel
