#include "index/structures/dictionary/gg_s_search_result.h"

#include <algorithm>
#include <tuple>

namespace {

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
  next_ = std::max<uint64_t>(next_, ranges_[range_].first);
  *id = static_cast<uint32_t>(next_++);
  return true;
}

// ---- CGGSDSearchResultM ------------------------------------------------------------------------

CHndl<CGGSDSearchResultM> CGGSDSearchResultM::Copy() const {
  auto copy = MakeEngineObject<CGGSDSearchResultM>();
  copy->hits_ = hits_;
  copy->sorted_ = sorted_;
  copy->next_ = next_;
  return copy;
}

void CGGSDSearchResultM::Reset(const XYExtent*) {
  next_ = 0;
  if (sorted_) return;
  std::sort(hits_.begin(), hits_.end(), [](const CGGSDHit& a, const CGGSDHit& b) {
    return std::tuple(a.id, -a.score, a.distance, a.rank, !a.exact) <
           std::tuple(b.id, -b.score, b.distance, b.rank, !b.exact);
  });
  hits_.erase(std::unique(hits_.begin(), hits_.end(),
                          [](const CGGSDHit& a, const CGGSDHit& b) { return a.id == b.id; }),
              hits_.end());
  std::sort(hits_.begin(), hits_.end(), [](const CGGSDHit& a, const CGGSDHit& b) {
    return std::tuple(-a.score, !a.exact, a.distance, a.rank, a.id) <
           std::tuple(-b.score, !b.exact, b.distance, b.rank, b.id);
  });
  sorted_ = true;
}

bool CGGSDSearchResultM::NextItem(CGGSDHit* hit) {
  if (next_ == hits_.size()) return false;
  *hit = hits_[next_++];
  return true;
}

bool CGGSDSearchResultM::Next(uint32_t* id) {
  CGGSDHit hit;
  if (!NextItem(&hit)) return false;
  *id = hit.id;
  return true;
}

uint32_t CGGSDSearchResultM::GetCount() {
  Reset(nullptr);
  return static_cast<uint32_t>(hits_.size());
}

// ---- CGGSDMatchResult --------------------------------------------------------------------------

CHndl<CGGSDMatchResult> CGGSDMatchResult::Copy() const {
  auto copy = MakeEngineObject<CGGSDMatchResult>();
  copy->entries_.reserve(entries_.size());
  for (const Entry& entry : entries_) copy->Add(entry.length, entry.candidates->Copy());
  copy->left_ = left_;
  return copy;
}

bool CGGSDMatchResult::Next(uint32_t* length, CHndl<CGGSearchResultI>* ids) {
  if (left_ == 0) return false;
  const Entry& entry = entries_[--left_];
  *length = entry.length;
  *ids = entry.candidates;
  return true;
}
