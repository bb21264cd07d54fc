// What a dictionary finds in the text of a request, kept for as long as the request lasts.
//
//   PIMatchResult found;
//   found.Add(matches, {});                                        // of the index; throws a StatusError
//   found.Finish(&known);
//   for (const IndexMatch& match : found.matches()) …              // the longest first
//
// The same keys have one PIMatch for the whole request, whichever look-up finds them: searches with the same
// ones are the same search. An index makes a new object each time that it is asked.
#ifndef ENGINE_PARSER_MATCH_RESULTS_H_
#define ENGINE_PARSER_MATCH_RESULTS_H_

#include <map>
#include <memory>
#include <span>
#include <vector>

#include "engine/parser/parse_loop.h"
#include "engine/parser/synonym_dict.h"
#include "interfaces/index/search/match_result.h"
#include "platform/com/com_object.h"

namespace Vrel {

// The keys that one stretch of text matches, best first.
class PIMatch final : public ComObject<IMatch> {
 public:
  PIMatch(uint32_t length, std::vector<CGGSDHit> hits) : length_(length), hits_(std::move(hits)) {}

  HRESULT GetValue(uint32_t* length) override;
  HRESULT Reset() override;
  HRESULT NextRecord(CGGSDHit* out) override;
  HRESULT Next(uint32_t* key) override;
  HRESULT GetKeyText(uint32_t key, BSTR* out) override;  // S_FALSE: only the dictionary knows it
  // The one with these keys among those that are known, or a new one. Null without keys.
  static PIMatch* Get(uint32_t length, std::vector<CGGSDHit> hits,
                      std::vector<ComPtr<PIMatch>>* known);
  // The same one for the keys that another one lacks.
  PIMatch* Without(const PIMatch& other, std::vector<ComPtr<PIMatch>>* known) const;

 private:
  const uint32_t length_;
  const std::vector<CGGSDHit> hits_;
  size_t next_ = 0;
};

// Everything that one look-up finds at one place.
class PIMatchResult {
 public:
  // Adds what a dictionary found in the text itself or, with `ends`, in a variant of it that has
  // synonyms in place of some words. A match counts for the text that the variant stands for.
  void Add(IMatchResult* found, std::span<const SynonymMatcher::SegmentEnd> ends);
  // After the last Add. `known` has all matches of the request in this dictionary, and owns them.
  void Finish(std::vector<ComPtr<PIMatch>>* known);

  // The longest first. Of each key only the best hit is there.
  std::span<const IndexMatch> matches() const { return matches_; }

 private:
  std::map<uint32_t, std::vector<CGGSDHit>, std::greater<>> hits_;  // by length, until Finish
  std::vector<IndexMatch> matches_;
};

// A cell for each look-up at each place of a text, so that nothing is looked up twice however often a
// parse comes back. The caller numbers the look-ups: a dictionary with everything else that its answer
// depends on. There may be very many, of which a text needs few: cells come in pages.
//
//   table.SetText(text.size(), look_up_count);
//   const PIMatchResult* found = table.Find(0, look_up);           // null: not looked up yet
//   if (!found) found = table.Keep(0, look_up, LookUp(…));
class DictionaryMatchTable {
 public:
  // Forgets what was found, and keeps its memory.
  void SetText(size_t length, uint32_t look_up_count);

  // A place is one of the text or its end. Beyond them, and for an unknown look-up, Find gives null
  // and Keep throws E_INVALIDARG.
  const PIMatchResult* Find(size_t position, uint32_t look_up) const;
  const PIMatchResult* Keep(size_t position, uint32_t look_up, PIMatchResult found);

 private:
  bool HasCell(size_t position, uint32_t look_up) const {
    return position < place_count_ && look_up < look_up_count_;
  }

  static constexpr uint32_t kPage = 16;  // cells of neighbouring look-ups at one place

  size_t place_count_ = 0;
  uint32_t look_up_count_ = 0;
  uint32_t pages_of_place_ = 0;
  std::vector<uint32_t> pages_;  // their numbers, place by place; the first page stays empty
  std::vector<std::unique_ptr<PIMatchResult>> cells_;  // of all pages
  uint32_t page_count_ = 0;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_MATCH_RESULTS_H_
