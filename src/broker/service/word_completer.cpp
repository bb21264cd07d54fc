/*
 * Looks words up in a dictionary, exactly or with tolerance for misspelling, and uses hashed word
 * pairs to keep the completions that fit the rest of the text. CorrectSpelling sorts its words
 * into known and unknown ones first, then hands each unknown word to Complete with the known ones
 * as context.
 */
#include "broker/service/word_completer.h"

#include <algorithm>

#include "index/search/search_strategies.h"
#include "interfaces/engine/definition/character_equivalency_table.h"
#include "module/values/texts.h"
#include "platform/core/values.h"

namespace Vrel {

String MakeWordPair(std::u16string_view a, std::u16string_view b) {
  // Both orders must give one key: (ST, MAIN) and (MAIN, ST) both become "MAIN ST".
  if (b < a) std::swap(a, b);
  return String(a).append(u" ").append(b);
}

CWordCompleter::CWordCompleter(const RecognitionDataSet& global) {
  // Entry 1 of the first list and entry 0 of the second are read below.
  if (global.dictionaries.size() < 2 || global.hashed_dictionaries.empty()) {
    throw StatusError{E_FAIL};
  }
  words_ = global.dictionaries[1];
  pairs_ = global.hashed_dictionaries[0];
  Check(CreateExactStrategy(exact_.Out()));
  ComPtr<ICharacterEquivalencyTable> spelling;
  global.definition->GetCharacterEquivalencyTable(u"wordcompleter", spelling.Out());
  tolerant_ = MakeTolerantStrategy(spelling.Get());
}

bool CWordCompleter::Contains(std::u16string_view word) const {
  return !FindKeys(words_.Get(), word, exact_.Get()).empty();
}

bool CWordCompleter::IsKnownPair(std::u16string_view a, std::u16string_view b) const {
  const String pair = MakeWordPair(a, b);
  bool is_known = false;
  Check(pairs_->Contains(pair.c_str(), static_cast<uint32_t>(pair.size()), &is_known));
  return is_known;
}

StringArray CWordCompleter::Complete(std::u16string_view word, const StringArray& context) const {
  StringArray completions;
  for (uint32_t key : FindKeys(words_.Get(), word, tolerant_.Get())) {
    BString text;
    Check(words_->GetKeyText(key, text.Out()));
    String known = text.Str();
    // The test for an empty context comes first, since any_of over nothing is false and would drop
    // every completion.
    if (context.empty() || std::ranges::any_of(context, [&](const String& other) {
          return IsKnownPair(known, other);
        })) {
      completions.push_back(std::move(known));
    }
  }
  return completions;
}

namespace {

// Looks at the beginning and at the first occurrence behind a blank only.
bool HoldsWord(std::u16string_view phrase, const String& word) {
  if (phrase.size() > word.size() && phrase.starts_with(word) && phrase[word.size()] == u' ') {
    return true;
  }
  // In "MAIN ST" the blank before "ST" is at 4, so the end is 4 + 1 + 2 = 7, the size of the
  // phrase. In "MAIN STREET" an R stands at 7, so "ST" is not held.
  const size_t place = phrase.find(u' ' + word);
  if (place == phrase.npos) return false;
  const size_t end = place + 1 + word.size();
  return end == phrase.size() || phrase[end] == u' ';
}

}  // namespace

bool CWordCompleter::IsKnownPhrase(std::u16string_view phrase, const StringArray& context) const {
  return Contains(phrase) && std::ranges::any_of(context, [&](const String& word) {
           return IsKnownPair(word, phrase) || HoldsWord(phrase, word);
         });
}

StringArray CWordCompleter::CorrectSpelling(const StringArray& words, bool* is_corrected) const {
  constexpr size_t kMostCompletions = 3;
  *is_corrected = false;
  std::vector<bool> are_known;
  StringArray context;
  // The context must be complete before the first completion, as a later word may decide on an
  // earlier one.
  for (const String& word : words) {
    are_known.push_back(IsNumericText(word) || Contains(word));
    if (are_known.back()) context.push_back(word);
  }
  StringArray corrected;
  for (size_t i = 0; i < words.size(); ++i) {
    if (are_known[i]) {
      corrected.push_back(words[i]);
      continue;
    }
    const StringArray completions = Complete(words[i], context);
    // A dropped word does not set the flag, so the result can be shorter than the input while
    // is_corrected is false.
    if (completions.empty() || completions.size() > kMostCompletions) continue;
    // Two or three completions all go in, so positions in the result need not match those in the
    // input.
    corrected.insert(corrected.end(), completions.begin(), completions.end());
    *is_corrected = true;
  }
  return corrected;
}

}  // namespace Vrel
