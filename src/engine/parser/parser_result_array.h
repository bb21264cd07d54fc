// The candidates that a search or a whole parse has found.
//
//   const auto found = MakeObject<LE::ParserResultArray>(ranking);      // may be null
//   found->AddCandidate(candidate, best_only);
//   found->RemoveDuplicates(!best_only);
//   for (const ComPtr<ICandidate>& candidate : *found) …
//
// It is an IArray of ICandidate, too: so plug-in methods see it, and may put it in another order.
//
// Candidates are duplicates when they have the same place, rank and score, and where addresses are
// compared the same address. Without a place the addresses always count.
//
// Members that answer no status code throw a StatusError, when a candidate's shape cannot be read.
#ifndef ENGINE_PARSER_PARSER_RESULT_ARRAY_H_
#define ENGINE_PARSER_PARSER_RESULT_ARRAY_H_

#include <limits>
#include <unordered_set>
#include <vector>

#include "engine/parser/candidate_order.h"
#include "platform/com/com_object.h"
#include "platform/data/arrays.h"

namespace Vrel {

class CSearchExtent;

namespace LE {

// Null for a candidate without one. An index that cannot be read is no such answer: it throws.
ComPtr<IGeometry> ShapeOf(ICandidate& candidate);
// A candidate without a shape lies nowhere. Without a valid extent each lies in it.
bool LiesIn(const CSearchExtent& extent, ICandidate& candidate);

class ParserResultArray final : public ComObject<IArray, IArrayReplace> {
 public:
  static constexpr double kNoScore = std::numeric_limits<double>::lowest();
  static constexpr HRESULT kBadIndex = 1413;  // a success code: check the object

  explicit ParserResultArray(ComPtr<IRankingStrategy> ranking = nullptr)
      : ranking_(std::move(ranking)) {}

  // False when it was not added: null, or with `best_only` worse than the best score so far by more
  // than the margin. A better one then takes the place of those that are.
  bool AddCandidate(ICandidate* candidate, bool best_only, double margin = 0);
  // Keeps the first of each, and the order. Looks at those only that came since the last call, and
  // only until so many of the first ones are distinct: each has to read its shape.
  void RemoveDuplicates(bool compare_addresses, size_t wanted = SIZE_MAX);
  // Keeps so many of the first answers. A text may lead to one of them in several ways, and of these only the
  // first counts, whatever the others score.
  void KeepFirst(size_t most);
  void Clear();  // the best score stays
  void Reset() {
    Clear();
    best_score_ = kNoScore;
  }
  std::vector<ComPtr<ICandidate>> Take();  // leaves it clear

  size_t size() const { return candidates_.size(); }
  bool empty() const { return candidates_.empty(); }
  const ComPtr<ICandidate>& operator[](size_t i) const { return candidates_[i]; }
  auto begin() const { return candidates_.begin(); }
  auto end() const { return candidates_.end(); }
  IRankingStrategy* ranking() const { return ranking_.Get(); }
  double best_score() const { return best_score_; }
  size_t perfect_count() const { return perfect_count_; }  // those with a score of exactly 1.0

  HRESULT Count(int32_t* out) override;
  HRESULT Element(int32_t index, IUnknown** out) override;
  HRESULT Add(IUnknown* candidate) override;  // one that does not answer ICandidate is refused
  HRESULT Remove(int32_t) override { return E_FAIL; }
  HRESULT RemoveAll() override;
  HRESULT Replace(int32_t index, IUnknown* candidate) override;

 private:
  // What tells one answer from another.
  struct Answer {
    bool has_place = false;
    double x = 0, y = 0, score = 0, rank = 0;
    String address;
    bool operator==(const Answer&) const = default;
  };
  struct Hash {
    size_t operator()(const Answer& answer) const;
  };
  Answer Describe(ICandidate& candidate, const CandidateOrder& order, bool compare_addresses) const;
  void Append(ComPtr<ICandidate> candidate, double score);
  void ForgetAnswers();
  // Replaces the candidates by some of them, in this order.
  void Refill(std::vector<ComPtr<ICandidate>> kept);
  bool Has(int32_t index) const {
    return index >= 0 && static_cast<size_t>(index) < candidates_.size();
  }

  const ComPtr<IRankingStrategy> ranking_;
  std::vector<ComPtr<ICandidate>> candidates_;
  double best_score_ = kNoScore;
  size_t perfect_count_ = 0;

  size_t distinct_count_ = 0;  // so many of the first candidates are distinct
  bool addresses_compared_ = false;
  std::unordered_set<Answer, Hash> answers_;  // of these
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_PARSER_PARSER_RESULT_ARRAY_H_
