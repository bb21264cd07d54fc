// Reads the answers of the Tarnwell service. Its scores say little by themselves: a street and a
// town that were found equally well have different ones. Rules turn a score into an address type
// and a score that hosts can compare.
#ifndef REMOTE_TARNWELL_ANSWERS_H_
#define REMOTE_TARNWELL_ANSWERS_H_

#include "remote/answers.h"

namespace Vrel {

class Divisions;

// From threshold + margin on, a score becomes `new_score` and the candidate gets type and name.
struct ScoreRule {
  const char16_t* name;  // by which settings change the threshold
  double threshold, margin;
  double new_score;  // kKeepScore leaves it
  const char16_t *address_type, *location_name;
};
inline constexpr double kKeepScore = -1;

struct TarnwellScoring {
  int32_t minimum_match_score = 60;      // a candidate below it has the status "U"
  int32_t minimum_candidate_score = 10;  // one below it is left out
  bool recalculates = true;              // whether the rules are used
  std::vector<ScoreRule> rules;          // the first that applies counts; none until settings come

  // Takes the nine usual rules with thresholds from texts such as "MinStreetName,70";
  // "MinCandScore,25" sets the minimum candidate score. E_INVALIDARG, and nothing changes, for a
  // text without a number.
  HRESULT SetMapping(const StringArray& texts);
};

struct TarnwellReading {
  AnswerFormat format;
  const TarnwellScoring& scoring;
  int32_t minimum_score;  // of the candidates, for this request
  const Divisions& divisions;
  const CSearchExtent& extent;
  ISpatialReference* degrees;
};
// The results from `first` on, each node behind it included, up to the first without any known
// field, such as a comment. Points outside a valid extent are left out.
Candidates ReadTarnwellResults(ComPtr<IXMLDOMNode> first, const TarnwellReading& reading);

}  // namespace Vrel

#endif  // REMOTE_TARNWELL_ANSWERS_H_
