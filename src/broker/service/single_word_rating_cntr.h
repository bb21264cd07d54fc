// Rates locators by how many words of an address they know, and then by how frequent these are in them.
//
//   CSingleWordRatingCntr counter(locators);
//   const std::vector<uint32_t> ratings = counter.RateWords(u"12 Main St", u" ,", nullptr);
//
// A locator that alone knows all words gets 100. Each word that it lacks and another one knows takes 10
// away. The others take up to 4 away that have more of the records with the words. Words that no locator
// knows do not count, and a locator that knows any gets at least 1.
//
// Ratings are in the order of the locators. One thread at a time may use a counter. Functions throw a
// StatusError when the data cannot be read.
#ifndef BROKER_SERVICE_SINGLE_WORD_RATING_CNTR_H_
#define BROKER_SERVICE_SINGLE_WORD_RATING_CNTR_H_

#include <unordered_map>

#include "broker/service/recognition_data.h"
#include "interfaces/broker/service/locator_matcher.h"

namespace Vrel {

class CSingleWordRatingCntr {
 public:
  explicit CSingleWordRatingCntr(const std::vector<LocatorFreqData>& locators)
      : locators_(locators) {}

  // `details` may be null; it gets an entry for each word, without shares when nobody knows it.
  std::vector<uint32_t> RateWords(std::u16string_view text, std::u16string_view separators,
                                  RatingDetailList* details) const;
  // The same by letters, which tells alphabets apart: those locators that have a letter at all
  // share it evenly. Words of digits do not count.
  std::vector<uint32_t> RateLetters(std::u16string_view text, std::u16string_view separators) const;

  // How often each locator has a word, or with errors one like it. Those of the last texts are kept, since
  // tables and services ask for the same again and again. The result is there until the next call.
  const std::vector<uint64_t>& GetFrequencies(const String& word, bool allows_errors) const;

  // The words that tell an address from others: without the numbers of house and flat, directions and
  // types of streets. Of "3-5" also the parts, which stand at the end.
  static StringArray SplitWords(std::u16string_view text, std::u16string_view separators);

 private:
  const std::vector<LocatorFreqData>& locators_;
  mutable std::unordered_map<String, std::vector<uint64_t>> known_, known_with_errors_;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_SINGLE_WORD_RATING_CNTR_H_
