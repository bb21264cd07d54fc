/*
 * Builds a second dictionary from texts derived from a field's keys, and the lists that lead from
 * each such text back to its keys. Both public functions only choose the file extensions, the
 * shares of the progress and how a key is spelled; BuildSpellings collects, sorts and stores.
 */
#include "index/writers/key_spellings.h"

#include "index/search/component_files.h"
#include "index/writers/dictionary_file.h"
#include "index/writers/key_words.h"
#include "index/writers/numbered_texts.h"
#include "index/writers/relationship_file.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

namespace {

struct SpellingFiles {
  std::u16string_view dictionary, relationship;  // extensions
  // Of the tracker's progress.
  uint32_t read_units, sort_units, tree_units, relationship_units;
};

// spell(key, spellings) fills the empty list with those of a key.
template <class Spell>
void BuildSpellings(const CGGIdxBuilder& build, uint32_t field, CFileStringStorage& keys,
                    const SpellingFiles& files, Spell&& spell) {
  NumberedTexts texts(build.folder);
  {
    CProgressStepper progress(build.tracker, files.read_units, keys.GetCount());
    StringArray spellings;
    for (uint32_t key = 0; key < keys.GetCount(); ++key) {
      spellings.clear();
      spell(keys.Get(key), &spellings);
      // The same spelling may come from several keys; each time it is added with the number of its
      // key.
      for (const String& spelling : spellings) texts.Add(spelling, key);
      progress.Tick();
    }
  }
  // Leaves before either component is created.
  if (texts.GetCount() == 0) return;

  CFileStringStorage unique;
  unique.Create(build.ScratchPath(u"spellings.tmp"));
  CTmpFileArray<UIntPair> keys_of_spellings;
  keys_of_spellings.Create(build.ScratchPath(u"w2l1idc.la"));
  // Leaves the distinct spellings in `unique` and pairs of {number of the spelling, key}. The keys
  // "main road" and "main street", split at spaces, give main, road and street, with the pairs {0,
  // 0}, {0, 1}, {1, 0} and {2, 1}.
  texts.Sort(unique, keys_of_spellings, build.tracker, files.sort_units);
  StoreDictionary(build, ComponentName(field, files.dictionary), field, unique, files.tree_units);

  IdLists lists(build.ScratchPath(u"w2l1rel.la"));
  for (uint64_t i = 0; i < keys_of_spellings.GetCount(); ++i) {
    const UIntPair pair = keys_of_spellings.At(i);
    lists.Add(pair.first, pair.second);
  }
  // The count of distinct spellings makes the relationship as long as the dictionary just stored.
  StoreRelationship(build, ComponentName(field, files.relationship), {field}, lists,
                    static_cast<uint32_t>(unique.GetCount()), files.relationship_units);
}

}  // namespace

// The forms are called directly for each key, so they must not be empty here. The shares add up to
// 50, which completes the 950 that the field's dictionary takes of its first 1000.
void BuildStandardizedKeys(const CGGIdxBuilder& build, uint32_t field, CFileStringStorage& keys,
                           const KeyForms& forms) {
  const SpellingFiles files = {kStandardizedExt, kStandardizedKeysExt, 20, 20, 5, 5};
  BuildSpellings(build, field, keys, files, forms);
}

void BuildWords(const CGGIdxBuilder& build, uint32_t field, CFileStringStorage& keys,
                const KeyForms& forms, const String& separators) {
  const SpellingFiles files = {kWordsExt, kWordKeysExt, 50, 150, 100, 650};
  // Here the forms may be empty: SplitKeyIntoWords then takes the words of the key alone.
  BuildSpellings(build, field, keys, files, [&](const String& key, StringArray* words) {
    SplitKeyIntoWords(key, forms, separators, words);
  });
}

}  // namespace Vrel
