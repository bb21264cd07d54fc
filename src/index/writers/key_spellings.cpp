#include "index/writers/key_spellings.h"

#include "index/search/component_files.h"
#include "index/writers/dictionary_file.h"
#include "index/writers/numbered_texts.h"
#include "index/writers/relationship_file.h"
#include "storage/streams/progress_stepper.h"

namespace {

// `keys` holds {spelling, key}, sorted.
void StoreKeysOfSpellings(const BuildContext& build, uint32_t field, std::u16string_view extension,
                          uint64_t spelling_count, CTmpFileArray<UIntPair>& keys, uint32_t units) {
  IdLists lists(build.ScratchPath(u"w2l1rel.la"));
  for (uint64_t i = 0; i < keys.GetCount(); ++i) {
    const UIntPair pair = keys.At(i);
    lists.Add(pair.first, pair.second);
  }
  StoreRelationship(build, ComponentName(field, extension), {field}, lists,
                    static_cast<uint32_t>(spelling_count), units);
}

}  // namespace

void BuildStandardizedKeys(const BuildContext& build, uint32_t field, CFileStringStorage& keys,
                           const CHndl<CStandardizerI>& standardizer) {
  NumberedTexts texts(build.folder);
  {
    CProgressStepper progress(build.tracker, 20, keys.GetCount());
    std::vector<String> key_forms;
    for (uint32_t key = 0; key < keys.GetCount(); ++key) {
      key_forms.clear();
      if (standardizer->Standardize(keys.Get(key).c_str(), &key_forms)) {
        for (const String& form : key_forms) texts.Add(form, key);
      }
      progress.Tick();
    }
  }
  if (texts.GetCount() == 0) return;

  CFileStringStorage forms;
  forms.Create(build.ScratchPath(ComponentName(field, u".tmpstd")));
  CTmpFileArray<UIntPair> keys_of_forms;
  keys_of_forms.Create(build.ScratchPath(u"w2l1idc.la"));
  texts.Sort(forms, keys_of_forms, build.tracker, 20);
  build.Trace(2, u"Building GG Tree\n");
  StoreDictionary(build, ComponentName(field, kStandardizedExt), field, forms, 5);
  StoreKeysOfSpellings(build, field, kStandardizedKeysExt, forms.GetCount(), keys_of_forms, 5);
}

void BuildWordsToKeysRelationship(const BuildContext& build, uint32_t field, uint32_t word_count,
                                  CTmpFileArray<UIntPair>& keys_of_words) {
  build.Trace(3, u"_BuildWordsToL1Relationship\n");
  StoreKeysOfSpellings(build, field, kWordKeysExt, word_count, keys_of_words, 650);
}
