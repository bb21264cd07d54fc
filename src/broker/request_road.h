// Runs one request through the steps of a broker. Each step returns kDone or kGoOn:
//
//   1. the participant that a suggestion names
//   2. answers that are ready for a text in one line
//   3. all participants that can know the answer, those first that know most of the words
//   4. the same with the key of a suggestion, when its text has found nothing
//   5. participants that know the names of countries
//
//   ParticipantAnswer answer;
//   HRESULT hr = RequestRoad(this, kFindCandidates, &answer).Run(request);
//   answer.candidates …
//
// The same steps serve all kinds of requests. When an answer is good enough to ask nobody else is
// decided as for every composite, in best_answer.h.
#ifndef BROKER_REQUEST_ROAD_H_
#define BROKER_REQUEST_ROAD_H_

#include <array>
#include <chrono>

#include "broker/broker_composite_locator.h"

namespace Vrel {

class RequestRoad {
 public:
  RequestRoad(BrokerCompositeLocator* broker, const RequestKind& kind, ParticipantAnswer* answer)
      : broker_(*broker), kind_(kind), result_(*answer) {}

  // Returns a participant's failure, after which the answer holds what was found before it, if anything.
  // Throws a StatusError when nobody could be asked.
  HRESULT Run(IPropertySet* values);

 private:
  enum class Step { kGoOn, kDone };

  Step MatchByMagicKey(HRESULT* status);
  Step MatchByHotFix();
  // Answers a request that asks how the broker decides.
  Step TryBrokeringTest();
  HRESULT AskChosen();
  // Asks again with a suggestion's key that names no participant. The suggestion may show a number
  // that its street lacks: by the key, a participant finds the nearest house.
  HRESULT FollowPickedKey();

  bool HasResult() const;
  void MatchByGeoNames();
  void RescoreByCountry(double score);

  void Take(const ChosenParticipant& from, const ParticipantAnswer& answer);
  void TellOfRow(const WL& participant, bool has_better) const;
  void Finish();  // orders what was found
  // Tells who took part, "_L0_Streets" = 1, and how long it took, when the locator shows that.
  void WriteUsage(IPropertySet* answer) const;

  void Tell(const char16_t* operation, const char16_t* text) const;
  using Clock = std::chrono::steady_clock;
  static int64_t MsSince(Clock::time_point start) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  }

  BrokerCompositeLocator& broker_;
  const RequestKind& kind_;
  BrokerRequest request_;
  String picked_key_;  // a suggestion's key that names no participant
  ParticipantAnswer& result_;
  BestAnswer best_;
  BitSet marks_;  // participants that took part
  // In milliseconds: the whole request, the only participant of a country, the choice, the first tier,
  // and the others.
  std::array<int64_t, 6> times_{};
  const Clock::time_point start_ = Clock::now();
  Clock::time_point step_;  // its start
};

}  // namespace Vrel

#endif  // BROKER_REQUEST_ROAD_H_
