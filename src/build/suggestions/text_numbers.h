// Numbers texts by their order, however many there are. Equal ones share a number.
//
//   TextNumbers labels(folder);
//   for (…) labels.Add(text);
//   labels.Sort();
//   labels.GetTexts()                     // each once, ascending
//   for (…) … labels.Next() …             // the number of each text, in the order of the first loop
//
// The order is that of the code units. Scratch files lie in the folder; only a few MB are in memory.
// Texts that repeat the one before cost next to nothing, as those of neighbouring houses do.
#ifndef BUILD_SUGGESTIONS_TEXT_NUMBERS_H_
#define BUILD_SUGGESTIONS_TEXT_NUMBERS_H_

#include "index/writers/numbered_texts.h"

namespace Vrel {

class TextNumbers {
 public:
  explicit TextNumbers(const String& folder);

  void Add(std::u16string_view text);
  void Sort();  // once, before what follows

  CFileStringStorage& GetTexts() { return texts_; }
  uint32_t Next();

 private:
  NumberedTexts runs_;  // of equal texts, by their place in the next
  CTmpFileArray<uint32_t> run_lengths_;
  CTmpFileArray<UIntPair> run_numbers_;  // {run, number of its text}
  CFileStringStorage texts_;
  String last_;
  uint32_t length_ = 0;  // adding: so far of the last run; Next: what is left of a run
  uint64_t next_run_ = 0;
};

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_TEXT_NUMBERS_H_
