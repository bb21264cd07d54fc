/*
 * Checks the ratings of locators against small recognition data that each test builds for itself.
 * Add() writes the records of one locator, Open() then writes the global data, loads everything
 * and makes the counter, and Rate() gives one number per locator in the order of adding. Rate()
 * also hands over the details that CountGroups() reads, so that count belongs to the text rated
 * last.
 */
#include "broker/service/phrase_rating_cntr.h"

#include <gmock/gmock.h>

#include "recognition_data.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

constexpr char16_t kSeparators[] = u" ,";

// Records of a street and a town, so many of each.
std::vector<StringArray> Records(const std::vector<std::pair<StringArray, int>>& values) {
  std::vector<StringArray> records;
  for (const auto& [value, count] : values) records.insert(records.end(), count, value);
  return records;
}

class PhraseRating : public testing::Test {
 protected:
  // Locators are A, B, C …
  void Add(const std::vector<StringArray>& records) {
    names_.push_back(String(1, static_cast<char16_t>(u'A' + names_.size())));
    data_.AddLocator(names_.back(), records);
  }
  void Open(std::string_view definition = {}, const String& priorities = {},
            uint32_t ranked_locators = 10) {
    data_.AddGlobal(definition);
    for (const String& name : names_) {
      locators_.push_back(LocatorFreqData::Load(JoinPath(JoinPath(data_.folder, u"Freq"), name)));
    }
    global_ = RecognitionDataSet::Open(JoinPath(data_.folder, u"Global"));
    counter_.emplace(global_, locators_, words_, ranked_locators, priorities.c_str());
  }
  std::vector<uint32_t> Rate(std::u16string_view text) {
    return counter_->RateWords(text, kSeparators, &details_);
  }
  // 0 when single words were rated.
  uint32_t CountGroups() const {
    constexpr std::u16string_view kStart = u"Combinations={";
    // From "Combinations={3}" the part after the prefix is "3}", and the number before the brace
    // is the result.
    if (details_.empty() || !details_[0].text.starts_with(kStart)) return 0;
    return ToNumber<uint32_t>(std::u16string_view(details_[0].text).substr(kStart.size()));
  }

  RecognitionData data_;
  StringArray names_;
  std::vector<LocatorFreqData> locators_;
  // Made while locators_ is still empty, as Open() fills that later. Members are made in the order
  // of declaration, so locators_ has to stand before it.
  const CSingleWordRatingCntr words_{locators_};
  RecognitionDataSet global_;
  std::optional<CPhraseRatingCntr> counter_;
  RatingDetailList details_;
};

TEST_F(PhraseRating, CountsGroupsByTheirSizeAndByWhoKnowsThem) {
  // A group brings 200, split among the locators that know it: ELM is in A and B and gives 100 to
  // each. A has 500 in all and B 100, which is 20 percent of the best.
  Add({{u"Elm", u"Bern"}});
  Add({{u"Elm", u"Ulm"}});
  Add({{u"Oak", u"Ulm"}});
  Open();
  // A: 200 for BERN, 100 for ELM, 200 for both. B: 100 for ELM.
  EXPECT_THAT(Rate(u"elm, bern"), ElementsAre(100, 20, 0));
  ASSERT_EQ(4u, details_.size());
  EXPECT_EQ(u"Combinations={3}", details_[0].text);
  EXPECT_EQ(u"BERN ELM-[2]: A", details_[1].text);
  EXPECT_EQ(u"ELM-[1]: A,B", details_[3].text);
}

TEST_F(PhraseRating, RatesSingleWordsWhenNoGroupDecides) {
  Add({{u"Elm", u"Bern"}});
  Add(Records({{{u"Elm", u"Ulm"}, 3}}));
  Open();
  // Both know ELM, so its group leaves them level. The single words put B ahead, which has three
  // records.
  EXPECT_THAT(Rate(u"elm"), ElementsAre(97, 99));
  EXPECT_EQ(0u, CountGroups());
  EXPECT_THAT(Rate(u"bern ulm"), ElementsAre(88, 88));  // they stand in no record together
  EXPECT_THAT(Rate(u""), ElementsAre(1, 1));
}

TEST_F(PhraseRating, BreaksTiesByTheFrequenciesOfWords) {
  const auto add = [&] {
    Add(Records({{{u"Elm", u"Main"}, 10}}));
    Add(Records({{{u"Elm", u"Main"}, 30}}));
    Add(Records({{{u"Elm", u"Ulm"}, 99}}));
  };
  add();
  Open();
  // A and B have 66 + 100 + 100, C has 66. A has a third of the words of B: (200 / 3 + 66) / 266.
  EXPECT_THAT(Rate(u"elm main"), ElementsAre(50, 100, 25));
  counter_.emplace(global_, locators_, words_, 1, nullptr);
  EXPECT_THAT(Rate(u"elm main"), ElementsAre(50, 100, 25));
  // Ulm alone is ahead here, and behind it no tie is broken any more.
  EXPECT_THAT(Rate(u"elm main ulm"), ElementsAre(57, 57, 100));
}

