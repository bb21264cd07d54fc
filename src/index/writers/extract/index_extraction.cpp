/*
 * Copies an opened index into a build, one component after the other, and translates the numbers
 * on the way. ExtractShapes first decides which records stay; from these CopyIndexes derives the
 * keys of the relationships, and CopyDictionaries the keys of the fields. The compound
 * dictionaries and the stored values are then rewritten through these maps. A Renumbering leads
 * from an old number to the new one, or to kNoId for what is dropped, so each map must be finished
 * before a later stage looks numbers up in it.
 */
#include "index/writers/extract/index_extraction.h"

#include <map>
#include <set>
#include <utility>

#include "index/search/component_files.h"
#include "index/writers/build_steps.h"
#include "index/writers/dictionary_file.h"
#include "index/writers/extract/shape_extraction.h"
#include "index/writers/l2_dictionary_file.h"
#include "index/writers/relationship_file.h"
#include "index/writers/rev_rel_columns_writer.h"
#include "module/diag/locator_log.h"
#include "platform/system/clock.h"

namespace Vrel {

namespace {

template <class T>
String NameOf(const CHndl<T>& component) {
  return CompressedName(ViewOf(component->GetName()));
}

class IndexExtraction {
 public:
  // Accepts only a source with exactly one reverse relationship, a shape storage and a
  // relationship for the shape field. The last is merely checked for here; its handle is dropped
  // again.
  IndexExtraction(CGGIdxBuilder& build, CGGDataManager& source) : build_(build), source_(source) {
    CheckDone(source_.GetReverseRelationshipCount() == 1 &&
              source_.GetReverseRelationship(0, &values_) && source_.GetShapeStorage(0, &shapes_));
    CHndl<CGGRelationshipI> records_of_shapes;
    CheckDone(
        source_.GetRelationshipByFields({shapes_->GetShapeFieldNumber()}, &records_of_shapes));
  }

  bool Run(IGeometry* selection);

 private:
  // From the keys of some fields to the records.
  struct Index {
    std::vector<uint32_t> fields;
    CHndl<CGGL2Dictionary> dictionary;  // of the compound keys; empty for one field
    Renumbering keys;
  };

  // One component, with its progress and its line in the log.
  template <class Body>
  void Copy(const String& name, const char* kind, Body&& body);
  // The keys that still lead to one of the ids, which are added to the lists with them.
  Renumbering SelectKeys(CGGRelationshipI& from, const Renumbering& ids, IdLists& lists);

  void CopyIndexes();
  void CopyDictionaries();
  Renumbering FindKeys(uint32_t field, uint32_t key_count);
  template <class Use>
  void ForEachKey(const Index& index, Use&& use);
  void CopyDictionary(const CHndl<CGGDictionaryI>& dictionary, const Renumbering& keys);
  void CopyWords(const CHndl<CGGDictionaryI>& words, const CHndl<CGGRelationshipI>& links,
                 const Renumbering& keys);
  void CopyL2Dictionary(const Index& index);
  void CopyValues();

  CGGIdxBuilder& build_;
  CGGDataManager& source_;
  CHndl<CGGReverseRelationship> values_;
  CHndl<CGGShapeStorage> shapes_;

