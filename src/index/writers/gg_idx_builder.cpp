#include "index/writers/gg_idx_builder.h"

#include <algorithm>

#include "index/search/component_files.h"
#include "index/search/gg_data_manager.h"
#include "index/writers/build_steps.h"
#include "index/writers/extract/index_extraction.h"
#include "index/writers/shape/gg_shape_saver.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

// Deletes the caches of an earlier build: their keys would be taken for those of these records.
bool DeleteHelpingCaches(const String& folder) {
  std::vector<FolderEntry> files;
  return !FolderExists(folder) || (ListFolder(folder, String(u"*") + kHelpingCacheExt, &files) &&
                                   std::ranges::all_of(files, [&](const FolderEntry& file) {
                                     return file.is_folder ||
                                            DeleteFile(JoinPath(folder, file.name));
                                   }));
}

}  // namespace

CGGIdxBuilder::CGGIdxBuilder() = default;

CGGIdxBuilder::~CGGIdxBuilder() {
  if (!is_half_) return;
  build_.shape_saver.Reset();  // closes its files
  // Leaves this file empty, so that no index can be opened with it.
  GuardBool([&] {
    build_.CreateComponent(kDataFieldsFile)->Close();
    return true;
  });
}

bool CGGIdxBuilder::Init(const CHndl<IndexRecords>& source, const CHndl<CSimpleFileFactoryI>& files,
                         const String& folder, const IndexBuildOptions& options,
                         const BuildTracker& tracker) {
  if (!source || !files) return false;
  build_.source = source;
  build_.options = options;
  constexpr IndexBuildOptions kDefault;
  for (auto size :
       {&IndexBuildOptions::l2_dictionary_block_size, &IndexBuildOptions::relationship_block_size,
        &IndexBuildOptions::reverse_relationship_block_size,
        &IndexBuildOptions::shape_block_size}) {
    if (build_.options.*size < 1) build_.options.*size = kDefault.*size;
  }
  return Start(files, folder, tracker) && Run([](BuildContext& build) {
           InitShapeSaver(build);
           if (!build.source->Read(*build.shape_saver)) throw CNotSupportedException();
         });
}

bool CGGIdxBuilder::InitForDataManager(const CHndl<CSimpleFileFactoryI>& files,
                                       const String& folder, const BuildTracker& tracker) {
  return files && Start(files, folder, tracker);
}

bool CGGIdxBuilder::Start(const CHndl<CSimpleFileFactoryI>& files, const String& folder,
                          const BuildTracker& tracker) {
  build_.files = files;
  build_.folder = folder;
  build_.tracker = tracker;
  CreateFolder(folder);  // or it is there
  build_.index = MakeEngineObject<CGGDataManager>();
  is_half_ = is_sound_ =
      DeleteHelpingCaches(folder) && build_.index->LoadIndexDirectory(files, folder);
  return is_sound_;
}

bool CGGIdxBuilder::ExtractIndex(CGGDataManager& source, IGeometry* selection,
                                 bool* nothing_selected) {
  bool is_any = false;
  const bool is_done =
      Run([&](BuildContext& build) { is_any = Vrel::ExtractIndex(build, source, selection); });
  *nothing_selected = is_done && !is_any;
  is_half_ = !(is_done && is_any);
  return !is_half_;
}

bool CGGIdxBuilder::StoreDataFieldsInfo() { return Run(Vrel::StoreDataFieldsInfo); }

bool CGGIdxBuilder::StoreShapes() { return Run(Vrel::StoreShapes); }

bool CGGIdxBuilder::BuildL1Dictionaries(const String& field_name, const KeyForms& forms,
                                        const String& word_separators) {
  return Run(Vrel::BuildL1Dictionaries, field_name, forms, word_separators);
}

bool CGGIdxBuilder::BuildL1Relationship(const String& field_name) {
  return Run(Vrel::BuildL1Relationship, field_name);
}

bool CGGIdxBuilder::BuildL2Relationship(const StringArray& field_names) {
  return Run(Vrel::BuildL2Relationship, field_names);
}

bool CGGIdxBuilder::BuildReverseRelationship(const StringArray& field_names) {
  return Run(Vrel::BuildReverseRelationship, field_names);
}

bool CGGIdxBuilder::BuildSpatialIndex(const ComPtr<IUnknownEnum>& descriptions) {
  is_half_ = !Run(Vrel::BuildSpatialIndex, descriptions);
  return !is_half_;
}

}  // namespace Vrel
