// What the parts of a parser share while it serves a request: the parser itself, the search for records
// (record_search.h), and the values of a parse (parser_ps.h).
#ifndef ENGINE_PARSER_PARSER_STATE_H_
#define ENGINE_PARSER_PARSER_STATE_H_

#include "engine/definition/ranking_strategy.h"
#include "engine/parser/parse_loop.h"
#include "engine/parser/parser_model.h"
#include "engine/parser/parser_result_array.h"
#include "engine/parser/spellings.h"
#include "module/values/ties.h"

namespace Vrel {

struct ParserState {
  // A house may be a little better than the same number on a street of another town that has no such house, so
  // these score differences do not count: both are the best, or near a location the near one. Of 2,871 addresses
  // without their town, asked from 1 km away, 53 more are right.
  static constexpr double kMargin = kTiePoints / 100;
  double margin() const { return !best_only ? 0 : location ? kNearPoints / 100 : kMargin; }

  std::shared_ptr<ParserModel> model = std::make_shared<ParserModel>();
  std::shared_ptr<const Grammar> grammar;  // the newest one
  GrammarSpellings spellings;
  ComPtr<IRankingStrategy> ranking;  // null for none
  SearchClock clock;
  ParseTrace trace;
  ParseLoop loop;  // over the texts of the request

  // ---- What the request wants ------------------------------------------------------------------
  bool best_only = false;
  bool exact_only = false;         // words as they are written
  double minimum_match_score = 1;  // from 0 to 1
  ComPtr<IEnvelope> extent;        // in which all answers lie; null: anywhere
  ComPtr<IPoint> location;         // near which they are to be; null: no matter
  double distance = 0;             // that is still near
  ComPtr<IEnvelope> area;          // what the extent has of the surroundings of the location

  // ---- What it has found -----------------------------------------------------------------------
  ComPtr<LE::ParserResultArray> candidates = MakeObject<LE::ParserResultArray>();
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_PARSER_STATE_H_
