// The searchable dictionary: the words of one field in a tree, all searches over it, and the way
// back from ids to words.
//
//   CHndl<CGGDictionaryI> towns = OpenTreeDictionary(stream, field, u"");
//   const CHndl<CGGDictionaryI> own = towns->Clone();   // for another thread: shares the tree
//   for (const auto ids = own->Search(text, length, strategy); ids->Next(&id);) …
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_S_DICTIONARY_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_S_DICTIONARY_H_

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <deque>
#include <span>
#include <string_view>
#include <vector>

#include "index/structures/component.h"
#include "index/structures/dictionary/alias_strategy.h"
#include "index/structures/dictionary/gg_filtered_search.h"
#include "index/structures/dictionary/gg_frontier.h"
#include "index/structures/dictionary/gg_s_match_cache.h"
#include "index/structures/dictionary/gg_s_search_result.h"
#include "index/structures/dictionary/gg_tree.h"
#include "index/structures/dictionary/gg_word_intersection.h"
#include "interfaces/index/structures/dictionary/gg_dictionary.h"

namespace Vrel {

// ---- Opening -----------------------------------------------------------------------------------

// The tree's array begins at the stream's position, behind the component's two header words. Throws
// CException when there is no sound tree. `option`, in any case, is one of
//   "TryIntegers"    a match passes over leading zeros, of the input and of the words
//   "OnlyIntegers"   a match takes the leading digits of the input only
//   "CHNBrokering"   Search finds all words that stand anywhere in the input
// any other text means none of them.
CHndl<CGGDictionaryI> OpenTreeDictionary(const CHndl<IStreamAdapter>& stream, uint32_t field,
                                         std::u16string_view option);

// A dictionary of its own for words that no component holds: the i-th word gets id i. Throws
// CException when they do not ascend by their units, each once, or when there are none.
CHndl<CGGDictionaryI> BuildMemoryTreeDictionary(std::span<const String> words);
// Its tree alone, for a walk of one's own.
CHndl<CGGTree> BuildMemoryTree(std::span<const String> words);

// ---- The dictionary ----------------------------------------------------------------------------

class CGGSDictionary final : public EngineObject<CGGDictionaryI> {
 public:
  // A copy shares the tree with `source`, whose memory figures count the caches of all its copies.
  CGGSDictionary(CHndl<CGGTree> tree, uint32_t field, std::u16string_view option,
                 CHndl<CGGSDictionary> source = nullptr);
  ~CGGSDictionary() override;

  // Nothing of it can be trimmed.
  bool IsTrimmable() override { return false; }
  uint64_t GetMemoryWanted() override { return GetMemoryUsed(); }
  uint64_t GetMemoryUsed() override {
    return kMemory + word_memory_ + frontier_.GetMemory() + tree_->GetMemoryUsed();
  }
  uint64_t GetMemoryLimit() override { return GetMemoryUsed(); }
  void SetMemoryLimit(uint64_t) override {}
  void AttachMemoryManager(uint32_t, CGGMemoryManagerI*) override {}
  void SetName(const char16_t* name) override { tree_->SetName(name); }
  const char16_t* GetName() override { return tree_->GetName(); }

  CHndl<CGGDictionaryI> Clone() override;
  void CheckTree() override { tree_->GetRoot(); }
  void ClearMatchCache() override;

  CHndl<CGGSearchResultI> Search(const char16_t* text, uint32_t length,
                                 const CHndl<CGGSearchStrategyI>& strategy) override;
  bool Match(const char16_t* text, uint32_t length, const uint8_t* exact_positions,
             bool own_words_only, const CHndl<CGGSearchStrategyI>& strategy, bool prefix_mode,
             CHndl<CGGMatchResultI>* out) override;

  uint32_t GetWordCount() override { return tree_->GetWordCount(); }
  bool GetWord(uint32_t id, const char16_t** out) override;
  bool CopyWord(uint32_t id, String* out) override;
  uint32_t GetFieldIndex() override { return field_; }

  // Links, tables and flags are set before the dictionary is shared.
  bool GetWordsDictionary(CHndl<CGGDictionaryI>* words, CHndl<CGGRelationshipI>* links) override;
  bool SetWordsDictionary(const CHndl<CGGDictionaryI>& words, const char16_t* separators,
                          const CHndl<CGGRelationshipI>& links) override;
  bool GetStdDictionary(CHndl<CGGDictionaryI>* forms, CHndl<CGGRelationshipI>* links) override;
  void SetStdDictionary(const CHndl<CGGDictionaryI>& forms,
                        const CHndl<CGGRelationshipI>& links) override;
  void SetEmptyWordMatchesAll(bool matches) override { empty_word_matches_all_ = matches; }
  uint32_t GetWordFrequency(uint32_t id) override { return GetFrequency(word_frequencies_, id); }
  void SetWordFrequencies(const CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>& table) override {
    word_frequencies_ = table;
  }
  uint32_t GetCharFrequency(uint32_t unit) override {
    return GetFrequency(char_frequencies_, unit & 0xFFFF);
  }
  void SetCharFrequencies(const CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>& table) override {
    char_frequencies_ = table;
  }

