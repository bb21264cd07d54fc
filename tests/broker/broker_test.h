// A broker over scripted participants whose recognition data a test writes down.
//
//   matcher->words = {{u"Streets", 12}, {u"Places", 6}};
//   matcher->phrases = {{u"Streets", 40}, {u"Places", 38}};
//   auto broker = MakeObject<RatedBroker>(matcher);
#ifndef TESTS_BROKER_BROKER_TEST_H_
#define TESTS_BROKER_BROKER_TEST_H_

#include "broker/broker_composite_locator.h"
#include "composite/composite_test.h"

namespace Vrel {

// Gives back what a test has put into its fields, mostly without a look at the text, and notes
// what it was asked. The lists are read without a lock, so a test fills them before it starts a
// batch.
class ScriptedMatcher final : public ComObject<CLocatorMatcherI> {
 public:
  LocatorRatingList words, phrases;
  std::function<LocatorRatingList(std::u16string_view text)> rate;  // in place of `phrases`
  RatingDetailList details;
  std::vector<uint32_t> in_extent;
  HRESULT extent_status = S_OK;
  std::set<String> ignorant;  // know no word of the text
  StringArray near;           // the place that was asked for
  HRESULT near_status = S_OK;
  double near_distance = 0;
  int places_rated = 0;
  uint32_t recognized = 0;
  HRESULT recognized_status = S_OK;
  std::vector<std::pair<String, String>> disagreeing;  // texts and addresses
  std::vector<std::string> asked;
  std::vector<MatcherParticipant> participants;

  HRESULT RateWords(const char16_t* text, const char16_t*, LocatorRatingList* ratings,
                    RatingDetailList* all) override {
    // Several rows of a table may be rated at once; the lock keeps `asked` whole.
    const std::lock_guard hold(lock_);
    asked.push_back(ToUtf8(text));
    *ratings = rate ? rate(text) : phrases;
    // The details are optional, and a caller without use for them passes null.
    if (all) *all = details;
    return S_OK;
  }
  HRESULT RateSingleWords(const char16_t*, const char16_t*, LocatorRatingList* ratings) override {
    *ratings = words;
    return S_OK;
  }
  HRESULT CountWords(const char16_t*, const char16_t*, bool, LocatorRatingList* counts) override {
    *counts = words;
    // Turns the rating into a mark of 1 or 0. With "Streets" at 12, "Places" at 6 and "Places" in
    // `ignorant`, the counts are 1 and 0.
    for (LocatorRating& each : *counts) each.rating = !ignorant.contains(each.name);
    return S_OK;
  }
  // Notes the distance and the call before it may fail, so a test can see that it was asked even
  // then.
  HRESULT RateByPoint(const double*, double distance, LocatorRatingList* ratings) override {
    near_distance = distance;
    ++places_rated;
    if (Failed(near_status)) return near_status;
    for (const String& name : near) ratings->push_back({name, 1});
    return S_OK;
  }
  // The flags are filled in whatever the status, so a test can check that a caller heeds the
  // status.
  HRESULT FlagByExtent(IEnvelope*, std::vector<uint32_t>* flags) override {
    *flags = in_extent;
    return extent_status;
  }
  HRESULT GetLocatorNames(IStringList*) override { return E_NOTIMPL; }  // for hosts
  void SetParticipants(const std::vector<MatcherParticipant>& all) override { participants = all; }
  HRESULT RecognizeFlags(const char16_t*, uint32_t*) override { return E_NOTIMPL; }
  HRESULT Recognize(const char16_t*, uint32_t* flags, std::u16string* description) override {
    *description = u"as told";
    *flags = recognized;
    return recognized_status;
  }
  // Texts agree unless the pair is listed, and only in the order in which it is listed.
  HRESULT TextsAgree(const char16_t* first, const char16_t* second, bool* out) override {
    *out = std::ranges::find(disagreeing, std::pair(String(first), String(second))) ==
           disagreeing.end();
    return S_OK;
  }

 private:
  std::mutex lock_;
};

// The host's log, with the level and the code of the last message. A table writes to it from several
// threads.
class HostLog final : public ComObject<ILocatorLogger> {
 public:
  std::vector<std::string> lines;
  int32_t level = 0, code = 0;
  HRESULT answer = S_OK;
  // The message is kept even when `answer` is a failure, so a test sees which one was refused.
  HRESULT LogMessage(int32_t of_level, int32_t of_code, const char16_t*,
                     const char16_t* text) override {
    const std::lock_guard hold(lock_);
    level = of_level;
    code = of_code;
    lines.push_back(ToUtf8(text));
    return answer;
  }
  HRESULT WillLog(int32_t, VARIANT_BOOL*) override { return S_OK; }
  // Messages with a time are accepted but not kept, since their text would differ from run to run.
  HRESULT LogMessageWithElapsed(int32_t, int32_t, double, const char16_t*,
                                const char16_t*) override {
    return S_OK;
  }

 private:
  std::mutex lock_;
};

// A broker that takes its recognition data from a ScriptedMatcher instead of from files. The test
// keeps `matcher` and can change its answers after the broker was made.
class RatedBroker : public BrokerCompositeLocator {
 public:
  explicit RatedBroker(ComPtr<ScriptedMatcher> matcher = MakeObject<ScriptedMatcher>())
      : matcher(std::move(matcher)) {}
  const ComPtr<ScriptedMatcher> matcher;
  // Read on each load, so a change counts from the next load on.
  uint32_t level = CLocatorMatcher::kWords;
  std::vector<MatcherSource> loaded;

 protected:
  HRESULT CreateMatcher(const MatcherSource& source, uint32_t* data_level,
                        CLocatorMatcherI** out) override {
    // One entry for each load, by which a test can tell whether data were loaded again.
    loaded.push_back(source);
    *data_level = level;
    return matcher.CopyTo(out);
  }
};

}  // namespace Vrel

#endif  // TESTS_BROKER_BROKER_TEST_H_
