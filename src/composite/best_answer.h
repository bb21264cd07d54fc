// The best answer to one request so far, and whom else to ask for a better one. Single requests and
// tables of composites and brokers all go by it:
//
//   BestAnswer best(text);
//   for (const ChosenParticipant& each : participants) {
//     if (!best.Wants(each)) continue;
//     … ask it …
//     if (best.Take(WorthOf(match), each.tier)) … keep its match …
//   }
//
// A text with a number may be an address: then a house or street is better than a town or a code, unless
// the number is the code. Among the others the higher score is better, and of equal ones the first. So the
// order of the participants tells which of them knows a place best, and no misspelt neighbour of one
// participant hides what a later one has.
//
// A house whose town the text does not name may stand in the towns of several participants, and a town in
// several countries. Then it is a tie, as within one locator (ties.h): of equal ones the nearest to the place that
// the request gives comes first, or the largest town.
#ifndef COMPOSITE_BEST_ANSWER_H_
#define COMPOSITE_BEST_ANSWER_H_

#include <compare>
#include <functional>
#include <limits>
#include <optional>
#include <tuple>
#include <vector>

#include "composite/working_locator.h"
#include "module/values/requests.h"
#include "module/values/ties.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// Whether a text has a digit of any script's usual ones, also a Chinese numeral.
bool HasNumber(std::u16string_view text);

// The criteria by which answers are compared, the most important first.
struct AnswerWorth : FittingAnswer {
  bool is_match = false;
  bool is_address = false;  // a house, a street or a crossing, where the request may want one
  // No criteria, but they tell ties.
  bool is_on_street = false;
  bool is_near = false;  // where the request wants its answers to be
  // Of tied ones the smallest comes first. Not a number for a locator that does not rank its answers.
  double rank = std::numeric_limits<double>::quiet_NaN();

  static constexpr double kAllAgrees = 100;
  static AnswerWorth Best() { return {{kAllAgrees}, true, true, true}; }
  std::partial_ordering operator<=>(const AnswerWorth& other) const {
    return std::tuple(is_match, is_address, score) <=>
           std::tuple(other.is_match, other.is_address, other.score);
  }
};

class BestAnswer {
 public:
  BestAnswer() = default;
  explicit BestAnswer(String text, WantedArea area = {})
      : text_(std::move(text)), wants_address_(HasNumber(text_)), area_(std::move(area)) {}
  // `has_words`: whether a participant has as many words of the text as others, also misspelt ones.
  BestAnswer(String text, bool wants_address, WantedArea area = {},
             std::function<bool(const ChosenParticipant&)> has_words = {})
      : text_(std::move(text)),
        wants_address_(wants_address),
        area_(std::move(area)),
        has_words_(std::move(has_words)) {}

  // Whether the participant can know a better answer, or one that is as good elsewhere. Nobody can when
  // all agrees with the request, and the request says where that is.
  bool Wants(const ChosenParticipant& next) const;

  // Takes what a participant of this tier has answered. True when it is the best so far.
  bool Take(AnswerWorth worth, int32_t tier);

  bool HasMatch() const { return best_.is_match; }
  bool IsTied() const { return is_tied_; }  // the best one, with a later one

 private:
  bool IsAnywhere() const;  // the text does not name the town of the best one
  bool FitsElsewhere(const AnswerWorth& other) const;
  bool IsTiedWith(const AnswerWorth& other) const;

  String text_;  // of the request
  bool wants_address_ = false;
  WantedArea area_;
  std::function<bool(const ChosenParticipant&)> has_words_;  // empty: each of them
  AnswerWorth best_;
  int32_t tier_ = 0;                         // of the participant that gave it
  mutable std::optional<bool> names_place_;  // whether the text tells where it is; looked up once
  std::vector<AnswerWorth> others_;
  bool is_tied_ = false;  // with one of them
};

// Of an answer that is a match, by its "Addr_type", "Score", "Match_addr", "Shape" and "Rank". Locators give
// the score as any kind of number. What one does not tell cannot be compared: there its match is as good as
// any.
AnswerWorth WorthOf(const VARIANT& type, const VARIANT& score, const VARIANT& address,
                    const VARIANT& shape, const VARIANT& rank = Variant().Get());
AnswerWorth WorthOf(IPropertySet* match);

// A participant's match as the composite's.
struct ConvertedMatch {
  ComPtr<IPropertySet> match = {};  // null: none
  bool has_place = false;           // without one it counts only until there is a better one
};
// Keeps the better one of two matches. True when that is the new one and has a place.
bool KeepBetter(const ConvertedMatch& found, int32_t tier, BestAnswer* best,
                ComPtr<IPropertySet>* kept);

}  // namespace Vrel

#endif  // COMPOSITE_BEST_ANSWER_H_
