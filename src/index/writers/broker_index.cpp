/*
 * Builds one word index over several fields of an opened index and writes it to a folder. Each
 * field is reduced to its words with their frequencies, and these go into a second tally that
 * merges words shared by fields; the merged result is stored under field number 0. Both levels use
 * the same Tally, which takes texts with a number and afterwards looks the frequencies up by that
 * number. What the number means is up to the caller: the key within a field, a running position
 * across fields. Reports for each field are written on the way, before the merge.
 */
#include "index/writers/broker_index.h"

#include <algorithm>

#include "index/writers/dictionary_file.h"
#include "index/writers/folder_component.h"
#include "index/writers/key_words.h"
#include "index/writers/numbered_texts.h"
#include "platform/system/files.h"
#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

namespace {

constexpr uint32_t kMost = 0xFFFFFFFF;

// The keys of a field, or single words. They lie in a scratch file; in memory each takes the 4 bytes
// of its frequency.
struct TextFrequencies {
  explicit TextFrequencies(const String& folder) { texts.Create(JoinPath(folder, u"texts.tmp")); }

  CFileStringStorage texts;  // in the order of code units, each once
  // By position in texts; the two must grow together.
  std::vector<uint32_t> frequencies;
};

// Texts that come several times, each time with a frequency.
class Tally {
 public:
  explicit Tally(const String& folder) : texts_(folder) {
    origins_.Create(JoinPath(folder, u"tally.tmp"));
  }
  // The number is an index into the frequencies that Sum gets later, so these must cover every
  // number added.
  void Add(std::u16string_view text, uint32_t number) { texts_.Add(text, number); }
  // Of each text the sum of frequencies[number] over its numbers. Once.
  void Sum(const std::vector<uint32_t>& frequencies, TextFrequencies* out) {
    texts_.Sort(out->texts, origins_, {}, 0);
    out->frequencies.assign(out->texts.GetCount(), 0);
    for (uint64_t i = 0; i < origins_.GetCount(); ++i) {
      const auto [text, number] = origins_.At(i);
      uint32_t& sum = out->frequencies[text];
      // The sum stops at the maximum: with 5 left up to kMost, a frequency of 8 adds 5.
      sum += std::min(frequencies[number], kMost - sum);
    }
    // Even a word whose keys no record has counts as 1.
    for (uint32_t& sum : out->frequencies) sum = std::max(sum, 1u);
  }
  // Filled by Sum and empty of use before it. The first number is the place of the text in the
  // sorted output, not the order of the calls to Add.
  CTmpFileArray<UIntPair>& Origins() { return origins_; }  // {text, number}, ascending

 private:
  NumberedTexts texts_;
  CTmpFileArray<UIntPair> origins_;
};

// ---- Files -------------------------------------------------------------------------------------

void StoreShapeBoundary(CGGDataManager& index, const String& folder) {
  // An index without shapes gets no bounds component, which is not an error.
  if (index.GetShapeStorageCount() == 0) return;
  CHndl<CGGShapeStorage> shapes;
  CheckDone(index.GetShapeStorage(0, &shapes));
  const ShapeExtent extent = shapes->GetExtent();
  const uint32_t field = shapes->GetShapeFieldNumber();
  const auto stream = CreateFolderComponent(folder, ComponentName(field, kBoundsExt), {field});
  // The order is part of the file's form: minimum before maximum for x, y, z and m, each as a
  // 64-bit double.
  for (double value : {extent.x_min, extent.x_max, extent.y_min, extent.y_max, extent.z_min,
                       extent.z_max, extent.m_min, extent.m_max}) {
    stream->WriteBits(&value, 64);
  }
  stream->Close();
}

// The number 0 in the name and in the head stands for the merged words, which belong to no single
// field.
void StoreFrequencies(const std::vector<uint32_t>& frequencies, std::u16string_view extension,
                      const String& folder) {
  constexpr uint32_t kValuesPerBlock = 8192;
  const auto stream = CreateFolderComponent(folder, ComponentName(0, extension), {0});
  StoreValues<uint32_t>(frequencies, *stream, kValuesPerBlock);
  stream->Close();
}

// Buffers a UTF-16 report. The text left in the buffer reaches the file through Close alone, so
// each writer has to end with it.
class TextReport {
 public:
  explicit TextReport(const String& path) {
    if (!file_.Open(path, FileMode::kCreate)) throw CFileException(LastError(), path);
  }
  template <class... Values>
  void Write(std::u16string_view format, const Values&... values) {
    constexpr size_t kBufferSize = 1 << 15;
    text_ += Format(format, values...);
    // At 32768 units, which are 65536 bytes, the buffer is written out; memory stays small however
    // long the report gets.
    if (text_.size() >= kBufferSize) Flush();
  }
  void Close() {
    Flush();
    file_.Close();
  }

