/*
 * Gives every key text a frequency, either for one field or for several fields joined into
 * compound keys. For one field the texts go out in key order, so that a text's place in the output
 * is its key, with a count over the records or the fixed frequency. For compound keys the records
 * are walked once, each run of equal keys becomes a text with a run number, and a sort at the end
 * merges equal texts and leads back to the run's frequency. Failed reads and absent columns become
 * exceptions in the small helpers, so the loops need no checks of their own.
 */
#include "index/writers/broker/key_frequencies.h"

#include <algorithm>

#include "index/search/search_strategies.h"
#include "index/structures/component.h"
#include "module/diag/locator_log.h"
#include "platform/core/path.h"

namespace Vrel {

namespace {

// The column in which the records store the field. Throws when they do not.
uint32_t FindColumn(CGGReverseRelationship& records, uint32_t field) {
  // Columns follow the layout of the records and need not agree with field numbers: if the columns
  // hold fields 5 and 2, field 2 is found in column 1.
  for (uint32_t column = 0; column < records.GetFieldCount(); ++column) {
    if (records.GetDataFieldIndex(column) == field) return column;
  }
  throw CNotSupportedException();
}

uint32_t ReadKey(CGGReverseRelationship& records, uint32_t record, uint32_t column) {
  uint32_t key;
  if (!records.GetUInt32(record, column, &key)) throw CNotSupportedException();
  return key;
}

// A record without a key has the empty text.
std::u16string_view ReadText(CGGDictionaryI& keys, uint32_t key) {
  const char16_t* text = u"";
  // A key other than kNoId that the dictionary cannot resolve throws, so that it does not pass for
  // an empty text.
  if (key != kNoId && !keys.GetWord(key, &text)) throw CNotSupportedException();
  return text;
}

// kNoId when there is none.
uint32_t FindKey(CGGDictionaryI& keys, std::u16string_view text) {
  const CHndl<CGGSearchResultI> found = keys.Search(text.data(), static_cast<uint32_t>(text.size()),
                                                    MakeEngineObject<CGGExactStrategy>());
  // Preset because the result of Next is not looked at; the first match is the answer.
  uint32_t key = kNoId;
  found->Reset(nullptr);
  found->Next(&key);
  return key;
}

// The keys that give compound keys their frequencies.
class SyntheticKeys {
 public:
  explicit SyntheticKeys(CGGBrokerSettingsI& settings) : fixed_(settings.GetFixedFrequency()) {
    CHndl<CGGReverseRelationship> records;
    if (!settings.GetSyntheticDictionary(&keys_) || !settings.GetSyntheticRecords(&records)) {
      throw CNotSupportedException();
    }
    // Without countable records all have the fixed frequency.
    GuardBool([&] { frequencies_ = CountKeyRecords(*keys_, *records); });
  }
  uint32_t GetFrequency(std::u16string_view text) const {
    // The lookup goes by text, since the synthetic dictionary numbers its keys on its own. An
    // unknown text, an absent count and a count of 0 all end at the fixed frequency: with counts
    // {4, 0} and 10 as the fixed one, key 0 gives 4 and key 1 gives 10.
    const uint32_t key = FindKey(*keys_, text);
    return key < frequencies_.size() && frequencies_[key] > 0 ? frequencies_[key] : fixed_;
  }

