// The order of candidates: the best one first.
//
//   const CandidateOrder order(ranking.Get());                    // null: by score, then by rank
//   std::stable_sort(all.begin(), all.end(), [&](ICandidate* a, ICandidate* b) {
//     return CompareCandidates(order, a, b) < 0;
//   });
#ifndef ENGINE_PARSER_CANDIDATE_ORDER_H_
#define ENGINE_PARSER_CANDIDATE_ORDER_H_

#include "engine/definition/ranking_strategy.h"
#include "interfaces/engine/plugins/candidate.h"

namespace Vrel {

struct CandidateOrder {
  bool rank_ascending = true;
  bool ignore_scores = false;

  CandidateOrder() = default;
  explicit CandidateOrder(IRankingStrategy* ranking) {
    if (!ranking) return;
    Check(ranking->IsRankAscending(&rank_ascending));
    Check(ranking->IgnoreScores(&ignore_scores));
  }
};

// -1 when `a` comes first, 1 when `b` does, 0 for equal ones. What is no number equals everything.
inline int CompareCandidates(const CandidateOrder& order, ICandidate* a, ICandidate* b) {
  const auto compare = [](double first, double second) {
    return first < second ? -1 : second < first ? 1 : 0;
  };
  double score_a = 0, score_b = 0, rank_a = 0, rank_b = 0;
  if (!order.ignore_scores) {
    Check(a->GetScore(&score_a));
    Check(b->GetScore(&score_b));
    if (const int result = compare(score_b, score_a)) return result;
  }
  Check(a->GetRank(&rank_a));
  Check(b->GetRank(&rank_b));
  return order.rank_ascending ? compare(rank_a, rank_b) : compare(rank_b, rank_a);
}

}  // namespace Vrel

#endif  // ENGINE_PARSER_CANDIDATE_ORDER_H_
