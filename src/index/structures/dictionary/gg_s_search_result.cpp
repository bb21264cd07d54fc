/*
 * Orders and walks the results of searches, which mostly hold ids as runs instead of one by one.
 * For scored hits, the first Reset after a change lets KeepBestHits cut the runs until none
 * overlap and then sorts them by merit; NextItem only steps through them. Results by length are
 * walked from the back, the longest first, and yield nothing before their Reset.
 */
#include "index/structures/dictionary/gg_s_search_result.h"

#include <algorithm>
#include <tuple>

namespace Vrel {

namespace {

using Run = CGGSDSearchResultM::Run;

std::vector<CGGSDSearchResult::Range> Sorted(std::vector<CGGSDSearchResult::Range> ranges) {
  std::sort(ranges.begin(), ranges.end(),
            [](const auto& a, const auto& b) { return a.first < b.first; });
  return ranges;
}

}  // namespace

// ---- CGGSDSearchResult -------------------------------------------------------------------------

CGGSDSearchResult::CGGSDSearchResult(std::vector<Range> ranges)
    : ranges_(Sorted(std::move(ranges))) {}

void CGGSDSearchResult::Reset(const XYExtent*) {
  range_ = 0;
  next_ = 0;
}

bool CGGSDSearchResult::Next(uint32_t* id) {
  while (range_ < ranges_.size() && next_ > ranges_[range_].last) ++range_;
  if (range_ == ranges_.size()) return false;
  // next_ is past all ids handed out, so an overlapping range goes on where the earlier one ended:
  // after 3 to 7, the range 5 to 9 starts at 8.
  next_ = std::max<uint64_t>(next_, ranges_[range_].first);
  *id = static_cast<uint32_t>(next_++);
  return true;
}

// ---- CGGSDSearchResultM -------------------------------------------------------------------------

void KeepBestHits(std::vector<Run>* runs) {
  std::sort(runs->begin(), runs->end(),
            [](const Run& a, const Run& b) { return a.hit.id < b.hit.id; });
  const auto overlap = [](const Run& a, const Run& b) { return a.last >= b.hit.id; };
  if (std::adjacent_find(runs->begin(), runs->end(), overlap) == runs->end()) return;

  // Goes from id to id. A heap holds the runs that have begun, the best one on top.
  const auto is_worse = [](const Run& a, const Run& b) {
    // Distance is negated and rank compared crosswise because the lower value wins in both.
    return std::tuple(a.hit.score, -a.hit.distance, b.hit.rank, a.hit.exact) <
           std::tuple(b.hit.score, -b.hit.distance, a.hit.rank, b.hit.exact);
  };
  std::vector<Run> best, begun;
  uint64_t next = 0;
  // Example: ids 1 to 10 with score 0.5 and 4 to 6 with 0.9 become 1 to 3 with 0.5, 4 to 6 with
  // 0.9 and 7 to 10 with 0.5. The longer run stays in the heap and comes up again when the better
  // one has ended.
  for (auto run = runs->begin(); run != runs->end() || !begun.empty();) {
    if (begun.empty()) next = std::max<uint64_t>(next, run->hit.id);
    for (; run != runs->end() && run->hit.id <= next; ++run) {
      begun.push_back(*run);
      std::push_heap(begun.begin(), begun.end(), is_worse);
    }
    Run part = begun.front();
    if (part.last < next) {
      std::pop_heap(begun.begin(), begun.end(), is_worse);
      begun.pop_back();
      continue;
    }
    part.hit.id = static_cast<uint32_t>(next);
    // A run that begins later may be better, so the part ends just before it and the heap is asked
    // again.
    if (run != runs->end()) part.last = std::min(part.last, run->hit.id - 1);
    next = uint64_t{part.last} + 1;
    if (!best.empty() && best.back().last + 1 == part.hit.id && !is_worse(best.back(), part) &&
        !is_worse(part, best.back())) {
      best.back().last = part.last;
    } else {
      best.push_back(part);
    }
  }
  *runs = std::move(best);
}

CHndl<CGGSDSearchResultM> CGGSDSearchResultM::Copy() const {
  auto copy = MakeEngineObject<CGGSDSearchResultM>(runs_);
  copy->sorted_ = sorted_;
  return copy;
}

void CGGSDSearchResultM::Reset(const XYExtent*) {
  run_ = place_ = 0;
  // Later calls only rewind, until an Add clears the flag.
  if (std::exchange(sorted_, true) || runs_.size() < 2) return;
  KeepBestHits(&runs_);
  std::sort(runs_.begin(), runs_.end(), [](const Run& x, const Run& y) {
    const CGGSDHit &a = x.hit, &b = y.hit;
    return std::tuple(-a.score, !a.exact, a.distance, a.rank, a.id) <
           std::tuple(-b.score, !b.exact, b.distance, b.rank, b.id);
  });
}

bool CGGSDSearchResultM::NextItem(CGGSDHit* hit) {
  if (run_ == runs_.size()) return false;
  const Run& run = runs_[run_];
  *hit = run.hit;
  hit->id += place_++;
  if (hit->id == run.last) {
    ++run_;
    place_ = 0;
  }
  return true;
}

bool CGGSDSearchResultM::Next(uint32_t* id) {
  CGGSDHit hit;
  if (!NextItem(&hit)) return false;
  *id = hit.id;
  return true;
}

uint32_t CGGSDSearchResultM::GetCount() {
  // Ordering first removes overlaps, so that no id is counted twice.
  Reset(nullptr);
  uint32_t count = 0;
  for (const Run& run : runs_) count += run.last - run.hit.id + 1;
  return count;
}

// ---- CGGSDMatchResult ---------------------------------------------------------------------------

CHndl<CGGSDMatchResult> CGGSDMatchResult::Copy() const {
  // The place of the walk is not taken over: the copy needs a Reset of its own.
  auto copy = MakeEngineObject<CGGSDMatchResult>();
  copy->entries_ = entries_;
  return copy;
}

bool CGGSDMatchResult::Next(uint32_t* length, CHndl<CGGSearchResultI>* ids) {
  if (left_ == 0) return false;
  const Entry& entry = entries_[--left_];
  *length = entry.length;
  *ids = entry.candidates->Copy();
  return true;
}

// ---- CGGSDSameWords -----------------------------------------------------------------------------

bool CGGSDSameWords::Next(uint32_t* length, CHndl<CGGSearchResultI>* ids) {
  if (left_ == 0) return false;
  *length = words_[left_ - 1].length;
  // Sort has put words of equal length side by side. With the lengths 2, 5, 5 the first call hands
  // out both words of length 5, the second the one of length 2.
  size_t first = left_ - 1;
  while (first > 0 && words_[first - 1].length == *length) --first;
  if (left_ - first == 1) {
    *ids = MakeEngineObject<CGGSDOneWord>(words_[first].id);
  } else {
    std::vector<Run> runs;
    for (size_t i = first; i < left_; ++i) {
      runs.push_back({{.id = words_[i].id, .exact = true, .score = 1.0}, words_[i].id});
    }
    *ids = MakeEngineObject<CGGSDSearchResultM>(std::move(runs));
  }
  left_ = first;
  return true;
}

}  // namespace Vrel
