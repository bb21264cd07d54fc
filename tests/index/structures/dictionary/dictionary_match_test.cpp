/*
 * Runs dictionaries' Match, which finds the words that a text begins with, and compares the
 * answers with expected strings, with Search, or with a second strategy. Most tests open their
 * words through OpenDictionaries and repeat the same checks for each dictionary it returns.
 * Matches makes a strategy from rules, Match turns Options into raw arguments, and Describe
 * flattens the result into one line, longest length first. Later tests attach a dictionary of
 * standardized forms or of single words, whose links lead back to ids of the main dictionary, so
 * those ids must follow the order of its words.
 */
#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>
#include <thread>

#include "index/structures/dictionary/dictionary_fixture.h"
#include "index/structures/relationship/relationship_fixture.h"
#include "platform/core/text.h"

namespace Vrel {

namespace {

// The defaults stand for a plain question: no marks, linked dictionaries included, and no word
// that goes on after the text.
struct Options {
  // Once it is not empty it needs one mark for each unit of the text, because Match passes on a
  // bare pointer without a length.
  const char* exact = "";  // "-x": the second letter must be the same
  bool own_words_only = false;
  bool prefix = false;
};

bool Match(CGGDictionaryI& dictionary, const String& text,
           const CHndl<CGGSearchStrategyI>& strategy, const Options& options,
           CHndl<CGGMatchResultI>* out) {
  std::vector<uint8_t> exact;
  // Every mark other than "x" becomes 0, so "--x-" gives 0, 0, 1, 0.
  for (char mark : std::string_view(options.exact)) exact.push_back(mark == 'x');
  // Without marks the pointer is null, which asks for no exact letters at all.
  return dictionary.Match(text.data(), static_cast<uint32_t>(text.size()),
                          exact.empty() ? nullptr : exact.data(), options.own_words_only, strategy,
                          options.prefix, out);
}

// "7:MAIN ST 4:MAIN~0.8": by length, each word with "~" unless it is exact, and its score unless
// that is 1.
std::string Describe(CGGDictionaryI& dictionary, CGGMatchResultI& matches) {
  std::string text;
  uint32_t length = 0;
  // A result gives nothing until it is reset, and resetting it here also lets a caller describe
  // the same result twice.
  matches.Reset();
  for (CHndl<CGGSearchResultI> words; matches.Next(&length, &words);) {
    text += (text.empty() ? "" : " ") + std::to_string(length);
    words->Reset(nullptr);
    // Set anew for each length, so that the first word follows ":" and the others ",". An empty
    // word leaves just "0:".
    char separator = ':';
    for (CGGSDHit hit; words->NextItem(&hit); separator = ',') {
      text += separator + ToUtf8(WordOf(dictionary, hit.id)) + (hit.exact ? "" : "~");
      // The exact mark and the score are written independently: "Oak St~0" is a hit that is not
      // exact and has score 0, while an exact hit with score 1 shows only its word.
      if (hit.score != 1.0) text += ToUtf8(Format("%.3g", hit.score));
    }
  }
  return text;
}

std::string Matches(CGGDictionaryI& dictionary, const String& text, const TestRules& rules = {},
                    const Options& options = {}) {
  CHndl<CGGMatchResultI> matches;
  // An empty string therefore means that Match returned false. It cannot be confused with a match
  // of the empty word, which reads "0:".
  if (!Match(dictionary, text, MakeEngineObject<TestStrategy>(rules), options, &matches)) return "";
  return Describe(dictionary, *matches);
}

// ---- One text ----------------------------------------------------------------------------------

TEST(DictionaryMatch, FindsTheWordsThatATextBeginsWith) {
  const std::vector<String> streets{u"MAIN", u"MAIN ST", u"MAINE", u"MAINS", u"OAK"};
  const std::vector<String> numbers{u"0", u"07", u"12", u"12B", u"7", u"70"};
  const TestRules one_error{.letters = u"AEIMNSX", .errors = 1},
      drop{.errors = 1, .may_drop = true, .noise_cost = 2.0}, ends{.errors = 1, .end_chars = u"XS"};
  TestRules spelled;
  // The text at position 0 may be read as "OAK", with a length of 3. The row "XOAK" expects the
  // word at each of the lengths 3, 2 and 1, although its first letter fits no word.
  spelled.spellings[0] = {{u"OAK", 3}};
  const struct {
    // Only a reference, so the lists above must outlive the rows.
    const std::vector<String>& words;
    String option, text;
    TestRules rules;
    Options options;
    std::string answer;
  } rows[] = {
      {streets, u"", u"MAIN ST", {}, {}, "7:MAIN ST 4:MAIN"},
      {streets, u"", u"MAI", {}, {}, ""},
      {streets, u"", u"XMAIN", {}, {}, ""},
      {streets, u"", u"MAXN ST", one_error, {}, "4:MAIN~0.875"},
      {streets, u"", u"MAIN", one_error, {}, "4:MAIN"},
      {streets, u"", u"MAINX", drop, {}, "5:MAIN~0.667 4:MAIN"},
      {streets, u"", u"XOAK", spelled, {}, "3:OAK 2:OAK 1:OAK"},
      // A letter is missing at the end of a word.
      {streets, u"", u"MAIN", ends, {}, "4:MAIN,MAINS~0.833"},
      {streets, u"", u"MAIN OAK", ends, {}, "4:MAIN,MAINS~0.833"},
      {streets, u"", u"MAINXOAK", ends, {}, "4:MAIN"},
      {streets, u"", u"MAIN", ends, {.exact = "---x"}, "4:MAIN"},
      // Only the same letter, in either case.
      {streets, u"", u"maxn", {.letters = u"AIMN", .errors = 9}, {}, "4:MAIN~0.8"},
      {streets, u"", u"main", {.letters = u"AIMN"}, {.exact = "xxxx"}, "4:MAIN"},
      {streets, u"", u"maxn", {.letters = u"AIMN", .errors = 9}, {.exact = "--x-"}, ""},
      // The last word may go on.
      {streets, u"", u"MAI", {}, {.prefix = true}, "3:MAIN,MAIN ST,MAINE,MAINS"},
      {streets, u"", u"MAIN", {}, {.prefix = true}, "4:MAIN,MAIN ST,MAINE,MAINS"},
      {streets,
       u"",
       u"MAXN",
       one_error,
       {.prefix = true},
       "4:MAIN ST~0.875,MAINE~0.833,MAINS~0.833,MAIN~0.8"},
      // Numbers.
      {numbers, u"", u"7", {}, {}, "1:7"},
      {numbers, u"TryIntegers", u"7", {}, {}, "1:07,7"},
      {numbers, u"TryIntegers", u"007", {}, {}, "3:07,7"},
      {numbers, u"TryIntegers", u"00", {}, {}, ""},
      {numbers, u"OnlyIntegers", u"12B", {}, {}, "2:12"},
      {numbers, u"", u"12B", {}, {}, "3:12B 2:12"},
  };
  for (const auto& row : rows) {
    // The option belongs to the opening of a dictionary and not to the question, so each row opens
    // its own. With "TryIntegers" the text "007" finds both "07" and "7", while "00" does not find
    // "0".
    for (const auto& dictionary : OpenDictionaries(row.words, row.option)) {
      EXPECT_EQ(Matches(*dictionary, row.text, row.rules, row.options), row.answer)
          << ToUtf8(row.option + u" " + row.text);
    }
  }
}

// What matches up to a length is what a search for that beginning finds.
TEST(DictionaryMatch, AgreesWithTheSearch) {
  // A fixed seed gives the same words and texts in each run, so a failure can be repeated.
  std::mt19937 random(3);
  const auto make = [&](uint32_t length) {
    String word;
    for (uint32_t i = 0; i < length; ++i) word += u'a' + random() % 3;
    return word;
  };
  // The set drops duplicates and keeps the words sorted, so the loop runs until there are 500
  // different ones. Three letters in up to seven places give 3279 words, more than enough for it
  // to end.
  std::set<String> words;
  while (words.size() < 500) words.insert(make(1 + random() % 7));
  for (const auto& dictionary : OpenDictionaries({words.begin(), words.end()})) {
    for (uint32_t i = 0; i < 40; ++i) {
      // Two letters longer than the longest word, so that the full text can only match when
      // letters are dropped.
      const String text = make(9);
      // The three remainders mix the rules: i = 0 allows nothing, while i = 11 allows two errors,
      // dropped letters and missing ones.
      const TestRules rules{
          .letters = u"abc", .errors = i % 3, .may_drop = i % 2 > 0, .one_more = i % 5 > 0};
      std::map<uint32_t, std::set<uint32_t>> searched, matched;
      for (uint32_t length = 1; length <= text.size(); ++length) {
        const auto ids = Found(*dictionary, text.substr(0, length), rules);
        // Lengths without a hit get no entry, because Match does not report them either and the
        // maps must be equal.
        if (!ids.empty()) searched[length] = {ids.begin(), ids.end()};
      }
      CHndl<CGGMatchResultI> matches;
      // When nothing matches, the map stays empty and the comparison below still demands that the
      // search found nothing.
      if (Match(*dictionary, text, MakeEngineObject<TestStrategy>(rules), {}, &matches)) {
        uint32_t length = 0;
        matches->Reset();
        for (CHndl<CGGSearchResultI> found; matches->Next(&length, &found);) {
          const auto ids = Ids(*found);
          matched[length] = {ids.begin(), ids.end()};
          // The set has swallowed repeated ids, so a larger count would mean that a word was given
          // twice for this length.
          EXPECT_EQ(matched[length].size(), found->GetCount());
        }
      }
      ASSERT_EQ(matched, searched) << ToUtf8(text);
    }
  }
}

// The same alternatives as CAliasStrategy, but without its promise that there are no others.
class SilentAliasStrategy final : public EngineObject<CGGSearchStrategyI> {
 public:
  bool GetCharAlternatives(const char16_t* text, uint32_t length, uint32_t position,
                           CharAlternatives* out) override {
    return alias_->GetCharAlternatives(text, length, position, out);
  }

