// What a dictionary is asked in a match, and its last answers.
//
//   CHndl<CGGSDMatchResult> answer = cache.Find(question);
//   if (!answer) cache.Keep(question, answer = …);
//
// A strategy may get other settings: whoever changes them clears the cache.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_S_MATCH_CACHE_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_S_MATCH_CACHE_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "index/structures/dictionary/gg_s_search_result.h"
#include "interfaces/index/search/search_strategy.h"

namespace Vrel {

struct CGGSMatchQuestion {
  std::u16string_view text;
  // Null, or one byte for each unit. Not 0: the word must have the same letter, in either case.
  const uint8_t* exact_positions = nullptr;
  bool own_words_only = false;  // no linked dictionaries
  CHndl<CGGSearchStrategyI> strategy;
  bool prefix_mode = false;  // the text may end within a word

  bool IsExactAt(size_t position) const { return exact_positions && exact_positions[position]; }
};

class CGGSMatchCache {
 public:
  CHndl<CGGSDMatchResult> Find(const CGGSMatchQuestion& question) const;  // empty: not known
  void Keep(const CGGSMatchQuestion& question, CHndl<CGGSDMatchResult> answer);
  void Clear() { entries_.clear(); }

 private:
  static constexpr size_t kMostEntries = 8;

  struct Entry {
    String text;
    std::string exact_positions;
    bool own_words_only;
    CHndl<CGGSearchStrategyI> strategy;  // held, so that no other one gets its identity
    bool prefix_mode;
    CHndl<CGGSDMatchResult> answer;
  };
  std::vector<Entry> entries_;
  size_t oldest_ = 0;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_S_MATCH_CACHE_H_
