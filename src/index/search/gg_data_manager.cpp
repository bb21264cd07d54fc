/*
 * Opens an index from its files, keeps the components in lists by kind and hands them out. A table
 * leads from a file's extension to the method that reads it; components such as dictionaries and
 * relationships then get their file's name, are registered with the memory manager and join a
 * list. Files are read in the order of the listing, so dictionaries are joined to their words and
 * frequencies only after the loop. Lookups give a position, where the size of the list means "not
 * found". Nested calls take lock_ again, so it must allow that; search_lock_ guards the pool of
 * idle searches.
 */
#include "index/search/gg_data_manager.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "index/search/component_files.h"
#include "index/search/gg_search.h"
#include "index/structures/component.h"
#include "index/structures/dictionary/gg_s_dictionary.h"
#include "index/structures/labels/gg_address_labels_collection.h"
#include "index/structures/relationship/gg_one2one_relationship.h"
#include "index/structures/relationship/gg_relationship.h"
#include "index/structures/spatial/spat_index_cursor.h"
#include "index/structures/spatial/spatial_index_desc.h"
#include "module/core/basic_enumerator.h"
#include "module/diag/locator_log.h"
#include "platform/com/com_object.h"

namespace Vrel {

using Geocoding::CRefHandle;
using Geocoding::MakeCounted;

namespace {

// The shift is done in int before the value is widened: 700 << 20 is 734,003,200 and fits, while
// 2048 << 20 would not.
constexpr uint64_t kOpenedBudget = 700 << 20;  // bytes
// A dictionary whose searches find all words that stand anywhere in the input.
constexpr char16_t kEmbeddedWordsExt[] = u".ggd_chn";

// ---- Lookups: the position in a list, its size when there is none ------------------------------

template <class List, class Test>
uint32_t Find(const List& list, Test&& test) {
  return static_cast<uint32_t>(std::find_if(list.begin(), list.end(), test) - list.begin());
}

// Matches the file name that Enroll gave the component, extension included, so a dictionary is
// found as "3.ggd" and not as "3".
template <class List>
uint32_t FindName(const List& list, const char16_t* name) {
  return Find(list, [&](const auto& item) {
    return CompareNoCase(item.component->GetName(), ViewOf(name)) == 0;
  });
}

template <class List>
uint32_t FindField(const List& dictionaries, uint32_t field) {
  return Find(dictionaries,
              [&](const auto& item) { return item.component->GetFieldIndex() == field; });
}

// The order of the fields counts: {3, 5} does not find a component of {5, 3}. The counts are
// compared first, which keeps GetField within the fields that the component has.
template <class List>
uint32_t FindFields(const List& list, const std::vector<uint32_t>& fields) {
  return Find(list, [&](const auto& item) {
    if (item.component->GetFieldCount() != fields.size()) return false;
    for (uint32_t i = 0; i < fields.size(); ++i) {
      if (item.component->GetField(i) != fields[i]) return false;
    }
    return true;
  });
}

template <class List, class T>
bool CopyComponent(const List& list, uint32_t index, CHndl<T>* out) {
  // Also catches a lookup that found nothing, as that gives the size of the list. The handle in
  // out is then left as it was.
  if (index >= list.size()) return false;
  *out = list[index].component;
  return true;
}

}  // namespace

// ---- Kinds of files ----------------------------------------------------------------------------

struct CGGDataManager::Kind {
  const char16_t* extension;
  // Gets the file's name together with its entry of the table. The entry stays reachable through
  // the File kept beside a loaded component, which AttachWords relies on.
  void (CGGDataManager::*load)(const File&);
  // Words at the start that nobody needs, in the usual form and in that of a mapped container.
  uint32_t dropped_words[2] = {0, 0};
  // The second form has an extension of its own: ".uggd" for ".ggd".
  bool has_twin = true;
  // Of single words and standardized forms: the kind that leads from them to the keys.
  const char16_t* links = nullptr;
};

using Index = CGGDataManager;
// ".rel" and ".orel" end up in one list of relationships, while ".wdr" and ".str" go to a list of
// their own, so the methods that count and hand out relationships leave them aside. An extension
// that a loader compares by its address has to be given here by its named constant.
const Index::Kind Index::kKinds[] = {
    {kDictionaryExt, &Index::LoadDictionary<&Components::dictionaries>},
    {kEmbeddedWordsExt, &Index::LoadDictionary<&Components::dictionaries>},
    {kWordsExt, &Index::LoadDictionary<&Components::word_dictionaries>, {}, true, kWordKeysExt},
    {kStandardizedExt,
     &Index::LoadDictionary<&Components::word_dictionaries>,
     {},
     true,
     kStandardizedKeysExt},
    {u".ggwb", &Index::LoadDictionary<&Components::word_dictionaries>},
    {kHashedDictionaryExt,
     &Index::Load<CGGHashedDictionary, &Components::hashed_dictionaries>,
     {2, 2}},
    {kL2DictionaryExt, &Index::Load<CGGL2Dictionary, &Components::l2_dictionaries>},
    {kRelationshipExt, &Index::Load<CGGRelationship, &Components::relationships>},
    {u".orel", &Index::Load<CGGOne2OneRelationship, &Components::relationships>, {3, 1}},
    {kWordKeysExt, &Index::Load<CGGRelationship, &Components::word_relationships>},
    {kStandardizedKeysExt, &Index::Load<CGGRelationship, &Components::word_relationships>},
    {kReverseRelationshipExt,
     &Index::Load<CGGReverseRelationship, &Components::reverse_relationships>},
    {kShapesExt, &Index::Load<CGGShapeStorage, &Components::shape_storages>},
    {kLabelsExt,
     &Index::Load<CGGAddressLabelsCollection, &Components::label_collections>,
     {},
     false},
    {kFlatRelationshipExt,
     &Index::Load<CFlatRelationship, &Components::flat_relationships>,
     {},
     false},
    {kL2RelationshipExt, &Index::Load<CGGL2Relationship, &Components::l2_relationships>, {}, false},
    {kFrequenciesExt, &Index::LoadFrequencies<&Components::frequencies>},
    {kLetterFrequenciesExt, &Index::LoadFrequencies<&Components::letter_frequencies>},
    {kDataFieldsExt, &Index::LoadDataFields, {}, false},
    {u".ufld", &Index::LoadDataFields, {}, false},
    {kBoundsExt, &Index::LoadBounds, {}, false},
    {kCountersExt, &Index::LoadCounters, {}, false},
};

// The extension comes with its dot and in any letter case. Null means that the file is of no known
// kind.
const CGGDataManager::Kind* CGGDataManager::FindKind(std::u16string_view extension) {
  const auto* kind = std::find_if(std::begin(kKinds), std::end(kKinds), [&](const Kind& other) {
    return CompareNoCase(other.extension, extension) == 0;
  });
  return kind == std::end(kKinds) ? nullptr : kind;
}

bool CGGDataManager::IsComponent(const String& name) {
  const auto has_kind = [](const String& file) {
    // Without a dot rfind gives npos, with which substr would throw. Cut down to the size of the
    // name, it yields an empty extension, which no entry has.
    return FindKind(file.substr(std::min(file.rfind(u'.'), file.size())));
  };
  // Label texts and pairs have no entry in the table, because Read opens them together with their
  // ".lfo" file, so they are tested by name here.
  return has_kind(name) || has_kind(CompressedName(name)) || name.ends_with(kLabelTextsExt) ||
         name.ends_with(kLabelPairsExt) || name.starts_with(u"spandex_");
}

// ---- Opening an index --------------------------------------------------------------------------

CGGDataManager::CGGDataManager() = default;
// Defined here, where CGGSearch is a complete type, which deleting the idle searches needs.
CGGDataManager::~CGGDataManager() = default;

void CGGDataManager::LoadIndexDirectory(const CHndl<CSimpleFileFactoryI>& files,
                                        const IndexOptions& options) {
  // Once files_ is set a second call throws, as does one without files. It has to be set before
  // the loop, since Open and Read reach the files through it.
  if (!files || files_) throw CNotSupportedException();
  HmAutoLock guard(lock_);
  files_ = files;
  options_ = options;
  for (const String& name : files_->ListFiles()) {
    if (IsSuggestionFile(name)) {
      components_.deferred.push_back(name);
    } else {
      LoadFile(name);
    }
  }
  // These steps need the lists filled by the loop. The spatial indexes take their coordinate
  // system from a shape storage and their number from the dictionaries; words and frequencies look
  // for the dictionary of their field, which may have been listed after them.
  LoadSpatialIndexes();
  AttachWords();
  AttachFrequencies();
  SetMemoryBudget(kOpenedBudget);
}

void CGGDataManager::LoadDeferredComponents() {
  HmAutoLock guard(lock_);
  // A name leaves the list only after its file has been read, so if LoadFile throws, the next call
  // starts again with that file. After a full pass the list is empty and a further call does
  // nothing.
  for (StringArray& left = components_.deferred; !left.empty(); left.erase(left.begin())) {
    LoadFile(left.front());
  }
}

// ---- Reading files -----------------------------------------------------------------------------

void CGGDataManager::LoadFile(const String& name) {
  const size_t dot = name.rfind(u'.');
  if (dot == String::npos) return;
  String extension = name.substr(dot);
  // The extension is first looked up as it stands, so ".ufld", which has an entry of its own, is
  // not taken for a twin. ".uggd" has none; without its "u" it becomes ".ggd" and counts as the
  // twin of that kind. Files of no kind, such as ".csa", are passed over silently.
  const Kind* kind = FindKind(extension);
  bool is_twin = false;
  if (!kind && extension.size() > 1 && ToUpper(extension[1]) == u'U') {
    kind = FindKind(extension.erase(1, 1));
    is_twin = true;
  }
  if (!kind || (is_twin && !kind->has_twin)) return;
  try {
    // A kind with two forms must come in the one that fits the container: ".uggd" in a mapped one,
    // ".ggd" elsewhere. Otherwise the check fails, and the whole opening with it, for the error is
    // logged and thrown on.
    CheckDone(!kind->has_twin || is_twin == IsMapped());
    (this->*kind->load)({name, kind});
  } catch (...) {
    LocatorLog("Index component %s cannot be read.\n", name);
    throw;
  }
}

CHndl<IStreamAdapter> CGGDataManager::Open(const File& file) {
  // Little, since each component keeps a buffer. Where much is read in order, the locator's storage
  // reads ahead.
  constexpr uint32_t kWords = 1024;
  const CHndl<IStreamAdapter> stream = CreateIndexComponentStream(file.name, kWords, files_.Get());
  ComponentReader in(stream);
  // IsMapped picks the count, false the first number and true the second: for ".orel" three words
  // are skipped in the usual form and one in a mapped container. The stream is handed back
  // standing behind them, where the component's own data begins.
  for (uint32_t i = file.kind->dropped_words[stream->IsMapped()]; i > 0; --i) in.Read<uint32_t>();
  return stream;
}

template <class T>
CHndl<T> CGGDataManager::Read(const File& file) {
  auto component = MakeEngineObject<T>();
  if constexpr (std::is_same_v<T, CGGAddressLabelsCollection>) {
    // A labels collection comes from up to three files with the same stem: for "Labels.lfo" also
    // "Labels.csa" and, if it exists, "Labels.pairel". The copies keep the kind of the ".lfo"
    // file, whose entry drops no words, so the other two are read from their start as well.
    File texts = file, pairs = file;
    ReplaceAll(&texts.name, kLabelsExt, kLabelTextsExt);
    ReplaceAll(&pairs.name, kLabelsExt, kLabelPairsExt);
    const bool has_pairs = files_->Exists(pairs.name.c_str());
    component->Load(Open(file), Open(texts), has_pairs ? Open(pairs) : nullptr);
  } else {
    component->Load(Open(file));
  }
  Enroll(file, component);
  return component;
}

// Read and LoadDictionary call this only after the component has been created from its stream, so
// one that fails to load is not registered.
void CGGDataManager::Enroll(const File& file, const CHndl<CGGMemoryConsumerI>& component) {
  component->SetName(file.name.c_str());
  memory_.RegisterConsumer(component);
}

// kList is a pointer to a member of Components, so one body serves many lists. The File is kept
// beside the component so that its kind can be asked for later, and so that GetReverseRelationship
// can read the file again.
template <class T, auto kList>
void CGGDataManager::Load(const File& file) {
  (components_.*kList).push_back({Read<T>(file), file});
}

template <auto kList>
void CGGDataManager::LoadDictionary(const File& file) {
  const CHndl<IStreamAdapter> stream = Open(file);
  ComponentReader in(stream);
  in.Read<uint32_t>();  // version
  // The start of the file is read here because the field decides the search mode. The dictionary
  // then goes on in the same stream.
  const uint32_t field = in.Read<uint32_t>();
  std::u16string_view mode;
  // A field beyond the given modes, such as the number of a dictionary that belongs to no field,
  // keeps the empty mode.
  if (field < options_.search_modes.size()) mode = options_.search_modes[field];
  // Overrides the mode from the options. This compares addresses and not text, which works because
  // the entry in kKinds points to this very array; an equal literal in the table could break it.
  if (file.kind->extension == kEmbeddedWordsExt) mode = u"CHNBrokering";
  const CHndl<CGGDictionaryI> dictionary = OpenTreeDictionary(stream, field, mode);
  Enroll(file, dictionary);
  (components_.*kList).push_back({dictionary, file});
}

template <auto kList>
void CGGDataManager::LoadFrequencies(const File& file) {
  const CHndl<IStreamAdapter> stream = Open(file);
  ComponentReader in(stream);
  in.Read<uint32_t>();  // version
  const uint32_t field = in.Read<uint32_t>();
  Numbers numbers;
  // In a mapped container a 64-bit count stands before the numbers. In the other form no count is
  // read here: the storage gets the bit stream and the position behind the version and the field.
  if (stream->IsMapped()) {
    const uint64_t count = in.Read<uint64_t>();
    numbers = MakeEngineObject<CFUCompStorage<uint32_t>>(stream, count);
  } else if (kList ==
             &Components::letter_frequencies) {  // of all 65,536 units, of which few are used
    numbers = MakeEngineObject<CFCCompStorage<uint32_t>>(GetBitStream(stream), in.Tell(), 1);
  } else {
    numbers = MakeEngineObject<CFastStorage<uint32_t>>(GetBitStream(stream), in.Tell());
  }
  (components_.*kList).push_back({field, std::move(numbers)});
}

void CGGDataManager::LoadDataFields(const File& file) {
  ComponentReader in(Open(file));
  in.Read<uint32_t>();  // version
  auto fields = MakeEngineObject<CDataFieldsInfo>();
  for (uint32_t left = in.Read<uint32_t>(); left > 0; --left) {
    // The name has a statement of its own because the order in which arguments are evaluated is
    // not fixed, and the file has the name before the type. Before each text stands its length.
    String name = in.ReadText(in.Read<uint32_t>());
    fields->AddField(std::move(name), in.ReadText(in.Read<uint32_t>()));
  }
  components_.data_fields = fields;
}

void CGGDataManager::LoadBounds(const File& file) {
  ComponentReader in(Open(file));
  in.Read<uint32_t>();  // version
  in.Read<uint32_t>();  // field of the shapes
  ShapeExtent extent;
  // The file has the least and the greatest value of an axis side by side, for x, y, z and m in
  // turn. The order of this list is therefore part of the format.
  for (double* value : {&extent.x_min, &extent.x_max, &extent.y_min, &extent.y_max, &extent.z_min,
                        &extent.z_max, &extent.m_min, &extent.m_max}) {
    *value = in.Read<double>();
  }
  components_.extent = extent;
}

void CGGDataManager::LoadCounters(const File& file) {
  // Of the four numbers only the last is kept. GetRecordCount falls back on it when the index has
  // no reverse relationship.
  components_.record_count = ComponentReader(Open(file)).ReadList<uint32_t>(4)[3];
}

// ---- Joining what belongs to a field -----------------------------------------------------------

void CGGDataManager::AttachWords() {
  for (const Loaded<CGGDictionaryI>& words : components_.word_dictionaries) {
    // Kinds without links, such as ".ggwb", are passed over. For the others both partners must be
    // there or the opening fails: a ".ggw" file of field 3 needs a dictionary of field 3 and a
    // ".wdr" relationship whose first field is 3.
    const std::u16string_view kind = ViewOf(words.file.kind->links);
    if (kind.empty()) continue;
    const uint32_t field = words.component->GetFieldIndex();
    CHndl<CGGDictionaryI> keys;
    CHndl<CGGRelationshipI> links;
    CheckDone(
        CopyComponent(components_.dictionaries, FindField(components_.dictionaries, field), &keys));
    // The field alone would not do, since one field can have both words and standardized forms,
    // each with links of its own. Here the text of the extension is compared, as kind is a view.
    const auto leads_there = [&](const Loaded<CGGRelationshipI>& item) {
      return item.file.kind->extension == kind && item.component->GetField(0) == field;
    };
    CheckDone(CopyComponent(components_.word_relationships,
                            Find(components_.word_relationships, leads_there), &links));
    if (kind == kStandardizedKeysExt) {
      keys->SetStdDictionary(words.component, links);
    } else {
      const StringArray& separators = options_.separators;
      // A field beyond the list of separators, or with an empty one in it, has its words separated
      // by a single space.
      const bool is_given = field < separators.size() && !separators[field].empty();
      CheckDone(keys->SetWordsDictionary(words.component,
                                         is_given ? separators[field].c_str() : u" ", links));
    }
  }
}

// Only the storage file of a locator has spatial indexes, and only when it has shapes.
void CGGDataManager::LoadSpatialIndexes() {
  const std::u16string_view path = ViewOf(files_->GetPath());
  // The test for shapes also covers the access to the first storage on the next line.
  if (!path.ends_with(u".lox") || components_.shape_storages.empty()) return;
  const SCoordref& coordref = components_.shape_storages[0].component->GetCoordref();
  uint32_t count = 1;
  for (const auto& item : components_.dictionaries) {
    // Dictionaries that belong to no field have numbers beyond all.
    constexpr uint32_t kMostFields = 1 << 16;
    const uint32_t field = item.component->GetFieldIndex();
    // With the fields 0, 3 and 70000 the count becomes 4. Without the limit it would be 70001, and
    // the loop below would look for an index at each of these numbers.
    if (field < kMostFields) count = std::max(count, field + 1);
  }
  std::vector<CRefHandle<SpatIndex>> indexes(count);
  bool has_any = false;
  for (uint32_t field = 0; field < count; ++field) {
    if (!SpatIndex::Exists(*files_, field)) continue;
    const auto index = MakeCounted<SpatIndex>();
    index->Open(files_, field, coordref);
    memory_.RegisterConsumer(index->GetRecords());
    indexes[field] = index;
    has_any = true;
  }
  // Positions in the list are field numbers, with empty handles for fields that have no index.
  // When none was found the list stays empty, and HasProximityIndex gives false for whatever field
  // is asked.
  if (has_any) components_.spatial_indexes = std::move(indexes);
}

void CGGDataManager::AttachFrequencies() {
  const auto attach = [&](std::vector<FieldNumbers>& tables, auto set) {
    for (const FieldNumbers& table : tables) {
      const uint32_t i = FindField(components_.dictionaries, table.field);
      // Numbers whose field has no dictionary are passed over, and clear() then drops them with
      // the rest. The two lists serve only while the index is being opened.
      if (i == components_.dictionaries.size()) continue;
      ((*components_.dictionaries[i].component).*set)(table.numbers);
    }
    tables.clear();
  };
  attach(components_.frequencies, &CGGDictionaryI::SetWordFrequencies);
  attach(components_.letter_frequencies, &CGGDictionaryI::SetCharFrequencies);
}

// ---- Searches ----------------------------------------------------------------------------------

CHndl<CGGSearch> CGGDataManager::CreateSearch(SearchClock* clock) {
  // The lock of the pool is released again before lock_ is taken, so the two are not nested here.
  // New and reused searches alike go through Reset before they are handed out. Ownership leaves
  // the unique_ptr with release(), and ReturnSearch takes it back.
  std::unique_ptr<CGGSearch> search = TakeIdleSearch();
  if (!search) {
    HmAutoLock guard(lock_);
    search = std::make_unique<CGGSearch>(*this);
  }
  search->Reset();
  return search.release()->HandOut(CHndl<CGGDataManager>(this), clock);
}

std::unique_ptr<CGGSearch> CGGDataManager::TakeIdleSearch() {
  HmAutoLock guard(search_lock_);
  if (idle_searches_.empty()) return nullptr;
  // Taken from the front while ReturnSearch adds at the back, so the search that has been idle
  // longest goes first.
  std::unique_ptr<CGGSearch> search = std::move(idle_searches_.front());
  idle_searches_.pop_front();
  return search;
}

void CGGDataManager::ReturnSearch(CGGSearch* search) {
  std::unique_ptr<CGGSearch> returned(search);  // deleted without the lock, unless it is kept
  Guard([&] {
    HmAutoLock guard(search_lock_);
    idle_searches_.push_back(std::move(returned));
  });
}

// ---- Handing out components --------------------------------------------------------------------

template <class T>
uint32_t CGGDataManager::Count(const List<T>& list) {
  HmAutoLock guard(lock_);
  return static_cast<uint32_t>(list.size());
}

// The lock covers only the lookup and the copying of the handle. Whatever the caller does with the
// component afterwards runs without it.
template <class T>
bool CGGDataManager::Get(const List<T>& list, uint32_t index, CHndl<T>* out) {
  HmAutoLock guard(lock_);
  return CopyComponent(list, index, out);
}

// ---- Dictionaries ----

void CGGDataManager::CheckDictionaries() {
  HmAutoLock guard(lock_);
  for (const auto* list : {&components_.dictionaries, &components_.word_dictionaries}) {
    for (const auto& item : *list) item.component->CheckTree();
  }
}

uint32_t CGGDataManager::GetDictionaryCount() { return Count(components_.dictionaries); }

// Hands out a clone and not the dictionary in the list, unlike the hashed and L2 dictionaries
// below, whose handles are copied from their lists.
bool CGGDataManager::GetDictionary(uint32_t index, CHndl<CGGDictionaryI>* out) {
  CHndl<CGGDictionaryI> dictionary;
  if (!Get(components_.dictionaries, index, &dictionary)) return false;
  *out = dictionary->Clone();
  return true;
}

// The lock is held over both the lookup and the nested GetDictionary, so the position still fits
// the list when it is used. A name that is not found gives the size of the list, which ends in
// false.
bool CGGDataManager::GetDictionaryByName(const char16_t* name, CHndl<CGGDictionaryI>* out) {
  HmAutoLock guard(lock_);
  return GetDictionary(FindName(components_.dictionaries, name), out);
}

bool CGGDataManager::GetDictionaryByField(uint32_t field, CHndl<CGGDictionaryI>* out) {
  HmAutoLock guard(lock_);
  return GetDictionary(FindField(components_.dictionaries, field), out);
}

uint32_t CGGDataManager::GetHashedDictionaryCount() {
  return Count(components_.hashed_dictionaries);
}

bool CGGDataManager::GetHashedDictionary(uint32_t index, CHndl<CGGHashedDictionary>* out) {
  return Get(components_.hashed_dictionaries, index, out);
}

bool CGGDataManager::GetL2DictionaryByFields(const std::vector<uint32_t>& fields,
                                             CHndl<CGGL2Dictionary>* out) {
  HmAutoLock guard(lock_);
  return CopyComponent(components_.l2_dictionaries, FindFields(components_.l2_dictionaries, fields),
                       out);
}

// ---- Relationships ----

uint32_t CGGDataManager::GetRelationshipCount() { return Count(components_.relationships); }

// Positions run over the ".rel" and ".orel" files together, in the order in which they were read.
bool CGGDataManager::GetRelationship(uint32_t index, CHndl<CGGRelationshipI>* out) {
  return Get(components_.relationships, index, out);
}

bool CGGDataManager::GetRelationshipByName(const char16_t* name, CHndl<CGGRelationshipI>* out) {
  HmAutoLock guard(lock_);
  return GetRelationship(FindName(components_.relationships, name), out);
}

bool CGGDataManager::GetRelationshipByFields(const std::vector<uint32_t>& fields,
                                             CHndl<CGGRelationshipI>* out) {
  HmAutoLock guard(lock_);
  return GetRelationship(FindFields(components_.relationships, fields), out);
}

// ---- Components of a suggestions index ----

bool CGGDataManager::GetL2RelationshipByName(const char16_t* name, CHndl<CGGL2Relationship>* out) {
  HmAutoLock guard(lock_);
  return CopyComponent(components_.l2_relationships, FindName(components_.l2_relationships, name),
                       out);
}

bool CGGDataManager::GetFlatRelationshipByName(const char16_t* name,
                                               CHndl<CFlatRelationship>* out) {
  HmAutoLock guard(lock_);
  return CopyComponent(components_.flat_relationships,
                       FindName(components_.flat_relationships, name), out);
}

uint32_t CGGDataManager::GetLabelsCollectionCount() { return Count(components_.label_collections); }

bool CGGDataManager::GetLabelsCollection(uint32_t index, CHndl<CGGAddressLabelsCollectionI>* out) {
  HmAutoLock guard(lock_);
  return CopyComponent(components_.label_collections, index, out);
}

// ---- Records and shapes ----

uint32_t CGGDataManager::GetShapeStorageCount() { return Count(components_.shape_storages); }

bool CGGDataManager::GetShapeStorage(uint32_t index, CHndl<CGGShapeStorage>* out) {
  return Get(components_.shape_storages, index, out);
}

uint32_t CGGDataManager::GetReverseRelationshipCount() {
  return Count(components_.reverse_relationships);
}

bool CGGDataManager::GetReverseRelationship(uint32_t index, CHndl<CGGReverseRelationship>* out) {
  HmAutoLock guard(lock_);
  if (!CopyComponent(components_.reverse_relationships, index, out)) return false;
  // In a mapped container the caller gets an object of its own, read anew from the file kept in
  // the list and enrolled like the first one. Otherwise callers share the object in the list.
  if (IsMapped()) {
    *out = Read<CGGReverseRelationship>(components_.reverse_relationships[index].file);
  }
  return true;
}

bool CGGDataManager::GetDataFieldsInfo(CHndl<CDataFieldsInfo>* out) {
  HmAutoLock guard(lock_);
  if (!components_.data_fields) return false;
  *out = components_.data_fields;
  return true;
}

uint32_t CGGDataManager::GetRecordCount() {
  HmAutoLock guard(lock_);
  const auto& stored = components_.reverse_relationships;
  // A reverse relationship takes precedence over the number from the counters file, and the first
  // one speaks for the whole index.
  return stored.empty() ? components_.record_count : stored[0].component->GetRecordCount();
}

bool CGGDataManager::GetExtent(ShapeExtent* out) {
  HmAutoLock guard(lock_);
  const auto& shapes = components_.shape_storages;
  // The extent comes from the first shape storage, and from the bounds file only when there are no
  // shapes. With neither, out is left alone.
  if (shapes.empty() && !components_.extent) return false;
  *out = shapes.empty() ? *components_.extent : shapes[0].component->GetExtent();
  return true;
}

bool CGGDataManager::TestGeometryCoverage(IGeometry* geometry) {
  CHndl<CGGShapeStorage> shapes;
  // Get holds the lock just while it copies the handle, so the test of the geometry does not keep
  // other callers waiting.
  if (!Get(components_.shape_storages, 0, &shapes)) throw StatusError{E_FAIL};
  return shapes->TestGeometry(geometry);
}

// ---- Records near a point ----------------------------------------------------------------------

// Without a lock: only opening an index changes the list, and nobody searches then.

bool CGGDataManager::HasProximityIndex(uint32_t field) {
  return field < components_.spatial_indexes.size() && components_.spatial_indexes[field];
}

void CGGDataManager::PrepareProximitySearches() {
  for (const CRefHandle<SpatIndex>& index : components_.spatial_indexes) {
    if (index) index->LoadLists();
  }
}

// By the grid that has the fewest cells.
CHndl<CGGSearchResultI> CGGDataManager::ProximitySearch(
    const std::vector<SearchCondition>& conditions, double x, double y) {
  std::vector<SpatialCondition> ordered;
  for (const auto& [field, candidates, weight] : conditions) {
    // One field without an index makes the whole search come back empty; its condition is not
    // simply left out.
    if (!HasProximityIndex(field)) return {};
    // This refers into ordered, whose elements may move with the next emplace_back, so it must not
    // be used beyond this pass of the loop.
    std::vector<uint32_t>& keys = ordered.emplace_back(components_.spatial_indexes[field]).keys;
    for (const KeyCandidate& candidate : candidates) keys.push_back(candidate.id);
  }
  if (ordered.empty()) return {};
  // Grids of 400, 100 and 400 cells come out as 100, 400, 400. The sort is stable, so the two
  // equal ones stay in the order of the caller's conditions.
  std::ranges::stable_sort(ordered, {}, [](const SpatialCondition& condition) {
    return condition.index->GetGrid().GetCellCount();
  });
  return SearchNear(std::move(ordered), x, y);
}

// An index that is built from these descriptions has cells of the same size.
ComPtr<IUnknownEnum> CGGDataManager::GetSpatialIndexDescriptions() {
  HmAutoLock guard(lock_);
  auto list = MakeObject<LE::BasicEnumerator<IUnknownEnum>>();
  for (uint32_t field = 0; field < components_.spatial_indexes.size(); ++field) {
    const CRefHandle<SpatIndex>& index = components_.spatial_indexes[field];
    if (!index) continue;
    const char16_t* name = nullptr;
    // The name comes from the data fields, so an index on a field that they do not have makes the
    // call fail.
    CheckDone(components_.data_fields && components_.data_fields->GetFieldName(field, &name));
    const SpatialGrid& grid = index->GetGrid();
    // The grid has the size of a cell, the description the number of cells: a width of 0.5 gives
    // 360 / 0.5 = 720 columns, a height of 0.5 gives 180 / 0.5 = 360 rows. Rounding makes up for a
    // quotient just short of a whole number, which plain truncation would lower by one.
    list->Add(MakeObject<LE::SpatialIndexDesc>(field, name, std::llround(360 / grid.cell_width),
                                               std::llround(180 / grid.cell_height)));
  }
  return list;
}

// ---- Memory ------------------------------------------------------------------------------------

void CGGDataManager::GetMemoryUsage(uint64_t* limit, uint64_t* used, uint64_t* wanted) {
  HmAutoLock guard(lock_);
  const MemoryManager::Usage usage = memory_.GetUsage();
  *limit = usage.limit;
  *used = usage.used;
  *wanted = usage.wanted;
}

uint64_t CGGDataManager::GetMemoryBudget() {
  HmAutoLock guard(lock_);
  return memory_budget_;
}

void CGGDataManager::SetMemoryBudget(uint64_t bytes) {
  HmAutoLock guard(lock_);
  // The number is also kept apart from memory_, so GetMemoryBudget gives back exactly what was
  // last set.
  memory_.SetBudget(bytes);
  memory_budget_ = bytes;
}

}  // namespace Vrel
