// Opens an index and keeps its components.
//
//   auto index = MakeEngineObject<CGGDataManager>();
//   if (!index->LoadIndexDirectory(files, folder)) return false;
//   CHndl<CGGDictionaryI> streets;
//   if (!index->GetDictionaryByField(3, &streets)) …
//
// A build opens its own output so, and calls Reload to see what it has written since.
#ifndef INDEX_SEARCH_GG_DATA_MANAGER_H_
#define INDEX_SEARCH_GG_DATA_MANAGER_H_

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <vector>

#include "interfaces/index/search/gg_data_manager.h"
#include "interfaces/storage/index-files/read_only_array.h"
#include "interfaces/storage/index-files/simple_file_factory.h"
#include "interfaces/storage/streams/stream_adapter.h"
#include "platform/core/lock.h"
#include "platform/core/text.h"
#include "storage/index-files/memory_manager.h"

namespace Vrel {

class CFlatRelationship;
class CGGAddressLabelsCollection;
class CGGL2Relationship;

// How an index is opened.
struct IndexOptions {
  // Indexed by field number. Missing and empty entries stand for the default.
  StringArray separators = {};    // separate the words of the field's texts; default: a blank
  StringArray search_modes = {};  // "TryIntegers", "OnlyIntegers" or "CHNBrokering"; default: none

  // Callers get relationships and shape storages with caches of their own.
  bool copy_per_caller = false;
  bool use_relationship_cache = false;  // remember compound keys that do not exist
  uint32_t l2_loader_threads = 1;       // that search one mapped dictionary of compound keys
};

class CGGDataManager final : public EngineObject<CGGDataManagerI> {
 public:
  CGGDataManager();
  ~CGGDataManager() override;

  // The components that `files` has and, unless `folder` is empty, those that lie there as plain
  // files. False, and nothing is open, when one of them cannot be read. What was open before goes.
  bool LoadIndexDirectory(const CHndl<CSimpleFileFactoryI>& files, const String& folder = {},
                          const IndexOptions& options = {});
  bool Reload();  // the same index again, as it is now
  void Unload();

  // The key of each record in the field's dictionary, kNoId for a record without one. Only while an
  // index is built.
  bool GetHelpingCache(uint32_t field, CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>* out);

  CHndl<CGGSearchI> CreateSearch(SearchClock* clock) override;
  void ReturnSearch(CGGSearch* search) override;

  void CheckDictionaries() override;
  uint32_t GetDictionaryCount() override;
  bool GetDictionaryByName(const char16_t* name, CHndl<CGGDictionaryI>* out) override;
  bool GetDictionary(uint32_t index, CHndl<CGGDictionaryI>* out) override;
  bool GetDictionaryByField(uint32_t field, CHndl<CGGDictionaryI>* out) override;
  CHndl<CGGDictionaryI> CreateExtendedDictionary(uint32_t index, const char16_t* const* words,
                                                 uint32_t count) override;

  uint32_t GetHashedDictionaryCount() override;
  bool GetHashedDictionaryByName(const char16_t* name, CHndl<CGGHashedDictionaryI>* out) override;
  bool GetHashedDictionary(uint32_t index, CHndl<CGGHashedDictionaryI>* out) override;

  uint32_t GetRelationshipCount() override;
  bool GetRelationshipByName(const char16_t* name, CHndl<CGGRelationshipI>* out) override;
  bool GetRelationshipByFields(const std::vector<uint32_t>& fields,
                               CHndl<CGGRelationshipI>* out) override;
  bool GetRelationship(uint32_t index, CHndl<CGGRelationshipI>* out) override;

  uint32_t GetL2DictionaryCount() override;
  bool GetL2DictionaryByFields(const std::vector<uint32_t>& fields,
                               CHndl<CGGL2DictionaryI>* out) override;
  bool GetL2Dictionary(uint32_t index, CHndl<CGGL2DictionaryI>* out) override;

  uint32_t GetL2RelationshipCount() override;
  bool GetL2RelationshipByName(const char16_t* name, CHndl<CGGL2RelationshipI>* out) override;
  bool GetL2Relationship(uint32_t index, CHndl<CGGL2RelationshipI>* out) override;
  uint32_t GetFlatRelationshipCount() override;
  bool GetFlatRelationshipByName(const char16_t* name, CHndl<CFlatRelationshipI>* out) override;
  bool GetFlatRelationship(uint32_t index, CHndl<CFlatRelationshipI>* out) override;
  uint32_t GetLabelsCollectionCount() override;
  bool GetLabelsCollection(uint32_t index, CHndl<CGGAddressLabelsCollectionI>* out) override;

  uint32_t GetWordRelationshipCount() override;
  bool GetWordRelationshipByName(const char16_t* name, CHndl<CGGRelationshipI>* out) override;
  bool GetWordRelationship(uint32_t index, CHndl<CGGRelationshipI>* out) override;

  uint32_t GetShapeStorageCount() override;
  bool GetShapeStorage(uint32_t index, CHndl<CGGShapeStorageI>* out) override;
  uint32_t GetReverseRelationshipCount() override;
  bool GetReverseRelationship(uint32_t index, CHndl<CGGReverseRelationshipI>* out) override;
  bool GetDataFieldsInfo(CHndl<CDataFieldsInfoI>* out) override;
  uint32_t GetRecordCount() override;
  bool GetExtent(ShapeExtent* out) override;
  bool TestGeometryCoverage(IGeometry* geometry) override;

