// What the steps of an index build share: the records, where the components go, and whom to tell.
//
// A step is a function in a file of its own. It throws what fails:
//
//   void BuildL1Relationship(BuildContext& build, const String& field_name) {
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
#ifndef INDEX_WRITERS_BUILD_CONTEXT_H_
#define INDEX_WRITERS_BUILD_CONTEXT_H_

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

struct BuildContext {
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

#endif  // INDEX_WRITERS_BUILD_CONTEXT_H_
