// Dictionaries for tests, in all their forms, and a strategy that does as it is told.
//
//   for (const auto& towns : OpenDictionaries({u"Bern", u"Berne"})) {
//     EXPECT_THAT(Found(*towns, u"BERN", {.letters = u""}), ElementsAre(0));
//   }
#ifndef TESTS_INDEX_STRUCTURES_DICTIONARY_DICTIONARY_FIXTURE_H_
#define TESTS_INDEX_STRUCTURES_DICTIONARY_DICTIONARY_FIXTURE_H_

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "index/structures/component_fixture.h"
#include "index/structures/dictionary/gg_s_dictionary.h"
#include "index/structures/dictionary/gg_tree_writer.h"

namespace Vrel {

// Word lists become dictionaries here, and small helpers query them. TreeArray has the writer turn
// the words into one array, which is stored compressed or mapped and opened as a dictionary.
// OpenDictionaries makes three forms from the same array, so a word has the same id in each.
// TestStrategy then answers a search from fixed TestRules, and Found and Ids collect the result.
// The words must be ascending and without duplicates.
inline std::vector<uint32_t> TreeArray(const std::vector<String>& words) {
  // The first element is kept free for the value that Finish returns once all words are in; the
  // callback appends behind it.
  std::vector<uint32_t> array{0};
  GGTreeWriter writer([&](uint32_t value) { array.push_back(value); });
  for (const String& word : words) writer.Add(word);
  array[0] = writer.Finish();
  return array;
}

// Both at the array, behind the two header words.
inline CHndl<IStreamAdapter> CompressedTree(const std::vector<uint32_t>& array) {
  auto stream = CompressedComponent([&](CCompFileStream& out) {
    out.WriteUInt32(0x00010000);
    out.WriteUInt32(7);
    StoreValues<uint32_t>(array, out, 512);
  });
  stream->Seek(8);
  return stream;
}
inline CHndl<IStreamAdapter> MappedTree(const std::vector<uint32_t>& array) {
  std::string bytes = NumberBytes(0x00010000, 7);
  bytes.append(reinterpret_cast<const char*>(array.data()), array.size() * sizeof(uint32_t));
  auto stream = MappedComponent(bytes);
  stream->Seek(8);
  return stream;
}

// As large ones are read: a few words are unfolded at a time.
inline CHndl<CGGDictionaryI> OpenInPieces(const CHndl<IStreamAdapter>& stream,
                                          const String& option = u"") {
  return MakeEngineObject<CGGSDictionary>(MakeEngineObject<CGGTree>(stream, 4), 7, option);
}

// The words ascending, each once.
inline std::vector<CHndl<CGGDictionaryI>> OpenDictionaries(const std::vector<String>& words,
                                                           const String& option = u"") {
  const std::vector<uint32_t> array = TreeArray(words);
  // The order is relied on: tests pick a form by its index, 0 for the compressed one and 1 for the
  // one read in pieces.
  return {OpenTreeDictionary(CompressedTree(array), 7, option),
          OpenInPieces(CompressedTree(array), option),
          OpenTreeDictionary(MappedTree(array), 7, option)};
}

// Left at their defaults, the rules accept the text only as it is written.
struct TestRules {
  String letters = {};    // accepted at each position, ascending; empty: only the same one
  uint32_t errors = 0;    // allowed
  bool may_drop = false;  // a letter of the input
  bool one_more = false;  // letter in a word
  std::map<uint32_t, std::vector<WordSubstitution>> spellings = {};  // by position
  double letter_cost = 1.0;
  double noise_cost = 1.0;
  uint32_t fails_at = 0xFFFFFFFF;  // position
  String end_chars = {};
};

class TestStrategy final : public EngineObject<CGGSearchStrategyI> {
 public:
  explicit TestStrategy(TestRules rules) : rules_(std::move(rules)) {}
  bool GetCharAlternatives(const char16_t* text, uint32_t length, uint32_t position,
                           CharAlternatives* out) override {
    // Past the end of the text this is the normal answer; at `fails_at` it plays a strategy that
    // breaks down within the text.
    if (position >= length || position == rules_.fails_at) return false;
    // A given set replaces the letter of the text and is not added to it: with "01" a 2 in the
    // text offers only 0 and 1.
    out->chars = rules_.letters.empty() ? String(1, text[position]) : rules_.letters;
    out->mayDrop = rules_.may_drop;
    out->fuzzyPosition = rules_.one_more;
    const auto found = rules_.spellings.find(position);
    // Without an entry for this position the caller's substitutions are left as they were.
    if (found != rules_.spellings.end()) out->substitutions = found->second;
    return true;
  }
  uint32_t GetAllowedErrors(uint32_t) override { return rules_.errors; }
  // Points into `rules_`, so it is valid as long as the strategy lives.
  const char16_t* GetEndChars() override { return rules_.end_chars.c_str(); }
  double SubstitutionCost(char16_t, char16_t) override { return rules_.letter_cost; }
  double NoiseCost(char16_t) override { return rules_.noise_cost; }
  void SetDropAllowed(bool) override {}

 private:
  const TestRules rules_;
};

inline std::vector<uint32_t> Ids(CGGSearchResultI& result) {
  std::vector<uint32_t> ids;
  // Starts from the beginning, even if the result has been walked before.
  result.Reset(nullptr);
  for (uint32_t id; result.Next(&id);) ids.push_back(id);
  return ids;
}

inline std::vector<uint32_t> Found(CGGDictionaryI& dictionary, const String& text,
                                   const TestRules& rules = {}) {
  // The strategy and the result are temporaries that last until Ids has gone through all hits, so
  // a result may still use the strategy while it is read.
  return Ids(*dictionary.Search(text.c_str(), static_cast<uint32_t>(text.size()),
                                MakeEngineObject<TestStrategy>(rules)));
}

inline String WordOf(CGGDictionaryI& dictionary, uint32_t id) {
  const char16_t* word = nullptr;
  // The marker tells an unknown id from the empty word, which is a valid one.
  return dictionary.GetWord(id, &word) ? String(word) : String(u"(none)");
}

}  // namespace Vrel

#endif  // TESTS_INDEX_STRUCTURES_DICTIONARY_DICTIONARY_FIXTURE_H_