  bool HasProximityIndex(uint32_t field) override;
  CHndl<CGGSearchResultI> ProximitySearch(const std::vector<SearchCondition>& conditions, double x,
                                          double y) override;
  CHndl<CGGSearchResultI> SearchProximityIndex(uint32_t field, uint32_t key, double x,
                                               double y) override;
  uint64_t GetProximityIndexCount() override;
  bool GetProximityIndex(uint32_t field, SpatIndexI** out) override;
  ComPtr<IUnknownEnum> GetSpatialIndexDescriptions() override;

  void GetMemoryUsage(uint64_t* limit, uint64_t* used, uint64_t* wanted) override;
  uint64_t GetMemoryBudget() override;
  void SetMemoryBudget(uint64_t bytes) override;
  void EnableLocking(bool) override {}

  void LoadDeferredComponents() override;

 private:
  using Numbers = CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>;
  struct Kind;  // of files, by their extension
  static const Kind kKinds[];
  static const Kind* FindKind(std::u16string_view extension);

  struct File {
    String name;
    bool in_factory;  // else a plain file in the folder
    const Kind* kind;
  };
  // A component, and where it was read: some are read again for each caller.
  template <class T>
  struct Loaded {
    CHndl<T> component;
    File file;
  };
  template <class T>
  using List = std::vector<Loaded<T>>;
  struct LabelStreams {
    CHndl<IStreamAdapter> labels, texts, pairs;
  };
  struct FieldNumbers {
    uint32_t field;
    Numbers numbers;
  };

  // All that belongs to one opened index.
  struct Components {
    List<CGGDictionaryI> dictionaries;
    List<CGGDictionaryI> word_dictionaries;
    List<CGGRelationshipI> word_relationships;
    List<CGGHashedDictionaryI> hashed_dictionaries;
    List<CGGRelationshipI> relationships;
    List<CGGL2DictionaryI> l2_dictionaries;
    List<CGGL2Relationship> l2_relationships;
    List<CFlatRelationship> flat_relationships;
    List<CGGReverseRelationshipI> reverse_relationships;
    List<CGGShapeStorageI> shape_storages;
    List<CGGAddressLabelsCollection> label_collections;
    std::vector<FieldNumbers> helping_caches;
    std::vector<FieldNumbers> frequencies;  // of the keys in a field's dictionary
    std::vector<FieldNumbers> letter_frequencies;
    CHndl<CDataFieldsInfoI> data_fields;
    std::vector<Geocoding::CRefHandle<SpatIndexI>> spatial_indexes;  // by field; some empty
    std::optional<ShapeExtent> extent;
    uint32_t record_count = 0;  // for an index without stored values
    StringArray deferred;       // in the factory
  };

  // ---- Opening ----

  // A file of no known kind is left alone.
  void LoadFile(const String& name, bool in_factory);
  // Throws when the component cannot be read, as all that follow.
  template <class T>
  CHndl<T> Read(const File& file);
  void Enroll(const File& file, const CHndl<CGGMemoryConsumerI>& component);
  CHndl<IStreamAdapter> Open(const File& file);
  LabelStreams OpenLabels(const File& file);

  // The loaders of kKinds.
  template <class T, auto kList>
  void Load(const File& file);
  template <auto kList>
  void LoadDictionary(const File& file);
  template <auto kList>
  void LoadFrequencies(const File& file);
  void LoadHelpingCache(const File& file);
  void LoadDataFields(const File& file);
  void LoadBounds(const File& file);
  void LoadCounters(const File& file);

  // ---- Handing out ----

  template <class T>
  uint32_t Count(const List<T>& list);
  template <class T>
  bool Get(const List<T>& list, uint32_t index, CHndl<T>* out);
  // Reads the component once more, for one caller.
  template <class T, class Interface>
  bool GetOwn(const List<Interface>& list, uint32_t index, CHndl<Interface>* out);
  bool HasOwnCopies() const { return options_.copy_per_caller && !IsMapped(); }
  bool IsMapped() const { return files_ && files_->IsMapped(); }

  std::unique_ptr<CGGSearch> TakeIdleSearch();  // empty when there is none

  // Join what several files tell about one field.
  void LoadSpatialIndexes();
  void AttachWords();
  void AttachFrequencies();

  HmCriticalSection lock_;  // taken before the locks of components, memory and searches
  CHndl<CSimpleFileFactoryI> files_;
  String folder_;
  IndexOptions options_;
  MemoryManager memory_;
  uint64_t memory_budget_ = 0;  // in bytes
  Components components_;

  HmCriticalSection search_lock_;
  // The oldest first. A list, since an empty one takes no memory: closing has to work without.
  std::list<std::unique_ptr<CGGSearch>> idle_searches_;
  uint64_t opening_ = 0;  // counts the openings; searches of an earlier one are not used again
};

}  // namespace Vrel

#endif  // INDEX_SEARCH_GG_DATA_MANAGER_H_
