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
//
// The steps share its members. Each is a function in a file of its own and throws what fails:
//
//   void BuildL1Relationship(CGGIdxBuilder& build, const String& field_name) {
//     build.StartStep();
//     const uint32_t field = build.FindField(field_name);
//     RecordKeys& records = build.GetKeys(field);         // found by an earlier step
//     …
//     pairs.Create(build.ScratchPath(u"l2rhc.la"));
//     const CHndl<CCompFileStream> out = build.CreateComponent(ComponentName(field, u".rel"));
//     out->WriteUInt32(kComponentVersion);
//     …
//     StoreValues<uint32_t>(values, *out, build.options.relationship_block_size,
//                           build.options.wide, build.tracker, 50);
//     out->Close();
//     build.EndStep();
//   }
//
// What grows with the records never lies in memory: tmp_file_array.h, numbered_texts.h.
#ifndef INDEX_WRITERS_GG_IDX_BUILDER_H_
#define INDEX_WRITERS_GG_IDX_BUILDER_H_

#include <cstdint>
#include <map>
#include <vector>

#include "index/writers/index_records.h"
#include "interfaces/storage/index-files/simple_file_factory.h"
#include "platform/core/path.h"
#include "storage/sort/tmp_file_array.h"
#include "storage/streams/comp_file_stream.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

class CGGShapeSaver;

// How components are laid out. Block sizes count values; below 1 stands for the default.
struct IndexBuildOptions {
  int32_t l2_dictionary_block_size = 512;
  int32_t relationship_block_size = 512;
  int32_t reverse_relationship_block_size = 1024;
  int32_t shape_block_size = 1000;
  bool wide = false;  // the index's 64-bit flag: components may have 4 GiB and more
};

// The key that each record has in one field, as its dictionary numbers them. The keys of the field
// "Shape" are the stored shapes.
struct RecordKeys {
  uint32_t key_count = 0;
  CTmpFileArray<uint32_t> keys;  // by record
};

class CGGIdxBuilder final : public EngineObject<> {
 public:
  ~CGGIdxBuilder() override;

  // `new_folder` is made when it is missing; the caller deletes it after the build.
  void Init(const CHndl<IndexRecords>& records, const CHndl<CSimpleFileFactoryI>& new_files,
            const String& new_folder, const IndexBuildOptions& wanted = {},
            const BuildTracker& follower = {});
  // Without records, to extract an index from another.
  void InitForDataManager(const CHndl<CSimpleFileFactoryI>& new_files, const String& new_folder,
                          const BuildTracker& follower = {});

  CHndl<IndexRecords> source;  // null where no records are read, as in an extraction
  CHndl<CSimpleFileFactoryI> files;
  BuildTracker tracker;
  String folder;  // for scratch files
  IndexBuildOptions options;
  std::map<uint32_t, RecordKeys> record_keys;  // by field
  CHndl<CGGShapeSaver> shape_saver;
  bool is_half = false;  // components are missing

  // Throws CNotSupportedException without a source, CException for an unknown name.
  uint32_t FindField(const String& name) const;
  std::vector<uint32_t> FindFields(const StringArray& names) const;
  RecordKeys& AddKeys(uint32_t field);  // empty
  RecordKeys& GetKeys(uint32_t field);  // throws CNotSupportedException when there are none

  // A new component, open for writing. The step closes it, which reports what failed.
  CHndl<CCompFileStream> CreateComponent(const String& name) const;
  String ScratchPath(std::u16string_view name) const { return JoinPath(folder, name); }

  // The progress of a step goes from 0 to `range`.
  void StartStep(int64_t range = 1000) const;
  void EndStep(int64_t range = 1000) const;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_GG_IDX_BUILDER_H_
