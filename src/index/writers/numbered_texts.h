// Texts that outgrow memory, each with a number. In order, the distinct ones are the keys of a
// dictionary, and the numbers tell what each key came from.
//
//   NumberedTexts words(build.folder);
//   for (uint32_t key = 0; …) {
//     for (const String& word : SplitKeyIntoWords(…)) words.Add(word, key);
//   }
//   CFileStringStorage unique;                            // word i of the dictionary
//   unique.Create(build.ScratchPath(u"3.uwtmp"));
//   CTmpFileArray<UIntPair> keys_of_words;                // {word, key}, ascending, each once
//   keys_of_words.Create(build.ScratchPath(u"w2l1idc.la"));
//   words.Sort(unique, keys_of_words, build.tracker, 150);
//
// So nobody needs to look a text up in the dictionary that was made of it.
#ifndef INDEX_WRITERS_NUMBERED_TEXTS_H_
#define INDEX_WRITERS_NUMBERED_TEXTS_H_

#include <string_view>

#include "index/writers/file_string_storage.h"
#include "storage/sort/record_orders.h"
#include "storage/sort/text_sorter.h"
#include "storage/sort/tmp_file_array.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

class NumberedTexts {
 public:
  // Scratch files lie in the folder.
  explicit NumberedTexts(std::u16string_view folder) : texts_(folder) {}

  // The text ends at a zero unit.
  void Add(std::u16string_view text, uint32_t number);
  uint64_t GetCount() const { return texts_.GetCount(); }

  // Appends each distinct text to `unique`, in the order of code units, and {place in `unique`,
  // number} to `origins`, ascending. Throws CException when the build is cancelled. Once.
  void Sort(CFileStringStorage& unique, CTmpFileArray<UIntPair>& origins,
            const BuildTracker& tracker, uint32_t units);

 private:
  TextSorter texts_;
  String text_;  // the one that is added, with its number
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_NUMBERED_TEXTS_H_
