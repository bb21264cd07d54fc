// What the searches of a dictionary hand out.
//
//   auto hits = MakeEngineObject<CGGSDSearchResultM>();
//   hits->Add({.id = id, .exact = true, .score = 1.0});
//   hits->Reset(nullptr);                          // orders them; then best first, each id once
//   for (CGGSDHit hit; hits->NextItem(&hit);) …
//
// A result is complete in itself: it stays valid whatever the dictionary does next.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_S_SEARCH_RESULT_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_S_SEARCH_RESULT_H_

#include <algorithm>
#include <compare>
#include <cstdint>
#include <utility>
#include <vector>

#include "interfaces/index/structures/gg_search_result.h"

namespace Vrel {

// The words below some nodes of a tree: ids ascending, each once.
class CGGSDSearchResult final : public EngineObject<CGGSearchResultI> {
 public:
  struct Range {
    uint32_t first;
    uint32_t last;
  };
  // The ranges in any order. They may repeat and lie within each other.
  explicit CGGSDSearchResult(std::vector<Range> ranges);

  void Reset(const XYExtent*) override;
  bool Next(uint32_t* id) override;
  uint32_t GetCount() override { return static_cast<uint32_t>(ranges_.size()); }  // of nodes
  bool IsSpatial() override { return false; }

 private:
  const std::vector<Range> ranges_;  // ascending
  size_t range_ = 0;
  uint64_t next_ = 0;  // the lowest id that may still come
};

// Hits with scores. The best one of each id counts. Neighbouring ids with the same merits take the
// room of one.
class CGGSDSearchResultM final : public EngineObject<CGGSearchResultI> {
 public:
  struct Run {
    CGGSDHit hit;   // of the first id
    uint32_t last;  // id
  };

  CGGSDSearchResultM() = default;
  explicit CGGSDSearchResultM(std::vector<Run> runs) : runs_(std::move(runs)) {}
  CHndl<CGGSDSearchResultM> Copy() const;

  void Add(const CGGSDHit& hit) {
    runs_.push_back({hit, hit.id});
    sorted_ = false;
  }
  void Add(const CGGSDSearchResultM& other) {
    runs_.insert(runs_.end(), other.runs_.begin(), other.runs_.end());
    sorted_ = false;
  }

  // Best first: by score, exactness, distance, rank and id.
  void Reset(const XYExtent*) override;
  bool NextItem(CGGSDHit* hit) override;
  bool Next(uint32_t* id) override;
  uint32_t GetCount() override;  // rewinds
  bool IsSpatial() override { return false; }

 private:
  std::vector<Run> runs_;
  bool sorted_ = false;
  size_t run_ = 0;
  uint32_t place_ = 0;  // of the next hit in the run
};

// Leaves the best hit of each id, the ids ascending.
void KeepBestHits(std::vector<CGGSDSearchResultM::Run>* runs);

// The score that is left after errors of this cost. `length`: the longer one of text and word.
inline double GetScore(double cost, uint32_t length) { return 1.0 - cost / (length + 1.0); }

// Candidates for each length of the input that matches. Each caller of Next gets its own.
class CGGSDMatchResult final : public EngineObject<CGGMatchResultI> {
 public:
  struct Entry {
    uint32_t length;
    CHndl<CGGSDSearchResultM> candidates;
  };

  // Lengths ascending. The candidates must not change any more.
  void Add(uint32_t length, CHndl<CGGSDSearchResultM> candidates) {
    candidates->Reset(nullptr);
    entries_.push_back({length, std::move(candidates)});
  }
  bool IsEmpty() const { return entries_.empty(); }
  const Entry& GetLongest() const { return entries_.back(); }
  CHndl<CGGSDMatchResult> Copy() const;  // for another thread, too

  void Reset() override { left_ = entries_.size(); }
  bool Next(uint32_t* length, CHndl<CGGSearchResultI>* ids) override;

 private:
  std::vector<Entry> entries_;
  size_t left_ = 0;
};

// The word that a text is, without an error.
class CGGSDOneWord final : public EngineObject<CGGSearchResultI> {
 public:
  explicit CGGSDOneWord(uint32_t id) : id_(id) {}

  void Reset(const XYExtent*) override { is_read_ = false; }
  bool NextItem(CGGSDHit* hit) override {
    if (std::exchange(is_read_, true)) return false;
    *hit = {.id = id_, .exact = true, .score = 1.0};
    return true;
  }
  bool Next(uint32_t* id) override {
    if (std::exchange(is_read_, true)) return false;
    *id = id_;
    return true;
  }
  uint32_t GetCount() override { return 1; }
  bool IsSpatial() override { return false; }

 private:
  const uint32_t id_;
  bool is_read_ = false;
};

// Words that are a text without an error, for each length of the input that has some.
class CGGSDSameWords final : public EngineObject<CGGMatchResultI> {
 public:
  void Add(uint32_t length, uint32_t id) { words_.push_back({length, id}); }
  bool IsEmpty() const { return words_.empty(); }
  void Sort() { std::sort(words_.begin(), words_.end()); }

  void Reset() override { left_ = words_.size(); }
  bool Next(uint32_t* length, CHndl<CGGSearchResultI>* ids) override;

 private:
  struct Word {
    uint32_t length;
    uint32_t id;
    auto operator<=>(const Word&) const = default;
  };
  std::vector<Word> words_;
  size_t left_ = 0;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_S_SEARCH_RESULT_H_