  Renumbering records_;
  std::vector<Index> indexes_;
  std::map<uint32_t, Renumbering> keys_;  // by field, of its dictionary
};

// The order is fixed: records_ is needed by CopyIndexes, indexes_ by CopyDictionaries, and keys_
// by the compound dictionaries and the stored values. Without a shape in the selection it stops
// after the first component and returns false.
bool IndexExtraction::Run(IGeometry* selection) {
  bool is_any = false;
  Copy(NameOf(shapes_), "shape storage",
       [&] { is_any = ExtractShapes(build_, *shapes_, *values_, selection, &records_); });
  if (!is_any) return false;
  CopyDataFieldsInfo(build_, source_);
  CopyIndexes();
  CopyDictionaries();
  for (const Index& index : indexes_) {
    if (index.dictionary) CopyL2Dictionary(index);
  }
  CopyValues();
  BuildSpatialIndex(build_, source_.GetSpatialIndexDescriptions());
  return true;
}

// Cancelling is checked once the body is through, and ends the extraction with an exception. The
// time is an unsigned difference, which stays right when the tick count wraps: from 0xFFFFFFF0 to
// 0x10 are 32 ms.
template <class Body>
void IndexExtraction::Copy(const String& name, const char* kind, Body&& body) {
  LocatorLog("  Extracting %s %s... ", name, kind);
  const uint32_t start = GetTickCount();
  build_.StartStep();
  body();
  build_.EndStep();
  if (!build_.tracker.Continue()) throw CException();
  LocatorLog("done. (%u ms)\n", GetTickCount() - start);
}

// ---- Relationships -----------------------------------------------------------------------------

void IndexExtraction::CopyIndexes() {
  for (uint32_t i = 0; i < source_.GetRelationshipCount(); ++i) {
    Index index;
    CHndl<CGGRelationshipI> relationship;
    CheckDone(source_.GetRelationship(i, &relationship));
    for (uint32_t k = 0; k < relationship->GetFieldCount(); ++k) {
      index.fields.push_back(relationship->GetField(k));
    }
    // The relationship of the shapes is left out, because shapes do not keep the order of the
    // source, while SelectKeys numbers keys in that order.
    if (index.fields == std::vector{shapes_->GetShapeFieldNumber()} ||
        IsSuggestionFile(NameOf(relationship))) {
      continue;
    }
    const String name = ComponentName(index.fields, kRelationshipExt);
    Copy(name, "relationship", [&] {
      IdLists records(build_.ScratchPath(u"l1rel.la"));
      // SelectKeys has to come first: it fills the lists and yields the number of keys that
      // StoreRelationship writes. Each of the two takes 500 of the step's 1000 units of progress.
      index.keys = SelectKeys(*relationship, records_, records);
      StoreRelationship(build_, name, index.fields, records, index.keys.GetCount(), 500);
    });
    // The result is not checked; Run and ForEachKey test the handle instead and pass over an index
    // of several fields that has no dictionary.
    if (index.fields.size() > 1) source_.GetL2DictionaryByFields(index.fields, &index.dictionary);
    indexes_.push_back(std::move(index));
  }
}

// Reads the id list of each old key and translates the ids. Say record 0 is dropped, 1 becomes 0
// and 2 becomes 1: key 0 with record 0 goes, key 1 with records 0 and 2 becomes key 0 with record
// 1, and key 2 with record 1 becomes key 1 with record 0.
Renumbering IndexExtraction::SelectKeys(CGGRelationshipI& from, const Renumbering& ids,
                                        IdLists& lists) {
  Renumbering keys(from.GetKeyCount());
  CProgressStepper progress(build_.tracker, 500, keys.GetSize());
  // Counts only keys that stay, so that it equals the number the Renumbering gives to the same
  // key. The lists and the map would disagree if it advanced for a dropped one.
  uint32_t next = 0;
  for (uint32_t key = 0; key < keys.GetSize(); ++key) {
    const CHndl<CGGSearchResultI> list = from.GetIds(key);
    bool stays = false;
    for (uint32_t id; list->Next(&id);) {
      const uint32_t number = ids[id];
      if (number == kNoId) continue;
      lists.Add(next, number);
      stays = true;
    }
    if (stays) {
      keys.Keep(key);
      ++next;
    }
    progress.Tick();
  }
  keys.Finish();
  return keys;
}

// ---- Dictionaries ------------------------------------------------------------------------------

void IndexExtraction::CopyDictionaries() {
  // A field can be both stored and in several relationships; the set makes sure that its
  // dictionary is copied once.
  std::set<uint32_t> fields;
  for (uint32_t i = 0; i < values_->GetFieldCount(); ++i) {
    fields.insert(values_->GetDataFieldIndex(i));
  }
  for (const Index& index : indexes_) fields.insert(index.fields.begin(), index.fields.end());
  for (const uint32_t field : fields) {
    CHndl<CGGDictionaryI> dictionary, words;
    CHndl<CGGRelationshipI> links;
    if (!source_.GetDictionaryByField(field, &dictionary) || IsSuggestionFile(NameOf(dictionary))) {
      continue;
    }
    // The map entry is made before the copying, and the reference stays valid because std::map
    // does not move its elements when others are added.
    const Renumbering& keys = keys_[field] = FindKeys(field, dictionary->GetWordCount());
    CopyDictionary(dictionary, keys);
    if (dictionary->GetWordsDictionary(&words, &links)) CopyWords(words, links, keys);
    if (dictionary->GetStdDictionary(&words, &links)) CopyWords(words, links, keys);
  }
}

// A field may be searched without being stored, and the other way round.
Renumbering IndexExtraction::FindKeys(uint32_t field, uint32_t key_count) {
  // Marks the keys in use. If the field is a stored column, the values of the remaining records
  // decide; otherwise the relationships that contain the field do. Just one of the two loops does
  // any work, depending on whether column is kNoId. The same key may be marked many times.
  Renumbering keys(key_count);
  const uint32_t column = values_->FindField(field);
  for (uint32_t record = 0; column != kNoId && record < records_.GetSize(); ++record) {
    if (records_[record] == kNoId) continue;
    uint32_t key;
    CheckDone(values_->GetUInt32(record, column, &key));
    if (key != kNoId) keys.Keep(key);
  }
  for (const Index& index : indexes_) {
    for (size_t i = 0; column == kNoId && i < index.fields.size(); ++i) {
      if (index.fields[i] != field) continue;
      ForEachKey(index, [&](const uint32_t* key) { keys.Keep(key[i]); });
    }
  }
  keys.Finish();
  // A relationship of the field alone has its own numbers, which must be the same.
  for (const Index& index : indexes_) {
    // CopyIndexes has already written that relationship with the numbers in index.keys, so a
    // different count, such as 5 against 4, stops the extraction.
    CheckDone(index.fields != std::vector{field} || index.keys.GetCount() == keys.GetCount());
  }
  return keys;
}

// Calls use(key) for those that stay, with a number for each field.
template <class Use>
void IndexExtraction::ForEachKey(const Index& index, Use&& use) {
  // With a single field the key is its own number, and use gets a pointer to the loop counter.
  // Compound keys come from the dictionary's enumeration, which has to deliver the ids 0, 1, 2 and
  // so on, as index.keys is looked up by position.
  const uint32_t count = index.keys.GetSize();
  if (index.fields.size() == 1) {
    for (uint32_t key = 0; key < count; ++key) {
      if (index.keys[key] != kNoId) use(&key);
    }
  } else if (index.dictionary) {
    CheckDone(index.dictionary->GetHeaderWord() == count);
    // The enumeration is state of the dictionary and is run through more than once, by FindKeys
    // and by CopyL2Dictionary, so each pass starts it afresh. Dropped keys are fetched, too, to
    // move it on.
    index.dictionary->ResetEnumeration();
    for (uint32_t i = 0; i < count; ++i) {
      uint32_t id;
      const uint32_t* key;
      CheckDone(index.dictionary->NextKey(&id, &key) && id == i);
      if (index.keys[i] != kNoId) use(key);
    }
  }
}

// Appends the remaining texts in the order of their old keys. A text thus lands at the position
// that is its new number, and leaving some out does not disturb the sorting that StoreDictionary
// relies on.
void IndexExtraction::CopyDictionary(const CHndl<CGGDictionaryI>& dictionary,
                                     const Renumbering& keys) {
  const String name = NameOf(dictionary);
  Copy(name, "dictionary", [&] {
    CFileStringStorage texts;
    texts.Create(build_.ScratchPath(u"ex_ggtree.la"));
    CProgressStepper progress(build_.tracker, 500, keys.GetSize());
    for (uint32_t key = 0; key < keys.GetSize(); ++key) {
      progress.Tick();
      if (keys[key] == kNoId) continue;
      const char16_t* text;
      CheckDone(dictionary->GetWord(key, &text));
      texts.Append(ViewOf(text));
    }
    StoreDictionary(build_, name, dictionary->GetFieldIndex(), texts, 500);
  });
}

// Here the ids in the lists are keys of the main dictionary, not records, so SelectKeys translates
// them with keys. Words that lead to no remaining key are dropped; if none is left, neither the
// links nor the words are written.
void IndexExtraction::CopyWords(const CHndl<CGGDictionaryI>& words,
                                const CHndl<CGGRelationshipI>& links, const Renumbering& keys) {
  build_.StartStep();
  IdLists lists(build_.ScratchPath(u"l1rel.la"));
  const Renumbering used = SelectKeys(*links, keys, lists);
  if (used.GetCount() == 0) return;
  StoreRelationship(build_, NameOf(links), {words->GetFieldIndex()}, lists, used.GetCount(), 500);
  build_.EndStep();
  CopyDictionary(words, used);
}

// Needs the maps of all its fields, so CopyDictionaries must have run; at() throws for a field
// without one. The keys are appended in their old order, which gives them the numbers that the
// copied relationship uses.
void IndexExtraction::CopyL2Dictionary(const Index& index) {
  const String name = ComponentName(index.fields, kL2DictionaryExt);
  Copy(name, "L2 dictionary", [&] {
    std::vector<const Renumbering*> field_keys;
    for (const uint32_t field : index.fields) field_keys.push_back(&keys_.at(field));
    CTmpFileRecordArray keys;
    keys.Create(build_.ScratchPath(u"l2d.la"), static_cast<uint32_t>(index.fields.size()));
    std::vector<uint32_t> numbers(index.fields.size());
    ForEachKey(index, [&](const uint32_t* key) {
      for (size_t i = 0; i < numbers.size(); ++i) {
        // Each part is translated by the map of its own field: if 4 becomes 1 in the first field
        // and 7 becomes 3 in the second, the key (4, 7) is stored as (1, 3). A compound key that
        // stays must not contain a dropped part.
        numbers[i] = (*field_keys[i])[key[i]];
        CheckDone(numbers[i] != kNoId);
      }
      keys.Append(numbers.data());
    });
    StoreL2Dictionary(build_, name, index.fields, keys, field_keys[0]->GetCount(), 1000);
  });
}

// ---- Stored values -----------------------------------------------------------------------------

void IndexExtraction::CopyValues() {
  using Type = CRevRelColumnsWriter::Type;
  const String name = NameOf(values_);
  Copy(name, "reverse relationship", [&] {
    std::vector<uint32_t> fields;
    std::vector<Type> types;
    std::vector<const Renumbering*> keys;  // none for a column of plain numbers
    const uint32_t shape_field = shapes_->GetShapeFieldNumber();
    // The new shape number of each record, which must be there before this step; GetKeys throws
    // otherwise.
    CTmpFileArray<uint32_t>& shapes = build_.GetKeys(shape_field).keys;
    for (uint32_t column = 0; column < values_->GetFieldCount(); ++column) {
      fields.push_back(values_->GetDataFieldIndex(column));
      // Only mapped containers have doubles, which are shown as their text is.
      const auto type = static_cast<Type>(values_->GetFieldType(column));
      types.push_back(type == Type::kDouble ? Type::kText : type);
      const auto found = keys_.find(fields.back());
      keys.push_back(found == keys_.end() ? nullptr : &found->second);
    }
    const CHndl<CCompFileStream> stream = build_.CreateComponent(name);
    CRevRelColumnsWriter values(*stream, fields, types, records_.GetCount(),
                                build_.options.reverse_relationship_block_size,
                                build_.options.wide);
    CProgressStepper progress(build_.tracker, 1000, records_.GetSize());
    for (uint32_t record = 0; record < records_.GetSize(); ++record) {
      progress.Tick();
      const uint32_t number = records_[record];
      if (number == kNoId) continue;
      for (uint32_t column = 0; column < fields.size(); ++column) {
        if (fields[column] == shape_field) {
          // Shapes are looked up by the new record number, whereas the branches below read the
          // source by the old one.
          values.Add(column, shapes.At(number));
        } else if (types[column] == Type::kKeyId) {
          uint32_t value;
          CheckDone(values_->GetUInt32(record, column, &value));
          // Without a map the column holds plain numbers, which are copied unchanged.
          values.Add(column, keys[column] ? (*keys[column])[value] : value);
        } else if (types[column] == Type::kUInt64) {
          uint64_t value;
          CheckDone(values_->GetUInt64(record, column, &value));
          values.Add(column, value);
        } else {
          String text;
          CheckDone(values_->GetValueText(record, column, &text));
          std::erase(text, u'\n');
          values.Add(column, std::move(text));
        }
      }
    }
    values.Finish();
    stream->Close();
  });
}

// ---- Memory ------------------------------------------------------------------------------------

// Reading each component once, from its beginning to its end, needs no caches.
class CachesGivenUp {
 public:
  // Remembers the budget before setting it to 0; the destructor brings it back even when the
  // extraction throws.
  explicit CachesGivenUp(CGGDataManager& index) : index_(index), budget_(index.GetMemoryBudget()) {
    index_.SetMemoryBudget(0);
  }
  ~CachesGivenUp() {
    // Unless the host has set another one meanwhile.
    if (index_.GetMemoryBudget() == 0) index_.SetMemoryBudget(budget_);
  }

 private:
  CGGDataManager& index_;
  const uint64_t budget_;
};

}  // namespace

bool ExtractIndex(CGGIdxBuilder& build, CGGDataManager& source, IGeometry* selection) {
  const CachesGivenUp caches(source);
  // When Run finds no shape, the components after the shape storage are not written, and is_half
  // records that.
  build.is_half = !IndexExtraction(build, source).Run(selection);
  return !build.is_half;
}

}  // namespace Vrel
