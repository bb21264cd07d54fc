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

}  // namespace Vrel

#endif  // ENGINE_PARSER_MATCH_RESULTS_H_
