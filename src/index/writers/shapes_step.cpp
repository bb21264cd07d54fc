// The steps that take the shapes of all records and store them.

#include "index/search/component_files.h"
#include "index/writers/build_steps.h"
#include "index/writers/shape/gg_shape_saver.h"

namespace Vrel {

ShapeSaverFiles CreateShapeFiles(const BuildContext& build, uint32_t field) {
  ShapeSaverFiles files;
  files.storage = build.CreateComponent(ComponentName(field, kShapesExt));
  files.helping_cache = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  files.helping_cache->Open(build.ScratchPath(ComponentName(field, kHelpingCacheExt)),
                            CCompFileStream::kComponentWords);
  files.helping_cache->WriteUInt32(field);
  files.folder = build.folder;
  files.field_number = field;
  files.shape_block_size = build.options.shape_block_size;
  files.relationship_block_size = build.options.reverse_relationship_block_size;
  files.wide = build.options.wide;
  return files;
}

void InitShapeSaver(BuildContext& build) {
  const uint32_t field = build.FindField(u"Shape");
  ShapeSaverFiles files = CreateShapeFiles(build, field);
  files.relationship = build.CreateComponent(ComponentName(field, kRelationshipExt));
  for (uint32_t word : {kComponentVersion, 1u, field}) files.relationship->WriteUInt32(word);

  build.shape_saver = MakeEngineObject<CGGShapeSaver>();
  build.shape_saver->Init(build.source->extent, build.source->coordref, files);
}

void StoreShapes(BuildContext& build) {
  constexpr uint32_t kUnits = 1000;
  if (!build.source || !build.shape_saver) throw CNotSupportedException();
  build.StartStep();
  // The n-th shape is that of record n.
  if (build.shape_saver->GetShapeCount() != build.source->count) {
    throw CNotSupportedException();
  }
  build.shape_saver->Store(build.tracker, kUnits);
  build.shape_saver->Close();
  build.EndStep();
}

}  // namespace Vrel
