/*
 * Cuts key texts into words, sums for each word the frequencies of the keys it comes from, and
 * writes the results as components and reports. Words are collected together with a number;
 * sorting leaves each word once, in order, and yields pairs of word and number that lead back to
 * the frequencies. SumFrequencies is the shared end of this path, for the words of one field and
 * for a tally over several. Texts, frequencies and pairs agree by position, which lets the writers
 * walk them side by side, so none may be reordered alone. All words must be added before the sort.
 */
#include "index/writers/broker/text_frequencies.h"

#include <unicode/unistr.h>

#include <algorithm>

#include "index/writers/dictionary_file.h"
#include "index/writers/folder_component.h"
#include "index/writers/key_words.h"
#include "interfaces/index/structures/gg_search_result.h"
#include "module/core/string_hash_set.h"
#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

namespace {

constexpr uint32_t kMost = 0xFFFFFFFF;

// Of each text the sum of frequencies[number] over its numbers.
void SumFrequencies(NumberedTexts& texts, const std::vector<uint32_t>& frequencies,
                    TextFrequencies& out, CTmpFileArray<UIntPair>& origins) {
  texts.Sort(out.texts, origins, {}, 0);
  out.frequencies.assign(out.texts.GetCount(), 0);
  for (uint64_t i = 0; i < origins.GetCount(); ++i) {
    const auto [text, number] = origins.At(i);
    // Words that come from a synonym group alone have no key to take a frequency from. They keep
    // their place in the dictionary, and the last loop gives them 1.
    if (number == kNoId) continue;
    uint32_t& sum = out.frequencies[text];
    // Adds no more than still fits, so the sum stops at the maximum and does not wrap: at
    // 0xFFFFFFF0 a further 0x20 adds just 0xF.
    sum += std::min(frequencies[number], kMost - sum);
  }
  // A word whose keys all have frequency 0, excluded ones for example, still gets 1.
  for (uint32_t& sum : out.frequencies) sum = std::max(sum, 1u);
}

// Cuts texts into upper-case words, for keys and synonyms alike, so that both meet in the same
// words. It keeps a reference to the separators, which must outlive it.
class WordSplitter {
 public:
  explicit WordSplitter(const String& separators) : separators_(separators) {}
  // Only the empty text has the empty word.
  const StringArray& Split(String text) {
    MakeUpper(&text);
    // The result lies in words_, which the next call reuses. Callers must use up or copy the words
    // before they split again.
    SplitKeyIntoWords(text, {}, separators_, &words_);
    if (text.empty()) words_.emplace_back();
    return words_;
  }

 private:
  const String& separators_;
  StringArray words_;
};

// Leads from a key to the words of all groups it belongs to. The words are cut once, in the
// constructor, and copied out of the splitter, which is then free for the keys. With an empty
// handle both tables stay empty and lookups find nothing.
class Synonyms {
 public:
  Synonyms(const CHndl<CGGSynonymGroupsI>& groups, WordSplitter& splitter) {
    if (!groups) return;
    words_.resize(groups->GetGroupCount());
    for (uint32_t group = 0; group < words_.size(); ++group) {
      std::set<String> members;
      if (!groups->GetGroup(group, &members)) throw CNotSupportedException();
      for (const String& member : members) {
        // A text can be a member of several groups, so each member has a list of them.
        groups_[FoldCase(member)].push_back(group);
        const StringArray& words = splitter.Split(member);
        words_[group].insert(words_[group].end(), words.begin(), words.end());
      }
    }
  }

  // The words of all that stand for the key.
  template <class Use>
  void ForEachWord(const String& key, Use&& use) const {
    // Spares the case folding of every key when there are no synonyms.
    if (groups_.empty()) return;
    const auto found = groups_.find(FoldCase(key));
    if (found == groups_.end()) return;
    for (uint32_t group : found->second) {
      for (const String& word : words_[group]) use(word);
    }
  }
  const std::vector<StringArray>& GetWords() const { return words_; }