  bool SearchNear(const char16_t* text, bool last_word_complete,
                  const CHndl<CGGSearchStrategyI>& strategy, ProximityFilter* proximity,
                  StreamArray<uint32_t>* ranks, StreamCellArray* categories,
                  const std::set<uint16_t>* accepted, uint32_t max_count,
                  std::vector<CGGSDHit>* hits) override;
  bool SearchIds(const char16_t* text, bool last_word_complete,
                 const CHndl<CGGSearchStrategyI>& strategy, StreamArray<uint32_t>* ranks,
                 bool by_rank, ProximityFilter* proximity, RecordIdFilter* ids,
                 StreamCellArray* categories, const std::set<uint16_t>* accepted,
                 uint32_t max_count, std::vector<CGGSDHit>* hits) override;
  bool SearchIdsDefault(const char16_t* text, bool last_word_complete,
                        const CHndl<CGGSearchStrategyI>& strategy, uint32_t max_count,
                        std::vector<CGGSDHit>* hits) override;
  void SetMaxRank(uint32_t rank) override { max_rank_ = rank; }

 private:
  struct Linked {  // another dictionary, and the relationship from its words to ours
    bool Get(CHndl<CGGDictionaryI>* words_out, CHndl<CGGRelationshipI>* links_out) const {
      if (!words) return false;
      *words_out = words;
      *links_out = links;
      return true;
    }
    Linked Clone() const { return {words ? words->Clone() : nullptr, links}; }
    CHndl<CGGDictionaryI> words;
    CHndl<CGGRelationshipI> links;
  };
  using Frequencies = CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>;
  static uint32_t GetFrequency(const Frequencies& table, uint32_t index);
  struct KnownWord {
    uint32_t id = kNoId;
    String text;
  };
  static constexpr uint32_t kMostKnownWords = 10000;
  static constexpr uint64_t kMemory = 233120;  // bytes beside the tree and the caches

  void AddWordMemory(uint64_t bytes);

  // ---- With the lock held; they throw ----

  bool AcceptsOnly(const char16_t* text, uint32_t length, CGGSearchStrategyI& strategy);
  // Adds the words at which a path of the frontier ends.
  void CollectWords(uint32_t most_errors, std::vector<CGGSDSearchResult::Range>* found) const;
  const String& KnowWord(uint32_t id);
  uint16_t NextKnownWord();  // the index in known_words_ to fill next
  void ReadWord(uint32_t id, String* out);

  // Matches words with the same letters, in either case, without asking a strategy.
  CHndl<CGGSDSameWords> MatchLetters(std::u16string_view text);
  // The match with our own words and their standardized forms: gg_s_match.cpp.
  CHndl<CGGSDMatchResult> MatchWord(const CGGSMatchQuestion& question);
  // Numbers are found whatever zeros stand in front: where they begin in a text, and each run of zeros that words
  // begin with.
  uint32_t SkipZeros(std::u16string_view text) const;
  template <class Add>
  void AddLeadingZeros(Add&& add);
  // Both add to hits_. The words at which a path ends, and those that lack only one of the `end_chars`.
  void AddEndedWords(const CGGTreeNode& root, uint32_t position, uint32_t end, uint32_t budget,
                     std::u16string_view end_chars);
  void AddBegunWords(uint32_t end, uint32_t budget);  // all words below the paths

  // The completions of the text, those with the fewest errors first.
  std::vector<CGGWordRange> FindCompletions(std::u16string_view text, bool last_word_complete,
                                            CGGSearchStrategyI& strategy);
  // `collect` chooses from them. True when there are hits.
  template <class Collect>
  bool Complete(const char16_t* text, bool last_word_complete,
                const CHndl<CGGSearchStrategyI>& strategy, std::vector<CGGSDHit>* hits,
                Collect&& collect);

  const CHndl<CGGTree> tree_;
  const uint32_t field_;
  const String option_;
  const bool try_integers_ = CompareNoCase(option_, u"TryIntegers") == 0;
  const bool only_integers_ = CompareNoCase(option_, u"OnlyIntegers") == 0;
  const bool find_embedded_ = CompareNoCase(option_, u"CHNBrokering") == 0;
  const CHndl<CGGSDictionary> source_;
  std::atomic<uint64_t> word_memory_{0};  // bytes of the known words, those of copies too

  Linked words_;
  String separators_;  // between the words of words_
  Linked forms_;
  Frequencies word_frequencies_;
  Frequencies char_frequencies_;
  bool empty_word_matches_all_ = false;
  uint32_t max_rank_ = kNoId;

  HmCriticalSection lock_;  // of all that follows; taken before those of the linked dictionaries
  const CHndl<CGGSearchStrategyI> alias_strategy_ = MakeEngineObject<CAliasStrategy>();
  CGGFrontier frontier_;
  struct Way {  // a node, and where in the text the search goes on from it
    CGGTreeNode node;
    uint32_t position;
  };
  std::vector<Way> ways_;
  CharAlternatives alternatives_;
  std::vector<CGGSDSearchResultM::Run> hits_;  // of the current length in a match
  CGGWordIntersection intersection_;
  CGGSMatchCache matches_;

  // The words read last, in a ring buffer. A deque, since callers use its texts while it grows. The
  // low bits of an id select its entry in known_word_places_.
  std::deque<KnownWord> known_words_;
  uint16_t oldest_known_word_ = 0;
  std::vector<uint16_t> known_word_places_;  // index in known_words_ + 1; 0: none
  // The nodes from the root to the word read last, and their units.
  std::vector<CGGTreeNode> way_;
  String way_text_;
  CGGTreeNode::Children children_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_S_DICTIONARY_H_
