// The best answer to one request so far, and whom else to ask for a better one. Single requests and
// tables of composites and brokers all go by it:
//
//   BestAnswer best(HasNumber(text));
//   for (const ChosenParticipant& each : participants) {
//     if (!best.Wants(each)) continue;
//     … ask it …
//     if (best.Take(WorthOf(match), each.tier)) … keep its match …
//   }
//
// A text with a number may be an address: then a house or street is better than a town or a code.
// Among the others the higher score is better, and of equal ones the first. So the order of the
// participants tells which of them knows a place best, and no misspelt neighbour of one participant
// hides what a later one has.
#ifndef COMPOSITE_BEST_ANSWER_H_
#define COMPOSITE_BEST_ANSWER_H_

#include <compare>

#include "composite/working_locator.h"
#include "platform/data/property_set.h"

namespace Vrel {

// The criteria by which answers are compared, the most important first.
struct AnswerWorth {
  bool is_match = false;
  bool is_address = false;  // a house, a street or a crossing
  double score = 0;

  static constexpr double kAllAgrees = 100;
  static AnswerWorth Best() { return {true, true, kAllAgrees}; }
  auto operator<=>(const AnswerWorth&) const = default;
};

class BestAnswer {
 public:
  explicit BestAnswer(bool wants_address = false) : wants_address_(wants_address) {}

  // Whether the participant can know a better answer. Nobody can when all agrees with the request.
  // Those of a lower tier know less of its words, and only count while what is wanted is missing.
  bool Wants(const ChosenParticipant& next) const;

  // Takes what a participant of this tier has answered. True when it is the best so far.
  bool Take(AnswerWorth worth, int32_t tier);

  bool HasMatch() const { return best_.is_match; }
  bool wants_address() const { return wants_address_; }

 private:
  bool wants_address_;
  AnswerWorth best_;
  int32_t tier_ = 0;  // of the participant that gave it
};

// Whether a text has a digit of any script's usual ones, also a Chinese numeral.
bool HasNumber(std::u16string_view text);

// "PointAddress" and its like, in any letter case: an answer with a place on a street.
bool IsAddressLevelAddrType(std::u16string_view type);

// Of an answer that is a match, by its "Addr_type" and "Score". Locators give the score as any kind of
// number. What one does not tell cannot be compared: there its match is as good as any.
AnswerWorth WorthOf(const VARIANT& type, const VARIANT& score);
AnswerWorth WorthOf(IPropertySet* match);

}  // namespace Vrel

#endif  // COMPOSITE_BEST_ANSWER_H_
