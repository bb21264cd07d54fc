/*
 * Opens an index from a folder or a container and fills in the dictionaries, relationships, labels
 * and ranks that a search reads. OpenSuggestionsIndex keeps one data manager per path and reads it
 * again when the index file has changed. Load then takes the parts out of that manager and reads
 * further files beside them. Dictionaries come first, since the filters and the scaling of ranks
 * use them. Parts that a search cannot do without raise an error, while others are left empty,
 * which later code tests.
 */
#include "suggest/suggestions_index.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <stdexcept>

#include "index/search/component_files.h"
#include "index/search/gg_data_manager.h"
#include "index/structures/component.h"
#include "module/diag/logger.h"
#include "platform/com/failure.h"
#include "platform/core/lock.h"
#include "platform/core/path.h"
#include "platform/system/files.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/locator/folder_storage.h"

namespace Vrel {

using Geocoding::CallTrace;
using Geocoding::kLogCritical;

namespace {

constexpr uint32_t kReadWords = 2048;

[[noreturn]] void Fail(const std::string& message) { throw std::runtime_error(message); }

// ---- Files beside the components ---------------------------------------------------------------

String ReadText(ComponentReader& in) { return in.ReadText(in.Read<uint32_t>()); }

// Reads each entry of a file by `read`. A file that is missing or of another version has none.
template <class Entry, class Read>
void ReadEntries(const char16_t* name, const CHndl<CSimpleFileFactoryI>& files,
                 std::vector<Entry>* entries, Read&& read) {
  entries->clear();
  if (!files->Exists(name)) return;
  ComponentReader in(CreateIndexComponentStream(name, kReadWords, files.Get()));
  if (in.Read<uint32_t>() != kComponentVersion) return;
  // `read` has to consume exactly one entry, or the next one would start in the wrong place.
  for (uint32_t count = in.Read<uint32_t>(); count > 0; --count) entries->push_back(read(in));
}

void ReadCollection(const char16_t* name, const CHndl<CSimpleFileFactoryI>& files,
                    NamedCollection* collection, const StageTimer& log) {
  const CallTrace trace("CGGCompleter::_LoadCategoriesInfo", log.GetLogger());
  ReadEntries(name, files, &collection->entries, [](ComponentReader& in) {
    // The text is read in a statement of its own, because it stands before the number in the file.
    String text = ReadText(in);
    return NamedCollection::Entry{std::move(text), in.Read<uint32_t>()};
  });
  log.Log("isOK", u"true");
}

}  // namespace

// ---- Words -------------------------------------------------------------------------------------

StringArray SuggestionsIndex::FindWords(const CHndl<CGGDictionaryI>& dictionary, const String& text,
                                        bool is_complete, uint32_t most,
                                        const CHndl<CGGSearchStrategyI>& strategy) {
  StringArray words;
  std::vector<CGGSDHit> hits;
  if (!dictionary ||
      !dictionary->SearchIdsDefault(text.c_str(), is_complete, strategy, most, &hits)) {
    return words;
  }
  for (const CGGSDHit& hit : hits) {
    String word;
    // A hit whose word cannot be copied is left out, so there may be fewer words than hits.
    if (dictionary->CopyWord(hit.id, &word)) words.push_back(std::move(word));
  }
  return words;
}

// Looks for one complete word. A missing dictionary, an empty text and a failed search all give
// kNoId, so callers may pass an optional dictionary without a test.
uint32_t SuggestionsIndex::FindWord(const CHndl<CGGDictionaryI>& dictionary,
                                    const String& text) const {
  std::vector<CGGSDHit> hits;
  if (!dictionary || text.empty() ||
      !dictionary->SearchIdsDefault(text.c_str(), true, strategy, 1, &hits)) {
    return kNoId;
  }
  return hits.empty() ? kNoId : hits[0].id;
}

// ---- Loading -----------------------------------------------------------------------------------

void SuggestionsIndex::Load(const CHndl<CGGDataManager>& manager,
                            const CHndl<CSimpleFileFactoryI>& files, ISpatialReference* reference,
                            const DefaultRanks& defaults, const StageTimer& log) {
  if (!manager || !files) Fail("Datamanager load failed");
  // Deferred parts are loaded before the lookups below ask the manager for them.
  manager->LoadDeferredComponents();
  CHndl<CGGDictionaryI> cells;
  // The cells are handed from one method to the next and not kept, since only the proximity filter
  // is built from them.
  LoadDictionaries(*manager, &cells, log);
  LoadFilters(*manager, cells, reference, log);

  // The dictionary is taken only if it is the only one. With none or several there is no clear
  // choice, and the next line fails.
  if (manager->GetHashedDictionaryCount() == 1) manager->GetHashedDictionary(0, &search_keys);
  if (!search_keys) Fail("HashDictionary is null");
  LoadLabels(*manager, files, defaults, log);
  // The results are not tested here, so an index may lack these relationships.
  // AddPlacesOfCategories tests labels_of_types before it uses it.
  manager->GetL2RelationshipByName(SuggestionFiles::kTypesToLabels, &labels_of_types);
  manager->GetFlatRelationshipByName(SuggestionFiles::kLabelsToRecords, &records_of_labels);

  {
    const CallTrace trace("CGGCompleter::_LoadLocatorsInfo", log.GetLogger());
    ReadEntries(u"LocsInfo.dat", files, &locators, [](ComponentReader& in) {
      // The source is read first in its own statement. Two reads among the arguments of one call
      // could run in either order and swap the texts.
      String source = ReadText(in);
      return std::pair(std::move(source), ReadText(in));
    });
    log.Log("isOK", locators.empty() ? u"false" : u"true");
  }
  ReadCollection(u"Categories.labels", files, &categories, log);
  ReadCollection(u"Business.labels", files, &businesses, log);
}

void SuggestionsIndex::LoadDictionaries(CGGDataManager& manager, CHndl<CGGDictionaryI>* cells,
                                        const StageTimer& log) {
  // Maps names to members. Two names lead to `words`, so an index may use either; if it has both,
  // the one that the manager lists last stays.
  const struct {
    const char16_t* name;
    CHndl<CGGDictionaryI>* dictionary;
  } places[] = {
      {u"Addresses", &addresses},
      {u"quadrants", cells},
      {u"all_words", &words},
      {u"words", &words},
      {u"aliases", &street_words},
      {u"stAliases", &region_names},
      {u"countryCodes", &countries.dictionary},
      {u"StreetSplitters", &street_splitters},
      {u"Categories", &categories.dictionary},
      {u"Business", &businesses.dictionary},
      {u"TypesExt", &types_ext},
      {u"Types", &types},
  };
  for (uint32_t i = 0; i < manager.GetDictionaryCount(); ++i) {
    CHndl<CGGDictionaryI> dictionary;
    CheckDone(manager.GetDictionary(i, &dictionary));
    const String name(ViewOf(dictionary->GetName()));
    log.Log("szCurDictName", name);
    // The whole base name is compared without regard to case, so "TypesExt" is not taken for
    // "Types".
    const String base = FileSystemPath(name).GetBaseName();
    for (const auto& place : places) {
      if (CompareNoCase(base, place.name) != 0) continue;
      *place.dictionary = std::move(dictionary);
      break;
    }
  }
  // Only these two are required. The other members stay null if the index lacks them.
  if (!addresses || !words) Fail("SearchLablesDict | WordsDict load failed");

  // The first lookup in a dictionary is slow. It happens here, so that no user waits for it.
  for (const auto& place : places) {
    CHndl<CGGDictionaryI>& dictionary = *place.dictionary;
    if (!dictionary || &dictionary == &countries.dictionary) continue;
    CHndl<CGGMatchResultI> matches;
    // The match and the word below are thrown away, as the calls matter only for what they load.
    dictionary->Match(u"A", 1, nullptr, true, strategy, false, &matches);
    const char16_t* word;
    dictionary->GetWord(0, &word);
  }
}

void SuggestionsIndex::LoadFilters(CGGDataManager& manager, const CHndl<CGGDictionaryI>& cells,
                                   ISpatialReference* reference, const StageTimer& log) {
  // A missing relationship is only logged, and the stage that needs it is left out.
  const auto missing = [&](const char16_t* name) {
    log.Log(FileSystemPath(name).GetBaseName() + u" relation not loaded");
  };
  // The second name is tried only when the first is not found. With neither, FindLabels skips the
  // lookup by keys.
  if (!manager.GetRelationshipByName(SuggestionFiles::kKeyToAddresses, &records_of_keys) &&
      !manager.GetRelationshipByName(u"KeyToAddresses.urel", &records_of_keys)) {
    missing(SuggestionFiles::kKeyToAddresses);
  }
  CHndl<CFlatRelationship> cells_of_records;
  const std::pair<const char16_t*, CHndl<CFlatRelationship>*> relationships[] = {
      {SuggestionFiles::kSpatialToAddresses, &records_of_cells},
      {SuggestionFiles::kAddressesToSpatial, &cells_of_records},
      {SuggestionFiles::kAddressesToCountryCodes, &countries.ids_of_words}};
  for (const auto& [name, relationship] : relationships) {
    if (!manager.GetFlatRelationshipByName(name, relationship)) missing(name);
  }

  CHndl<CGGShapeStorage> shapes;
  if (manager.GetShapeStorageCount() == 1) manager.GetShapeStorage(0, &shapes);
  // Both directions are needed, from cells to records and back. Shapes are not, so the filter may
  // be attached without them.
  has_proximity = cells && cells_of_records && records_of_cells;
  if (has_proximity) {
    String cell;
    const uint32_t count = cells->GetWordCount();
    // Cells are added in the order of their ids, since AddCell is given only the text. Skipping
    // one would shift those after it.
    for (uint32_t id = 0; id < count; ++id) {
      cells->CopyWord(id, &cell);
      proximity.AddCell(cell);
    }
    // records_of_cells is passed on without a move because FindLabelsNearby reads it from the
    // index too.
    proximity.Attach(std::move(cells_of_records), records_of_cells, std::move(shapes));
  } else {
    log.Log(u"ProximityFilter initialization failed");
  }
  proximity.SetSpatialReference(reference);

  countries.strategy = strategy;
  // Both parts are needed: one finds the ids of a code, the other links records to them. Otherwise
  // SetCountryFilter lets the request pass without ids.
  countries.enabled = countries.dictionary && countries.ids_of_words;
  if (!countries.enabled) log.Log(u"CountryFilter not used");
}

void SuggestionsIndex::LoadLabels(CGGDataManager& manager, const CHndl<CSimpleFileFactoryI>& files,
                                  const DefaultRanks& defaults, const StageTimer& log) {
  const CallTrace trace("CGGCompleter::_LoadAddressLabelsInfo", log.GetLogger());
  for (uint32_t i = 0; i < manager.GetLabelsCollectionCount(); ++i) {
    CHndl<CGGAddressLabelsCollectionI> collection;
    CheckDone(manager.GetLabelsCollection(i, &collection));
    const String name(ViewOf(collection->GetName()));
    log.Log("szCurLabelsCollectionName", name);
    if (CompareNoCase(CompressedName(name), SuggestionFiles::kLabels) == 0)
      labels = std::move(collection);
  }
  // Without display labels there is nothing to show to a user, so this ends the loading.
  if (!labels) {
    log.Log(u"No address labels info object was loaded", kLogCritical);
    Fail("Display labels load failed");
  }
  // These flags must be set before ScaleRanks, which derives uses_ranks from them.
  has_house_numbers = labels->SupportsHouseNumbers();
  has_postal_codes = labels->SupportsPostalCodes();
  has_geohash_keys = labels->SupportsGeohashKeys();
  if (log.Writes()) {
    Geocoding::CLoggerI& out = *log.GetLogger();
    out.LogValue("bSupportHouseNumber", has_house_numbers, Geocoding::kLogNormal);
    out.LogValue("bSupportPostalCode", has_postal_codes, Geocoding::kLogNormal);
    out.LogValue("bSupportPassingGeohashesToMagicKey", has_geohash_keys, Geocoding::kLogNormal);
  }

  uint32_t first_rank = kNoId;
  std::vector<uint16_t> codes;
  labels->GetLabelSummary(0, &first_rank, &codes);
  // The first label speaks for the whole index. If it has no rank, neither ranks nor types are
  // loaded and the scales keep their initial values.
  if (first_rank != kNoId) {
    LoadRanks(files);
    ScaleRanks(defaults);
  }
  if (log.Writes()) {
    Geocoding::CLoggerI& out = *log.GetLogger();
    out.LogValue("m_nDefaultRankCategory", categories.default_rank, Geocoding::kLogNormal);
    out.LogValue("m_nDefaultRankBusiness", businesses.default_rank, Geocoding::kLogNormal);
  }
}

// A container has a file with the ranks and types, which is mapped into memory:
//
//   uint32 unused, uint32 number of labels, uint32 rank of each
//   StreamCellArray of their types
void SuggestionsIndex::LoadRanks(const CHndl<CSimpleFileFactoryI>& files) {
  const uint32_t count = labels->GetLabelCount();
  if (files->IsMapped()) {
    const CHndl<IStreamAdapter> stream =
        CreateIndexComponentStream(u"LabelsUncInfo.lui", kReadWords, files.Get());
    ComponentReader in(stream);
    in.Read<uint32_t>();
    // Ranks and types are found by the number of the label, so a file made for another number of
    // labels would give wrong ones.
    if (in.Read<uint32_t>() != count) throw CNotSupportedException();
    const uint64_t start = in.Tell();
    ranks.Attach(stream, count, start);
    // The types follow the ranks directly: with 1000 labels they begin 4000 bytes after `start`.
    // The count is widened first, so that the product cannot wrap in 32 bits.
    types_of_records.Attach(stream, count, start + uint64_t{count} * sizeof(uint32_t));
    return;
  }
  std::vector<uint32_t> values(count);
  std::vector<uint16_t> codes;
  for (uint32_t label = 0; label < count; ++label) {
    codes.clear();
    labels->GetLabelSummary(label, &values[label], &codes);
    // A list is appended for each label, even an empty one, so that its position stays the number
    // of the label.
    types_of_records.Append(codes);
  }
  ranks = StreamArray<uint32_t>(std::move(values));
}

// Moves a default rank into the range of the index by powers of ten. In a range of 100 to 900 a 5
// becomes 50 and then 500, and 0 becomes the smallest rank. The upper limit is applied last, so
// the result never exceeds it.
uint32_t ScaleDefaultRank(uint32_t rank, uint32_t smallest, uint32_t largest) {
  // Ten times a large rank can exceed 32 bits, hence the wider type.
  uint64_t scaled = rank == 0 ? smallest : rank;
  while (scaled < smallest) scaled *= 10;
  while (scaled > largest) scaled /= 10;
  return static_cast<uint32_t>(scaled);
}

void SuggestionsIndex::ScaleRanks(const DefaultRanks& defaults) {
  constexpr uint32_t kFewRanks = 100;
  uint32_t smallest = kNoId, largest = 0;
  for (uint64_t i = 0; i < ranks.GetCount(); ++i) {
    const uint32_t rank = ranks[i];
    // This comes before the test for kNoId, so a label without a rank among ranked ones also
    // counts as a difference.
    ranks_differ = ranks_differ || rank != ranks[0];
    if (rank == kNoId) continue;
    smallest = std::min(smallest, rank);
    largest = std::max(largest, rank);
  }
  // A largest rank of 5000 gives the scale 100, so CalcIntegralScore sees 50. A largest rank of 40
  // keeps the scale 1, unless some rank is 0.
  const bool has_many = largest > kFewRanks || smallest == 0;
  rank_scale = has_many ? 100 : 1;
  top_rank = has_many ? 1000 : 10;
  // Ranks are used only in an index that has neither house numbers nor postal codes.
  uses_ranks = !has_house_numbers && !has_postal_codes;
  categories.default_rank = ScaleDefaultRank(defaults.categories, smallest, largest);
  businesses.default_rank = ScaleDefaultRank(defaults.businesses, smallest, largest);
  addresses->SetMaxRank(largest);
}

// ---- Opening -----------------------------------------------------------------------------------

namespace {

// Each call makes new file access. A missing folder throws here, before OpenSuggestionsIndex adds
// an entry for its path.
CHndl<CSimpleFileFactoryI> OpenFiles(const SuggestionsPath& path) {
  if (path.is_container) {
    auto container = MakeEngineObject<CUncompressedFileFactory>();
    CheckDone(container->Init(path.path));
    return container;
  }
  if (!FolderExists(path.path)) throw StatusError{FailWith(E_FAIL, u"There is no such folder.")};
  auto folder = MakeEngineObject<CCompoundFileFactory>();
  folder->Init(MakeObject<LE::FolderStorageOpener>(path.path).Get());
  return folder;
}

// The time and size of an index file. They tell whether the index was built again.
struct IndexState {
  std::filesystem::file_time_type time;
  uintmax_t size = 0;
  bool operator==(const IndexState&) const = default;
};

IndexState ReadState(const SuggestionsPath& path) {
  // A container is judged by its own file, a folder by its labels file alone.
  const std::filesystem::path file =
      NativePath(path.is_container ? path.path : JoinPath(path.path, SuggestionFiles::kLabels));
  // With an error code these calls do not throw. A file that cannot be read yields fixed error
  // values, which are equal from one call to the next.
  std::error_code none;
  IndexState state;
  state.time = std::filesystem::last_write_time(file, none);
  state.size = std::filesystem::file_size(file, none);
  return state;
}

// The state belongs to the manager beside it: it was read just before that manager was loaded.
struct OpenedIndex {
  IndexState state;
  CHndl<CGGDataManager> manager;
};
struct OpenedIndexes {
  HmCriticalSection lock;
  std::map<String, OpenedIndex> by_path;
};

}  // namespace

CHndl<CGGDataManager> OpenSuggestionsIndex(const SuggestionsPath& path,
                                           CHndl<CSimpleFileFactoryI>* files) {
  // The map lives until the program ends, and its construction is guarded by the language even if
  // two threads arrive at once.
  static OpenedIndexes opened;
  // The lock is held while an index is read, so that a second caller waits and shares the copy.
  HmAutoLock guard(opened.lock);
  *files = OpenFiles(path);
  // This creates an empty entry for a new path. If loading throws, the entry has no manager, and
  // the next caller tries again.
  OpenedIndex& entry = opened.by_path[path.path];
  // The state is read before the index. If the file changes during loading, the next call sees a
  // difference and loads again.
  const IndexState state = ReadState(path);
  if (!entry.manager || entry.state != state) {
    // The shared index needs files of its own, since they serve one caller at a time.
    auto loaded = MakeEngineObject<CGGDataManager>();
    loaded->LoadIndexDirectory(OpenFiles(path));
    // The entry is replaced only after loading has succeeded. Callers that hold the earlier
    // manager keep it through their own handles.
    entry = {state, loaded};
  }
  return entry.manager;
}

}  // namespace Vrel
