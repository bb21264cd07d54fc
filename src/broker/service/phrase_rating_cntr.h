// Rates locators by groups of words that only some of them know.
//
//   const CPhraseRatingCntr counter(global, locators, single_words, 10, u"priorities.txt");
//   const std::vector<uint32_t> ratings = counter.RateWords(u"12 Main St, Guelph", u" ,", nullptr);
//
// The data list the locators that know a word or a group of words. The steps of a rating:
//
//   1. The text is folded, its postal code and the countries that it names are found, and it is cut
//      into words and known phrases.
//   2. Misspelt words are corrected.
//   3. All choices of up to four words are looked up. Each locator that knows a group scores: more
//      for groups of more words, less when others know it, too.
//   4. Scores become percents of the best one. Ties among the best locators are broken by how
//      frequent the words are in them.
//   5. When no group decides, CSingleWordRatingCntr rates.
//   6. A locator whose country's own words are all in the text gets 200.
//
// Ratings are in the order of the locators. These and the counter of single words have to outlive this
// one. One thread at a time may use it. Functions throw a StatusError when the data cannot be read.
#ifndef BROKER_SERVICE_PHRASE_RATING_CNTR_H_
#define BROKER_SERVICE_PHRASE_RATING_CNTR_H_

#include <map>
#include <optional>

#include "broker/service/single_word_rating_cntr.h"
#include "broker/service/word_completer.h"
#include "build/index_generator.h"
#include "suggest/priority_table.h"

namespace Vrel {

class CPhraseRatingCntr {
 public:
  // Ties are broken among the first `ranked_locators`. The path of the priorities may be null or
  // empty; a file that cannot be read gives E_FAIL.
  CPhraseRatingCntr(const RecognitionDataSet& global, const std::vector<LocatorFreqData>& locators,
                    const CSingleWordRatingCntr& single_words, uint32_t ranked_locators,
                    const char16_t* priority_table);

  // `details` may be null; it gets the groups that scored, for logs.
  std::vector<uint32_t> RateWords(std::u16string_view text, std::u16string_view separators,
                                  RatingDetailList* details) const;

 private:
  using WordGroup = CIndexGenerator::WordGroup;
  // The parts of a text.
  struct Request {
    StringArray words;      // with known phrases, sorted unless nothing was found in them
    String postal_code;     // empty when no locator knows it
    StringArray countries;  // codes
    bool is_corrected = false;
  };
  // The score of a locator by the groups that it knows.
  struct Score {
    uint32_t score = 0;
    uint32_t locator = 0;
  };
  struct Scores {
    std::vector<Score> locators;
    uint32_t best = 0;
    bool is_decided = false;
    std::vector<std::pair<size_t, uint32_t>> reasons;  // group and locator
  };

  void LoadCountrySpecificators(IConfiguration* definition);
  Request ReadText(std::u16string_view text) const;
  std::vector<WordGroup> ListGroups(const Request& request) const;
  // Appends groups of a country and a house number that several countries have.
  Scores ScoreGroups(const StringArray& countries, std::vector<WordGroup>* groups) const;
  // Rates a text that is only a house number by the locators' priorities. False: none decides.
  bool ScoreByPriority(const std::vector<WordGroup>& groups, Scores* scores) const;
  std::vector<uint32_t> MakeRatings(Scores scores, std::u16string_view text) const;
  std::vector<uint64_t> BreakTie(const Score* tied, size_t count, const StringArray& words) const;
  void RaiseCountries(const StringArray& countries, std::vector<uint32_t>* ratings) const;
  void RaiseBySpecificators(const StringArray& words, std::u16string_view separators,
                            std::vector<uint32_t>* ratings) const;
  void Explain(const std::vector<WordGroup>& groups, const Scores& scores, bool is_corrected,
               RatingDetailList* details) const;
  // The names of the locators that know it, separated by commas.
  std::optional<String> FindLocators(const String& group) const;

  const std::vector<LocatorFreqData>& locators_;
  const uint32_t ranked_locators_;
  const CSingleWordRatingCntr& single_words_;
  const CWordCompleter completer_;
  ComPtr<IHashDictionary> groups_;
  ComPtr<IIndexRelationship> lists_of_groups_;
  ComPtr<IDictionaryEx> locator_lists_;
  CIndexGenerator generator_;
  std::optional<CPriorityTable> priorities_;
  std::map<String, uint32_t, std::less<>> positions_;  // of the locators, by name
  std::multimap<String, String> specificators_;        // by the locator's name
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_PHRASE_RATING_CNTR_H_