 private:
  static String FoldCase(const String& text) {
    // Full case folding can change the length, so the result takes the length of the folded text:
    // "Straße" and "STRASSE" both become "strasse" and match.
    icu::UnicodeString folded(text.data(), static_cast<int32_t>(text.size()));
    folded.foldCase();
    return {folded.getBuffer(), static_cast<size_t>(folded.length())};
  }

  StringHashSet<std::vector<uint32_t>> groups_;  // by member
  std::vector<StringArray> words_;               // by group
};

// ---- Writing -----------------------------------------------------------------------------------

void StoreFrequencies(const std::vector<uint32_t>& frequencies, uint32_t field,
                      std::u16string_view extension, const String& folder) {
  constexpr uint32_t kValuesPerBlock = 8192;
  const auto stream = CreateFolderComponent(folder, ComponentName(field, extension), {field});
  StoreValues<uint32_t>(frequencies, *stream, kValuesPerBlock);
  stream->Close();
}

// Collects text and writes it in large pieces. Close must be called at the end, since the
// destructor does not write what is still in the buffer.
class TextReport {
 public:
  explicit TextReport(const String& path) {
    if (!file_.Open(path, FileMode::kCreate)) {
      throw CFileException(LastError(), path);
    }
  }
  template <class... Values>
  void Write(std::u16string_view format, const Values&... values) {
    constexpr size_t kBufferSize = 1 << 15;
    text_ += Format(format, values...);
    if (text_.size() >= kBufferSize) Flush();
  }
  void Close() {
    Flush();
    file_.Close();
  }

 private:
  void Flush() {
    // The length is in bytes, two for each UTF-16 unit.
    file_.Write(text_.data(), static_cast<uint32_t>(text_.size() * 2));
    text_.clear();
  }

  CFile file_;
  // Begins with the byte order mark, so the first flush puts it at the head of the file, even of a
  // report without lines.
  String text_ = u"\uFEFF";
};

void StoreLetterFrequencies(TextFrequencies& words, uint32_t field, const String& folder) {
  // One sum for each possible UTF-16 unit, so a unit serves as index without a check. The 64 bits
  // keep the sums exact until they are capped below.
  std::vector<uint64_t> sums(0x10000);
  uint64_t total = 0;
  for (uint32_t i = 0; i < words.frequencies.size(); ++i) {
    const String& word = words.texts.Get(i);
    // Each occurrence counts with the frequency of its word: ANNA with frequency 3 adds 6 to A, 6
    // to N and 12 to the total.
    for (char16_t unit : word) sums[unit] += words.frequencies[i];
    total += uint64_t{words.frequencies[i]} * word.size();
  }
  std::vector<uint32_t> letters(sums.size());
  std::transform(sums.begin(), sums.end(), letters.begin(), [](uint64_t sum) {
    return static_cast<uint32_t>(std::min<uint64_t>(sum, kMost));
  });
  StoreFrequencies(letters, field, kLetterFrequenciesExt, folder);

  TextReport report(JoinPath(folder, ComponentName(field, u".lfrq.txt")));
  report.Write(u"Total %d letters\r\n", total);
  for (uint32_t unit = 0; unit < letters.size(); ++unit) {
    // The report leaves out units that do not occur; the component above has a value for each, so
    // that it can be read by index.
    if (letters[unit] == 0) continue;
    report.Write(u"freq['%c'] == %u\r\n", static_cast<char16_t>(unit), letters[unit]);
  }
  report.Close();
}

}  // namespace

TextFrequencies::TextFrequencies(const String& folder) { texts.Create(JoinPath(folder, kFile)); }

KeyWords::KeyWords(TextFrequencies& keys, const String& separators,
                   const CHndl<CGGSynonymGroupsI>& synonyms, const String& folder)
    : TextFrequencies(folder) {
  WordSplitter splitter(separators);
  const Synonyms groups(synonyms, splitter);
  NumberedTexts words(folder);
  for (uint32_t key = 0; key < keys.frequencies.size(); ++key) {
    const String& text = keys.texts.Get(key);
    for (const String& word : splitter.Split(text)) words.Add(word, key);
    // Comes on top of the key's own words, so a search for one member of a group can also lead to
    // keys that hold another.
    groups.ForEachWord(text, [&](const String& word) { words.Add(word, key); });
  }
  // Puts the words of every group into the dictionary, even when no key is a member of it.
  for (const StringArray& group : groups.GetWords()) {
    for (const String& word : group) words.Add(word, kNoId);
  }
  keys_of_words.Create(JoinPath(folder, u"keysofwords.tmp"));
  // The number of each word is its key, so the frequencies of the keys can be passed as they are.
  SumFrequencies(words, keys.frequencies, *this, keys_of_words);
}

