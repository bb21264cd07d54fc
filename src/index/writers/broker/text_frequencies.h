// Texts that stand for records, with their frequencies: the keys of a field, or single words.
//
//   TextFrequencies keys(folder);
//   for (…) keys.Add(text, record_count);
//   KeyWords words(keys, u" -", {}, folder);
//   StoreWordDictionary(words, 3, output);                 // 3.ggd, 3.frqb, 3.lfrq
//   SaveWordFrequencies(words, keys, JoinPath(folder, u"3.frqb.txt"));
//
// Texts lie in scratch files; in memory each takes the 4 bytes of its frequency. Failures throw.
#ifndef INDEX_WRITERS_BROKER_TEXT_FREQUENCIES_H_
#define INDEX_WRITERS_BROKER_TEXT_FREQUENCIES_H_

#include <cstdint>
#include <vector>

#include "index/writers/broker/broker_output.h"
#include "index/writers/broker/broker_settings.h"
#include "index/writers/file_string_storage.h"
#include "index/writers/numbered_texts.h"

namespace Vrel {

struct TextFrequencies {
  static constexpr char16_t kFile[] = u"uniquekeys.tmp";  // its scratch file
  explicit TextFrequencies(const String& folder);
  void Add(std::u16string_view text, uint32_t frequency) {
    texts.Append(text);
    frequencies.push_back(frequency);
  }

  CFileStringStorage texts;  // in the order of code units, each once
  std::vector<uint32_t> frequencies;
};

// The words of keys, in capitals. A key that is a synonym also has the words of all members of its
// group. The frequency of a word is the sum of those of its keys, at least 1 and at most 2^32 - 1.
struct KeyWords : TextFrequencies {
  KeyWords(TextFrequencies& keys, const String& separators,
           const CHndl<CGGSynonymGroupsI>& synonyms, const String& folder);

  // {word, key}, ascending. kNoId stands for a synonym: perhaps no key has the word.
  CTmpFileArray<UIntPair> keys_of_words;
};

// Adds up the frequencies of the words of several fields, within the same limits.
class WordsTally {
 public:
  explicit WordsTally(const String& folder) : folder_(folder), words_(folder) {}
  void Add(std::u16string_view word, uint32_t frequency) {
    words_.Add(word, static_cast<uint32_t>(frequencies_.size()));
    frequencies_.push_back(frequency);
  }
  void Sum(TextFrequencies& out);  // once

 private:
  String folder_;
  NumberedTexts words_;
  std::vector<uint32_t> frequencies_;
};

// ---- Components --------------------------------------------------------------------------------

// Writes, for one field, the dictionary of the words (dictionary_file.h) and their frequencies; in
// the same form the frequencies of all 65536 units in them, with a report.
//
//   uint32 version            0x00010000
//   uint32 field
//   frequencies               a value storage of uint32
void StoreWordDictionary(TextFrequencies& words, uint32_t field, const BrokerOutput& output);

// ---- Reports -----------------------------------------------------------------------------------

// Write a report for people in UTF-16, with a line for each key, below `head`, or for each word.
// `are_compound` only changes what the logs say.
void SaveKeyFrequencies(TextFrequencies& keys, const String& head, const String& path,
                        bool are_compound, const BrokerOutput& output);
void SaveWordFrequencies(KeyWords& words, TextFrequencies& keys, const String& path,
                         bool are_compound, const BrokerOutput& output);

}  // namespace Vrel

#endif  // INDEX_WRITERS_BROKER_TEXT_FREQUENCIES_H_
