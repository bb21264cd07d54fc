/*
 * Keeps the last few answers of a dictionary and finds one again by comparing each part of the
 * question, strategies by their identity. Keep does not look for an equal entry, so it belongs
 * behind a Find that came back empty.
 */
#include "index/structures/dictionary/gg_s_match_cache.h"

#include <utility>

namespace Vrel {

namespace {

std::string_view ExactPositions(const CGGSMatchQuestion& question) {
  if (!question.exact_positions) return {};
  return {reinterpret_cast<const char*>(question.exact_positions), question.text.size()};
}

}  // namespace

CHndl<CGGSDMatchResult> CGGSMatchCache::Find(const CGGSMatchQuestion& question) const {
  for (const Entry& entry : entries_) {
    if (entry.text == question.text && entry.exact_positions == ExactPositions(question) &&
        entry.own_words_only == question.own_words_only &&
        entry.prefix_mode == question.prefix_mode &&
        entry.strategy->GetIdentity() == question.strategy->GetIdentity()) {
      return entry.answer;
    }
  }
  return nullptr;
}

void CGGSMatchCache::Keep(const CGGSMatchQuestion& question, CHndl<CGGSDMatchResult> answer) {
  Entry entry{String(question.text),   std::string(ExactPositions(question)),
              question.own_words_only, question.strategy,
              question.prefix_mode,    std::move(answer)};
  if (entries_.size() < kMostEntries) {
    entries_.push_back(std::move(entry));
    // Clear leaves this index as it was, so it returns to 0 while the list fills. Once full, it
    // goes round and each new entry replaces the oldest.
    oldest_ = 0;
  } else {
    entries_[oldest_] = std::move(entry);
    oldest_ = (oldest_ + 1) % kMostEntries;
  }
}

}  // namespace Vrel
