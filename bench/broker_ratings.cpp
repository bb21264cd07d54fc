// How long a broker's matcher takes to rate its locators for a text, beside the plain look-ups of
// the text's words in the locators' dictionaries.
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_broker_ratings
//   out/release/bench_broker_ratings
//
// The goals: by single words at most 2.0 of the look-ups, and for 64 locators at most 12 times as
// long as for 8. Each locator has 2000 streets in 50 towns; some words are those of all locators.
#include <chrono>
#include <cstdio>
#include <memory>

#include "broker/service/locator_matcher.h"
#include "broker/service/recognition_data.h"
#include "recognition_data.h"

using namespace Vrel;

namespace {

constexpr char16_t kText[] = u"12 Street17 Common3 Road, Town8";

void AddLocators(RecognitionData* data, uint32_t count) {
  for (uint32_t locator = 0; locator < count; ++locator) {
    std::vector<StringArray> records;
    for (uint32_t i = 0; i < 2000; ++i) {
      records.push_back({Format(u"Street%u Common%u Road", locator * 1000 + i, i % 40),
                         Format(u"Town%u", locator * 25 + i % 50)});
    }
    data->AddLocator(Format(u"L%03u", locator), records);
  }
}

// The quickest of many calls, in microseconds.
template <class Body>
double Time(Body&& body, int calls = 400) {
  double best = 1e30;
  for (int i = 0; i < calls; ++i) {
    const auto start = std::chrono::steady_clock::now();
    body();
    const std::chrono::duration<double, std::micro> spent =
        std::chrono::steady_clock::now() - start;
    best = std::min(best, spent.count());
  }
  return best;
}

double TimeRating(const RecognitionData& data) {
  uint32_t level = 0;
  ComPtr<CLocatorMatcherI> matcher;
  Check(CLocatorMatcher::Create({}, data.folder.c_str(), nullptr, 10, &level, matcher.Out()));
  LocatorRatingList ratings;
  const double time = Time([&] { Check(matcher->RateWords(kText, u" ,", &ratings, nullptr)); });
  // Everything that goes over the phrases of a text has most to do here.
  String long_text;
  for (int i = 0; i < 512; ++i) long_text += {static_cast<char16_t>(u'a' + i % 26), u' '};
  uint32_t flags = 0;
  const double longest = Time(
      [&] {
        Check(matcher->RateWords(long_text.c_str(), u" ,", &ratings, nullptr));
        Check(matcher->RecognizeFlags(long_text.c_str(), &flags));
      },
      3);
  std::printf("%3zu locators, level %u: %10.1f us; 512 words, recognized too: %10.1f ms\n",
              ratings.size(), level, time, longest / 1000);
  return time;
}

double TimeLookUps(const RecognitionData& data, uint32_t count) {
  std::vector<LocatorFreqData> locators;
  for (uint32_t i = 0; i < count; ++i) {
    locators.push_back(LocatorFreqData::Load(
        JoinPath(JoinPath(data.folder, u"Freq"), Format(u"L%03u", i)), nullptr));
  }
  const StringArray words = {u"Street17", u"Common3", u"Road", u"Town8"};
  return Time([&] {
    for (const LocatorFreqData& locator : locators) {
      for (const String& word : words) {
        for (const ComPtr<IDictionaryEx>& dictionary : locator.dictionaries) {
          ComPtr<IFindResult> found;
          dictionary->Find(word.c_str(), static_cast<uint32_t>(word.size()), locator.strategy.Get(),
                           found.Out());
        }
      }
    }
  });
}

bool Show(const char* what, double measured, double goal) {
  std::printf("%-40s %6.2f   goal: at most %.1f%s\n", what, measured, goal,
              measured <= goal ? "" : ", missed");
  return measured <= goal;
}

}  // namespace

int main() {
  double times[2] = {};
  bool are_reached = true;
  for (const uint32_t count : {8, 64}) {
    RecognitionData data;
    AddLocators(&data, count);
    const double time = times[count == 64] = TimeRating(data);
    are_reached &= Show("  time by that of the look-ups", time / TimeLookUps(data, count), 2.0);
    data.AddGlobal();
    TimeRating(data);
    data.AddAddress({}, {u"Road"}, {u"Road"}, {u"02138"});
    TimeRating(data);
  }
  are_reached &= Show("64 locators, time by that of 8", times[1] / times[0], 12);
  return are_reached ? 0 : 1;
}
