// Other spellings of whole words: "st" for "saint".
//
//   WordSubstitutions others({{u"SAINT", {u"st", u"ste"}}});
//   others.Find(u"Saint Mary", 10, 0, &found);                // st and ste, each for 5 units
#ifndef INDEX_SEARCH_WORD_SUBSTITUTIONS_H_
#define INDEX_SEARCH_WORD_SUBSTITUTIONS_H_

#include <map>
#include <vector>

#include "index/structures/dictionary/gg_tree.h"
#include "interfaces/index/search/search_strategy.h"

namespace Vrel {

class WordSubstitutions {
 public:
  // At least one word, all in capitals.
  explicit WordSubstitutions(const std::map<String, StringArray>& words);

  // Replaces the content of `out` by the alternatives of all words that begin at the position, in
  // any letter case. Searches ask this at each position: the memory of `out` is used again.
  void Find(const char16_t* text, uint32_t length, uint32_t position,
            std::vector<WordSubstitution>* out) const;

 private:
  CHndl<CGGTree> words_;
  std::vector<StringArray> alternatives_;  // by the word's id
};

}  // namespace Vrel

#endif  // INDEX_SEARCH_WORD_SUBSTITUTIONS_H_
