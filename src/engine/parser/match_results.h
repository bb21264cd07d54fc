// What a dictionary finds in the text of a request, kept for as long as the request lasts.
//
//   PIMatchResult found;
//   found.Add(std::move(matches), {});                             // of the index
//   found.Finish(&known);
//   for (const IndexMatch& match : found.matches()) …              // the longest first
//
// The same keys have one match for the whole request, whichever look-up finds them: searches with the same ones
// are the same search.
#ifndef ENGINE_PARSER_MATCH_RESULTS_H_
#define ENGINE_PARSER_MATCH_RESULTS_H_

#include <deque>
#include <span>
#include <vector>

#include "engine/parser/parse_loop.h"
#include "engine/parser/synonym_dict.h"
#include "interfaces/index/search/find_result.h"

namespace Vrel {

using KnownMatches =
    std::deque<DictionaryMatch>;  // of a request in one dictionary; they stay in place

// The one with these keys among those that are known, or a new one. Null without keys.
const DictionaryMatch* GetMatch(DictionaryMatch match, KnownMatches* known);
// The same for the keys that another one lacks.
const DictionaryMatch* GetMatchWithout(DictionaryMatch match, const DictionaryMatch& other,
                                       KnownMatches* known);

// Everything that one look-up finds at one place.
class PIMatchResult {
 public:
  // Adds what a dictionary found in the text itself or, with `ends`, in a variant of it that has
  // synonyms in place of some words. A match counts for the text that the variant stands for.
  void Add(std::vector<DictionaryMatch> found, std::span<const SynonymMatcher::SegmentEnd> ends);
  // After the last Add.
  void Finish(KnownMatches* known);

  // The longest first. Of each key only the best hit is there.
  std::span<const IndexMatch> matches() const { return matches_; }

 private:
  std::vector<DictionaryMatch> found_;  // one of each length, until Finish
  std::vector<IndexMatch> matches_;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_MATCH_RESULTS_H_
