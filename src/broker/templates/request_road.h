// Runs one request through the steps of a broker. Each step returns kDone or kGoOn:
//
//   1. the participant that a suggestion names
//   2. the participants of a category, when the request names one
//   3. answers that are ready for a text in one line
//   4. participants that know coordinates
//   5. participants by rank, tier after tier, and gazetteers
//   6. those of step 5 with the key of a suggestion, when its text has found nothing
//   7. participants that know the names of countries
//
//   RequestRoad road(this, kFindCandidates);
//   HRESULT hr = road.Run(request, /*hand_settings=*/true);
//   road.result().candidates …
//
// The same steps serve all kinds of requests. Matches, candidates and flags differ only in how
// answers are taken:
//
//                     match                    candidates            flag
//   an answer counts  when it has a place      when one is allowed   always
//   it joins others   the better one stays     appended              the first one stays
//   nobody answers    "U"                      an empty array        false
//
// Participants are asked until somebody finds an address: with threads all of a tier at once, without
// one after the other.
#ifndef BROKER_TEMPLATES_REQUEST_ROAD_H_
#define BROKER_TEMPLATES_REQUEST_ROAD_H_

#include <array>
#include <span>

#include "broker/broker_composite_locator.h"
#include "broker/stopwatch.h"

namespace Vrel {

class RequestRoad {
 public:
  RequestRoad(BrokerCompositeLocator* broker, const RequestKind& kind)
      : broker_(*broker), kind_(kind) {}

  // After a failure, result() holds what was found before it, if anything. After S_OK, and when a
  // participant that Walk has asked fails, it always has a property set or an array.
  HRESULT Run(IPropertySet* values, bool hand_settings);
  ParticipantAnswer& result() { return result_; }

 private:
  using Kind = BrokerCompositeLocator::ParticipantKind;
  enum class Step { kGoOn, kDone };

  void Answer(IPropertySet* values, bool hand_settings);
  Step MatchByMagicKey();
  // Asks again with a suggestion's key that names no participant. The suggestion may show a number
  // that its street lacks: by the key, a participant finds the nearest house.
  void FollowPickedKey();
  Step MatchByHotFix();
  Step MatchByCoordinates(bool with_grids);
  void MatchByCategory(const String& categories);

  // One participant after the other. The last one's failure becomes the request's.
  void MatchInTurn();
  void Walk(const ChosenParticipants& list);

  // All participants of a tier at once.
  void MatchInParallel();
  Step Match210();
  Step Match260();
  void MatchCategoryInParallel(int32_t category_class, bool stops_at_match);
  Step AskCountryServices();
  void AskGazetteers();
  // Asks tier after tier until there is an address, or any match if that is enough.
  void SendTiers(const char16_t* step, bool any_match_is_enough);
  // Answers count in the order of the group, as if one had been asked after the other.
  void Send(std::span<const ChosenParticipant> group, bool any_match_is_enough);

  void MatchByGeoNames();
  double CountryOnlyScore() const;
  void RescoreByCountry(double score);

  // Answers a request that asks how the broker decides.
  Step TryBrokeringTest();

  // Adds an answer to the result and tells whether it counts.
  bool Take(const WL& participant, const ParticipantAnswer& answer);
  ParticipantAnswer Ask(const WL& participant, const ParticipantRequest& request) const;
  // What a participant's failure means for the request: nothing when others can answer in its place, or
  // when there is a match already. Else it is returned, and gets an error text if it has none.
  HRESULT FailureOfRequest(const WL& participant, HRESULT status) const;
  ParticipantRequest RequestFor() const;
  bool Offers(const WL& participant) const;
  // Than the result: a house or street, then by its score, as in tables.
  bool IsBetter(IPropertySet* match) const;
  // Whether there is an answer, and one that is an address. Locators also have candidates for what they
  // do not know: those with a low score do not count.
  bool HasMatch() const;
  bool HasAddress() const;
  bool HasHighScoreAddress() const;
  bool HasCandidate(double least_score, bool of_address) const;
  void Finish();  // orders what was found, or says that nothing was
  void Report();  // who took part and how long it took

  void Tell(const char16_t* operation, const char16_t* text) const;

  BrokerCompositeLocator& broker_;
  const RequestKind& kind_;
  BrokerRequest request_;
  String picked_key_;  // a suggestion's key that names no participant
  ParticipantAnswer result_;
  bool has_match_ = false;        // an answer counts
  Kind giver_ = Kind::kOrdinary;  // of the match
  HRESULT last_status_ = S_OK;    // of the last participant that Walk has asked
  BitSet marks_;                  // participants that took part
  std::array<int64_t, 6> times_{};
  Stopwatch watch_;
};

}  // namespace Vrel

#endif  // BROKER_TEMPLATES_REQUEST_ROAD_H_