void WordsTally::Sum(TextFrequencies& out) {
  CTmpFileArray<UIntPair> origins;
  origins.Create(JoinPath(folder_, u"tally.tmp"));
  // Each Add used its position in frequencies_ as the number. The pairs are needed just for the
  // summing and go no further.
  SumFrequencies(words_, frequencies_, out, origins);
}

void StoreWordDictionary(TextFrequencies& words, uint32_t field, const BrokerOutput& output) {
  const String& folder = output.folder;
  output.Step("  store unique words into the ggd dictionary ...", [&] {
    StoreDictionary(folder, ComponentName(field, kDictionaryExt), field, words.texts);
  });
  output.Step("  store frequency of unique words into the frequency dictionary ...",
              [&] { StoreFrequencies(words.frequencies, field, kFrequenciesExt, folder); });
  output.Step("  store letter frequency ...",
              [&] { StoreLetterFrequencies(words, field, folder); });
}

void SaveKeyFrequencies(TextFrequencies& keys, const String& head, const String& path,
                        bool are_compound, const BrokerOutput& output) {
  if (are_compound) {
    LocatorLog("  Composing filename for map...\"%s\"  Creating file...", path);
  } else {
    output.Log(": Composing filename ... ");
    LocatorLog("\"%s\"\n  Creating file ... ", path);
  }
  // Follows the progress, so that the handler can tell a file that could not be created from one
  // that could not be written.
  const char* failure = "  destination file \"%s\" not created";
  try {
    TextReport report(path);
    failure = "  error writing report string for file \"%s\"";
    LocatorLog(are_compound ? "done\nSaving map to file..."
                            : "  done\n  Storing statistics on every key...");
    // The head goes in as a value and not as the format, so percent signs in it are printed as
    // they are.
    report.Write(u"%s", head);
    for (uint32_t key = 0; key < keys.frequencies.size(); ++key) {
      report.Write(u"id=%-8u freq[%s]= %u\r\n", key, keys.texts.Get(key), keys.frequencies[key]);
    }
    report.Close();
  } catch (const CException&) {
    output.Log(failure, path);
    throw;
  }
  LocatorLog("done\n");
}

void SaveWordFrequencies(KeyWords& words, TextFrequencies& keys, const String& path,
                         bool are_compound, const BrokerOutput& output) {
  if (are_compound) {
    LocatorLog("Composing filename...\"%s\"\n", path);
    output.Log(" : Creating file...");
  }
  TextReport report(path);
  if (are_compound) {
    LocatorLog("done\n");
    output.Log(" : Storing frequencies to file... ");
  }
  report.Write(u"Total %u words\r\n", words.texts.GetCount());
  // Moves through the pairs once for all words. This works because both the words and the pairs
  // ascend.
  uint64_t next = 0;
  for (uint32_t word = 0; word < words.frequencies.size(); ++word) {
    report.Write(u"id=%-8u freq[%s] = %u  : ", word, words.texts.Get(word),
                 words.frequencies[word]);
    for (; next < words.keys_of_words.GetCount(); ++next) {
      const auto [owner, key] = words.keys_of_words.At(next);
      if (owner != word) break;
      // Pairs of synonyms are passed over without output, but must be consumed, or the walk would
      // stop at them.
      if (key != kNoId) report.Write(u" + %s(%u)", keys.texts.Get(key), keys.frequencies[key]);
    }
    report.Write(u"\r\n");
  }
  report.Close();
  if (are_compound) LocatorLog("done\n");
}

}  // namespace Vrel
