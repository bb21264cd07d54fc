// The step that writes all a field's values as a dictionary, and the key of each record:
//
// - The values of the field are sorted, each run of equal ones with the record where it begins.
// - The distinct ones become the tree of the dictionary;
// - back in the order of records, their numbers are the key of each record.
// - The words of the keys are sorted and stored in the same way.

#include <algorithm>

#include "index/search/component_files.h"
#include "index/writers/build_steps.h"
#include "index/writers/dictionary_file.h"
#include "index/writers/key_spellings.h"
#include "index/writers/numbered_texts.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

namespace {

// Fills `runs` with {key, first record}, one for each run of equal values.
void ReadKeys(const CGGIdxBuilder& build, uint32_t field, CFileStringStorage& keys,
              CTmpFileArray<UIntPair>& runs) {
  std::optional<FieldValues>& values = build.source->fields[field].values;
  if (!values) throw CNotSupportedException();
  NumberedTexts texts(build.folder);
  values->BeginRead();
  {
    CProgressStepper progress(build.tracker, 50, build.source->count);
    String last;
    for (uint32_t record = 0; record < build.source->count; ++record) {
      const std::u16string_view key = Trim(values->Next());
      if (record == 0 || key != last) {
        texts.Add(key, record);
        last = key;
      }
      progress.Tick();
    }
  }
  texts.Sort(keys, runs, build.tracker, 150);
}

// Gives each record the key of its run.
void FindKeysOfRecords(CGGIdxBuilder& build, uint32_t field, CTmpFileArray<UIntPair>& runs) {
  const uint32_t record_count = build.source->count;
  constexpr uint32_t kUnits = 650;
  ExternalSort(
      runs, [](const UIntPair& a, const UIntPair& b) { return a.second < b.second; }, build.tracker,
      kUnits / 2);
  CTmpFileArray<uint32_t>& keys = build.AddKeys(field).keys;
  CProgressStepper progress(build.tracker, kUnits - kUnits / 2, record_count);
  for (uint64_t i = 0; i < runs.GetCount(); ++i) {
    const uint32_t key = runs.At(i).first;
    const uint64_t end = i + 1 < runs.GetCount() ? runs.At(i + 1).second : record_count;
    while (keys.GetCount() < end) {
      keys.Append(key);
      progress.Tick();
    }
  }
}

}  // namespace

void BuildL1Dictionaries(CGGIdxBuilder& build, const String& field_name, const KeyForms& forms,
                         const String& word_separators) {
  const int64_t range = word_separators.empty() ? 1000 : 2000;
  build.StartStep(range);
  const uint32_t field = build.FindField(field_name);

  CFileStringStorage keys;
  keys.Create(build.ScratchPath(ComponentName(field, u".uktmp")));
  CTmpFileArray<UIntPair> runs;
  runs.Create(build.ScratchPath(u"runs.la"));
  ReadKeys(build, field, keys, runs);
  StoreDictionary(build, ComponentName(field, kDictionaryExt), field, keys, 100);
  FindKeysOfRecords(build, field, runs);
  // Without records the dictionary has the empty key.
  build.GetKeys(field).key_count = std::max(static_cast<uint32_t>(keys.GetCount()), 1u);
  runs.Close();

  if (forms) BuildStandardizedKeys(build, field, keys, forms);
  if (!word_separators.empty()) BuildWords(build, field, keys, forms, word_separators);
  build.EndStep(range);
}

}  // namespace Vrel
