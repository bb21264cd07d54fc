#include "index/writers/gg_idx_builder.h"

#include "index/search/component_files.h"
#include "index/writers/shape/gg_shape_saver.h"
#include "platform/system/files.h"

namespace Vrel {

CGGIdxBuilder::~CGGIdxBuilder() {
  if (!is_half) return;
  shape_saver.Reset();  // closes its files
  // Leaves this file empty, so that no index can be opened with it.
  Guard([&] { CreateComponent(kDataFieldsFile)->Close(); });
}

void CGGIdxBuilder::Init(const CHndl<IndexRecords>& records,
                         const CHndl<CSimpleFileFactoryI>& new_files, const String& new_folder,
                         const IndexBuildOptions& wanted, const BuildTracker& follower) {
  if (!records) throw CNotSupportedException();
  source = records;
  options = wanted;
  constexpr IndexBuildOptions kDefault;
  for (auto size :
       {&IndexBuildOptions::l2_dictionary_block_size, &IndexBuildOptions::relationship_block_size,
        &IndexBuildOptions::reverse_relationship_block_size,
        &IndexBuildOptions::shape_block_size}) {
    if (options.*size < 1) options.*size = kDefault.*size;
  }
  InitForDataManager(new_files, new_folder, follower);
  InitShapeSaver(*this);
  source->Read(*shape_saver);
}

void CGGIdxBuilder::InitForDataManager(const CHndl<CSimpleFileFactoryI>& new_files,
                                       const String& new_folder, const BuildTracker& follower) {
  if (!new_files) throw CNotSupportedException();
  files = new_files;
  folder = new_folder;
  tracker = follower;
  CreateFolder(folder);  // or it is there
  is_half = true;
}

}  // namespace Vrel