TEST_F(PhraseRating, LooksUpAsManyGroupsAsItCan) {
  std::vector<StringArray> records;
  String text = u"Ulm";
  for (char16_t letter = u'A'; letter < u'A' + 15; ++letter) {
    records.push_back({String(4, letter) + u"X", u"Ulm"});
  }
  Add(records);
  Open();
  // For 11 words all groups of two to four are looked up, 55 + 165 + 330 = 550, and the 11 single
  // words. For 12 and 15 words it ends with groups of three: 66 + 220 = 286 and 105 + 455 = 560.
  // With 16 there are no groups.
  const struct {
    size_t words;
    uint32_t groups;
  } kCases[] = {{11, 550 + 11}, {12, 286 + 12}, {15, 560 + 15}, {16, 0}};
  for (const auto& test : kCases) {
    text = u"Ulm";
    for (size_t i = 0; i + 1 < test.words; ++i) text += u' ' + records[i][0];
    EXPECT_THAT(Rate(text), ElementsAre(100));
    EXPECT_EQ(test.groups, CountGroups()) << test.words;
  }
}

TEST_F(PhraseRating, KnowsPostalCodesCountriesAndHouseNumbers) {
  const String priorities = data_.folder + u".txt";
  ASSERT_TRUE(WriteWholeFile(priorities, "A 0.9\nB 0.3\nC -2\n"));
  Add({{u"12A Elm", u"10115"}});
  Add({{u"12A Oak", u"20115"}});
  Add({{u"12A Fir", u"10115"}});
  Open(
      "<grammar><section desc='Postal code formats'><alt>99999</alt></section>"
      "<section desc='Country names'><def name='C'><alt>Chile</alt></def></section>"
      "<section desc='Country specificators'><def name='B'><spec>OAK</spec><spec>20115 FIR</spec>"
      "</def><def name='A'><spec>ELM OAK</spec><spec>,</spec></def></section></grammar>",
      priorities);
  // The priorities show here: 0.3 / 0.9 makes 33 for B, and the negative one of C ends as 0.
  EXPECT_THAT(Rate(u"12a"), ElementsAre(100, 33, 0));
  EXPECT_THAT(Rate(u"10115"), ElementsAre(100, 0, 100));
  EXPECT_THAT(Rate(u"elm 10115 chile"), ElementsAre(100, 0, 99));
  // OAK alone is a specificator of B, while that of A asks for ELM as well.
  EXPECT_THAT(Rate(u"12a oak"), ElementsAre(testing::Lt(100), 200, testing::Lt(100)));
  DeleteFile(priorities);
  // emplace() destroys the old counter before the new one throws, so nothing can be rated after
  // this.
  EXPECT_THROW(counter_.emplace(global_, locators_, words_, 1, priorities.c_str()), StatusError);
}

TEST_F(PhraseRating, CorrectsSpelling) {
  Add({{u"Main Street", u"Ulm"}, {u"Elm Street", u"Ulm"}});
  Add({{u"Oak Lane", u"Bern"}});
  Open();
  const CWordCompleter completer(global_);
  bool is_corrected = false;
  // STREET stands beside MAIN in a record, so STRET turns into it. The number is kept.
  EXPECT_THAT(completer.CorrectSpelling({u"MAIN", u"STRET", u"12"}, &is_corrected),
              ElementsAre(u"MAIN", u"STREET", u"12"));
  EXPECT_TRUE(is_corrected);
  // It makes no pair with the other words.
  EXPECT_THAT(completer.CorrectSpelling({u"OAK", u"STRET"}, &is_corrected), ElementsAre(u"OAK"));
  // Dropping a word does not count as a correction.
  EXPECT_FALSE(is_corrected);

  // One whole word of a known phrase is enough, but parts of words are not. MAIN LANE is no phrase
  // of the data, though both its words are.
  EXPECT_TRUE(completer.IsKnownPhrase(u"MAIN STREET", {u"MAIN"}));
  EXPECT_TRUE(completer.IsKnownPhrase(u"MAIN STREET", {u"OAK", u"STREET"}));
  EXPECT_FALSE(completer.IsKnownPhrase(u"MAIN STREET", {u"MAI", u"TREET"}));
  EXPECT_FALSE(completer.IsKnownPhrase(u"MAIN LANE", {u"MAIN"}));

  EXPECT_THAT(Rate(u"main stret"), ElementsAre(100, 0));
  EXPECT_EQ(u"CorrectedSpelling", details_.back().text);
}

TEST_F(PhraseRating, DropsWordsThatMayBeTooMany) {
  Add({{u"Main", u"Street"}, {u"Main", u"Streat"}, {u"Main", u"Straet"}, {u"Main", u"Stroet"}});
  Open();
  const CWordCompleter completer(global_);
  // All four words fit STRET beside MAIN, and CorrectSpelling() then drops it rather than choose
  // one.
  EXPECT_EQ(4u, completer.Complete(u"STRET", {u"MAIN"}).size());
  // Starts as true, so the false below has to come from the call.
  bool is_corrected = true;
  EXPECT_THAT(completer.CorrectSpelling({u"MAIN", u"STRET", u"12"}, &is_corrected),
              ElementsAre(u"MAIN", u"12"));
  EXPECT_FALSE(is_corrected);
}

}  // namespace

}  // namespace Vrel
