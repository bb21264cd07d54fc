/*
 * Rates records and picks the best ones. CalcIntegralScore folds fit, distance and rank into one
 * number, and CompareSuggestionRecords sorts by the stored number and breaks ties by its parts.
 * Both functions that cut a list use that order. SuggestionOrder, which also weighs countries,
 * stands apart from them.
 */
#include "suggest/suggestion_record.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "suggest/priority_table.h"

namespace Vrel {

float CalcIntegralScore(const RatedText& record, uint32_t rank_scale) {
  // With both scores 1, distance 0 and rank 0 the sum is 0.8 + 0.1 + 0.1 = 1.
  float score = 0.74f * record.score + 0.06f * record.score_input;
  if (record.distance != kNoDistance) {
    const float distance = static_cast<float>(record.distance);
    // At 5000 m the two parts add about 0.046 and 0.01. The second would fall below zero beyond
    // 20,000 km, so max stops it there.
    score += std::max(0.0f, 0.09f * std::exp(-0.0001328f * distance)) +
             std::max(0.0f, 0.01f * (1 - distance / 20000000.0f));
  }
  if (record.rank != kNoId) {
    const float rank = static_cast<float>(record.rank) / static_cast<float>(rank_scale);
    // Rank 300 with a scale of 100 becomes 3 and adds 0.094. Just above 5 the share drops from
    // 0.09 to about 0.047 and then fades slowly.
    score += rank > 5 ? 0.1f * std::exp(-0.15f * rank) : 0.1f * (1 - rank / 50);
  }
  return score;
}

namespace {

// NaN differs from every number and comes before none, so the comparison ends there.
template <class T>
bool Differ(T a, T b) {
  return !(a == b);
}

}  // namespace

bool CompareSuggestionRecords(const RatedText& a, const RatedText& b) {
  if (Differ(a.integral_score, b.integral_score)) return a.integral_score > b.integral_score;
  if (Differ(a.score, b.score)) return a.score > b.score;
  if (Differ(a.score_input, b.score_input)) return a.score_input > b.score_input;
  if (Differ(a.distance, b.distance)) return a.distance < b.distance;
  if (a.rank != b.rank) return a.rank < b.rank;
  // Of two records alike so far, the one without an inserted number comes first.
  if (a.house_number_inserted != b.house_number_inserted) return b.house_number_inserted;
  return a.text < b.text;
}

namespace {

// Sorts by text, and records with equal texts by quality.
bool CompareRecordsByText(const SuggestionRecord& a, const SuggestionRecord& b) {
  const int order = a.text.compare(b.text);
  return order != 0 ? order < 0 : CompareSuggestionRecords(a, b);
}

// Returns false when neither the label nor its locator names a country, or when the country has the
// priority 0.
bool GetLabelCountryPriority(const CPriorityTable& countries, const SuggestionRecord& record,
                             double* priority) {
  // The size test keeps the index of the blank from wrapping below zero. "SPRINGFIELD USA" has 15
  // characters: the blank is at 11 and the code starts at 12.
  constexpr size_t kCodeLength = 3;
  const std::u16string_view label = record.search_label;
  std::u16string_view code = record.magic_key.source_name;
  // Codes of two letters are not read from labels, since CA may be Canada or California.
  if (label.size() > kCodeLength && label[label.size() - kCodeLength - 1] == u' ') {
    code = label.substr(label.size() - kCodeLength);
  }
  *priority = code.empty() ? 0 : countries.GetPriority(code);
  return *priority != 0;
}

}  // namespace

bool SuggestionOrder::operator()(const SuggestionRecord& a, const SuggestionRecord& b) const {
  constexpr float kNearlyAsGood = 0.001f;
  double of_a, of_b;
  // The cheap tests stand first, so priorities are looked up just for near ties, and both are set
  // before Differ reads them.
  if (countries && a.house_number_inserted == b.house_number_inserted &&
      std::abs(a.integral_score - b.integral_score) < kNearlyAsGood &&
      GetLabelCountryPriority(*countries, a, &of_a) &&
      GetLabelCountryPriority(*countries, b, &of_b) && Differ(of_a, of_b)) {
    return of_a > of_b;
  }
  return CompareSuggestionRecords(a, b);
}

template <class Record>
void KeepBestRecords(size_t count, std::vector<Record>* records) {
  std::vector<size_t> order(records->size());
  std::iota(order.begin(), order.end(), size_t{0});
  const auto end = order.begin() + static_cast<ptrdiff_t>(std::min(count, order.size()));
  std::partial_sort(order.begin(), end, order.end(), [&](size_t a, size_t b) {
    if (CompareSuggestionRecords((*records)[a], (*records)[b])) return true;
    // Partial sorting is not stable, so the earlier position decides between equal records.
    return a < b && !CompareSuggestionRecords((*records)[b], (*records)[a]);
  });
  std::vector<Record> best;
  best.reserve(end - order.begin());
  for (auto place = order.begin(); place != end; ++place) {
    // Each position occurs once in the order, so no record is moved from twice.
    best.push_back(std::move((*records)[*place]));
  }
  *records = std::move(best);
}

template void KeepBestRecords(size_t, std::vector<SearchLabel>*);
template void KeepBestRecords(size_t, std::vector<SuggestionRecord>*);

void KeepBestTexts(size_t count, std::vector<SuggestionRecord>* records) {
  std::stable_sort(records->begin(), records->end(), CompareRecordsByText);
  const auto same = [](const SuggestionRecord& a, const SuggestionRecord& b) {
    return a.text == b.text;
  };
  // The sort has put the best record of each text first in its run, and that is the one
  // std::unique keeps.
  records->erase(std::unique(records->begin(), records->end(), same), records->end());
  KeepBestRecords(count, records);
}

}  // namespace Vrel
