/*
 * Collapses neighbouring equal texts into runs, sorts one entry per run and lets Next replay the
 * runs in their old order. For a, a, b, a the run lengths are 2, 1, 1, and Next gives the number
 * of a twice, that of b, then that of a again.
 */
#include "build/suggestions/text_numbers.h"

#include "platform/core/path.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

TextNumbers::TextNumbers(const String& folder) : runs_(folder) {
  run_lengths_.Create(JoinPath(folder, u"lengths.tmp"));
  run_numbers_.Create(JoinPath(folder, u"numbers.tmp"));
  texts_.Create(JoinPath(folder, u"distinct.tmp"));
}

void TextNumbers::Add(std::u16string_view text) {
  if (length_ == 0 || text != last_) {
    if (length_ > 0) run_lengths_.Append(length_);
    length_ = 0;
    last_ = text;
    runs_.Add(text, static_cast<uint32_t>(run_lengths_.GetCount()));
  }
  ++length_;
}

void TextNumbers::Sort() {
  // Closes the last run; the zero then makes Next load the first one.
  if (length_ > 0) run_lengths_.Append(length_);
  length_ = 0;
  runs_.Sort(texts_, run_numbers_, {}, 0);
  // Swapped to {run, number}, the pairs sort by run, so a run's index finds its pair.
  for (uint64_t i = 0; i < run_numbers_.GetCount(); ++i) {
    const UIntPair run = run_numbers_.At(i);
    run_numbers_.Set(i, {run.second, run.first});
  }
  ExternalSort(run_numbers_, CompareUIntPairLess());
}

uint32_t TextNumbers::Next() {
  if (length_ == 0) length_ = run_lengths_.At(next_run_++);
  --length_;
  return run_numbers_.At(next_run_ - 1).second;
}

}  // namespace Vrel
