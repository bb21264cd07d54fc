#include "broker/service/single_word_rating_cntr.h"

#include <algorithm>
#include <numeric>

#include "build/search_text.h"
#include "module/values/texts.h"

namespace Vrel {

namespace {

uint32_t Round(double value) { return static_cast<uint32_t>(std::min(value + 0.5, 4294967295.0)); }

// Percent of what counted; 0 where nothing did.
std::vector<uint32_t> Average(const std::vector<double>& sums, size_t count) {
  std::vector<uint32_t> ratings;
  for (double sum : sums) {
    ratings.push_back(count == 0 ? 0 : Round(sum / static_cast<double>(count) * 100));
  }
  return ratings;
}

}  // namespace

StringArray CSingleWordRatingCntr::SplitWords(std::u16string_view text,
                                              std::u16string_view separators) {
  std::vector<std::u16string_view> tokens;
  SplitTokens(text, separators, true, &tokens);
  size_t longest = 0;
  for (std::u16string_view word : tokens) {
    if (!IsAllDigits(word)) longest = std::max(longest, word.size());
  }
  StringArray words;
  for (std::u16string_view word : tokens) {
    if (!IsAllDigits(word) || word.size() >= std::min<size_t>(4, longest)) words.emplace_back(word);
  }
  for (size_t i = 0, count = words.size(); i < count; ++i) {
    const String word = words[i];
    if (std::ranges::count(word, u'-') != 1 || std::ranges::none_of(word, IsDigit)) continue;
    SplitTokens(word, u"-", true, &tokens);
    words.insert(words.end(), tokens.begin(), tokens.end());
  }
  return words;
}

std::vector<uint32_t> CSingleWordRatingCntr::RateWords(std::u16string_view text,
                                                       std::u16string_view separators,
                                                       RatingDetailList* details) const {
  if (details) details->clear();
  std::vector<double> shares(locators_.size());
  std::vector<uint64_t> frequencies(locators_.size());
  size_t known_words = 0;
  for (const String& word : SplitWords(text, separators)) {
    std::ranges::transform(locators_, frequencies.begin(), [&](const LocatorFreqData& locator) {
      return locator.GetWordFrequency(word);
    });
    const auto all =
        static_cast<double>(std::accumulate(frequencies.begin(), frequencies.end(), uint64_t{0}));
    if (details) details->push_back({word, {}});
    if (all == 0) continue;
    ++known_words;
    for (size_t i = 0; i < locators_.size(); ++i) {
      const auto frequency = static_cast<double>(frequencies[i]);
      shares[i] += frequency / all;
      if (details) {
        details->back().shares.push_back(
            {static_cast<uint32_t>(i), Round(frequency), Round(frequency / all * 100)});
      }
    }
  }
  std::vector<uint32_t> ratings = Average(shares, known_words);
  // A town or a code stands once among places, and in every address of a locator of houses: its share is
  // no percent, but it is there.
  for (size_t i = 0; i < ratings.size(); ++i) {
    if (shares[i] > 0) ratings[i] = std::max(ratings[i], 1u);
  }
  return ratings;
}

std::vector<uint32_t> CSingleWordRatingCntr::RateLetters(std::u16string_view text,
                                                         std::u16string_view separators) const {
  std::vector<double> shares(locators_.size());
  std::vector<bool> has_letter(locators_.size());
  size_t known_letters = 0;
  for (const String& word : SplitWords(text, separators)) {
    if (IsAllDigits(word)) continue;
    for (char16_t letter : word) {
      for (size_t i = 0; i < locators_.size(); ++i) {
        has_letter[i] = locators_[i].GetLetterFrequency(letter) > 0;
      }
      const auto count = std::ranges::count(has_letter, true);
      if (count == 0) continue;
      ++known_letters;
      for (size_t i = 0; i < locators_.size(); ++i) {
        if (has_letter[i]) shares[i] += 1.0 / static_cast<double>(count);
      }
    }
  }
  return Average(shares, known_letters);
}

}  // namespace Vrel
