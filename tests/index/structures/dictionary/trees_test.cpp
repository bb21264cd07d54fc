/*
 * Writes sorted word lists into a tree array, opens it through several readers and checks that
 * they give the same answers. An id is the place of its word in sorted order, so the list itself
 * is the expected result. The later tests damage the array by hand or at random and let ReadAll
 * count the words that can still be read; that it returns at all is part of the check.
 */
#include <gmock/gmock.h>

#include <numeric>
#include <random>
#include <set>

#include "index/structures/dictionary/dictionary_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Array = std::vector<uint32_t>;

// The seed is the count, so each run gets the same words; the set sorts them and drops duplicates.
// There must be at least count different words to draw, or the loop does not end: 2 letters up to
// length 6 allow 127, enough for 60.
std::vector<String> RandomWords(size_t count, uint32_t letters, uint32_t longest) {
  std::mt19937 random(static_cast<uint32_t>(count));
  std::set<String> words;
  while (words.size() < count) {
    String word;
    for (uint32_t i = random() % (longest + 1); i > 0; --i) word += u'a' + random() % letters;
    words.insert(word);
  }
  return {words.begin(), words.end()};
}

TEST(GGTreeWriter, WritesTheArrayValueForValue) {
  const uint32_t A = u'A', B = u'B', C = u'C';
  const std::vector<std::pair<std::vector<String>, Array>> cases = {
      {{u"AB"}, {1, 0, 0, 2, A, B, 0, 0}},
      {{u""}, {4, 0, 0, 0, 0, 0, 1, 0, 1}},
      {{u"A", u"AB"}, {19, 0, 0, 0, 1, 1, 0, 1, 1, 1, 0, 4, 0, 1, 2, 0, B, 1, 7, 0, 1, 1, A, 12}},
      {{u"AB", u"AC"},
       {24, 0, 0, 0, 0, 0, 1, 0, 1, 1, 1, 0, 1, 1, 1, 0, 9, 0, 1, 2, B, C, 4, 12, 0, 1, 1, A, 17}}};
  for (const auto& [words, array] : cases) EXPECT_EQ(TreeArray(words), array);
  EXPECT_THAT(TreeArray({}), ElementsAre(0));
}

// Whatever they are read from: ids are places in the order, and each id leads back to its word.
TEST(Trees, AllReadersAgree) {
  for (const std::vector<String>& words : {std::vector<String>{u"A", u"AB"},
                                           {u""},
                                           {u"", u"b"},
                                           {u"Berne"},
                                           {u"a\xFFFF", u"b"},
                                           RandomWords(60, 2, 6),
                                           RandomWords(10000, 12, 9)}) {
    for (const auto& dictionary : OpenDictionaries(words)) {
      dictionary->CheckTree();
      ASSERT_EQ(dictionary->GetWordCount(), words.size());
      EXPECT_EQ(dictionary->GetFieldIndex(), 7);
      const std::set<String> known(words.begin(), words.end());
      for (uint32_t i = 0; i < words.size(); ++i) {
        ASSERT_THAT(Found(*dictionary, words[i]), ElementsAre(i));
        ASSERT_EQ(WordOf(*dictionary, i), words[i]);
        for (const String& other : {words[i] + u"a", words[i].substr(0, words[i].size() / 2)}) {
          // A longer or halved word may itself be in the list, as the empty half of u"b" is in
          // {u"", u"b"}, and is then rightly found.
          if (known.contains(other)) continue;
          ASSERT_THAT(Found(*dictionary, other), IsEmpty());
        }
      }
      std::mt19937 random(1);
      for (uint32_t i = 0; i < words.size(); ++i) {
        const uint32_t id = random() % words.size();
        ASSERT_EQ(WordOf(*dictionary, id), words[id]);
      }
      EXPECT_EQ(WordOf(*dictionary, static_cast<uint32_t>(words.size())), u"(none)");
    }
  }
}

TEST(Trees, HoldLongWords) {
  // 70000 characters do not fit a 16-bit length, and two of the words part only after this common
  // beginning.
  const String begin(70000, u'a');
  const std::vector<String> words{begin + u"b", begin + u"cc", u"b"};
  for (const auto& dictionary : OpenDictionaries(words)) {
    for (uint32_t i = 0; i < words.size(); ++i) {
      EXPECT_EQ(WordOf(*dictionary, i), words[i]);
      EXPECT_THAT(Found(*dictionary, words[i]), ElementsAre(i));
    }
    EXPECT_THAT(Found(*dictionary, begin + u"c"), IsEmpty());
  }
}

// ---- Damage ------------------------------------------------------------------------------------

// Asks the trees for everything.
int ReadAll(const Array& array) {
  const auto read = [](auto open) {
    int words = 0;
    Try([&] {
      const CHndl<CGGDictionaryI> dictionary = open();
      // A damaged count may be huge, so at most 100 ids are asked for.
      const uint32_t count = std::min(dictionary->GetWordCount(), 100u);
      for (uint32_t id = 0; id < count; ++id) {
        const char16_t* word;
        // Counts the ids that give a word; a failure on one id does not stop the others.
        words += Try([&] { return dictionary->GetWord(id, &word); });
      }
      dictionary->Search(u"abba", 4,
                         MakeEngineObject<TestStrategy>(TestRules{
                             .letters = u"abc", .errors = 2, .may_drop = true, .one_more = true}));
    });
    return words;
  };
  const auto stream = CompressedTree(array);
  const int words = read([&] { return OpenTreeDictionary(stream, 0, u""); });
  // Both openings share the stream, so its position is set again before the second one.
  stream->Seek(8);
  return words + read([&] { return OpenInPieces(stream); });
}

TEST(Trees, SurviveDamage) {
  const Array whole = TreeArray(RandomWords(60, 3, 5));
  // 60 words from each of the two readers.
  EXPECT_EQ(ReadAll(whole), 120);
  std::mt19937 random(3);
  for (uint32_t i = 0; i < 300; ++i) {
    Array array = whole;
    if (i % 10 == 0) {
      array.resize(random() % array.size());
    } else {
      uint32_t& value = array[random() % array.size()];
      // Even rounds put in any 32-bit number, odd ones a number below the array's size, which can
      // pass for a place in it.
      value = i % 2 == 0 ? random() : random() % array.size();
    }
    ReadAll(array);
  }
}

TEST(Trees, RefuseCirclesAndEndlessRanges) {
  const uint32_t a = u'a';
  // The last value of the first array is 1, the index where its node begins. In the second, 6
  // leads to another node, whose last value 1 leads back.
  for (const Array& array : std::vector<Array>{{1, 0, 1, 1, a, 1},                 // its own child
                                               {1, 0, 1, 1, a, 6, 0, 1, 1, a, 1},  // and in turns
                                               {1, 0, 0xFFFFFFFF, 1, a, 0},
                                               {0, 0, 0, 0},
                                               {}}) {
    EXPECT_EQ(ReadAll(array), 0);
  }
}

}  // namespace

}  // namespace Vrel