 private:
  const uint32_t fixed_;
  CHndl<CGGDictionaryI> keys_;
  // By synthetic key. Stays empty when the counting fails, and then the size test in GetFrequency
  // sends each text to fixed_.
  std::vector<uint32_t> frequencies_;
};

// Puts the texts where %1, %2 … stand. What names no text stays.
String FillTemplate(std::u16string_view form, const StringArray& texts) {
  String filled;
  if (form.empty()) {
    for (const String& text : texts) filled += text;
  }
  for (size_t i = 0; i < form.size();) {
    size_t end = i + 1, number = 0;
    if (form[i] == u'%') {
      for (; end < form.size() && IsDigit(form[end]); ++end) {
        const size_t next = number * 10 + (form[end] - u'0');
        // A digit counts only while the number still names a text. With 3 texts, %12 becomes the
        // first text followed by a plain 2, and %9 stays as it is.
        if (next > texts.size()) break;
        number = next;
      }
    }
    // 0 means that no text was named: a plain unit, a lone % or %0. These are copied.
    if (number > 0) {
      filled += texts[number - 1];
    } else {
      filled += form.substr(i, end - i);
    }
    // Reading goes on in the template, not in the text just put in, so a key that itself contains
    // %2 is left alone.
    i = end;
  }
  return filled;
}

}  // namespace

std::vector<uint32_t> CountKeyRecords(CGGDictionaryI& keys, CGGReverseRelationship& records) {
  const uint32_t field = keys.GetFieldIndex(), record_count = records.GetRecordCount();
  std::vector<uint32_t> counts(keys.GetWordCount());
  LocatorLog("    dictionary contains %u keys\n", counts.size());
  LocatorLog("    dictionary's field number is %u\n", field);
  LocatorLog("    reverse relationship contains %u keys\n", record_count);
  LocatorLog("    reverse relationship contains %u fields\n", records.GetFieldCount());
  // Declared before the try so that the handler can report how far the walk came. A column of
  // kNoId in the log means that the field was not found.
  uint32_t column = kNoId, record = 0, key = kNoId;
  try {
    column = FindColumn(records, field);
    LocatorLog("    dictionary's field %u correspond to %u field in reverse relationship\n", field,
               column);
    for (; record < record_count; ++record) {
      key = ReadKey(records, record, column);
      if (key == kNoId) continue;
      // Such a key does not belong to this dictionary and would be counted outside the vector.
      if (key >= counts.size()) throw CArchiveException();
      ++counts[key];
    }
  } catch (const CException& e) {
    LocatorLog("    %s exception: %s!\n", e.ClassName(), e.Message());
    LocatorLog(
        "    last processed value %u for record=%u in reverse relationship for reverse field=%u\n",
        key, record, column);
    throw;
  }
  return counts;
}

void GetKeyFrequencies(CGGDictionaryI& keys, CGGReverseRelationship& records,
                       const CHndl<CGGBrokerSettingsI>& settings, TextFrequencies& out) {
  const bool is_fixed = settings && settings->UsesFixedFrequency();
  std::vector<CHndl<CGGDictionaryI>> excluded;
  std::vector<uint32_t> frequencies;
  if (is_fixed) {
    frequencies.assign(keys.GetWordCount(), settings->GetFixedFrequency());
    excluded = settings->GetExclusionDictionaries();
  } else {
    frequencies = CountKeyRecords(keys, records);
  }
  for (uint32_t key = 0; key < frequencies.size(); ++key) {
    const std::u16string_view text = ReadText(keys, key);
    // Compared by text, because the same number means another key in another dictionary. Without a
    // fixed frequency the list is empty, and the count stands.
    const bool is_excluded = std::any_of(
        excluded.begin(), excluded.end(),
        [&](const CHndl<CGGDictionaryI>& other) { return FindKey(*other, text) != kNoId; });
    out.Add(text, is_excluded ? 0 : frequencies[key]);
  }
}

void GetCompoundKeyFrequencies(const std::vector<BrokerField>& fields,
                               CGGReverseRelationship& records, CGGBrokerSettingsI& settings,
                               const String& folder, TextFrequencies& out) {
  String form;
  if (!settings.GetCompoundKeyTemplate(&form)) throw CNotSupportedException();
  std::vector<uint32_t> columns;
  // The size serves as the mark for "not found". It also makes an empty list of fields throw
  // below.
  size_t synthetic = fields.size();
  for (size_t i = 0; i < fields.size(); ++i) {
    const uint32_t field = fields[i].keys->GetFieldIndex();
    columns.push_back(FindColumn(records, field));
    if (field == settings.GetSyntheticField()) synthetic = i;
  }
  if (synthetic == fields.size()) throw CNotSupportedException();
  const SyntheticKeys synthetic_keys(settings);

  NumberedTexts compound_keys(folder);
  std::vector<uint32_t> frequencies;  // by run
  // last_keys starts empty and so differs from the keys of the first record, which therefore opens
  // a run.
  std::vector<uint32_t> keys(fields.size()), last_keys;
  StringArray texts(fields.size());
  for (uint32_t record = 0; record < records.GetRecordCount(); ++record) {
    for (size_t i = 0; i < fields.size(); ++i) keys[i] = ReadKey(records, record, columns[i]);
    // Only neighbours are compared, which saves work but does not make the texts unique. Records
    // with keys A, A, B, A give runs 0, 1 and 2; the sort brings runs 0 and 2 together.
    if (keys == last_keys) continue;
    last_keys = keys;
    for (size_t i = 0; i < fields.size(); ++i) texts[i] = ReadText(*fields[i].keys, keys[i]);
    // The number of the run is the size before the push_back below, so the two steps must stay in
    // this order.
    compound_keys.Add(FillTemplate(form, texts), static_cast<uint32_t>(frequencies.size()));
    frequencies.push_back(synthetic_keys.GetFrequency(texts[synthetic]));
  }

  CTmpFileArray<UIntPair> runs;
  runs.Create(JoinPath(folder, u"runs.tmp"));
  compound_keys.Sort(out.texts, runs, {}, 0);
  out.frequencies.resize(out.texts.GetCount());
  for (uint64_t i = 0; i < runs.GetCount(); ++i) {
    const auto [key, run] = runs.At(i);
    // Assigned and not added. The pairs ascend, so if runs 0 and 2 share a text and have 4 and 9,
    // the text ends with 9.
    out.frequencies[key] = frequencies[run];
  }
}

}  // namespace Vrel
