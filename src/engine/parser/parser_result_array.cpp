#include "engine/parser/parser_result_array.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>
#include <tuple>

#include "engine/definition/failures.h"
#include "engine/definition/virtual_row.h"
#include "engine/plugins/candidate.h"
#include "module/shapes/search_extent.h"
#include "module/values/properties.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace LE {

namespace {

double ScoreOf(ICandidate& candidate) {
  double score = 0;
  Check(candidate.GetScore(&score));
  return score;
}

double RankOf(ICandidate& candidate) {
  double rank = 0;
  Check(candidate.GetRank(&rank));
  return rank;
}

}  // namespace

ComPtr<IGeometry> ShapeOf(ICandidate& candidate) {
  ComPtr<IGeometry> shape;
  const HRESULT hr = candidate.GetShape(shape.Out());
  if (IsReadFailure(hr)) throw StatusError{hr};
  return shape;
}

bool LiesIn(const CSearchExtent& extent, ICandidate& candidate) {
  if (!extent.IsValid()) return true;
  const ComPtr<IGeometry> shape = ShapeOf(candidate);
  return shape && extent.Intersects(shape.Get());
}

// ---- Content -----------------------------------------------------------------------------------

bool ParserResultArray::AddCandidate(ICandidate* candidate, bool best_only, double margin) {
  if (!candidate) return false;
  const double score = ScoreOf(*candidate);
  if (best_only && score > best_score_) {
    std::erase_if(candidates_, [&](const auto& each) { return ScoreOf(*each) < score - margin; });
    perfect_count_ =
        std::ranges::count(candidates_, 1.0, [](const auto& each) { return ScoreOf(*each); });
    ForgetAnswers();
    best_score_ = score;
  }
  if (best_only && score < best_score_ - margin) return false;
  Append(ComPtr<ICandidate>(candidate), score);
  return true;
}

std::vector<ComPtr<ICandidate>> ParserResultArray::Take() {
  std::vector<ComPtr<ICandidate>> all = std::move(candidates_);
  Clear();
  return all;
}

void ParserResultArray::Append(ComPtr<ICandidate> candidate, double score) {
  candidates_.push_back(std::move(candidate));
  best_score_ = std::max(best_score_, score);
  perfect_count_ += score == 1.0;
}

void ParserResultArray::Clear() {
  candidates_.clear();
  perfect_count_ = 0;
  ForgetAnswers();
}

void ParserResultArray::Refill(std::vector<ComPtr<ICandidate>> kept) {
  Reset();  // the best one may be missing now
  for (ComPtr<ICandidate>& each : kept) {
    const double score = ScoreOf(*each);
    Append(std::move(each), score);
  }
}

// ---- Duplicates --------------------------------------------------------------------------------

size_t ParserResultArray::Hash::operator()(const Answer& answer) const {
  size_t hash = std::hash<String>()(answer.address);
  for (const double number : {answer.x, answer.y, answer.score, answer.rank}) {
    hash = hash * 0x9E3779B97F4A7C15 + std::hash<double>()(number);
  }
  return hash;
}

auto ParserResultArray::Describe(ICandidate& candidate, const CandidateOrder& order,
                                 bool compare_addresses) const -> Answer {
  Answer answer;
  if (const auto point = ShapeOf(candidate).As<IPoint>()) {
    answer.has_place = Succeeded(point->GetXY(&answer.x, &answer.y)) && std::isfinite(answer.x) &&
                       std::isfinite(answer.y);
    if (!answer.has_place) answer.x = answer.y = 0;
  }
  if (!order.ignore_scores || !answer.has_place) answer.score = ScoreOf(candidate);
  answer.rank = RankOf(candidate);
  if (compare_addresses || !answer.has_place) {
    BString address;
    Check(candidate.GetMatchAddress(address.Out()));
    answer.address = address.Str();
  }
  return answer;
}

void ParserResultArray::RemoveDuplicates(bool compare_addresses, size_t wanted) {
  if (compare_addresses != addresses_compared_) ForgetAnswers();
  addresses_compared_ = compare_addresses;
  if (std::min(wanted, candidates_.size()) < 2) return;  // and no shape is made for it
  const CandidateOrder order(ranking_.Get());
  size_t next = distinct_count_;
  for (; next < candidates_.size() && distinct_count_ < wanted; ++next) {
    if (answers_.insert(Describe(*candidates_[next], order, compare_addresses)).second) {
      std::swap(candidates_[distinct_count_++], candidates_[next]);
    }
  }
  const auto first = candidates_.begin() + static_cast<ptrdiff_t>(distinct_count_);
  const auto last = candidates_.begin() + static_cast<ptrdiff_t>(next);
  perfect_count_ -=
      std::count_if(first, last, [](const auto& each) { return ScoreOf(*each) == 1.0; });
  candidates_.erase(first, last);
}

void ParserResultArray::KeepFirst(size_t most) {
  std::set<std::tuple<double, double, String, String>> known;
  std::set<std::tuple<double, double, uint32_t>> records;
  std::vector<ComPtr<ICandidate>> kept;
  for (const ComPtr<ICandidate>& each : candidates_) {
    if (kept.size() == most) break;
    const Answer answer = Describe(*each, {}, true);
    String type;
    if (const auto properties = each.As<IPropertySet>()) {
      GetPropertyAsString(properties.Get(), u"Addr_type", &type);
    }
    bool is_new = known.insert({answer.x, answer.y, answer.address, type}).second;
    // A worse reading may have left the number of a house out.
    if (const Candidate* const own = CandidateBehind(each.Get()); own && own->source_record) {
      uint32_t record = 0;
      Check(own->source_record->GetRecordId(&record));
      is_new &= records.insert({answer.x, answer.y, record}).second;
    }
    if (is_new || !answer.has_place) kept.push_back(each);
  }
  Refill(std::move(kept));
}

void ParserResultArray::ForgetAnswers() {
  distinct_count_ = 0;
  answers_.clear();
}

// ---- As a list of objects ----------------------------------------------------------------------

HRESULT ParserResultArray::Count(int32_t* out) {
  return HandOut(static_cast<int32_t>(candidates_.size()), out);
}

HRESULT ParserResultArray::Element(int32_t index, IUnknown** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Has(index) ? candidates_[index].CopyTo(out) : kBadIndex;
}

HRESULT ParserResultArray::Add(IUnknown* candidate) {
  const auto added = QueryFor<ICandidate>(candidate);
  if (!added) return E_NOINTERFACE;
  return Guard([&] { AddCandidate(added.Get(), false); });
}

HRESULT ParserResultArray::RemoveAll() {
  Clear();
  return S_OK;
}

HRESULT ParserResultArray::Replace(int32_t index, IUnknown* candidate) {
  if (!Has(index)) return kBadIndex;
  auto other = QueryFor<ICandidate>(candidate);
  if (!other) return E_NOINTERFACE;
  candidates_[index] = std::move(other);
  ForgetAnswers();
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
