// Rates locators by how frequent the words of an address are in them.
//
//   CSingleWordRatingCntr counter(locators);
//   const std::vector<uint32_t> ratings = counter.RateWords(u"12 Main St", u" ,", nullptr);
//
// Of each word a locator gets its share of all records that have it, in all locators; its rating is
// the average share in percent. Words that no locator knows do not count, and a locator that knows
// any gets at least 1.
//
// Ratings are in the order of the locators. Functions throw a StatusError when the data cannot be
// read.
#ifndef BROKER_SERVICE_SINGLE_WORD_RATING_CNTR_H_
#define BROKER_SERVICE_SINGLE_WORD_RATING_CNTR_H_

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

  // The words that are rated: short numbers only where there is nothing else, and of "3-5" also the
  // parts, which stand at the end.
  static StringArray SplitWords(std::u16string_view text, std::u16string_view separators);

 private:
  const std::vector<LocatorFreqData>& locators_;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_SINGLE_WORD_RATING_CNTR_H_
