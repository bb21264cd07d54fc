#include "suggest/label_score.h"

#include <algorithm>
#include <array>
#include <vector>

#include "build/search_text.h"

namespace Vrel {

namespace {

constexpr size_t kMostWords = 16;

// Tells which typed words match which words of the label, and how long all of them are.
struct WordMatches {
  struct Lengths {
    size_t size() const { return count; }
    void Add(size_t length) { each[count++] = static_cast<uint32_t>(length); }
    uint32_t operator[](size_t i) const { return each[i]; }
    const uint32_t* begin() const { return each.data(); }
    const uint32_t* end() const { return each.data() + count; }
    std::array<uint32_t, kMostWords> each = {};
    size_t count = 0;
  };
  Lengths typed, label;
  std::array<uint32_t, kMostWords> found = {};  // one bit for each word of the label, by typed word
  // By word of the label: the number of its characters that the last typed word lacks, or 0 when
  // missing characters do not count.
  std::array<uint32_t, kMostWords> missing = {};

  bool Match(size_t typed_word, size_t label_word) const {
    return (found[typed_word] >> label_word & 1) != 0;
  }
};

// A choice of typed words that stand in the label in their order: the number of characters that it
// covers, and the number of characters in the label that lie between them.
struct Coverage {
  uint32_t matched;
  uint32_t skipped;
};

// Adds a coverage to the list, which keeps only those that no other one beats.
void AddCoverage(const Coverage& added, std::vector<Coverage>* best) {
  for (const Coverage& each : *best) {
    if (each.matched >= added.matched && each.skipped <= added.skipped) return;
  }
  std::erase_if(*best, [&](const Coverage& each) {
    return added.matched >= each.matched && added.skipped <= each.skipped;
  });
  best->push_back(added);
}

// Finds the choice of typed words with the best score. A choice loses for the typed characters that
// it does not cover and for the characters of the label that it passes over. There are 65,535
// choices among 16 words; to avoid trying them all, this class goes through the typed words once
// and keeps the best coverages by the place in the label where they end.
class BestChoice {
 public:
  explicit BestChoice(const WordMatches& words) : words_(words) {
    if (words.typed.size() > 1) best_.resize(words.label.size() + 1);
    for (const uint32_t length : words.typed) typed_length_ += length;
    for (const uint32_t length : words.label) label_length_ += length;
  }

  // Each choice loses the penalty, too.
  float Find(float penalty) {
    float score = 0;
    const size_t last = words_.typed.size() - 1;
    for (size_t word = 0; word < last; ++word) {
      Take(word, [&](size_t place, const Coverage& coverage, uint32_t) {
        AddCoverage(coverage, &best_[place]);
      });
    }
    for (const auto& coverages : best_) {
      for (const Coverage& each : coverages) score = std::max(score, Rate(penalty, each, 0));
    }
    Take(last, [&](size_t, const Coverage& coverage, uint32_t more) {
      score = std::max(score, Rate(penalty, coverage, more));
    });
    return score;
  }

 private:
  // The loop runs from the last place to the first. A new coverage ends behind the one that it
  // continues, so the loop does not meet it, and no coverage takes the same word twice.
  template <class Add>
  void Take(size_t word, Add&& add) const {
    for (size_t place = best_.size(); place-- > 0;) {
      for (size_t i = 0; i < best_[place].size(); ++i) {
        const Coverage each = best_[place][i];
        TakeFrom(word, place, each, add);
      }
    }
    TakeFrom(word, 0, {0, 0}, add);  // here the word is the first one of its choice
  }
  template <class Add>
  void TakeFrom(size_t word, size_t place, Coverage coverage, Add& add) const {
    for (; place < words_.label.size(); ++place) {
      if (!words_.Match(word, place)) {
        coverage.skipped += words_.label[place];
        continue;
      }
      coverage.matched += words_.typed[word];
      add(place + 1, coverage, word + 1 == words_.typed.size() ? words_.missing[place] : 0);
      return;
    }
    add(place, coverage, 0u);
  }
  // `more` is the number of characters that the last typed word lacks.
  float Rate(float penalty, const Coverage& coverage, uint32_t more) const {
    const float uncovered =
        1 - static_cast<float>(coverage.matched) / static_cast<float>(typed_length_ + more);
    const float skipped = static_cast<float>(coverage.skipped) / static_cast<float>(label_length_);
    return 1 - (penalty + 0.1f * uncovered + 0.1f * skipped);
  }

