#include "index/writers/relationship_steps.h"

#include <algorithm>

#include "index/search/component_files.h"
#include "index/search/gg_data_manager.h"
#include "index/writers/l2_dictionary_file.h"
#include "index/writers/record_keys.h"
#include "index/writers/relationship_file.h"
#include "interfaces/index/structures/relationship/gg_l2_dictionary.h"
#include "storage/sort/external_sort.h"
#include "storage/streams/progress_stepper.h"

namespace {

String JoinNames(const StringArray& names) {
  String joined;
  for (const String& name : names) (joined.empty() ? joined : joined += u", ") += name;
  return joined;
}

// Calls use(record, key, is_new) for each record that has a key in all fields. `is_new` says that
// the record before it had another one.
template <class Use>
void ForEachKey(const BuildContext& build, const std::vector<uint32_t>& fields, uint32_t units,
                Use&& use) {
  RecordKeys keys(build, fields);
  CProgressStepper progress(build.tracker, units, build.source->GetRecordCount());
  std::vector<uint32_t> last(fields.size(), kNoId);
  bool is_whole = false;
  uint32_t record = 0;
  for (const uint32_t* key; (key = keys.Next()); ++record) {
    const bool is_new = !std::equal(last.begin(), last.end(), key);
    if (is_new) {
      last.assign(key, key + last.size());
      is_whole = std::find(last.begin(), last.end(), kNoId) == last.end();
    }
    if (is_whole) use(record, key, is_new);
    progress.Tick();
  }
}

}  // namespace

void BuildL1Relationship(BuildContext& build, const String& field_name) {
  build.Trace(1, u"Building L1 relationship for %s\n", field_name);
  build.StartStep();
  const uint32_t field = build.FindField(field_name);
  build.Reload();
  const uint32_t key_count = GetKeyCount(build, field);

  IdLists records(build.ScratchPath(u"l2rhc.la"));
  ForEachKey(build, {field}, 160,
             [&](uint32_t record, const uint32_t* key, bool) { records.Add(*key, record); });
  records.Sort(build.tracker, 500);
  StoreRelationship(build, ComponentName(field, kRelationshipExt), {field}, records, key_count,
                    340);
  build.EndStep();
}

void BuildL2Dictionary(BuildContext& build, const StringArray& field_names) {
  build.Trace(1, u"\nBuilding L2 dictionary for %s\n", JoinNames(field_names));
  build.StartStep();
  const std::vector<uint32_t> fields = build.FindFields(field_names);
  if (fields.size() < 2) throw CNotSupportedException();
  build.Reload();

  CTmpFileRecordArray keys;
  keys.Create(build.ScratchPath(u"l2d.la"), static_cast<uint32_t>(fields.size()));
  build.Trace(3, u"Search %u values\n", build.source->GetRecordCount());
  ForEachKey(build, fields, 600, [&](uint32_t, const uint32_t* key, bool is_new) {
    if (is_new) keys.Append(key);
  });
  build.Trace(3, u"Sorting keys\n");
  ExternalSortL2Keys(keys, build.tracker);
  RemoveDuplicateRecords(keys);
  StoreL2Dictionary(build, ComponentName(fields, kL2DictionaryExt), fields, keys,
                    GetKeyCount(build, fields[0]), 400);
  build.EndStep();
}

void BuildL2Relationship(BuildContext& build, const StringArray& field_names) {
  build.Trace(1, u"Building L2 relationship for %s\n", JoinNames(field_names));
  build.StartStep();
  const std::vector<uint32_t> fields = build.FindFields(field_names);
  build.Reload();
  CHndl<CGGL2DictionaryI> dictionary;
  if (fields.size() < 2 || !build.index->GetL2DictionaryByFields(fields, &dictionary)) {
    throw CNotSupportedException();
  }

  IdLists records(build.ScratchPath(u"l2rhc.la"));
  uint32_t id = kNoId;
  ForEachKey(build, fields, 190, [&](uint32_t record, const uint32_t* key, bool is_new) {
    if (is_new && !dictionary->Lookup(key, static_cast<uint32_t>(fields.size()), &id)) {
      throw CNotSupportedException();
    }
    records.Add(id, record);
  });
  // The sort needs the memory more than the dictionaries do.
  const uint64_t budget = build.index->GetMemoryBudget();
  build.index->SetMemoryBudget(0);
  build.index->SetMemoryBudget(budget);
  records.Sort(build.tracker, 500);
  StoreRelationship(build, ComponentName(fields, kRelationshipExt), fields, records,
                    dictionary->GetHeaderWord(), 310);
  build.EndStep();
}
