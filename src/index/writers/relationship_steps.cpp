// The steps that tell which records have a key, in one field or in several together.

#include <algorithm>

#include "index/search/component_files.h"
#include "index/search/gg_data_manager.h"
#include "index/structures/relationship/gg_l2_dictionary.h"
#include "index/writers/build_steps.h"
#include "index/writers/l2_dictionary_file.h"
#include "index/writers/record_keys.h"
#include "index/writers/relationship_file.h"
#include "storage/sort/external_sort.h"
#include "storage/sort/record_orders.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

namespace {

// Calls use(key, begin, end) for all records that have a key in each field: those from `begin` to
// `end` - 1 have the same ones.
template <class Use>
void ForEachRun(const BuildContext& build, const std::vector<uint32_t>& fields, uint32_t units,
                Use&& use) {
  RecordKeys keys(build, fields);
  CProgressStepper progress(build.tracker, units, build.source->count);
  std::vector<uint32_t> run(fields.size(), kNoId);
  uint32_t begin = 0, record = 0;
  const auto end_run = [&] {
    if (std::find(run.begin(), run.end(), kNoId) == run.end()) use(run.data(), begin, record);
  };
  for (const uint32_t* key; (key = keys.Next()); ++record) {
    if (!std::equal(run.begin(), run.end(), key)) {
      end_run();
      run.assign(key, key + run.size());
      begin = record;
    }
    progress.Tick();
  }
  end_run();
}

}  // namespace

void BuildL1Relationship(BuildContext& build, const String& field_name) {
  build.StartStep();
  const uint32_t field = build.FindField(field_name);
  build.Reload();
  const uint32_t key_count = GetKeyCount(build, field);

  IdLists records(build.ScratchPath(u"l2rhc.la"));
  ForEachRun(build, {field}, 160, [&](const uint32_t* key, uint32_t begin, uint32_t end) {
    records.Add(*key, begin, end);
  });
  records.Sort(build.tracker, 500);
  StoreRelationship(build, ComponentName(field, kRelationshipExt), {field}, records, key_count,
                    340);
  build.EndStep();
}

void BuildL2Relationship(BuildContext& build, const StringArray& field_names) {
  build.StartStep();
  const std::vector<uint32_t> fields = build.FindFields(field_names);
  if (fields.size() < 2) throw CNotSupportedException();
  build.Reload();

  const uint32_t width = static_cast<uint32_t>(fields.size());
  CTmpFileRecordArray runs;  // key, first record, end
  runs.Create(build.ScratchPath(u"l2rhc.la"), width + 2);
  std::vector<uint32_t> run(width + 2);
  ForEachRun(build, fields, 190, [&](const uint32_t* key, uint32_t begin, uint32_t end) {
    std::copy_n(key, width, run.begin());
    run[width] = begin;
    run[width + 1] = end;
    runs.Append(run.data());
  });
  ExternalSortL2Keys(runs, build.tracker, 300);

  CTmpFileRecordArray keys;  // each once
  keys.Create(build.ScratchPath(u"l2d.la"), width);
  IdLists records(build.ScratchPath(u"l2rel.la"));
  for (uint64_t i = 0; i < runs.GetCount(); ++i) {
    const uint32_t* next = runs.At(i);
    const uint64_t count = keys.GetCount();
    if (count == 0 || !std::equal(next, next + width, keys.At(count - 1))) keys.Append(next);
    records.Add(static_cast<uint32_t>(keys.GetCount() - 1), next[width], next[width + 1]);
  }
  runs.Close();
  StoreL2Dictionary(build, ComponentName(fields, kL2DictionaryExt), fields, keys,
                    GetKeyCount(build, fields[0]), 200);
  StoreRelationship(build, ComponentName(fields, kRelationshipExt), fields, records,
                    static_cast<uint32_t>(keys.GetCount()), 310);
  build.EndStep();
}

}  // namespace Vrel