 private:
  void Flush() {
    file_.Write(text_.data(), static_cast<uint32_t>(text_.size() * 2));
    text_.clear();
  }

  CFile file_;
  // The byte order mark waits in the buffer and goes out with the first piece.
  String text_ = u"\uFEFF";
};

void StoreLetterFrequencies(TextFrequencies& words, const String& folder) {
  std::vector<uint64_t> sums(0x10000);
  uint64_t total = 0;
  for (uint32_t i = 0; i < words.frequencies.size(); ++i) {
    const String& word = words.texts.Get(i);
    // A unit that occurs twice in a word counts twice. A character outside the basic plane is
    // counted as its two surrogates.
    for (char16_t unit : word) sums[unit] += words.frequencies[i];
    total += uint64_t{words.frequencies[i]} * word.size();
  }
  std::vector<uint32_t> letters(sums.size());
  // The component holds 32-bit values, so larger sums are cut to the maximum. The total in the
  // report is taken from the uncut values.
  std::ranges::transform(sums, letters.begin(), [](uint64_t sum) {
    return static_cast<uint32_t>(std::min<uint64_t>(sum, kMost));
  });
  StoreFrequencies(letters, kLetterFrequenciesExt, folder);

  TextReport report(JoinPath(folder, u"0.lfrq.txt"));
  report.Write(u"Total %d letters\r\n", total);
  for (uint32_t unit = 0; unit < letters.size(); ++unit) {
    if (letters[unit] == 0) continue;
    report.Write(u"freq['%c'] == %u\r\n", static_cast<char16_t>(unit), letters[unit]);
  }
  report.Close();
}

// ---- The words of a field ----------------------------------------------------------------------

// By key, the number of records that have it.
std::vector<uint32_t> CountKeyRecords(CGGDictionaryI& keys, CGGReverseRelationship& records) {
  // Keys that no record has keep 0 here. They are still listed, and their words are raised to 1
  // later.
  std::vector<uint32_t> counts(keys.GetWordCount());
  const uint32_t column = records.FindField(keys.GetFieldIndex());
  for (uint32_t record = 0; record < records.GetRecordCount(); ++record) {
    uint32_t key;
    CheckDone(records.GetUInt32(record, column, &key));
    // The record has no value in this field. This must come before the range check, which would
    // take kNoId for a damaged key.
    if (key == kNoId) continue;
    if (key >= counts.size()) throw CArchiveException();
    ++counts[key];
  }
  return counts;
}

void SaveKeyFrequencies(TextFrequencies& keys, uint32_t record_count, const String& path) {
  TextReport report(path);
  report.Write(u"Total %u keys in %u records\r\n", keys.texts.GetCount(), record_count);
  for (uint32_t key = 0; key < keys.frequencies.size(); ++key) {
    report.Write(u"id=%-8u freq[%s]= %u\r\n", key, keys.texts.Get(key), keys.frequencies[key]);
  }
  report.Close();
}

// Lists each word with the keys it came from. The pairs must be those of the tally that made these
// words, with keys as numbers; otherwise the texts and frequencies looked up here belong to other
// keys.
void SaveWordFrequencies(TextFrequencies& words, CTmpFileArray<UIntPair>& keys_of_words,
                         TextFrequencies& keys, const String& path) {
  TextReport report(path);
  report.Write(u"Total %u words\r\n", words.texts.GetCount());
  // Not reset between words: the pairs ascend by word, so each word starts where the one before it
  // ended.
  uint64_t next = 0;
  for (uint32_t word = 0; word < words.frequencies.size(); ++word) {
    report.Write(u"id=%-8u freq[%s] = %u  : ", word, words.texts.Get(word),
                 words.frequencies[word]);
    for (; next < keys_of_words.GetCount() && keys_of_words.At(next).first == word; ++next) {
      const uint32_t key = keys_of_words.At(next).second;
      report.Write(u" + %s(%u)", keys.texts.Get(key), keys.frequencies[key]);
    }
    report.Write(u"\r\n");
  }
  report.Close();
}

// Replaces the contents of `words` by the words of one field and writes the field's two reports.
// With 5 records for the key Stoke-on-Trent, the words STOKE, ON and TRENT each get 5 from it.
void ReadWords(CGGDictionaryI& dictionary, CGGReverseRelationship& records, const String& folder,
               TextFrequencies* words) {
  constexpr char16_t kSeparators[] = u" ,-";
  TextFrequencies keys(folder);
  keys.frequencies = CountKeyRecords(dictionary, records);
  Tally tally(folder);
  StringArray parts;
  for (uint32_t key = 0; key < keys.frequencies.size(); ++key) {
    const char16_t* text;
    CheckDone(dictionary.GetWord(key, &text));
    // Appended in key order, so that the key is the index of its text as well as of its frequency.
    // The text keeps its case for the reports; just the copy below is put in capitals.
    keys.texts.Append(text);
    String capitals = text;
    MakeUpper(&capitals);
    SplitKeyIntoWords(capitals, {}, kSeparators, &parts);
    if (capitals.empty()) parts.emplace_back();  // only the empty text has the empty word
    for (const String& part : parts) tally.Add(part, key);
  }
  // Has to precede the word report, which reads the pairs that this call fills.
  tally.Sum(keys.frequencies, words);
  const uint32_t field = dictionary.GetFieldIndex();
  SaveKeyFrequencies(keys, records.GetRecordCount(),
                     JoinPath(folder, ComponentName(field, u".kfrq.txt")));
  SaveWordFrequencies(*words, tally.Origins(), keys,
                      JoinPath(folder, ComponentName(field, u".frqb.txt")));
}

}  // namespace

