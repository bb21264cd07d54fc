#include "engine/parser/match_results.h"

#include <algorithm>
#include <functional>
#include <tuple>

namespace Vrel {

namespace {

// Each key once, with its best hit; then the best first, and equal ones as they came.
void KeepBest(std::vector<CGGSDHit>* hits) {
  if (hits->size() < 2) return;
  struct Found {
    CGGSDHit hit;
    size_t order;
  };
  std::vector<Found> found;
  for (const CGGSDHit& hit : *hits) found.push_back({hit, found.size()});
  std::ranges::sort(found, [](const Found& a, const Found& b) {
    return std::tuple(a.hit.id, !a.hit.exact, -a.hit.score, a.order) <
           std::tuple(b.hit.id, !b.hit.exact, -b.hit.score, b.order);
  });
  const auto repeated =
      std::ranges::unique(found, {}, [](const Found& each) { return each.hit.id; });
  found.erase(repeated.begin(), repeated.end());
  std::ranges::sort(found, [](const Found& a, const Found& b) {
    return std::tuple(!a.hit.exact, -a.hit.score, a.order) <
           std::tuple(!b.hit.exact, -b.hit.score, b.order);
  });
  hits->clear();
  for (const Found& each : found) hits->push_back(each.hit);
}

}  // namespace

const DictionaryMatch* GetMatch(DictionaryMatch match, KnownMatches* known) {
  if (match.keys.empty()) return nullptr;
  const auto same = std::ranges::find(*known, match);
  return same != known->end() ? &*same : &known->emplace_back(std::move(match));
}

const DictionaryMatch* GetMatchWithout(DictionaryMatch match, const DictionaryMatch& other,
                                       KnownMatches* known) {
  std::vector<uint32_t> ids;
  for (const CGGSDHit& hit : other.keys) ids.push_back(hit.id);
  std::ranges::sort(ids);
  std::erase_if(match.keys,
                [&](const CGGSDHit& hit) { return std::ranges::binary_search(ids, hit.id); });
  return GetMatch(std::move(match), known);
}

void PIMatchResult::Add(std::vector<DictionaryMatch> found,
                        std::span<const SynonymMatcher::SegmentEnd> ends) {
  for (DictionaryMatch& match : found) {
    uint32_t& length = match.length;
    if (length > 0 && !ends.empty()) {
      // Where a match ends within a segment, as many units of the text's segment stay unmatched.
      const auto end = std::ranges::find_if(
          ends, [&](const SynonymMatcher::SegmentEnd& each) { return each.variant >= length; });
      if (end == ends.end() || end->text < end->variant - length) continue;
      length = end->text - (end->variant - length);
    }
    const auto same = std::ranges::find(found_, length, &DictionaryMatch::length);
    if (same == found_.end()) {
      found_.push_back(std::move(match));
    } else {
      same->keys.insert(same->keys.end(), match.keys.begin(), match.keys.end());
    }
  }
}

void PIMatchResult::Finish(KnownMatches* known) {
  std::ranges::sort(found_, std::greater(), &DictionaryMatch::length);
  for (DictionaryMatch& match : found_) {
    KeepBest(&match.keys);
    if (match.keys.empty()) continue;
    matches_.push_back({match.length, GetMatch(std::move(match), known)});
  }
  found_.clear();
}

}  // namespace Vrel
