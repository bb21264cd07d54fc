// Walks over the phrases of a text: all runs of words that stand side by side.
//
//   // MAIN ST ULM: "MAIN ST", "MAIN ST ULM", "ST ULM"
//   FindWordRun(words, 2, [&](const String& phrase, size_t first, size_t count) {
//     return Knows(phrase);                                    // true ends the walk
//   });
#ifndef BROKER_SERVICE_WORD_RUNS_H_
#define BROKER_SERVICE_WORD_RUNS_H_

#include "platform/core/text.h"

namespace Vrel {

// Runs of at least `shortest` words, joined by blanks. Whether the walk was ended.
template <class Accept>
bool FindWordRun(const StringArray& words, size_t shortest, Accept&& accept) {
  for (size_t first = 0; first + shortest <= words.size(); ++first) {
    String phrase;
    for (size_t last = first; last < words.size(); ++last) {
      if (last > first) phrase += u' ';
      phrase += words[last];
      const size_t count = last - first + 1;
      if (count >= shortest && accept(phrase, first, count)) return true;
    }
  }
  return false;
}

}  // namespace Vrel

#endif  // BROKER_SERVICE_WORD_RUNS_H_
