// Writes the index of a locator, step by step, from the records of a data source.
//
//   auto builder = MakeEngineObject<CGGIdxBuilder>();
//   if (!builder->Init(source, files, folder, options, tracker)) return E_FAIL;    // reads them
//   all if (!builder->StoreDataFieldsInfo() || !builder->StoreShapes()) return E_FAIL; for (…) if
//   (!builder->BuildL1Dictionaries(field, standardizer, separators)) return E_FAIL; for (…) if
//   (!builder->BuildL1Relationship(field)) return E_FAIL;               // or L2 …
//
// The order is that of the declarations. A step answers false when it fails or is cancelled; the
// index is then good for nothing, and whoever ordered it deletes it. One thread at a time.
//
// Each step lives in a file of its own (build_context.h).
#ifndef INDEX_WRITERS_GG_IDX_BUILDER_H_
#define INDEX_WRITERS_GG_IDX_BUILDER_H_

#include "index/writers/build_context.h"
#include "platform/system/errors.h"

class CGGIdxBuilder final : public EngineObject<> {
 public:
  CGGIdxBuilder();
  ~CGGIdxBuilder() override;

  // `folder` is made when it is missing; the caller deletes it after the build. A missing tracker
  // means that nobody follows the build.
  bool Init(const CHndl<CGGDatabaseI>& source, const CHndl<CSimpleFileFactoryI>& files,
            const String& folder, const IndexBuildOptions& options = {},
            const CHndl<CTrackCancelI>& tracker = {});
  // Without records, to extract an index from another.
  bool InitForDataManager(const CHndl<CSimpleFileFactoryI>& files, const String& folder,
                          const CHndl<CTrackCancelI>& tracker = {});

  bool StoreDataFieldsInfo();
  bool StoreShapes();
  // The field's keys. With separators their words, too; with a standardizer, its forms of them.
  bool BuildL1Dictionaries(const String& field_name, const CHndl<CStandardizerI>& standardizer = {},
                           const String& word_separators = {});

 private:
  // Step: a function that takes the context and the rest.
  template <class Step, class... Args>
  bool Run(Step step, const Args&... args) {
    return CatchEngine(false, [&] {
      step(build_, args...);
      return true;
    });
  }

  BuildContext build_;
};

#endif  // INDEX_WRITERS_GG_IDX_BUILDER_H_
