// Writes the index of a locator, step by step, from the records of a data source.
//
//   auto builder = MakeEngineObject<CGGIdxBuilder>();
//   if (!builder->Init(source, files, folder, options, tracker) ||    // reads all records
//       !builder->StoreDataFieldsInfo() || !builder->StoreShapes()) {
//     return E_FAIL;
//   }
//   for (…) {
//     if (!builder->BuildL1Dictionaries(field, forms, separators)) return E_FAIL;
//   }
//   for (…) {
//     if (!builder->BuildL1Relationship(field)) return E_FAIL;        // or that of several
//   }
//   if (!builder->BuildReverseRelationship(fields) || !builder->BuildSpatialIndex(descriptions)) …
//
// The order is that of the declarations. A step answers false when it fails or is cancelled, and so
// do all after it. An index that did not get to its last step cannot be opened once the builder is
// gone; whoever ordered it deletes it. One thread at a time.
//
// Each step lives in a file of its own (build_context.h).
#ifndef INDEX_WRITERS_GG_IDX_BUILDER_H_
#define INDEX_WRITERS_GG_IDX_BUILDER_H_

#include "index/writers/build_context.h"
#include "index/writers/key_words.h"
#include "interfaces/engine/definition/string_enum.h"
#include "platform/system/errors.h"

namespace Vrel {

class CGGDataManager;
struct IGeometry;

class CGGIdxBuilder final : public EngineObject<> {
 public:
  CGGIdxBuilder();
  ~CGGIdxBuilder() override;

  // `folder` is made when it is missing; the caller deletes it after the build.
  bool Init(const CHndl<IndexRecords>& source, const CHndl<CSimpleFileFactoryI>& files,
            const String& folder, const IndexBuildOptions& options = {},
            const BuildTracker& tracker = {});
  // Without records, to extract an index from another.
  bool InitForDataManager(const CHndl<CSimpleFileFactoryI>& files, const String& folder,
                          const BuildTracker& tracker = {});

  // The whole index at once: the part of another one that lies in the selection, in the coordinates
  // of its shapes. When none of these touches it, the answer is false, too.
  bool ExtractIndex(CGGDataManager& source, IGeometry* selection, bool* nothing_selected);

  bool StoreDataFieldsInfo();
  bool StoreShapes();
  // The field's keys. With separators their words, too; with forms, these, too.
  bool BuildL1Dictionaries(const String& field_name, const KeyForms& forms = {},
                           const String& word_separators = {});
  // The records of each key of the field.
  bool BuildL1Relationship(const String& field_name);
  // The same for several fields: their compound keys, then the records of each.
  bool BuildL2Relationship(const StringArray& field_names);
  // The values that each record has in these fields.
  bool BuildReverseRelationship(const StringArray& field_names);
  // Ends the index, also when there are no descriptions (of ISpatialIndexDesc).
  bool BuildSpatialIndex(const ComPtr<IUnknownEnum>& descriptions);

 private:
  bool Start(const CHndl<CSimpleFileFactoryI>& files, const String& folder,
             const BuildTracker& tracker);

  // Step: a function that takes the context and the rest.
  template <class Step, class... Args>
  bool Run(Step step, const Args&... args) {
    is_sound_ = is_sound_ && GuardBool([&] {
                  step(build_, args...);
                  return true;
                });
    return is_sound_;
  }

  BuildContext build_;
  bool is_sound_ = false;  // started, and nothing has failed
  bool is_half_ = false;   // components are missing
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_GG_IDX_BUILDER_H_