  const WordMatches& words_;
  std::vector<std::vector<Coverage>> best_;  // by the place behind their last matching word
  uint32_t typed_length_ = 0, label_length_ = 0;
};

using Words = std::vector<std::u16string_view>;

template <class List>
bool HasRepeatedNeighbours(const List& words) {
  return std::adjacent_find(words.begin(), words.end()) != words.end();
}

void RemoveRepeats(Words* words) {
  auto end = words->begin();
  for (auto word = words->begin(); word != words->end(); ++word) {
    if (std::find(words->begin(), end, *word) != end) continue;
    if (end != word) *end = *word;
    ++end;
  }
  words->erase(end, words->end());
}

WordMatches MatchWords(const StringArray& typed, size_t count, const Words& label,
                       bool count_missing) {
  WordMatches matches;
  for (std::u16string_view word : label) matches.label.Add(word.size());
  for (size_t i = 0; i < count; ++i) {
    matches.typed.Add(typed[i].size());
    for (size_t j = 0; j < label.size(); ++j) {
      const bool begins = i + 1 == count && label[j].starts_with(typed[i]);
      if (!begins && label[j] != typed[i]) continue;
      matches.found[i] |= uint32_t{1} << j;
      if (begins && count_missing) {
        matches.missing[j] = static_cast<uint32_t>(label[j].size() - typed[i].size());
      }
    }
  }
  return matches;
}

float MissingWordPenalty(const WordMatches& matches) {
  constexpr float kFactors[kMostWords] = {1.0f,  0.9f, 0.6f,  0.5f,  0.4f,  0.36f, 0.32f, 0.28f,
                                          0.24f, 0.2f, 0.16f, 0.12f, 0.08f, 0.04f, 0.02f, 0.01f};
  const size_t count = matches.typed.size();
  const auto found = static_cast<size_t>(std::count_if(matches.found.begin(), matches.found.end(),
                                                       [](uint32_t mask) { return mask; }));
  if (found == count) return 0;
  return (1 - static_cast<float>(found) / static_cast<float>(count)) * kFactors[found];
}

float OrderPenalty(const WordMatches& matches) {
  if (matches.typed.size() < 2) return 0;
  uint32_t in_order = 0, all = 0;
  size_t place = 0;
  for (size_t i = 0; i < matches.typed.size(); ++i) {
    all += matches.typed[i];
    size_t next = place;
    while (next < matches.label.size() && !matches.Match(i, next)) ++next;
    if (next == matches.label.size()) continue;
    in_order += matches.typed[i];
    place = next + 1;
  }
  return 1 - static_cast<float>(in_order) / static_cast<float>(all);
}

}  // namespace

float GetLabelScore(const StringArray& words, std::u16string_view label,
                    const LabelScoreOptions& options, bool* lacks_word) {
  if (lacks_word) *lacks_word = false;
  Words label_words;
  label_words.reserve(kMostWords);
  FindWordsCJK(label, u" ,", &label_words);
  if (HasRepeatedNeighbours(label_words) && !HasRepeatedNeighbours(words)) {
    RemoveRepeats(&label_words);
  }
  if (label_words.size() > kMostWords) label_words.resize(kMostWords);
  const size_t count = std::min(words.size(), kMostWords);
  if (count == 0 || label_words.empty()) return count == label_words.size() ? 1.0f : 0.0f;
  // Most labels begin with the typed words.
  const size_t last = count - 1;
  if (last < label_words.size() &&
      std::equal(words.begin(), words.begin() + last, label_words.begin()) &&
      (options.count_missing_characters ? label_words[last] == words[last]
                                        : label_words[last].starts_with(words[last]))) {
    return 1;
  }

  const WordMatches matches =
      MatchWords(words, count, label_words, options.count_missing_characters);
  const float missing = MissingWordPenalty(matches), order = OrderPenalty(matches);
  if (lacks_word) *lacks_word = missing > 0;
  if (!options.keep_weak_matches && missing + order > 1) return 0;
  return BestChoice(matches).Find(0.7f * missing + 0.1f * order);
}

}  // namespace Vrel
