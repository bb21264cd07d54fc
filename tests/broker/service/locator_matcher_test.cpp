/*
 * Writes small sets of words for a few locators, opens them with CLocatorMatcher::Create and
 * checks how texts, points and extents are rated. The data have to be on disk before Create, and a
 * test that adds more calls Create again. What is in the folder decides the level: words alone,
 * phrases with the global data, and addresses with the address data on top. Ratings come in the
 * order of the locators' names, not from best to worst. Further tests cover the splitting of
 * texts, a real locator's index, access rights and damaged data.
 */
#include "broker/service/locator_matcher.h"

#include <gmock/gmock.h>

#include "author_of.h"
#include "broker/service/single_word_rating_cntr.h"
#include "file_locators.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/geometry/geometry.h"
#include "recognition_data.h"

namespace Vrel {

// Stands in the namespace of LocatorRating, outside the unnamed one, so that the matchers of gmock
// and the comparison of whole lists find it by its argument.
bool operator==(const LocatorRating& a, const LocatorRating& b) {
  return a.name == b.name && a.rating == b.rating;
}
// Found by the test library in the same way. A failure then shows "B 100" instead of raw bytes.
void PrintTo(const LocatorRating& rating, std::ostream* out) {
  *out << ToUtf8(rating.name) << " " << rating.rating;
}

namespace {

using testing::ElementsAre;

constexpr char16_t kSeparators[] = u" ,";

class LocatorMatcher : public testing::Test {
 protected:
  // A failed Create leaves nothing to give the participants to, so they are set only if there is a
  // matcher. The 10 is the number of ranked locators, which may be 1 to 32.
  HRESULT Create(const std::vector<MatcherParticipant>& participants = {}) {
    const HRESULT hr =
        CLocatorMatcher::Create(data_.folder.c_str(), nullptr, 10, &level_, matcher_.Out());
    if (matcher_) matcher_->SetParticipants(participants);
    return hr;
  }
  // Also fills details_, which holds the words of the latest call only.
  LocatorRatingList Words(const char16_t* text) {
    LocatorRatingList ratings;
    EXPECT_EQ(S_OK, matcher_->RateWords(text, kSeparators, &ratings, &details_));
    return ratings;
  }
  // Rates by RateSingleWords, which gives no details and leaves details_ as it was.
  LocatorRatingList Letters(const char16_t* text) {
    LocatorRatingList ratings;
    EXPECT_EQ(S_OK, matcher_->RateSingleWords(text, kSeparators, &ratings));
    return ratings;
  }

