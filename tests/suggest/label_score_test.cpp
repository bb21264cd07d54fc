/*
 * Checks GetLabelScore against scores worked out by hand, and then against a slow scorer that
 * tries each non-empty choice of the typed words. The second test draws random words from a small
 * list and gives the same words to both scorers. The slow scorer has no rule for weak matches or
 * for repeats side by side, so that test keeps weak scores and removes such repeats first.
 */
#include "suggest/label_score.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>

#include "build/search_text.h"

namespace Vrel {

namespace {

TEST(LabelScore, RatesHowALabelCoversTheInput) {
  // GOOSE POND ROA loses 0.7 * (1/3 * 0.6) = 0.14 for the word not found, 0.025 for order and
  // 0.025 for 3 of 12 characters unmatched, which leaves 0.81. The tolerance of 0.006 still tells
  // 0.975 from 1.
  const struct {
    StringArray words;
    String label;
    LabelScoreOptions options;
    float score;
  } cases[] = {
      {{u"MAIN", u"ST"}, u"MAIN ST", {}, 1},
      {{u"MAI"}, u"MAIN", {}, 1},
      {{u"MAI"}, u"MAIN", {.count_missing_characters = true}, 0.975f},
      {{u"ST", u"MAIN"}, u"MAIN ST", {}, 0.9f},
      {{u"GOOSE", u"POND", u"ROA"}, u"GOOSE POND RD", {}, 0.81f},
      {{u"MAI", u"ST"}, u"MAIN ST", {}, 0},  // only the last word may be incomplete
      {{u"OAK", u"ELM"}, u"MAIN ST", {}, 0},
      {{u"MAIN", u"ST"}, u"MAIN MAIN ST ST", {}, 1},
      {{u"MAIN"}, u"MAIN, MAIN", {}, 1},
      {{}, u"", {}, 1},
      {{}, u"MAIN", {}, 0},
      {{u"MAIN"}, u"", {.keep_weak_matches = true}, 0},
  };
  for (const auto& [words, label, options, score] : cases) {
    EXPECT_NEAR(GetLabelScore(words, label, options), score, 0.006f) << ToUtf8(label);
  }
}

// The score as it is defined: over every choice among the typed words.
float ScoreOfAllChoices(const StringArray& typed, StringArray label, bool count_missing) {
  if (typed == label) return 1;
  const size_t n = typed.size(), m = label.size();
  const auto begins = [&](size_t i, size_t j) {
    return i + 1 == n && label[j].starts_with(typed[i]);
  };
  const auto matches = [&](size_t i, size_t j) { return typed[i] == label[j] || begins(i, j); };
  float found = 0, in_order = 0, typed_length = 0, label_length = 0;
  size_t place = 0;
  for (size_t i = 0; i < n; ++i) {
    bool any = false;
    for (size_t j = 0; j < m; ++j) any = any || matches(i, j);
    found += any;
    typed_length += static_cast<float>(typed[i].size());
    size_t next = place;
    while (next < m && !matches(i, next)) ++next;
    if (next == m) continue;
    in_order += static_cast<float>(typed[i].size());
    place = next + 1;
  }
  for (const String& word : label) label_length += static_cast<float>(word.size());
  // Indexed by the number of words found, so a missing word weighs less the more others are there.
  // It is read only if a word is missing, so eight entries do for up to eight typed words.
  constexpr float kFactors[] = {1.0f, 0.9f, 0.6f, 0.5f, 0.4f, 0.36f, 0.32f, 0.28f};
  const float missing = found == static_cast<float>(n) ? 0
                                                       : (1 - found / static_cast<float>(n)) *
                                                             kFactors[static_cast<size_t>(found)];
  const float order = n > 1 ? 1 - in_order / typed_length : 0;
  float best = 0;
  // ST MAIN in MAIN ST: MAIN alone leaves 2 of 6 typed characters unmatched and costs 0.033, while
  // ST alone also skips MAIN and costs 0.133. With 0.067 for order the best is 0.9.
  for (uint32_t choice = 1; choice < 1u << n; ++choice) {
    float matched = 0, skipped = 0, all = typed_length;
    size_t at = 0;
    for (size_t i = 0; i < n; ++i) {
      if ((choice >> i & 1) == 0) continue;
      // Label words passed over are charged even if the search finds nothing. Those behind the
      // last match are free, so MAIN in MAIN ST scores 1.
      for (; at < m && !matches(i, at); ++at) skipped += static_cast<float>(label[at].size());
      if (at == m) continue;
      matched += static_cast<float>(typed[i].size());
      if (i + 1 == n && count_missing) {
        all += static_cast<float>(label[at].size() - typed[i].size());
      }
      ++at;
    }
    best = std::max(best, 1 - (0.7f * missing + 0.1f * order + 0.1f * (1 - matched / all) +
                               0.1f * (skipped / label_length)));
  }
  return best;
}

TEST(LabelScore, FindsTheBestChoiceAmongTheTypedWords) {
  std::mt19937 random(12);
  const StringArray words = {u"A", u"AB", u"ABC", u"B", u"BCDEF", u"C", u"CD"};
  for (int i = 0; i < 5000; ++i) {
    StringArray typed, label;
    for (size_t k = 1 + random() % 6; k > 0; --k) typed.push_back(words[random() % words.size()]);
    for (size_t k = 1 + random() % 7; k > 0; --k) label.push_back(words[random() % words.size()]);
    // Repeats that stand side by side are another rule.
    typed.erase(std::unique(typed.begin(), typed.end()), typed.end());
    label.erase(std::unique(label.begin(), label.end()), label.end());
    for (const bool count : {false, true}) {
      ASSERT_NEAR(GetLabelScore(typed, JoinWords(label), {count, true}),
                  ScoreOfAllChoices(typed, label, count), 1e-6f)
          << ToUtf8(JoinWords(typed)) << " in " << ToUtf8(JoinWords(label));
    }
  }
}

}  // namespace

}  // namespace Vrel
