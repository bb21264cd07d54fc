#include "index/writers/broker_index.h"

#include <algorithm>

#include "index/structures/component.h"
#include "index/writers/dictionary_file.h"
#include "index/writers/folder_component.h"
#include "index/writers/key_words.h"
#include "module/core/string_hash_set.h"
#include "platform/system/files.h"
#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

namespace {

// A frequency ends at the largest number, it does not begin anew.
void Add(uint32_t more, uint32_t* frequency) {
  *frequency += std::min(more, 0xFFFFFFFF - *frequency);
}

// How many records have each key of a field.
std::vector<uint32_t> CountRecords(CGGDictionaryI& keys, CGGReverseRelationshipI& records) {
  const uint32_t column = FindStoredField(records, keys.GetFieldIndex());
  CheckDone(column != kNoId);
  std::vector<uint32_t> counts(keys.GetWordCount());
  for (uint32_t record = 0; record < records.GetRecordCount(); ++record) {
    uint32_t key;
    CheckDone(records.GetUInt32(record, column, &key));
    if (key == kNoId) continue;
    if (key >= counts.size()) throw CArchiveException();
    ++counts[key];
  }
  return counts;
}

using WordFrequencies = StringHashSet<uint32_t>;

// Only the empty key has the empty word.
void AddWords(CGGDictionaryI& keys, CGGReverseRelationshipI& records,
              std::u16string_view separators, WordFrequencies& frequencies) {
  const std::vector<uint32_t> counts = CountRecords(keys, records);
  String text;
  StringArray words;
  for (uint32_t key = 0; key < counts.size(); ++key) {
    CheckDone(keys.CopyWord(key, &text));
    MakeUpper(&text);
    SplitKeyIntoWords(text, {}, separators, &words);
    if (text.empty()) words.emplace_back();
    for (const String& word : words) Add(counts[key], &frequencies[word]);
  }
}

void StoreFrequencies(const std::vector<uint32_t>& frequencies, std::u16string_view extension,
                      const String& folder) {
  constexpr uint32_t kValuesPerBlock = 8192;
  const auto stream = CreateFolderComponent(folder, ComponentName(0, extension), {0});
  StoreValues<uint32_t>(frequencies, *stream, kValuesPerBlock);
  stream->Close();
}

void StoreWords(const WordFrequencies& words, const String& folder) {
  std::vector<const WordFrequencies::value_type*> sorted;
  for (const auto& word : words) sorted.push_back(&word);
  std::ranges::sort(sorted, {}, [](const auto* word) -> const String& { return word->first; });

  CFileStringStorage texts;
  texts.Create(JoinPath(folder, u"words.tmp"));
  std::vector<uint32_t> frequencies, letters(0x10000);
  for (const auto* word : sorted) {
    const auto& [text, frequency] = *word;
    texts.Append(text);
    frequencies.push_back(frequency);
    for (const char16_t unit : text) Add(frequency, &letters[unit]);
  }
  StoreDictionary(folder, ComponentName(0, kDictionaryExt), 0, texts);
  StoreFrequencies(frequencies, kFrequenciesExt, folder);
  StoreFrequencies(letters, kLetterFrequenciesExt, folder);
}

void StoreBounds(CGGShapeStorageI& shapes, const String& folder) {
  const ShapeExtent extent = shapes.GetExtent();
  const uint32_t field = shapes.GetShapeFieldNumber();
  const auto stream = CreateFolderComponent(folder, ComponentName(field, kBoundsExt), {field});
  for (const double value : {extent.x_min, extent.x_max, extent.y_min, extent.y_max, extent.z_min,
                             extent.z_max, extent.m_min, extent.m_max}) {
    stream->WriteBits(&value, 64);
  }
  stream->Close();
}

}  // namespace

bool StoreBrokerIndex(CGGDataManagerI& index, const std::vector<uint32_t>& fields,
                      std::u16string_view separators, const String& folder) {
  return GuardBool([&] {
    if (!CreateFolder(folder) && !FolderExists(folder)) return false;
    CHndl<CGGReverseRelationshipI> records;
    CheckDone(index.GetReverseRelationship(0, &records));
    WordFrequencies words;
    for (const uint32_t field : fields) {
      CHndl<CGGDictionaryI> keys;
      CheckDone(index.GetDictionaryByField(field, &keys));
      AddWords(*keys, *records, separators, words);
    }
    StoreWords(words, folder);
    if (index.GetShapeStorageCount() > 0) {
      CHndl<CGGShapeStorageI> shapes;
      CheckDone(index.GetShapeStorage(0, &shapes));
      StoreBounds(*shapes, folder);
    }
    CreateFolderComponent(folder, String(u"_") + kCountersExt,
                          {1, kNoId, records->GetRecordCount()})
        ->Close();
    return true;
  });
}

}  // namespace Vrel