 private:
  // Alternatives come from a real CAliasStrategy, so the two strategies can differ in nothing but
  // what this class leaves at the base class's default.
  const CHndl<CGGSearchStrategyI> alias_ = MakeEngineObject<CAliasStrategy>();
};

TEST(DictionaryMatch, FindsSameLettersWithoutAskingTheStrategy) {
  std::mt19937 random(5);
  const auto make = [&](const String& units, uint32_t length) {
    String word;
    for (uint32_t i = 0; i < length; ++i) word += units[random() % units.size()];
    return word;
  };
  // "ǅ" is neither its upper nor its lower case.
  std::set<String> words{u"aBaBaBaBaBaBaBaB", u"ǅa", u"ǆa"};
  while (words.size() < 400) words.insert(make(u"aAbB äÄ", 1 + random() % 6));
  const auto strategy = MakeEngineObject<CAliasStrategy>();
  const auto silent = MakeEngineObject<SilentAliasStrategy>();
  for (const auto& dictionary : OpenDictionaries({words.begin(), words.end()})) {
    // The fixed texts reach the long alternating word and the digraph in other cases than the
    // stored ones. Random texts would hardly ever hit either.
    std::vector<String> texts{u"ABABABABABABABABA", u"abababababababa", u"ǅA", u"ǄA"};
    while (texts.size() < 200) texts.push_back(make(u"ab ä", 1 + random() % 8));
    for (const String& text : texts) {
      // With every letter marked exact, case may still differ, so both strategies have to agree
      // here too.
      for (const Options& options : {Options{}, Options{.exact = "xxxxxxxxxxxxxxxxx"}}) {
        // Fresh handles for each question: Match leaves the handle alone when it finds nothing, so
        // an older result would pass for a new one.
        CHndl<CGGMatchResultI> quick, slow;
        ASSERT_EQ(Match(*dictionary, text, strategy, options, &quick),
                  Match(*dictionary, text, silent, options, &slow))
            << ToUtf8(text);
        // Both calls returned the same, so neither has a result to describe.
        if (!quick) continue;
        ASSERT_EQ(Describe(*dictionary, *quick), Describe(*dictionary, *slow)) << ToUtf8(text);
      }
    }
  }
}

TEST(DictionaryMatch, TakesTheEmptyTextForTheEmptyWord) {
  for (const auto& dictionary : OpenDictionaries({u""})) {
    // The empty word alone is not enough, the dictionary has to be told that it matches.
    EXPECT_EQ(Matches(*dictionary, u""), "");
    dictionary->SetEmptyWordMatchesAll(true);
    EXPECT_EQ(Matches(*dictionary, u""), "0:");
  }
  for (const auto& dictionary : OpenDictionaries({u"", u"a"})) {
    dictionary->SetEmptyWordMatchesAll(true);
    // Beside another word the empty word is not found even with the setting on, and "a" is found
    // as usual.
    EXPECT_EQ(Matches(*dictionary, u""), "");
    EXPECT_EQ(Matches(*dictionary, u"a"), "1:a");
  }
}

TEST(DictionaryMatch, FailsWithItsStrategy) {
  for (const auto& dictionary : OpenDictionaries({u"ab", u"abcd"})) {
    const auto failing = MakeEngineObject<TestStrategy>(TestRules{.fails_at = 2});
    CHndl<CGGMatchResultI> matches;
    EXPECT_THROW(Match(*dictionary, u"abcd", failing, {}, &matches), CException);
    // A missing strategy is an error and not a request for exact letters.
    EXPECT_THROW(Match(*dictionary, u"abcd", nullptr, {}, &matches), CException);
    // Neither exception may leave a half-made result in the handle.
    EXPECT_FALSE(matches);
    // The same dictionary goes on answering after the failures.
    EXPECT_EQ(Matches(*dictionary, u"abcd"), "4:abcd 2:ab");

    // Who asks for the next best text keeps what he has.
    for (const CHndl<CGGSearchStrategyI>& strategy :
         {CHndl<CGGSearchStrategyI>(MakeEngineObject<CAliasStrategy>()),
          CHndl<CGGSearchStrategyI>(MakeEngineObject<TestStrategy>(TestRules{}))}) {
      // The first question fills the handle and the second finds nothing, so the handle must still
      // hold the first answer. This is asked with two kinds of strategy because they may take
      // different ways through the search.
      ASSERT_TRUE(Match(*dictionary, u"abcd", strategy, {}, &matches));
      EXPECT_FALSE(Match(*dictionary, u"x", strategy, {}, &matches));
      EXPECT_TRUE(matches);
    }
  }
}

// ---- What was asked before ---------------------------------------------------------------------

struct CountingStrategy final : EngineObject<CGGSearchStrategyI> {
  // Keeps bare pointers, so the counter and the identity must outlive the strategy.
  CountingStrategy(int* calls, const void* identity) : calls(calls), identity(identity) {}
  bool GetCharAlternatives(const char16_t* text, uint32_t, uint32_t position,
                           CharAlternatives* out) override {
    ++*calls;
    // The only alternative is the letter itself, so the answers are those of an exact match while
    // each question to the strategy is counted.
    out->chars.assign(1, text[position]);
    return true;
  }
  // Answers are remembered by this value and not by the object, so two strategies with the same
  // identity must give the same alternatives.
  const void* GetIdentity() override { return identity; }
  int* const calls;
  const void* const identity;
};

TEST(DictionaryMatch, RemembersAnswersToTheSameQuestion) {
  const auto dictionary = OpenDictionaries({u"a", u"ab", u"abc"})[0];
  int calls = 0;
  const auto ask = [&](const String& text) {
    const int before = calls;
    CHndl<CGGMatchResultI> matches;
    // Each question brings a new strategy object, but the address of the counter is its identity
    // each time, so a remembered answer can serve it.
    EXPECT_TRUE(
        Match(*dictionary, text, MakeEngineObject<CountingStrategy>(&calls, &calls), {}, &matches));
    EXPECT_EQ(Describe(*dictionary, *matches), "1:a");
    // True when the strategy was asked, which means that the answer was worked out and not
    // remembered.
    return calls > before;
  };
  EXPECT_TRUE(ask(u"a0"));
  EXPECT_FALSE(ask(u"a0"));
  // Together with "a0" these make eight remembered answers, and the next line shows that all of
  // them fit.
  for (int i = 1; i <= 7; ++i) EXPECT_TRUE(ask(Format("a%d", i)));
  EXPECT_FALSE(ask(u"a0"));
  EXPECT_TRUE(ask(u"a8"));  // in the place of the oldest one
  EXPECT_FALSE(ask(u"a1"));
  // "a0" was used after "a1" to "a7" were added and is still the one that went: age counts from
  // the first question, not from the last use.
  EXPECT_TRUE(ask(u"a0"));
  dictionary->ClearMatchCache();
  // "a8" was still remembered before the clearing, so asking the strategy again can only come from
  // that.
  EXPECT_TRUE(ask(u"a8"));

  // All these are different questions.
  const String text = u"abX";
  EXPECT_EQ(Matches(*dictionary, text), "2:ab 1:a");
  EXPECT_EQ(Matches(*dictionary, text, {.letters = u"Xabc", .errors = 1}), "3:abc~0.75 2:ab 1:a");
  CHndl<CGGMatchResultI> matches;
  const auto strategy = MakeEngineObject<TestStrategy>(TestRules{.letters = u"Xabc", .errors = 1});
  // Marks the "X", which may then no longer be read as "c", so "abc" disappears from the answer.
  const std::vector<uint8_t> exact{0, 0, 1};
  ASSERT_TRUE(dictionary->Match(text.data(), 3, exact.data(), false, strategy, false, &matches));
  EXPECT_EQ(Describe(*dictionary, *matches), "2:ab 1:a");
  // From here on the same buffer and strategy are used with length 1, so the length and then the
  // prefix flag must tell the questions apart.
  ASSERT_TRUE(dictionary->Match(text.data(), 1, nullptr, false, strategy, false, &matches));
  EXPECT_EQ(Describe(*dictionary, *matches), "1:a");
  ASSERT_TRUE(dictionary->Match(text.data(), 1, nullptr, false, strategy, true, &matches));
  EXPECT_EQ(Describe(*dictionary, *matches), "1:a,ab,abc");
}

// ---- Linked dictionaries -----------------------------------------------------------------------

CHndl<CGGRelationshipI> Links(const std::vector<std::vector<uint32_t>>& ids) {
  // List number i holds the ids that entry i of the linked dictionary leads to.
  auto links = MakeEngineObject<CGGRelationship>();
  links->Load(MappedRelationship(ids));
  return links;
}

TEST(DictionaryMatch, FindsWordsByTheirStandardizedForms) {
  const TestRules rules{.letters = u"IST", .errors = 1};
  for (const auto& dictionary : OpenDictionaries({u"SAINT", u"ST", u"STREET", u"TS"})) {
    EXPECT_EQ(Matches(*dictionary, u"ST", rules), "2:ST");
    const auto forms = OpenDictionaries({u"ST", u"STR", u"TT"})[0];
    // Form "ST" leads to SAINT and STREET, "STR" to nothing and "TT" to TS. So "ST" finds the
    // first two exactly and TS through one error in "TT", while its own word ST comes from the
    // main dictionary.
    dictionary->SetStdDictionary(forms, Links({{0, 2}, {}, {3}}));
    EXPECT_EQ(Matches(*dictionary, u"ST", rules), "2:SAINT,STREET,ST,TS~0.667");
    EXPECT_EQ(Matches(*dictionary, u"ST", rules, {.own_words_only = true}), "2:ST");
    // The form "STR" is found but has no words, so only the answer for the first two letters
    // remains.
    EXPECT_EQ(Matches(*dictionary, u"STR"), "2:SAINT,STREET,ST");
  }
}

TEST(DictionaryMatch, FailsWithDamagedLinks) {
  const auto words = OpenDictionaries({u"Oak"})[0];
  for (const auto& dictionary : OpenDictionaries({u"Oak", u"Oak St"})) {
    dictionary->SetStdDictionary(words, Links({}));  // without a list for the word
    EXPECT_THROW(Matches(*dictionary, u"Oak"), CException);
    // Takes the damaged forms away, so that the next exception can only come from the words
    // dictionary.
    dictionary->SetStdDictionary(nullptr, nullptr);
    // Setting the links succeeds although id 2 is past the two texts. The damage shows only when a
    // match follows the link.
    ASSERT_TRUE(dictionary->SetWordsDictionary(words, u" ", Links({{0, 2}})));  // no such text
    EXPECT_THROW(Matches(*dictionary, u"Oak"), CException);
    ASSERT_TRUE(dictionary->SetWordsDictionary(words, u" ", Links({{0, 1}})));
    // "Oak" is found as a whole text and through its word. It is listed once, with the better
    // score, and "Oak St" comes through the word alone.
    EXPECT_EQ(Matches(*dictionary, u"Oak"), "3:Oak,Oak St~0");
  }
}

// Links a dictionary to the words of its texts.
void LinkWords(CGGDictionaryI& dictionary, const std::vector<String>& texts) {
  // The map keeps the words sorted, so a word's place in it is both its id in the new dictionary
  // and the number of its list.
  std::map<String, std::vector<uint32_t>> words;
  for (uint32_t id = 0; id < texts.size(); ++id) {
    for (const String& word : DelimitedList(texts[id], u" ", false, true)) {
      // Texts come in ascending order, so looking at the last id is enough to enter a text once
      // when it repeats a word. The ids stay ascending too.
      if (words[word].empty() || words[word].back() != id) words[word].push_back(id);
    }
  }
  std::vector<String> sorted;
  std::vector<std::vector<uint32_t>> links;
  for (const auto& [word, ids] : words) {
    sorted.push_back(word);
    links.push_back(ids);
  }
  // ASSERT_TRUE needs a function that returns void and leaves only this helper, so the calling
  // test would go on after a failure.
  ASSERT_TRUE(dictionary.SetWordsDictionary(OpenDictionaries(sorted)[1], u" ,", Links(links)));
}

TEST(DictionaryMatch, FindsTextsWithAllWordsInAnyOrder) {
  const std::vector<String> texts{u"Main Old Road", u"Main Street", u"Oak Main Road",
                                  u"Old Oak Street"};
  // Lengths count units of the text, separators included: "Road,  Old" ends at 10 and "Road,  Old
  // Main" at 16. Of the runs of words only the longest two are expected, so there is no entry for
  // "Road" alone. A word that is not known ends the run, as in "Old Xyz Street".
  const struct {
    String text;
    std::string answer;
  } rows[] = {
      {u"Street Main", "11:Main Street~0 6:Main Street~0,Old Oak Street~0"},
      {u"Road,  Old  Main", "16:Main Old Road~0 10:Main Old Road~0"},
      {u"Main Street", "11:Main Street 4:Main Old Road~0,Main Street~0,Oak Main Road~0"},
      {u"Main Street Oak", "11:Main Street 4:Main Old Road~0,Main Street~0,Oak Main Road~0"},
      {u"Main Old Road 7", "13:Main Old Road 8:Main Old Road~0"},
      {u"Old Xyz Street", "3:Main Old Road~0,Old Oak Street~0"},
      {u"Xyz", ""},
      {u" ", ""},
  };
  for (const auto& dictionary : OpenDictionaries(texts)) {
    LinkWords(*dictionary, texts);
    for (const auto& row : rows) {
      EXPECT_EQ(Matches(*dictionary, row.text), row.answer) << ToUtf8(row.text);
    }
    // The order of the words only matters less through the words dictionary, so without it nothing
    // is found.
    EXPECT_EQ(Matches(*dictionary, u"Street Main", {}, {.own_words_only = true}), "");
    // The text ends where it is said to end.
    CHndl<CGGMatchResultI> matches;
    const auto exact = MakeEngineObject<TestStrategy>(TestRules{});
    // Length 8 cuts the text to "Oak Main". Reading on to the "z" would lose the second word.
    ASSERT_TRUE(dictionary->Match(u"Oak Mainz", 8, nullptr, false, exact, false, &matches));
    EXPECT_EQ(Describe(*dictionary, *matches),
              "8:Oak Main Road~0 3:Oak Main Road~0,Old Oak Street~0");
    // One byte for each unit, not for each word.
    const TestRules loose{.letters = u"MOadiklnt", .errors = 1};
    // The mark falls on the "a" of "Main", so "Odk" may still be read as "Oak".
    EXPECT_EQ(Matches(*dictionary, u"Main Odk", loose, {.exact = "-x------"}),
              "8:Oak Main Road~0 4:Main Old Road~0,Main Street~0,Oak Main Road~0");
    EXPECT_EQ(Matches(*dictionary, u"Main Odk", loose, {.exact = "-----x--"}),
              "4:Main Old Road~0,Main Street~0,Oak Main Road~0");
  }
}

TEST(DictionaryMatch, PassesOverVeryCommonWords) {
  std::vector<String> texts;
  // The loop makes 10001 texts, and the five digits keep them sorted.
  for (int i = 0; i <= 10000; ++i) texts.push_back(Format("%05d St", i));
  const auto dictionary = OpenDictionaries(texts)[1];
  LinkWords(*dictionary, texts);
  // "St" leads to every text and gets no entry of its own for length 2, but the rarer "00007" is
  // still found after it.
  EXPECT_EQ(Matches(*dictionary, u"St 00007"), "8:00007 St~0");
  EXPECT_EQ(Matches(*dictionary, u"00007 St Xyz"), "8:00007 St 5:00007 St~0");
  CHndl<CGGMatchResultI> matches;
  CHndl<CGGSearchResultI> all;
  uint32_t length;
  // Asked alone, the same common word does give its texts, all of them.
  ASSERT_TRUE(Match(*dictionary, u"St", MakeEngineObject<TestStrategy>(TestRules{}), {}, &matches));
  matches->Reset();
  ASSERT_TRUE(matches->Next(&length, &all));
  EXPECT_EQ(all->GetCount(), texts.size());
}

// Answers from the cache go to several threads at once.
TEST(DictionaryMatchThreads, ShareADictionary) {
  const std::vector<String> texts{u"Main Old Road", u"Main Street", u"Oak Main Road"};
  const auto dictionary = OpenDictionaries(texts)[1];
  LinkWords(*dictionary, texts);
  std::atomic<int> wrong{0};
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 8; ++thread) {
    // Everything is captured by reference, so the threads have to be joined before the locals go.
    threads.emplace_back([&] {
      for (int i = 0; i < 100; ++i) {
        // Two questions take turns, so the threads often ask for the same remembered answer while
        // others are reading it. Differences are counted and checked once at the end.
        wrong += Matches(*dictionary, i % 2 ? u"Main Street" : u"Road Oak") !=
                 (i % 2 ? "11:Main Street 4:Main Old Road~0,Main Street~0,Oak Main Road~0"
                        : "8:Oak Main Road~0 4:Main Old Road~0,Oak Main Road~0");
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

}  // namespace

}  // namespace Vrel
