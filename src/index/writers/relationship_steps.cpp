// The steps that tell which records have a key, in one field or in several together.

#include <algorithm>

#include "index/search/component_files.h"
#include "index/writers/build_steps.h"
#include "index/writers/l2_dictionary_file.h"
#include "index/writers/relationship_file.h"
#include "storage/sort/external_sort.h"
#include "storage/sort/record_orders.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

namespace {

// Calls use(keys, begin, end) for all records: those from `begin` to `end` - 1 have the same keys in
// the fields.
template <class Use>
void ForEachRun(CGGIdxBuilder& build, const std::vector<uint32_t>& fields, uint32_t units,
                Use&& use) {
  // Needs at least one field, and the columns must be equally long, since the first one gives the
  // number of records.
  std::vector<CTmpFileArray<uint32_t>*> columns;
  for (uint32_t field : fields) columns.push_back(&build.GetKeys(field).keys);
  const uint32_t count = static_cast<uint32_t>(columns[0]->GetCount());
  CProgressStepper progress(build.tracker, units, count);
  std::vector<uint32_t> run(fields.size()), next(fields.size());
  uint32_t begin = 0;
  for (uint32_t record = 0; record < count; ++record) {
    for (size_t i = 0; i < next.size(); ++i) next[i] = columns[i]->At(record);
    if (record == 0 || next != run) {
      // A run is reported only when the next one begins, hence the extra call behind the loop. The
      // keys 7, 7, 4, 4, 4 give (7, 0, 2) and (4, 2, 5).
      if (record > 0) use(run.data(), begin, record);
      // What the swap leaves in `next` does not matter, for the next record overwrites all of it.
      run.swap(next);
      begin = record;
    }
    progress.Tick();
  }
  if (count > 0) use(run.data(), begin, count);
}

}  // namespace

void StoreRecordsOfKeys(CGGIdxBuilder& build, uint32_t field, uint32_t units) {
  // The last step takes what remains, so rounding loses nothing: 1000 splits into 166, 500 and
  // 334.
  const uint32_t read_units = units / 6, sort_units = units / 2;
  IdLists records(build.ScratchPath(u"l2rhc.la"));
  ForEachRun(build, {field}, read_units, [&](const uint32_t* key, uint32_t begin, uint32_t end) {
    records.Add(*key, begin, end);
  });
  // The runs came in the order of records, but the lists can only be coded with the keys
  // ascending.
  records.Sort(build.tracker, sort_units);
  StoreRelationship(build, ComponentName(field, kRelationshipExt), {field}, records,
                    build.GetKeys(field).key_count, units - read_units - sort_units);
}

void BuildL1Relationship(CGGIdxBuilder& build, const String& field_name) {
  build.StartStep();
  StoreRecordsOfKeys(build, build.FindField(field_name), 1000);
  build.EndStep();
}

void BuildL2Relationship(CGGIdxBuilder& build, const StringArray& field_names) {
  build.StartStep();
  const std::vector<uint32_t> fields = build.FindFields(field_names);
  // The tree of the dictionary needs a second field.
  if (fields.size() < 2) throw CNotSupportedException();

  const uint32_t width = static_cast<uint32_t>(fields.size());
  CTmpFileRecordArray runs;  // key, first record, end
  runs.Create(build.ScratchPath(u"l2rhc.la"), width + 2);
  // With two fields, the keys 3 and 8 in the records 10 to 12 become {3, 8, 10, 13}.
  std::vector<uint32_t> run(width + 2);
  ForEachRun(build, fields, 190, [&](const uint32_t* key, uint32_t begin, uint32_t end) {
    std::copy_n(key, width, run.begin());
    run[width] = begin;
    run[width + 1] = end;
    runs.Append(run.data());
  });
  // The loop below compares a key only with the one before it, so equal keys must lie together;
  // StoreL2Dictionary needs them ascending as well.
  ExternalSortL2Keys(runs, build.tracker, 300);

  CTmpFileRecordArray keys;  // each once
  keys.Create(build.ScratchPath(u"l2d.la"), width);
  IdLists records(build.ScratchPath(u"l2rel.la"));
  for (uint64_t i = 0; i < runs.GetCount(); ++i) {
    const uint32_t* next = runs.At(i);
    const uint64_t count = keys.GetCount();
    if (count == 0 || !std::equal(next, next + width, keys.At(count - 1))) keys.Append(next);
    // The number of a key is its place in `keys`, the same one that the tree implies. {3,8,0,2},
    // {3,8,5,6}, {4,1,2,5} give key 0 the records 0, 1 and 5, and key 1 the records 2 to 4. The
    // numbers never descend here, so `records` needs no Sort.
    records.Add(static_cast<uint32_t>(keys.GetCount() - 1), next[width], next[width + 1]);
  }
  runs.Close();
  // The units of this step, 190, 300, 200 and 310, add up to 1000, as in BuildL1Relationship; keep
  // that sum when shifting them.
  StoreL2Dictionary(build, ComponentName(fields, kL2DictionaryExt), fields, keys,
                    build.GetKeys(fields[0]).key_count, 200);
  StoreRelationship(build, ComponentName(fields, kRelationshipExt), fields, records,
                    static_cast<uint32_t>(keys.GetCount()), 310);
  build.EndStep();
}

}  // namespace Vrel
