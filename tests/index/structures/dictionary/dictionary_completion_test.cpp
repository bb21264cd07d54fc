/*
 * Searches that complete a text are run on small dictionaries, and the ids found are compared with
 * expected ones in order. A Question bundles the arguments, Complete turns them into streams and a
 * strategy and calls SearchIds or SearchNear, and IdsOf reduces the hits to ids. An id is the
 * position of the word in the ascending list the dictionary was made from. The tests go from plain
 * completion to ranks, categories and distance, where the order of the hits matters as much as
 * their choice. SetMaxRank has to be called before ranks are used.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <set>
#include <tuple>

#include "index/structures/dictionary/dictionary_fixture.h"
#include "index/structures/proximity/town_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// What a search is asked, as its arguments.
struct Question {
  // The other fields have defaults that restrict nothing but the count, so a test sets just what
  // it is about.
  String text;
  bool last_word_complete = false;
  TestRules rules = {};
  uint32_t max_count = 100;
  std::vector<uint32_t> ranks = {};
  bool by_rank = true;
  ProximityFilter* proximity = nullptr;
  RecordIdFilter* ids = nullptr;
  std::vector<uint16_t> categories = {};  // one for each word
  std::set<uint16_t> accepted = {};
};

// With `near` set SearchNear is asked, which takes neither `by_rank` nor `ids`; those two fields
// then have no effect.
std::vector<CGGSDHit> Complete(CGGDictionaryI& dictionary, const Question& question,
                               bool near = false) {
  StreamArray<uint32_t> ranks(question.ranks);
  StreamCellArray categories;
  for (uint16_t code : question.categories) categories.Append({&code, 1});
  // A stale hit is put in first. A search that finds nothing must clear it, or the comparison of
  // `found` with the list would fail.
  std::vector<CGGSDHit> hits{{.id = 99}};
  const auto strategy = MakeEngineObject<TestStrategy>(question.rules);
  const bool found =
      near ? dictionary.SearchNear(question.text.c_str(), question.last_word_complete, strategy,
                                   question.proximity, &ranks, &categories, &question.accepted,
                                   question.max_count, &hits)
           : dictionary.SearchIds(question.text.c_str(), question.last_word_complete, strategy,
                                  &ranks, question.by_rank, question.proximity, question.ids,
                                  &categories, &question.accepted, question.max_count, &hits);
  EXPECT_EQ(found, !hits.empty());
  return hits;
}

std::vector<uint32_t> IdsOf(const std::vector<CGGSDHit>& hits) {
  std::vector<uint32_t> ids;
  for (const CGGSDHit& hit : hits) ids.push_back(hit.id);
  return ids;
}

TEST(DictionaryCompletion, GoesOnWithLettersOrWords) {
  const std::vector<String> words{u"main", u"main street", u"mainland", u"mole st", u"moley"};
  const TestRules one_error{.letters = u"aeilmnost", .errors = 1};
  // A complete last word may be followed by further words but not by letters: "main" then finds 0
  // and 1 but not "mainland", and "mai" finds nothing. In the last row "mainland" also fits with
  // its final letter dropped, yet word 2 is listed once.
  const struct {
    String text;
    bool last_word_complete;
    TestRules rules;
    std::vector<uint32_t> ids;
  } rows[] = {
      {u"main", false, {}, {0, 1, 2}},
      {u"main", true, {}, {0, 1}},
      {u"mole", true, {}, {3}},
      {u"mai", true, {}, {}},
      {u"main s", false, {}, {1}},
      {u"x", false, {}, {}},
      {u"", false, {}, {0, 1, 2, 3, 4}},
      {u"", true, {}, {}},
      {u"maon", true, one_error, {0, 1}},
      {u"mole", false, one_error, {3, 4}},
      {u"mainland", false, {.errors = 1, .may_drop = true}, {2}},
  };
  for (const auto& dictionary : OpenDictionaries(words)) {
    for (const auto& row : rows) {
      const Question question{row.text, row.last_word_complete, row.rules};
      EXPECT_EQ(IdsOf(Complete(*dictionary, question)), row.ids) << ToUtf8(row.text);
      std::vector<CGGSDHit> hits;
      const auto strategy = MakeEngineObject<TestStrategy>(row.rules);
      EXPECT_EQ(dictionary->SearchIdsDefault(row.text.c_str(), row.last_word_complete, strategy, 1,
                                             &hits),
                !row.ids.empty());
      EXPECT_EQ(hits.size(), row.ids.empty() ? 0 : 1);
      // The list still holds the hit of the call before, if there was one. A maximum of 0 must
      // return false and empty it.
      EXPECT_FALSE(dictionary->SearchIdsDefault(row.text.c_str(), row.last_word_complete, strategy,
                                                0, &hits));
      EXPECT_THAT(hits, IsEmpty());
    }
    // The x has to be dropped at a cost of 2.0, so the hit is not exact and scores 1 - 2/6, about
    // 0.67. Rank and distance carry their "none" values because the question gives no ranks and no
    // location.
    const std::vector<CGGSDHit> hits = Complete(
        *dictionary, {u"mainx", true, {.errors = 1, .may_drop = true, .noise_cost = 2.0}, 1});
    ASSERT_EQ(hits.size(), 1);
    EXPECT_FALSE(hits[0].exact);
    EXPECT_DOUBLE_EQ(hits[0].score, 1 - 2.0 / 6);
    EXPECT_EQ(hits[0].rank, kNoId);
    EXPECT_EQ(hits[0].distance, kNoDistance);
    // The strategy refuses position 2, inside the text. That must end in an exception, not in a
    // shorter list.
    EXPECT_THROW(Complete(*dictionary, {u"main", false, {.fails_at = 2}}), CException);
  }
}

TEST(DictionaryCompletion, TakesTheEmptyTextForTheEmptyWord) {
  for (const auto& dictionary : OpenDictionaries({u""})) {
    EXPECT_THAT(Complete(*dictionary, {u""}), IsEmpty());
    // Until this is switched on, the empty text finds nothing, although word 0 is the empty word
    // itself.
    dictionary->SetEmptyWordMatchesAll(true);
    EXPECT_THAT(IdsOf(Complete(*dictionary, {u""})), ElementsAre(0));
  }
}

// The best-ranked words of those that pass, however many do not.
TEST(DictionaryCompletion, FindsTheBestRankedWords) {
  std::mt19937 random(8);
  std::vector<String> words;
  // Four digits with leading zeros keep the words ascending and make the id of a word equal to its
  // number.
  for (int i = 0; i < 2000; ++i) words.push_back(Format("%04d", i));
  std::vector<uint32_t> ranks;
  std::vector<std::vector<uint32_t>> countries;
  for (size_t i = 0; i < words.size(); ++i) {
    // About one word in ten has no rank, and one in ten belongs to an accepted country, so the
    // search has to pass over many words.
    ranks.push_back(random() % 10 == 0 ? kNoId : random() % 300);
    countries.push_back({static_cast<uint32_t>(random() % 20)});
  }
  RecordIdFilter country;
  country.enabled = true;
  country.ids_of_words = FlatRelationship(countries);
  country.accepted = {7, 11};
  // Takes the form that unfolds a few words at a time.
  const auto dictionary = OpenDictionaries(words)[1];
  const TestRules same_digits, one_error{.letters = u"01", .errors = 1};
  for (uint32_t i = 0; i < 60; ++i) {
    // The remainders of i mix the cases: two texts, with or without an allowed error, with or
    // without the country filter, and maxima from 1 to 60.
    Question question{i % 3 ? u"1" : u"00", false, i % 4 ? same_digits : one_error, 1 + i, ranks};
    question.ids = i % 2 ? &country : nullptr;
    std::vector<std::tuple<uint32_t, int, uint32_t>> expected;  // rank, errors, word
    for (uint32_t word = 0; word < words.size(); ++word) {
      if (question.ids && !country.Accepts(word)) continue;
      int errors = 0;
      for (size_t k = 0; k < question.text.size(); ++k) {
        const char16_t letter = words[word][k];
        // The rules accept 0 and 1 at each position, so a wrong 0 or 1 is one error. Other digits
        // cost 9, more than is ever allowed: for "00" the word 0142 passes with one error and 0242
        // does not.
        errors += letter == question.text[k] ? 0 : letter <= u'1' ? 1 : 9;
      }
      if (errors <= (i % 4 ? 0 : 1)) expected.emplace_back(ranks[word], errors, word);
    }
    // Without a maximum rank the ranks are not used, and the first words count.
    dictionary->SetMaxRank(i % 5 ? 300 : kNoId);
    // Giving all words the same rank leaves errors and then the id to decide.
    if (i % 5 == 0) {
      for (auto& each : expected) std::get<0>(each) = kNoId;
    }
    // The tuples sort by rank, then errors, then word. Cutting the list after sorting keeps the
    // best, which is what the search must find without listing all.
    std::sort(expected.begin(), expected.end());
    expected.resize(std::min<size_t>(expected.size(), question.max_count));
    std::vector<uint32_t> ids;
    for (const auto& each : expected) ids.push_back(std::get<2>(each));
    ASSERT_EQ(IdsOf(Complete(*dictionary, question)), ids) << i;
  }
}

TEST(DictionaryCompletion, KeepsToCategories) {
  const auto dictionary = OpenDictionaries({u"a0", u"a1", u"a2", u"a3", u"b"})[0];
  dictionary->SetMaxRank(9);
  // A smaller rank is better, so a3 with rank 2 comes first and a0 with rank 5 last. Accepting no
  // category at all means accepting every word.
  Question question{.text = u"a", .ranks = {5, 4, 3, 2, 1}, .categories = {7, 8, 7, 7, 7}};
  EXPECT_THAT(IdsOf(Complete(*dictionary, question)), ElementsAre(3, 2, 1, 0));
  question.accepted = {7, 9};
  EXPECT_THAT(IdsOf(Complete(*dictionary, question)), ElementsAre(3, 2, 0));
  question.max_count = 2;  // the first two, the better-ranked one first
  EXPECT_THAT(IdsOf(Complete(*dictionary, question)), ElementsAre(2, 0));
  question.accepted = {};
  // Now the first two words count, 0 and 1, and only these are put in order: rank 4 before rank 5.
  question.by_rank = false;
  EXPECT_THAT(IdsOf(Complete(*dictionary, question)), ElementsAre(1, 0));
  // Two ranks cannot belong to five words, so they are ignored and the ids give the order.
  question.ranks = {5, 4};  // of other words
  EXPECT_THAT(IdsOf(Complete(*dictionary, question)), ElementsAre(0, 1));
}

TEST(DictionaryCompletion, PrefersNearWords) {
  Town town({{At(0, 9)}, {At(0, 1)}, {At(0, 0)}, {}, {At(0, 0)}, {At(0, 1)}});
  const auto dictionary = OpenDictionaries({u"a0", u"a1", u"a2", u"a3", u"b", u"c"})[0];
  dictionary->SetMaxRank(9);
  Question question{.text = u"a", .proximity = &town.filter};
  EXPECT_THAT(Complete(*dictionary, question, true), IsEmpty());  // no location yet
  EXPECT_THAT(IdsOf(Complete(*dictionary, question)), ElementsAre(0, 1, 2, 3));
  ASSERT_TRUE(town.filter.Setup(nullptr, &kCentre, 10000));
  // SearchNear leaves out word 0, which is too far away, and word 3, which has no place. SearchIds
  // below lists them after the near ones.
  EXPECT_THAT(IdsOf(Complete(*dictionary, question, true)), ElementsAre(2, 1));
  const std::vector<CGGSDHit> hits = Complete(*dictionary, question);
  EXPECT_THAT(IdsOf(hits), ElementsAre(2, 1, 0, 3));
  EXPECT_EQ(hits[1].distance, town.Distance(1));
  EXPECT_EQ(hits[3].distance, kNoDistance);

  // Rank goes before distance: word 3 leads with rank 0 although it has no place. Words 0 and 1
  // share rank 1, and the nearer one takes the second position.
  question.ranks = {1, 1, 2, 0, 0, 0};
  question.max_count = 2;
  EXPECT_THAT(IdsOf(Complete(*dictionary, question)), ElementsAre(3, 1));
  EXPECT_THAT(IdsOf(Complete(*dictionary, question, true)), ElementsAre(1, 2));
  question.accepted = {7};
  question.categories = {7, 8, 7, 7, 7, 7};
  EXPECT_THAT(IdsOf(Complete(*dictionary, question, true)), ElementsAre(2));

  const GeoBox extent = {kCentre.latitude - kCell, kCentre.longitude - kCell,
                         kCentre.latitude + kCell, kCentre.longitude + kCell};
  // With a box instead of a centre, words outside it are dropped from SearchIds too, not just
  // moved to the end.
  ASSERT_TRUE(town.filter.Setup(&extent, nullptr, 0));
  EXPECT_THAT(IdsOf(Complete(*dictionary, {.text = u"a", .proximity = &town.filter})),
              ElementsAre(2, 1));
}

}  // namespace

}  // namespace Vrel
