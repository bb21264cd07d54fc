/*
 * Rates every locator for a text, by whole words or by single letters. SplitWords first drops what
 * tells locators apart badly; RateWords then compares word frequencies, which GetFrequencies
 * caches, and RateLetters looks only at which letters occur. Results have one number per locator,
 * in the order of locators_, and the cached lists rely on the same order.
 */
#include "broker/service/single_word_rating_cntr.h"

#include <algorithm>
#include <numeric>

#include "build/search_text.h"
#include "classic/engine/street_line.h"
#include "module/values/texts.h"
#include "platform/core/plain_text.h"

namespace Vrel {

namespace {

// How often a locator has a word says little: a house stands in one of them, whose street others may
// have a hundred times. So a missing word costs more than all frequencies together.
constexpr double kOfMissingWord = 10, kOfFrequency = 4;

// Rounds halves up, for values that are not negative: 87.5 becomes 88. The cap is the largest
// uint32_t, as converting a greater double would be undefined.
uint32_t Round(double value) { return static_cast<uint32_t>(std::min(value + 0.5, 4294967295.0)); }

}  // namespace

StringArray CSingleWordRatingCntr::SplitWords(std::u16string_view text,
                                              std::u16string_view separators) {
  // Nothing has a longer name. To look for errors in a word of 1,000 letters takes seconds.
  constexpr size_t kLongest = 100;
  std::vector<std::u16string_view> tokens;
  SplitTokens(text, separators, true, &tokens);
  std::erase_if(tokens, [](std::u16string_view word) { return word.size() > kLongest; });
  StringArray words;
  CommonWord before = CommonWord::kNone;
  for (std::u16string_view word : tokens) {
    const CommonWord common = FindCommonWord(word);
    // A longer number in front may be a postal code.
    const bool is_house = tokens.size() > 1 && word.data() == tokens[0].data() && word.size() < 5;
    // The exchange runs for each token, dropped ones too, so `before` is the kind of the token
    // directly in front.
    const bool is_unit = std::exchange(before, common) == CommonWord::kOfUnit;
    const bool is_letter = word.size() == 1 && word[0] < 0x80 && !IsDigit(word[0]);
    if (common != CommonWord::kNone || is_letter || ((is_house || is_unit) && IsAllDigits(word))) {
      continue;
    }
    words.emplace_back(word);
  }
  // A word with one hyphen and a digit is looked up whole and in parts: "A-12" adds "A" and "12"
  // at the end. The count is fixed beforehand, so added parts are not split again.
  for (size_t i = 0, count = words.size(); i < count; ++i) {
    // A copy, because the tokens point into it while the insertion may move the array's strings.
    const String word = words[i];
    if (std::ranges::count(word, u'-') != 1 || std::ranges::none_of(word, IsDigit)) continue;
    SplitTokens(word, u"-", true, &tokens);
    words.insert(words.end(), tokens.begin(), tokens.end());
  }
  return words;
}

// The reference holds only until a later call, which may empty the cache. Exact and tolerant
// results are kept apart, as the same word has different frequencies in them.
const std::vector<uint64_t>& CSingleWordRatingCntr::GetFrequencies(const String& word,
                                                                   bool allows_errors) const {
  constexpr size_t kMostNumbers = 1 << 19, kOfWord = 16;  // 4 MB, and what a word itself takes
  auto& known = allows_errors ? known_with_errors_ : known_;
  if (const auto at = known.find(word); at != known.end()) return at->second;
  std::vector<uint64_t> frequencies;
  for (const LocatorFreqData& locator : locators_) {
    frequencies.push_back(locator.GetWordFrequency(word, allows_errors));
  }
  // The cache is emptied as a whole when too large. With 100 locators a word counts as 116
  // numbers, so this happens once 4,520 words are held.
  if (known.size() * (locators_.size() + kOfWord) > kMostNumbers) known.clear();
  return known.emplace(word, std::move(frequencies)).first->second;
}

// Each known word shares out 1 among the locators by frequency. If both of two known words have a
// quarter of their occurrences in a locator, it lacks 4 * (1 - 0.5 / 2) = 3 and gets 97. One that
// has three quarters of the first and none of the second lacks 10 + 4 * (1 - 0.75 / 2) = 12.5 and
// gets 88.
std::vector<uint32_t> CSingleWordRatingCntr::RateWords(std::u16string_view text,
                                                       std::u16string_view separators,
                                                       RatingDetailList* details) const {
  if (details) details->clear();
  std::vector<double> shares(locators_.size());
  std::vector<int> known(locators_.size());  // words
  int known_words = 0;
  const StringArray words = SplitWords(text, separators);
  for (const String& word : words) {
    const auto is_known = [](uint64_t frequency) { return frequency > 0; };
    // What nobody knows may be misspelt.
    const bool allows_errors = std::ranges::none_of(GetFrequencies(word, false), is_known);
    const std::vector<uint64_t>& frequencies = GetFrequencies(word, allows_errors);
    const auto all =
        static_cast<double>(std::accumulate(frequencies.begin(), frequencies.end(), uint64_t{0}));
    if (details) details->push_back({word, {}});
    // A word that no locator knows lowers no rating and would lead to a division by 0. In the
    // details it stays, without shares.
    if (all == 0) continue;
    ++known_words;
    for (size_t i = 0; i < locators_.size(); ++i) {
      const auto frequency = static_cast<double>(frequencies[i]);
      shares[i] += frequency / all;
      known[i] += frequency > 0;
      if (details) {
        details->back().shares.push_back(
            {static_cast<uint32_t>(i), Round(frequency), Round(frequency / all * 100)});
      }
    }
  }
  // When no words are left, each locator starts and ends with 1, so none is ruled out. Otherwise 0
  // stands for a locator that knows none of them.
  std::vector<uint32_t> ratings(locators_.size(), words.empty());
  for (size_t i = 0; i < ratings.size(); ++i) {
    if (known[i] == 0) continue;
    const double lack =
        kOfMissingWord * (known_words - known[i]) + kOfFrequency * (1 - shares[i] / known_words);
    // At least 1, so that a locator with some known word stays above those with none, even when
    // ten others are missing.
    ratings[i] = Round(std::max(100 - lack, 1.0));
  }
  return ratings;
}

// Each letter shares out 1 equally among the locators that have it. If two locators have "a" and
// only the first has "b", then "ab" gives the first (0.5 + 1) / 2 = 75 and the second 25.
std::vector<uint32_t> CSingleWordRatingCntr::RateLetters(std::u16string_view text,
                                                         std::u16string_view separators) const {
  std::vector<double> shares(locators_.size());
  std::vector<bool> has_letter(locators_.size());
  size_t known_letters = 0;
  for (const String& word : SplitWords(text, separators)) {
    if (IsAllDigits(word)) continue;
    for (char16_t letter : word) {
      // "Québec" concerns no other locators than "Quebec".
      const char16_t plain = WithoutAccent(letter);
      for (size_t i = 0; i < locators_.size(); ++i) {
        has_letter[i] = locators_[i].GetLetterFrequency(plain) > 0 ||
                        locators_[i].GetLetterFrequency(letter) > 0;
      }
      const auto count = std::ranges::count(has_letter, true);
      // A letter that nobody has is not counted, so it does not lower the ratings.
      if (count == 0) continue;
      ++known_letters;
      for (size_t i = 0; i < locators_.size(); ++i) {
        if (has_letter[i]) shares[i] += 1.0 / static_cast<double>(count);
      }
    }
  }
  std::vector<uint32_t> ratings;
  for (const double share : shares) {
    // The 1 avoids a division by 0 when no letter is known; all ratings are 0 then.
    ratings.push_back(Round(share / std::max<double>(known_letters, 1) * 100));
  }
  return ratings;
}

}  // namespace Vrel
