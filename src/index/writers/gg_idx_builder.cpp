/*
 * Holds what the steps of an index build share: the files, the scratch folder, the options, the
 * progress and the keys of the records. Init sets up the output through InitForDataManager, then
 * the shape saver, and last reads all records, so a step can rely on each of these. An extraction
 * calls InitForDataManager alone and has no source. While is_half is set, the destructor makes the
 * index unusable.
 */
#include "index/writers/gg_idx_builder.h"

#include "index/search/component_files.h"
#include "index/writers/build_steps.h"
#include "index/writers/shape/gg_shape_saver.h"
#include "interfaces/index/structures/gg_search_result.h"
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
  // Goes through the block sizes by pointers to members: 0 or -5 for shape_block_size becomes
  // 1000, while 1 stays.
  for (auto size :
       {&IndexBuildOptions::l2_dictionary_block_size, &IndexBuildOptions::relationship_block_size,
        &IndexBuildOptions::reverse_relationship_block_size,
        &IndexBuildOptions::shape_block_size}) {
    if (options.*size < 1) options.*size = kDefault.*size;
  }
  // The order matters: the saver is set up from this object's members, and reading the records
  // hands their shapes to it.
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
  // Set only now, so a failure above leaves the destructor nothing to do, and no file is emptied
  // through a missing factory.
  is_half = true;
}

uint32_t CGGIdxBuilder::FindField(const String& name) const {
  if (!source) throw CNotSupportedException();
  const uint32_t field = source->FindField(name);
  if (field == kNoId) throw CException();
  return field;
}

std::vector<uint32_t> CGGIdxBuilder::FindFields(const StringArray& names) const {
  std::vector<uint32_t> fields;
  for (const String& name : names) fields.push_back(FindField(name));
  return fields;
}

// They are read in order, so a small block is enough.
RecordKeys& CGGIdxBuilder::AddKeys(uint32_t field) {
  constexpr uint32_t kShift = 14, kCachedBlocks = 2;
  // Makes the entry when the field has none. The map never moves its entries, so the reference
  // stays good while keys of other fields are added.
  RecordKeys& added = record_keys[field];
  added.keys.Create(ScratchPath(Format(u"%u.keys", field)), kShift, kCachedBlocks);
  return added;
}

RecordKeys& CGGIdxBuilder::GetKeys(uint32_t field) {
  // Looks the field up with find, as the index operator would add an empty entry for a field whose
  // keys no step has made.
  const auto found = record_keys.find(field);
  if (found == record_keys.end()) throw CNotSupportedException();
  return found->second;
}

CHndl<CCompFileStream> CGGIdxBuilder::CreateComponent(const String& name) const {
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->Open(name, CCompFileStream::kComponentWords, files.Get());
  return stream;
}

void CGGIdxBuilder::StartStep(int64_t range) const { tracker.SetRange(range); }

// Moves the progress to the end whatever the parts of the step added up to; needs the same range
// as StartStep.
void CGGIdxBuilder::EndStep(int64_t range) const { tracker.SetPosition(range); }

}  // namespace Vrel
