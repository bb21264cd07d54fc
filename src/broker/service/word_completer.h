// Corrects misspelt words by those that any of a broker's locators knows.
//
//   const CWordCompleter completer(global);
//   bool is_corrected = false;
//   completer.CorrectSpelling({u"MAIN", u"STRET", u"12"}, &is_corrected);   // MAIN, STREET, 12
//
// The data hold single words and phrases of several words, and as hashes the pairs of words that
// stand in one record. Functions throw a StatusError when the data cannot be read.
#ifndef BROKER_SERVICE_WORD_COMPLETER_H_
#define BROKER_SERVICE_WORD_COMPLETER_H_

#include "broker/service/recognition_data.h"

namespace Vrel {

// As the data hold two words: in the order of code units, with a blank between them.
String MakeWordPair(std::u16string_view a, std::u16string_view b);

class CWordCompleter {
 public:
  // E_FAIL when the data lack what is needed.
  explicit CWordCompleter(const RecognitionDataSet& global);

  IDictionaryEx* words() const { return words_.Get(); }
  ISearchStrategy* exact_strategy() const { return exact_.Get(); }

  bool Contains(std::u16string_view word) const;
  // The words that a misspelt one may stand for: those that make a pair with one of `context`, or
  // all when that is empty.
  StringArray Complete(std::u16string_view word, const StringArray& context) const;
  // Whether the phrase is known and has to do with one of the words: makes a pair with it or holds
  // it.
  bool IsKnownPhrase(std::u16string_view phrase, const StringArray& context) const;
  // Replaces each unknown word by its completions in the context of the known ones and of numbers.
  // Words without any, or with more than three, are dropped.
  StringArray CorrectSpelling(const StringArray& words, bool* is_corrected) const;

 private:
  bool IsKnownPair(std::u16string_view a, std::u16string_view b) const;

  ComPtr<IDictionaryEx> words_;
  ComPtr<IHashDictionary> pairs_;
  ComPtr<ISearchStrategy> exact_, tolerant_;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_WORD_COMPLETER_H_