  RecognitionData data_;
  // Not a level that Create gives, so a test sees whether it was set.
  uint32_t level_ = 77;
  ComPtr<CLocatorMatcherI> matcher_;
  RatingDetailList details_;
};

// Values of one field, each so many times.
std::vector<StringArray> Records(const std::vector<std::pair<String, int>>& values) {
  std::vector<StringArray> records;
  for (const auto& [value, count] : values) records.insert(records.end(), count, {value});
  return records;
}

TEST_F(LocatorMatcher, RatesByTheWordsThatALocatorKnowsAndThenByTheirFrequency) {
  data_.AddLocator(u"a", Records({{u"Elm", 10}}));
  data_.AddLocator(u"C", Records({{u"Rue-Verte", 1}, {u"10115", 2}}));
  data_.AddLocator(u"B", Records({{u"Main", 5}, {u"Elm", 30}}));
  // Only B is packed, so both forms of the data are read side by side.
  data_.Pack(u"Freq/B");
  ASSERT_EQ(S_OK, Create());
  EXPECT_EQ(CLocatorMatcher::kWords, level_);

  // The order is that of the names with capitals first, B, C, a, and not the one in which they
  // were added.
  const auto ratings = [](int b, int c, int a) {
    return ElementsAre(LocatorRating{u"B", b}, LocatorRating{u"C", c}, LocatorRating{u"a", a});
  };
  // The number 12 is not rated, which leaves three words. Only B knows main. Of the 40 times that
  // elm occurs B has 30, so its share is 75 percent, and a has the other 10.
  EXPECT_THAT(Words(u"12 main elm, nowhere"), ratings(100, 0, 87));
  ASSERT_EQ(3u, details_.size());
  EXPECT_EQ(u"elm", details_[1].text);
  ASSERT_EQ(3u, details_[1].shares.size());
  EXPECT_EQ(0u, details_[1].shares[0].locator);
  EXPECT_EQ(30u, details_[1].shares[0].frequency);
  EXPECT_EQ(75u, details_[1].shares[0].percent);
  EXPECT_EQ(10u, details_[1].shares[2].frequency);
  EXPECT_TRUE(details_[2].shares.empty());  // nobody knows it

  EXPECT_THAT(Words(u"10115"), ratings(0, 100, 0));
  EXPECT_THAT(Words(u"Nowhere"), ratings(0, 0, 0));
  // None of these words says anything about a locator, so each gets 1. That differs from the 0 for
  // "Nowhere", a word that was looked up and not found.
  EXPECT_THAT(Words(u"12 North St"), ratings(1, 1, 1)) << "anybody may have it";

  const auto names = CreateObject<IStringList>(kStringListClass);
  // The names replace what the list held: three remain and B is the first, so "old" is gone.
  names->Add(u"old");
  ASSERT_EQ(S_OK, matcher_->GetLocatorNames(names.Get()));
  BString first;
  EXPECT_EQ(3, CountOf(names.Get()));
  names->Element(0, first.Out());
  EXPECT_EQ(u"B", first.Str());
}

// A town is one place, but stands in the address of each of its houses. And a house stands in one locator,
// whose street others may have a hundred times.
TEST_F(LocatorMatcher, ALocatorMayHaveAWordRarely) {
  // Places has Ulm once against 500 times, less than one percent, and still gets 96. With Elm,
  // which it does not know, it falls to 86, and for Elm alone to 0.
  data_.AddLocator(u"Houses", Records({{u"Ulm", 500}, {u"Elm", 300}}));
  data_.AddLocator(u"Places", Records({{u"Ulm", 1}}));
  ASSERT_EQ(S_OK, Create());
  const auto ratings = [](int houses, int places) {
    return ElementsAre(LocatorRating{u"Houses", houses}, LocatorRating{u"Places", places});
  };
  EXPECT_THAT(Words(u"Ulm"), ratings(100, 96));
  EXPECT_THAT(Words(u"Elm, Ulm"), ratings(100, 86));
  EXPECT_THAT(Words(u"Elm"), ratings(100, 0));
}

// Else each locator would have to be asked for a misspelt street.
TEST_F(LocatorMatcher, AWordThatNobodyKnowsMayBeMisspelt) {
  data_.AddLocator(u"A", Records({{u"Larkhaven", 3}, {u"Oak", 1}}));
  data_.AddLocator(u"B", Records({{u"Willow", 9}, {u"Oakham", 1}}));
  ASSERT_EQ(S_OK, Create());
  const auto ratings = [](int a, int b) {
    return ElementsAre(LocatorRating{u"A", a}, LocatorRating{u"B", b});
  };
  // Each text spoils Larkhaven in another way: a letter left out in the middle or at the end, a
  // wrong last letter, two letters swapped, one too many, a wrong first letter, and another word
  // run into it.
  for (const char16_t* text :
       {u"12 Larkhavn Rd", u"12 Larkhave Rd", u"12 Larkhavem Rd", u"12 Larkahven Rd",
        u"12 Larxkhaven Rd", u"12 Markhaven Rd", u"12 OakLarkhaven Rd"}) {
    EXPECT_THAT(Words(text), ratings(100, 0)) << ToUtf8(text);
  }
  EXPECT_THAT(Words(u"12 Wilow Rd"), ratings(0, 100));
  // A has Oak itself, so the search for similar words does not start and the Oakham of B counts
  // for nothing.
  EXPECT_THAT(Words(u"12 Oak Rd"), ratings(100, 0)) << "this one is known";
}

// Exactly spelt, only Willow is known, to both. With errors allowed Brok also passes for Brook,
// which gives A a second word. The numbers, Rd and Nowhere add nothing.
TEST_F(LocatorMatcher, CountsTheWordsThatALocatorKnows) {
  data_.AddLocator(u"A", Records({{u"Willow", 3}, {u"Brook", 1}}));
  data_.AddLocator(u"B", Records({{u"Willow", 9}, {u"Oakham", 1}}));
  ASSERT_EQ(S_OK, Create());
  const auto count = [&](bool allows_errors) {
    LocatorRatingList counts;
    EXPECT_EQ(S_OK, matcher_->CountWords(u"12 Willow Brok Rd, Nowhere 77", kSeparators,
                                         allows_errors, &counts));
    return counts;
  };
  EXPECT_THAT(count(false), ElementsAre(LocatorRating{u"A", 1}, LocatorRating{u"B", 1}));
  EXPECT_THAT(count(true), ElementsAre(LocatorRating{u"A", 2}, LocatorRating{u"B", 1}));
}

TEST_F(LocatorMatcher, AccentsMakeNoOtherChoice) {
  // A stores its words with accents and B stores Malmo without, so both directions are covered: a
  // plain text for an accented word and an accented text for a plain one.
  data_.AddLocator(u"A", Records({{u"Québec", 3}, {u"Düsseldorf", 1}}));
  data_.AddLocator(u"B", Records({{u"Bequia", 9}, {u"Malmo", 1}}));
  ASSERT_EQ(S_OK, Create());
  for (const auto& [plain, accented] :
       {std::pair(u"Quebec", u"Québec"), std::pair(u"Dusseldorf", u"Düsseldorf"),
        std::pair(u"Malmo", u"Malmö")}) {
    EXPECT_EQ(Words(plain), Words(accented)) << ToUtf8(plain);
    EXPECT_EQ(Letters(plain), Letters(accented)) << ToUtf8(plain);
  }
}

TEST_F(LocatorMatcher, TellsAlphabetsApart) {
  data_.AddLocator(u"A", Records({{u"Ёж", 3}, {u"Ab", 1}}));
  data_.AddLocator(u"B", Records({{u"Ax", 9}}));
  ASSERT_EQ(S_OK, Create());
  const auto ratings = [](int a, int b) {
    return ElementsAre(LocatorRating{u"A", a}, LocatorRating{u"B", b});
  };
  // Both have an A but only A has a B among its letters, and it leads although Ax occurs nine
  // times and Ab once. Capitals make no difference, and a text of digits alone rates nobody.
  EXPECT_THAT(Letters(u"ab"), ratings(75, 25));
  EXPECT_THAT(Letters(u"AB"), ratings(75, 25));
  EXPECT_THAT(Letters(u"ёж 12"), ratings(100, 0));
  EXPECT_THAT(Letters(u"12 34"), ratings(0, 0));
}

// Numbers of houses, directions and words such as St or Apt are left out, since they fit any
// locator. A number stays if it is long like 10115, or if nothing else is left, as with "12". From
// "3-5" the two parts are added at the end, while names with hyphens and "1-2-3" stay whole. A
// word of 101 letters is dropped.
TEST(SingleWordRating, SplitsTextsIntoTheWordsThatAreRated) {
  const struct {
    String text;
    StringArray words;
  } kCases[] = {
      {u"12, Main, St.", {u"Main"}},
      {u"94 A Gore St", {u"Gore"}},
      {u"1085 N Route 144 Apt 5, Ulm 89073", {u"144", u"Ulm", u"89073"}},
      {u"10115 Berlin", {u"10115", u"Berlin"}},
      {u"12", {u"12"}},
      {u"3-5 Rue", {u"3-5", u"Rue", u"3", u"5"}},
      {u"Aix-les-Bains 1-2-3 Saint-Lo", {u"Aix-les-Bains", u"1-2-3", u"Saint-Lo"}},
      {u"12 7", {u"7"}},
      {u"Elm " + String(101, u'a'), {u"Elm"}},
      {u"", {}},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(test.words, CSingleWordRatingCntr::SplitWords(test.text, kSeparators))
        << ToUtf8(test.text);
  }
}

TEST_F(LocatorMatcher, FindsLocatorsByPlace) {
  data_.AddLocator(u"North", {{u"Elm"}}, {10, 50, 12, 52});
  data_.AddLocator(u"South", {{u"Elm"}}, {10, -52, 12, -50});
  data_.AddLocator(u"Unknown", {{u"Elm"}});
  // Without its bounds nobody knows where this locator lies, so it can't be ruled out and is among
  // the answers for every point.
  ASSERT_TRUE(DeleteFile(JoinPath(data_.folder, u"Freq/Unknown/1.bounds")));
  // The participants come in another order than the matcher's own, and Unknown is missing. The
  // flags below still follow the matcher's order: North, South, Unknown.
  ASSERT_EQ(S_OK, Create({{u"South", MakeSpatialReference(kWgs84Text)},
                          {u"North", MakeSpatialReference(kWgs84Text)}}));

  const auto near = [&](double x, double y, double distance) {
    const double point[] = {x, y};
    LocatorRatingList ratings;
    EXPECT_EQ(S_OK, matcher_->RateByPoint(point, distance, &ratings));
    StringArray names;
    for (const LocatorRating& rating : ratings) names.push_back(rating.name);
    return names;
  };
  EXPECT_THAT(near(11.99, 51.99, 0), ElementsAre(u"North", u"Unknown"));
  // The box of North ends at 12, so 0.4 around 12.5 reaches only 12.1 and misses it. With 0.6, as
  // in the next line, the box of South is reached at 11.9.
  EXPECT_THAT(near(12.5, 51, 0.4), ElementsAre(u"Unknown"));
  EXPECT_THAT(near(12.5, -51, 0.6), ElementsAre(u"South", u"Unknown"));
  EXPECT_THAT(near(371, 51, 0), ElementsAre(u"North", u"Unknown"));  // maps turn around the world

  const auto extent = CreateObject<IEnvelope>(kEnvelopeClass);
  // In metres, so the extent has to be converted before it can be compared with bounds in degrees.
  extent->SetSpatialReference(MakeSpatialReference(u"EPSG:3857").Get());
  extent->SetBounds(1200000, 6500000, 1300000, 6600000);  // 10.8 to 11.7 east, 50.3 to 50.9 north
  std::vector<uint32_t> flags;
  ASSERT_EQ(S_OK, matcher_->FlagByExtent(extent.Get(), &flags));
  EXPECT_THAT(flags, ElementsAre(1, 0, 0));
  extent->SetSpatialReference(MakeSpatialReference(kWgs84Text).Get());
  // One turn further these are 10 to 11.5 degrees east, and 55 to 51 south overlaps the box of
  // South.
  extent->SetBounds(-350, -55, -348.5, -51);
  ASSERT_EQ(S_OK, matcher_->FlagByExtent(extent.Get(), &flags));
  EXPECT_THAT(flags, ElementsAre(0, 1, 0));
  extent->SetBounds(13, 53, 9, 49);  // the other corners first
  ASSERT_EQ(S_OK, matcher_->FlagByExtent(extent.Get(), &flags));
  EXPECT_THAT(flags, ElementsAre(1, 0, 0));
  // An extent without limits touches every box, but Unknown has none and stays 0. Unlike
  // RateByPoint, FlagByExtent does not give it the benefit of the doubt.
  extent->SetBounds(-HUGE_VAL, -HUGE_VAL, HUGE_VAL, HUGE_VAL);
  ASSERT_EQ(S_OK, matcher_->FlagByExtent(extent.Get(), &flags));
  EXPECT_THAT(flags, ElementsAre(1, 1, 0));
}

TEST_F(LocatorMatcher, RecognizesDigitsWithoutDataOfAddresses) {
  data_.AddLocator(u"Town", {{u"Elm"}});
  ASSERT_EQ(S_OK, Create());
  // Both results start with other values, to show that Recognize sets them even if it finds
  // nothing.
  uint32_t flags = 7;
  String description = u"old";
  // The Chinese numeral counts as a digit, too.
  EXPECT_EQ(S_OK, matcher_->Recognize(u"三 Elm", &flags, &description));
  EXPECT_EQ(1u, flags);
  EXPECT_EQ(u"ContDigits=True; ", description);
  EXPECT_EQ(S_OK, matcher_->Recognize(u"Elm", &flags, &description));
  EXPECT_EQ(0u, flags);
  EXPECT_EQ(u"ContDigits=False; ", description);
  bool agree = false;
  // Without data of addresses there is nothing to compare by, so any two texts agree.
  EXPECT_EQ(S_OK, matcher_->TextsAgree(u"Elm", u"Oak", &agree));
  EXPECT_TRUE(agree);
}

TEST_F(LocatorMatcher, KnowsMoreWithMoreData) {
  constexpr char kGrammar[] =
      "<grammar><section desc='Valid street types'><alt>ST</alt></section>"
      "<section desc='Street mapping'><def name='ST'><alt>STREET</alt></def></section>"
      "<section desc='POI words'><alt>MUSEUM</alt><alt>BUS STOP</alt></section></grammar>";
  data_.AddLocator(u"A", {{u"Main St", u"Springfield"}});
  data_.AddLocator(u"B", {{u"Main St", u"Ulm"}, {u"Elm St", u"Ulm"}});
  data_.AddAddress(kGrammar, {u"Main St"}, {u"St"}, {u"02138"});
  ASSERT_EQ(S_OK, Create());
  // The data of addresses are there, but without the global ones the level stays at words.
  EXPECT_EQ(CLocatorMatcher::kWords, level_);
  EXPECT_THAT(Words(u"main ulm"), ElementsAre(LocatorRating{u"A", 87}, LocatorRating{u"B", 99}));
  data_.AddGlobal();
  ASSERT_TRUE(MoveFile(JoinPath(data_.folder, u"Address"), data_.folder + u".a", false));
  ASSERT_EQ(S_OK, Create());
  EXPECT_EQ(CLocatorMatcher::kPhrases, level_);
  // MAIN is worth 100 to both; to B also ULM and the two together, 200 each.
  EXPECT_THAT(Words(u"main ulm"), ElementsAre(LocatorRating{u"A", 20}, LocatorRating{u"B", 100}));
  bool agree = false;
  EXPECT_EQ(S_OK, matcher_->TextsAgree(u"Elm", u"Oak", &agree));
  EXPECT_TRUE(agree);

  ASSERT_TRUE(MoveFile(data_.folder + u".a", JoinPath(data_.folder, u"Address"), false));
  data_.Pack(u"Global");
  data_.Pack(u"Address");
  ASSERT_EQ(S_OK, Create());
  // With both kinds of data, now packed, the ratings stay the same, but TextsAgree can tell Elm
  // from Oak.
  EXPECT_EQ(CLocatorMatcher::kAddresses, level_);
  EXPECT_THAT(Words(u"main ulm"), ElementsAre(LocatorRating{u"A", 20}, LocatorRating{u"B", 100}));
  EXPECT_EQ(S_OK, matcher_->TextsAgree(u"Elm", u"Oak", &agree));
  EXPECT_FALSE(agree);

  // What is there but of no use is an error.
  ASSERT_TRUE(DeleteFile(JoinPath(data_.folder, u"Address/Address.lox")));
  matcher_.Reset();
  EXPECT_EQ(E_FAIL, Create());
}

// The words come out of the locator's own index.
TEST_F(LocatorMatcher, KnowsTheWordsOfARealLocator) {
  FileLocators town;
  town.AddStreets();
  // Opens the engine's index in steps that build on each other: the storage, the files in it, then
  // the directory of the index.
  const auto storage = MakeObject<LE::FolderStorageOpener>(town.folder / u"Streets.lox");
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  const auto index = MakeEngineObject<CGGDataManager>();
  files->Init(storage.Get());
  index->LoadIndexDirectory(files);
  std::vector<uint32_t> fields;
  for (uint32_t i = 0; i < index->GetDictionaryCount(); ++i) {
    CHndl<CGGDictionaryI> keys;
    ASSERT_TRUE(index->GetDictionary(i, &keys));
    // Collects the field of each dictionary, so that AddLocator takes over the words of all of
    // them.
    fields.push_back(keys->GetFieldIndex());
  }
  data_.AddLocator(u"Canada", {{u"Main St", u"Guelph"}, {u"Elm St", u"Guelph"}});
  data_.AddLocator(u"Streets", *index, fields);
  const auto best_of = [&](const char16_t* text) {
    const LocatorRatingList ratings = Words(text);
    EXPECT_EQ(2u, ratings.size());
    // A tie gets a name of its own, as the first of two equal ratings would otherwise pass for the
    // best.
    return ratings[0].rating == ratings[1].rating
               ? u"both"
               : std::ranges::max(ratings, {}, &LocatorRating::rating).name;
  };
  // The data pile up from round to round: words alone, then the global data, then the addresses.
  // The best locator must be the same at each level.
  for (uint32_t level : {1, 2, 4}) {
    if (level == 2) data_.AddGlobal();
    if (level == 4) data_.AddAddress({}, {u"Main St"}, {u"St"}, {u"01101"});
    ASSERT_EQ(S_OK, Create());
    EXPECT_EQ(level, level_);
    EXPECT_EQ(u"Canada", best_of(u"12 Elm St, Guelph"));
    EXPECT_EQ(u"Streets", best_of(u"120 N Main St, Springfield 01101"));
    matcher_.Reset();
  }
}

TEST_F(LocatorMatcher, ReadsTheBeginningOfLongTexts) {
  data_.AddLocator(u"A", {{u"Elm"}});
  data_.AddLocator(u"B", {{u"Oak"}});
  ASSERT_EQ(S_OK, Create());
  // Elm and the spaces fill 1024 characters, so Oak begins just behind the part that is read and B
  // gets nothing.
  const String text = u"Elm" + String(1021, u' ') + u"Oak";
  EXPECT_THAT(Words(text.c_str()), ElementsAre(LocatorRating{u"A", 100}, LocatorRating{u"B", 0}));
}

// Words that are open already are shared with who may read them.
TEST_F(LocatorMatcher, AnswersNobodyFromClosedWords) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  data_.AddLocator(u"A", {{u"Elm"}});
  ASSERT_EQ(S_OK, Create());
  const String theirs = JoinPath(data_.folder, u"theirs");
  ASSERT_TRUE(WriteWholeFile(theirs, ""));
  // Gives the file to another user, for whom the matcher is then asked. AuthorOf takes that user
  // from the file.
  ASSERT_EQ(0, chown(NativePath(theirs).c_str(), 65534, 65534));
  const OnBehalfOf colleague(AuthorOf(NativePath(theirs)));
  ComPtr<CLocatorMatcherI> of_colleague;
  const auto create = [&] {
    return CLocatorMatcher::Create(data_.folder.c_str(), nullptr, 10, &level_, of_colleague.Out());
  };
  EXPECT_EQ(S_OK, create());
  // matcher_ still has these words open. The second call must check the rights to the file again
  // and not simply share what is already in memory.
  ASSERT_EQ(0, chmod(NativePath(JoinPath(data_.folder, u"Freq/A/0.ggd")).c_str(), 0600));
  EXPECT_EQ(E_ACCESSDENIED, create());
}

TEST_F(LocatorMatcher, FailsWithoutSoundData) {
  // Takes the folder and the number of ranked locators, the two arguments that are varied here.
  const auto create = [&](const String& folder, uint32_t ranked) {
    return CLocatorMatcher::Create(folder.c_str(), nullptr, ranked, &level_, matcher_.Out());
  };
  data_.AddLocator(u"Town", {{u"Elm"}});
  // Has to be called right after the failure that it looks at, before another call leaves its own
  // text.
  const auto names = [](const String& what) {  // in the sentence of the failure
    return TakeErrorText().find(what) != String::npos;
  };
  EXPECT_EQ(E_INVALIDARG, create(data_.folder, 33));
  EXPECT_TRUE(names(u"33"));
  EXPECT_EQ(E_INVALIDARG, create(data_.folder, 0));
  // One folder too deep, so the matcher looks for Freq/Freq, and the failure names that path.
  EXPECT_EQ(E_FAIL, create(JoinPath(data_.folder, u"Freq"), 10));
  EXPECT_TRUE(names(JoinPath(data_.folder, u"Freq/Freq")));
  // The failure has also reset the level.
  EXPECT_EQ(0u, level_);
  EXPECT_EQ(S_OK, create(data_.folder, 32));
  matcher_.Reset();

  const String path = JoinPath(data_.folder, u"Freq/Town/0.ggd");
  std::string bytes;
  ASSERT_TRUE(ReadWholeFile(path, &bytes));
  // Cuts the file off after 10 bytes. The failure must tell which locator is damaged.
  ASSERT_TRUE(WriteWholeFile(path, bytes.substr(0, 10)));
  EXPECT_TRUE(Failed(create(data_.folder, 10)));
  EXPECT_TRUE(names(u"Town"));
  // Mended before the next step, so that the empty folder is the only thing left to fail on.
  ASSERT_TRUE(WriteWholeFile(path, bytes));
  ASSERT_TRUE(CreateFolder(JoinPath(data_.folder, u"Freq/Empty")));
  EXPECT_TRUE(Failed(create(data_.folder, 10)));
  EXPECT_TRUE(names(u"Empty"));
  EXPECT_FALSE(matcher_);
}

// Somebody may still have the old ones open.
TEST(RecognitionDataTest, ThatHaveTakenThePlaceOfOthersAreRead) {
  RecognitionData data;
  const String folder = JoinPath(JoinPath(data.folder, u"Freq"), u"Town");
  data.AddLocator(u"Town", {{u"Main"}});
  // Stays loaded while the files below it are removed and replaced under the same path.
  const LocatorFreqData old = LocatorFreqData::Load(folder);
  std::filesystem::remove_all(NativePath(folder));
  data.AddLocator(u"Town", {{u"Elm"}});
  // Loading the path again must give the new words and not those still held by old, which in turn
  // keeps its own.
  EXPECT_GT(LocatorFreqData::Load(folder).GetWordFrequency(u"ELM"), 0u);
  EXPECT_GT(old.GetWordFrequency(u"MAIN"), 0u);
}

}  // namespace

}  // namespace Vrel
