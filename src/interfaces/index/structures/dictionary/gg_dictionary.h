// The searchable words of one field. A word's id is its position in the order of code units.
//
//   CHndl<CGGMatchResultI> matches;       // which words can the text begin with?
//   if (dictionary->Match(text, length, nullptr, false, strategy, false, &matches)) {
//     matches->Reset();
//     for (CHndl<CGGSearchResultI> words; matches->Next(&matched, &words);) …   // longest first
//   }
//
// One dictionary serves one search at a time and locks itself; Clone gives another thread a view of
// its own over the same data. Members throw what they cannot read: false means that nothing matches,
// or that there is no such word.
#ifndef INTERFACES_INDEX_STRUCTURES_DICTIONARY_GG_DICTIONARY_H_
#define INTERFACES_INDEX_STRUCTURES_DICTIONARY_GG_DICTIONARY_H_

#include <cstdint>
#include <set>
#include <vector>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "interfaces/index/structures/gg_search_result.h"
#include "interfaces/index/structures/relationship/gg_relationship.h"
#include "interfaces/storage/index-files/read_only_array.h"
#include "platform/core/text.h"

namespace Vrel {

struct CGGSearchStrategyI;
struct ProximityFilter;
struct RecordIdFilter;
class StreamCellArray;
template <class T>
class StreamArray;

struct CGGDictionaryI : CGGMemoryConsumerI {
  virtual CHndl<CGGDictionaryI> Clone() = 0;
  virtual void CheckTree() = 0;        // throws without a sound word tree
  virtual void ClearMatchCache() = 0;  // needed when a strategy has got other settings

  // The ids of the words that equal the text, as exactly as the strategy wants it.
  virtual CHndl<CGGSearchResultI> Search(const char16_t* text, uint32_t length,
                                         const CHndl<CGGSearchStrategyI>& strategy) = 0;
  // The words that the text can begin with, for each length that matches.
  //   exact_positions: null, or one byte per position; not 0: only the same letter, in either case
  //   own_words_only: leave out the linked dictionaries
  //   prefix_mode: the last word of the text may be incomplete
  virtual bool Match(const char16_t* text, uint32_t length, const uint8_t* exact_positions,
                     bool own_words_only, const CHndl<CGGSearchStrategyI>& strategy,
                     bool prefix_mode, CHndl<CGGMatchResultI>* out) = 0;

  virtual uint32_t GetWordCount() = 0;
  // The text stays for a few further calls only: copy it.
  virtual bool GetWord(uint32_t id, const char16_t** out) = 0;
  virtual bool CopyWord(uint32_t id, String* out) = 0;  // for threads that share the dictionary
  virtual uint32_t GetFieldIndex() = 0;

  // Linked dictionaries: the single words of the field's texts, and their standardized forms, each
  // with the relationship that leads from its words to the words of this one. False: none linked.
  virtual bool GetWordsDictionary(CHndl<CGGDictionaryI>* words, CHndl<CGGRelationshipI>* links) = 0;
  // `separators` divide a text into words; without any the answer is false.
  virtual bool SetWordsDictionary(const CHndl<CGGDictionaryI>& words, const char16_t* separators,
                                  const CHndl<CGGRelationshipI>& links) = 0;
  virtual bool GetStdDictionary(CHndl<CGGDictionaryI>* forms, CHndl<CGGRelationshipI>* links) = 0;
  virtual void SetStdDictionary(const CHndl<CGGDictionaryI>& forms,
                                const CHndl<CGGRelationshipI>& links) = 0;

  virtual void SetEmptyWordMatchesAll(bool matches) = 0;

  // Frequencies of words and of characters: 0 beyond the table and without one.
  virtual uint32_t GetWordFrequency(uint32_t id) = 0;
  virtual void SetWordFrequencies(const CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>& table) = 0;
  virtual uint32_t GetCharFrequency(uint32_t unit) = 0;  // the low 16 bits count
  virtual void SetCharFrequencies(const CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>& table) = 0;

  // Completing searches: the words that begin with the text, best first, at most max_count. True
  // when there is a hit.
  //   last_word_complete: the text may go on after a blank only
  //   ranks: one for each word; null: none
  //   categories: codes of each word, of which one must be among the accepted ones; nothing
  //     accepted: no condition

  // Found through the cells around the filter's location.
  virtual bool SearchNear(const char16_t* text, bool last_word_complete,
                          const CHndl<CGGSearchStrategyI>& strategy, ProximityFilter* proximity,
                          StreamArray<uint32_t>* ranks, StreamCellArray* categories,
                          const std::set<uint16_t>* accepted, uint32_t max_count,
                          std::vector<CGGSDHit>* hits) = 0;
  // Found in the tree. `by_rank` keeps the best-ranked words, else those that come first; both
  // filters may be null.
  virtual bool SearchIds(const char16_t* text, bool last_word_complete,
                         const CHndl<CGGSearchStrategyI>& strategy, StreamArray<uint32_t>* ranks,
                         bool by_rank, ProximityFilter* proximity, RecordIdFilter* ids,
                         StreamCellArray* categories, const std::set<uint16_t>* accepted,
                         uint32_t max_count, std::vector<CGGSDHit>* hits) = 0;
  // The same without ranks and filters.
  virtual bool SearchIdsDefault(const char16_t* text, bool last_word_complete,
                                const CHndl<CGGSearchStrategyI>& strategy, uint32_t max_count,
                                std::vector<CGGSDHit>* hits) = 0;
  virtual void SetMaxRank(uint32_t rank) = 0;  // the highest in `ranks`; without it they are unused

  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGDictionaryI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_DICTIONARY_GG_DICTIONARY_H_
