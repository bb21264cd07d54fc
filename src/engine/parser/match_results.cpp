#include "engine/parser/match_results.h"

#include <algorithm>
#include <tuple>

#include "platform/core/values.h"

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

// ---- One match ---------------------------------------------------------------------------------

HRESULT PIMatch::GetValue(uint32_t* length) { return HandOut(length_, length); }

HRESULT PIMatch::Reset() {
  next_ = 0;
  return S_OK;
}

HRESULT PIMatch::NextRecord(CGGSDHit* out) {
  if (!out) return E_POINTER;
  if (next_ == hits_.size()) return S_FALSE;
  *out = hits_[next_++];
  return S_OK;
}

HRESULT PIMatch::Next(uint32_t* key) {
  if (!key) return E_POINTER;
  *key = kNoId;
  if (next_ == hits_.size()) return S_FALSE;
  *key = hits_[next_++].id;
  return S_OK;
}

HRESULT PIMatch::GetKeyText(uint32_t, BSTR* out) {
  const HRESULT hr = HandOut(u"", out);
  return Failed(hr) ? hr : S_FALSE;
}

PIMatch* PIMatch::Get(uint32_t length, std::vector<CGGSDHit> hits,
                      std::vector<ComPtr<PIMatch>>* known) {
  if (hits.empty()) return nullptr;
  auto same = std::ranges::find_if(*known, [&](const ComPtr<PIMatch>& each) {
    return each->length_ == length && each->hits_ == hits;
  });
  if (same == known->end()) {
    same = known->insert(same, MakeObject<PIMatch>(length, std::move(hits)));
  }
  return same->Get();
}

PIMatch* PIMatch::Without(const PIMatch& other, std::vector<ComPtr<PIMatch>>* known) const {
  std::vector<CGGSDHit> hits = hits_;
  std::vector<uint32_t> known_ids;
  for (const CGGSDHit& hit : other.hits_) known_ids.push_back(hit.id);
  std::ranges::sort(known_ids);
  std::erase_if(hits,
                [&](const CGGSDHit& hit) { return std::ranges::binary_search(known_ids, hit.id); });
  return Get(length_, std::move(hits), known);
}

// ---- All matches at one place ------------------------------------------------------------------

void PIMatchResult::Add(IMatchResult* found, std::span<const SynonymMatcher::SegmentEnd> ends) {
  Check(found->Reset());
  for (ComPtr<IMatch> match; IsThere(found->Next(match.Out()));) {
    uint32_t length = 0;
    Check(match->GetValue(&length));
    if (length > 0 && !ends.empty()) {
      // Where a match ends within a segment, as many units of the text's segment stay unmatched.
      const auto end = std::ranges::find_if(
          ends, [&](const SynonymMatcher::SegmentEnd& each) { return each.variant >= length; });
      if (end == ends.end() || end->text < end->variant - length) continue;
      length = end->text - (end->variant - length);
    }
    std::vector<CGGSDHit>& hits = hits_[length];
    Check(match->Reset());
    for (CGGSDHit hit; IsThere(match->NextRecord(&hit));) hits.push_back(hit);
  }
}

void PIMatchResult::Finish(std::vector<ComPtr<PIMatch>>* known) {
  for (auto& [length, hits] : hits_) {
    if (hits.empty()) continue;
    KeepBest(&hits);
    matches_.push_back({length, PIMatch::Get(length, std::move(hits), known)});
  }
  hits_.clear();
}

}  // namespace Vrel
