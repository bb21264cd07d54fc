// An index while it is written, from the records of a data source.
//
//   const auto build = MakeEngineObject<CGGIdxBuilder>();
//   build->Init(source, files, folder, options, tracker);        // reads all records
//   StoreDataFieldsInfo(*build);                                 // the steps (build_steps.h)
//   …
//   BuildSpatialIndex(*build, descriptions);
//
// After a failure, which throws, nothing more can be done. An index that did not get to its last
// step cannot be opened once this object is gone; whoever ordered it deletes it. One thread at a
// time.
#ifndef INDEX_WRITERS_GG_IDX_BUILDER_H_
#define INDEX_WRITERS_GG_IDX_BUILDER_H_

#include "index/writers/build_steps.h"

namespace Vrel {

class CGGIdxBuilder final : public EngineObject<>, public BuildContext {
 public:
  ~CGGIdxBuilder() override;

  // `new_folder` is made when it is missing; the caller deletes it after the build.
  void Init(const CHndl<IndexRecords>& records, const CHndl<CSimpleFileFactoryI>& new_files,
            const String& new_folder, const IndexBuildOptions& wanted = {},
            const BuildTracker& follower = {});
  // Without records, to extract an index from another.
  void InitForDataManager(const CHndl<CSimpleFileFactoryI>& new_files, const String& new_folder,
                          const BuildTracker& follower = {});
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_GG_IDX_BUILDER_H_