void StoreBrokerIndex(CGGDataManager& index, const std::vector<uint32_t>& fields,
                      const String& folder) {
  // Comes first because the scratch files, too, are created in this folder.
  if (!FolderExists(folder) && !CreateFolder(folder)) throw CFileException(LastError(), folder);
  StoreShapeBoundary(index, folder);
  CHndl<CGGReverseRelationship> records;
  CheckDone(index.GetReverseRelationship(0, &records));
  Tally tally(folder);
  // Of all fields in a row. It has to last until the final Sum, which looks up the positions given
  // to the tally.
  std::vector<uint32_t> frequencies;
  for (const uint32_t field : fields) {
    CHndl<CGGDictionaryI> dictionary;
    CheckDone(index.GetDictionaryByField(field, &dictionary));
    TextFrequencies words(folder);
    ReadWords(*dictionary, *records, folder, &words);
    for (uint32_t i = 0; i < words.frequencies.size(); ++i) {
      // The position is taken before the push_back, so it is that of the frequency added next. If
      // PARK has 7 in one field and 5 in another, the merged word gets 12; a word without records
      // in either field gets 1 + 1 = 2.
      tally.Add(words.texts.Get(i), static_cast<uint32_t>(frequencies.size()));
      frequencies.push_back(words.frequencies[i]);
    }
  }
  TextFrequencies words(folder);
  tally.Sum(frequencies, &words);
  StoreDictionary(folder, ComponentName(0, kDictionaryExt), 0, words.texts);
  StoreFrequencies(words.frequencies, kFrequenciesExt, folder);
  StoreLetterFrequencies(words, folder);
  // This component consists of the values given at its creation, so it is closed without any
  // further writing.
  CreateFolderComponent(folder, String(u"_") + kCountersExt, {1, kNoId, records->GetRecordCount()})
      ->Close();
}

}  // namespace Vrel
