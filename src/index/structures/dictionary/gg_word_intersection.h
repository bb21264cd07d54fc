// Finds the texts that hold all words of an input, in any order:
//
//   1. The input is split into its words. Each finds the words that it can stand for, and they find
//      the texts that hold them.
//   2. Word after word, only the texts stay that hold this one too. Words that very many texts hold
//      change nothing, unless there are no others.
//   3. So the input up to the end of each word has its matches. They join what the input matches as
//      one text, of which only the longest match counts.
//
//   CGGWordIntersection intersection;                    // keeps its memory
//   result = intersection.Match(question, {*words, *links, u" ", text_count}, alias, whole);
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_WORD_INTERSECTION_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_WORD_INTERSECTION_H_

#include <cstdint>
#include <string_view>
#include <vector>

#include "index/structures/dictionary/gg_s_match_cache.h"
#include "interfaces/index/structures/dictionary/gg_dictionary.h"

namespace Vrel {

// The units of a text between separators, as parts of the text.
std::vector<std::u16string_view> SplitWordsWithEnds(std::u16string_view text,
                                                    std::u16string_view separators);

class CGGWordIntersection {
 public:
  // The single words of a dictionary's texts.
  struct Words {
    CGGDictionaryI& dictionary;
    CGGRelationshipI& texts;  // that hold a word
    std::u16string_view separators;
    uint32_t text_count;
  };

  // `whole` is the match of the input as one text; `alias` accepts only the same letters. Throws
  // CException.
  CHndl<CGGSDMatchResult> Match(const CGGSMatchQuestion& question, const Words& words,
                                const CHndl<CGGSearchStrategyI>& alias,
                                const CHndl<CGGSDMatchResult>& whole);

 private:
  using Entry = CGGSDMatchResult::Entry;

  // False when all words are too common.
  bool MatchWords(const CGGSMatchQuestion& question, const Words& words,
                  const CHndl<CGGSearchStrategyI>& alias, bool take_common,
                  std::vector<Entry>* entries);
  // Marks the texts that hold a word like this one. False when it is too common to tell anything.
  bool MarkTexts(std::u16string_view word, const Words& words,
                 const CHndl<CGGSearchStrategyI>& strategy, bool take_common);
  void KeepMarkedTexts(bool is_first);
  CHndl<CGGSDSearchResultM> ListTexts() const;

  std::vector<uint64_t> marks_;  // one bit for each text
  std::vector<uint32_t> texts_;  // that hold all words so far, ascending
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_WORD_INTERSECTION_H_
