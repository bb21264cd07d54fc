/*
 * Checks a dictionary's tolerant search, its clones, the lifetime of its texts, its use by many
 * threads, and the result classes that carry the hits. Search results are compared as lists of
 * ids, and an id is the place of a word in the sorted list that the dictionary was made from. A
 * slow recursive reading of the rules, Fits, serves as the independent answer for random words.
 * The result classes are tested without a dictionary: they are filled by hand and read through
 * Reset and Next.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <random>
#include <set>
#include <thread>

#include "index/structures/dictionary/dictionary_fixture.h"
#include "storage/index-files/fast_storage.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// ---- Tolerant search ---------------------------------------------------------------------------

TEST(DictionarySearch, AcceptsWhatTheStrategySays) {
  // Sorted by code unit, so capitals come first and "Main" is 0 while "main" is 4.
  const std::vector<String> words{u"Main", u"Mann", u"Mans", u"mai", u"main", u"maine", u"man"};
  struct Case {
    String text;
    TestRules rules;
    std::vector<uint32_t> ids;
  };
  // Case is not counted as an error here: "maxn" finds "Main" as well as "main", although only one
  // error is allowed.
  const TestRules one_error{.letters = u"Maeimns", .errors = 1};
  TestRules drop = one_error, more = one_error, spelled;
  drop.may_drop = true;
  more.one_more = true;
  // At position 2, "ine" may stand for one unit and "nn" for three. So "mai" is also read as
  // "maine", and "Maxxx" as "Mann".
  spelled.spellings[2] = {{u"ine", 1}, {u"nn", 3}};
  for (const Case& c :
       {Case{u"main", {}, {4}}, Case{u"mai", {}, {3}}, Case{u"ma", {}, {}}, Case{u"", {}, {}},
        Case{u"MAIN", {.letters = u"AIMNaimn"}, {0, 4}}, Case{u"maxn", {}, {}},
        Case{u"maxn", one_error, {0, 1, 4}}, Case{u"mxxn", one_error, {}},
        Case{u"Mainn", one_error, {5}}, Case{u"Maixn", drop, {0, 4}}, Case{u"Mn", more, {6}},
        Case{u"mae", more, {3, 6}}, Case{u"mai", spelled, {3, 5}},  // "i" may be "ine"
        Case{u"Maxxx", spelled, {1}}}) {
    for (const auto& dictionary : OpenDictionaries(words)) {
      EXPECT_EQ(Found(*dictionary, c.text, c.rules), c.ids) << ToUtf8(c.text);
    }
  }
}

// Can the word be read from the text? By the rules, without a tree.
bool Fits(std::u16string_view word, std::u16string_view text, uint32_t errors,
          const TestRules& rules) {
  // Comes before the test for the end, so a word that is used up with too many errors does not
  // fit.
  if (errors > rules.errors) return false;
  // Letters left over in the word are not forgiven at the end of the text. A missing letter is
  // only accepted in front of one that is read.
  if (text.empty()) return word.empty();
  // Takes one unit of the text for the word's letter after the skipped ones. A skipped letter and
  // a different letter cost one error each, so both together cost two. Case counts as a
  // difference, which does not matter for the lower-case words used here.
  const auto next = [&](size_t skipped) {
    return word.size() > skipped && Fits(word.substr(skipped + 1), text.substr(1),
                                         errors + skipped + (word[skipped] != text[0]), rules);
  };
  // Tries the letter itself, then a dropped unit of the text, then a missing one. "ac" fits "abc"
  // through the last way: "a" is equal, "b" is skipped for one error, and "c" is equal.
  return next(0) || (rules.may_drop && Fits(word, text.substr(1), errors + 1, rules)) ||
         (rules.one_more && next(1));
}

TEST(DictionarySearch, FindsAllWordsThatFit) {
  std::mt19937 random(5);
  const auto make = [&](uint32_t longest) {
    String word;
    for (uint32_t i = random() % longest + 1; i > 0; --i) word += u'a' + random() % 4;
    return word;
  };
  std::set<String> sorted;
  while (sorted.size() < 1500) sorted.insert(make(8));
  // The set gives distinct words in sorted order, which makes an index in this list the id in the
  // dictionary.
  const std::vector<String> words(sorted.begin(), sorted.end());
  const auto dictionaries = OpenDictionaries(words);
  for (uint32_t i = 0; i < 60; ++i) {
    // May be one letter longer than any word, so that some texts fit only when a letter is
    // dropped.
    const String text = make(9);
    const TestRules rules{
        .letters = u"abcd", .errors = i % 4, .may_drop = i % 3 > 0, .one_more = i % 5 > 0};
    std::vector<uint32_t> fitting;
    for (uint32_t id = 0; id < words.size(); ++id) {
      if (Fits(words[id], text, 0, rules)) fitting.push_back(id);
    }
    for (const auto& dictionary : dictionaries) {
      ASSERT_EQ(Found(*dictionary, text, rules), fitting) << ToUtf8(text);
    }
  }
}

TEST(DictionarySearch, FindsWordsInsideTheInput) {
  for (const auto& dictionary :
       OpenDictionaries({u"NE", u"New", u"York", u"orc"}, u"chnbrokering")) {
    // "NE" is found within "new", so a word need not stand alone. Case does not matter, and words
    // that occur twice give their id once.
    EXPECT_THAT(Found(*dictionary, u"in new york, NEW YORK"), ElementsAre(0, 1, 2));
    EXPECT_THAT(Found(*dictionary, u"yor"), IsEmpty());
  }
  for (const auto& dictionary : OpenDictionaries({u"NE"}, u"CHNBrokering;TryIntegers")) {
    // Together with "TryIntegers" the option no longer finds words inside the input.
    EXPECT_THAT(Found(*dictionary, u"in NE"), IsEmpty());
  }
}

TEST(DictionarySearch, FailsWithItsStrategyAndGoesOn) {
  for (const auto& dictionary : OpenDictionaries({u"main", u"mole"})) {
    const auto failing = MakeEngineObject<TestStrategy>(TestRules{.fails_at = 2});
    EXPECT_THROW(dictionary->Search(u"main", 4, failing), CException);
    EXPECT_THROW(dictionary->Search(u"main", 4, nullptr), CException);
    // An exception must leave nothing behind that disturbs the next search.
    EXPECT_THAT(Found(*dictionary, u"mole"), ElementsAre(1));
  }
}

// ---- The other slots ---------------------------------------------------------------------------

TEST(Dictionary, ClonesShareTheTreeAndLinkClones) {
  // Two frequencies for two words, so id 2 below is the first one past the end.
  const auto frequencies = MakeEngineObject<CFastStorage<uint32_t>>(std::vector<uint32_t>{5, 6});
  for (const auto& dictionary : OpenDictionaries({u"Main St", u"Oak St"})) {
    CHndl<CGGDictionaryI> words, of_clone;
    CHndl<CGGRelationshipI> links;
    EXPECT_FALSE(dictionary->GetWordsDictionary(&words, &links));
    const auto single = OpenDictionaries({u"Main", u"Oak", u"St"})[0];
    // The words dictionary is accepted without links, as only its handing on to the clone matters
    // here.
    EXPECT_TRUE(dictionary->SetWordsDictionary(single, u" ", nullptr));
    dictionary->SetWordFrequencies(frequencies);
    dictionary->SetName(u"3.ggd");

    CHndl<CGGDictionaryI> clone = dictionary->Clone();
    EXPECT_EQ(String(clone->GetName()), u"3.ggd");
    EXPECT_EQ(clone->GetFieldIndex(), 7);
    EXPECT_EQ(clone->GetWordFrequency(1), 6);
    EXPECT_EQ(clone->GetWordFrequency(2), 0);
    // The code does not fit into 16 bits and has to give 0 like other characters without a
    // frequency.
    EXPECT_EQ(clone->GetCharFrequency(0x10001), 0);
    ASSERT_TRUE(dictionary->GetWordsDictionary(&words, &links));
    ASSERT_TRUE(clone->GetWordsDictionary(&of_clone, &links));
    EXPECT_EQ(words, single);
    // The source hands out the very object it was given, while the clone has its own, which still
    // finds the same words.
    EXPECT_FALSE(of_clone == single);
    EXPECT_THAT(Found(*of_clone, u"Oak"), ElementsAre(1));
    EXPECT_FALSE(clone->GetStdDictionary(&words, &links));

    // What a clone keeps counts as the source's memory for as long as there is the clone.
    dictionary->CheckTree();
    // Read after the tree has been checked, so that memory taken by the check is not mistaken for
    // the clone's.
    const uint64_t before = dictionary->GetMemoryUsed();
    EXPECT_EQ(WordOf(*clone, 1), u"Oak St");
    EXPECT_GT(dictionary->GetMemoryUsed(), before);
    clone.Reset();
    // The use must return to exactly the earlier value, so a dropped clone has to take its whole
    // share out of the source's count.
    EXPECT_EQ(dictionary->GetMemoryUsed(), before);
  }
}

// Texts handed out stay while others are asked for.
TEST(Dictionary, KeepsManyWords) {
  std::vector<String> words;
  for (int i = 0; i < 20000; ++i) words.push_back(Format("%05d", i));
  for (const auto& dictionary : OpenDictionaries(words)) {
    const char16_t *first, *other;
    // Only the pointer is kept, and the text is compared after 9999 other words have been asked
    // for.
    ASSERT_TRUE(dictionary->GetWord(3, &first));
    for (uint32_t i = 5000; i < 14999; ++i) {
      ASSERT_TRUE(dictionary->GetWord(i, &other));
      ASSERT_EQ(String(other), words[i]);
    }
    EXPECT_EQ(String(first), u"00003");
  }
}

TEST(Dictionary, IsMadeFromWordsInMemory) {
  // Refused are an empty list, a wrong order and a repeated word. The last list is in alphabetical
  // order but not in code-unit order, where "Z" comes before "a".
  for (const std::vector<String>& words :
       {std::vector<String>{}, {u"b", u"a"}, {u"a", u"a"}, {u"apple", u"Zebra"}}) {
    EXPECT_THROW(BuildMemoryTreeDictionary(words), CException);
  }
  const std::vector<String> words{u"St", u"Street", u"strasse"};
  const CHndl<CGGDictionaryI> dictionary = BuildMemoryTreeDictionary(words);
  EXPECT_EQ(dictionary->GetWordCount(), 3);
  EXPECT_THAT(Found(*dictionary, u"Street"), ElementsAre(1));
  EXPECT_EQ(WordOf(*dictionary, 2), u"strasse");
}

// All begin at once, while the tree is not unfolded yet.
TEST(DictionaryThreads, SearchClonesAndOneDictionary) {
  std::vector<String> words;
  for (int i = 0; i < 3000; ++i) words.push_back(Format("%04d street", i));
  for (const auto& dictionary : OpenDictionaries(words)) {
    std::atomic<int> wrong{0};
    std::vector<std::thread> threads;
    for (uint32_t seed = 0; seed < 8; ++seed) {
      threads.emplace_back([&, seed] {
        // Even seeds clone and odd ones use the dictionary itself, so cloning runs at the same
        // time as searching.
        const CHndl<CGGDictionaryI> own = seed % 2 == 0 ? dictionary->Clone() : dictionary;
        std::mt19937 random(seed);
        for (int i = 0; i < 200; ++i) {
          const uint32_t id = random() % words.size();
          wrong += Found(*own, words[id]) != std::vector<uint32_t>{id};
          wrong += WordOf(*own, id) != words[id];
          // Halves the limit below what is in use, four times in each thread, so that memory is
          // given up while others are reading.
          if (i % 50 == 0) own->SetMemoryLimit(own->GetMemoryUsed() / 2);
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
  }
}

// ---- Results -----------------------------------------------------------------------------------

TEST(SearchResult, GivesTheIdsOfRangesOnce) {
  using Ranges = std::vector<CGGSDSearchResult::Range>;
  // Ranges include both ends and may overlap, repeat or come unsorted: 3 to 5 with 4 to 4 gives 3,
  // 4, 5. The third case has an id just below the largest 32-bit value, where counting on could
  // wrap to 0.
  for (const auto& [ranges, ids] : std::vector<std::pair<Ranges, std::vector<uint32_t>>>{
           {{{3, 5}, {4, 4}}, {3, 4, 5}},
           {{{9, 9}, {2, 2}, {9, 9}}, {2, 9}},
           {{{0xFFFFFFFE, 0xFFFFFFFE}, {0, 0}}, {0, 0xFFFFFFFE}},
           {{}, {}}}) {
    auto result = MakeEngineObject<CGGSDSearchResult>(ranges);
    EXPECT_EQ(Ids(*result), ids);
    uint32_t id = 77;
    EXPECT_FALSE(result->Next(&id));
    // At the end the caller's variable keeps its value.
    EXPECT_EQ(id, 77);
    EXPECT_EQ(Ids(*result), ids);
    // Counts the ranges as they were given and not the ids: 3 to 5 with 4 to 4 counts as two.
    EXPECT_EQ(result->GetCount(), ranges.size());
  }
}

TEST(SearchResult, OrdersHitsAndKeepsTheBestOfEachId) {
  auto hits = MakeEngineObject<CGGSDSearchResultM>();
  for (const CGGSDHit& hit : {CGGSDHit{.id = 7, .score = 0.5}, CGGSDHit{.id = 7, .score = 0.9},
                              CGGSDHit{.id = 1, .score = 0.5, .distance = 20},
                              CGGSDHit{.id = 2, .score = 0.5, .distance = 10},
                              CGGSDHit{.id = 3, .exact = true, .score = 0.5},
                              CGGSDHit{.id = 5, .score = 0.5, .rank = 4, .distance = 10}}) {
    hits->Add(hit);
  }
  // The better score of 7 wins and puts it first. Among equal scores the exact hit 3 leads, then 5
  // with its rank, then the shorter distance of 2 before 1, against the order of their ids.
  EXPECT_THAT(Ids(*hits), ElementsAre(7, 3, 5, 2, 1));
  EXPECT_EQ(hits->GetCount(), 5);  // from the first one again
  CGGSDHit hit;
  ASSERT_TRUE(hits->NextItem(&hit));
  EXPECT_EQ(hit.score, 0.9);
  // A hit may still be added after reading has begun, and it takes its place by score.
  hits->Add({.id = 9, .score = 1.0});
  EXPECT_THAT(Ids(*hits), ElementsAre(9, 7, 3, 5, 2, 1));
}

TEST(SearchResult, GivesTheLongestMatchFirst) {
  auto matches = MakeEngineObject<CGGSDMatchResult>();
  // Added with the shorter length first, the reverse of the order in which they are expected.
  for (uint32_t length : {2, 5}) {
    auto hits = MakeEngineObject<CGGSDSearchResultM>();
    hits->Add({.id = length * 10});
    matches->Add(length, hits);
  }
  uint32_t length;
  CHndl<CGGSearchResultI> ids;
  // Before the first Reset there is nothing to read, although two lengths were added.
  EXPECT_FALSE(matches->Next(&length, &ids));
  const auto copy = matches->Copy();
  matches->Reset();
  ASSERT_TRUE(matches->Next(&length, &ids));
  EXPECT_EQ(length, 5);
  EXPECT_THAT(Ids(*ids), ElementsAre(50));
  ASSERT_TRUE(matches->Next(&length, &ids));
  EXPECT_EQ(length, 2);
  EXPECT_FALSE(matches->Next(&length, &ids));

  CHndl<CGGSearchResultI> copied;
  // The source has been read to its end by now, so the copy must have a reading position of its
  // own.
  copy->Reset();
  ASSERT_TRUE(copy->Next(&length, &copied));
  EXPECT_THAT(Ids(*copied), ElementsAre(50));
  EXPECT_FALSE(copied == ids);
}

}  // namespace

}  // namespace Vrel
