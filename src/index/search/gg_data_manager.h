// Opens an index and keeps its components.
//
//   auto index = MakeEngineObject<CGGDataManager>();
//   index->LoadIndexDirectory(files);
//   CHndl<CGGDictionaryI> streets;
//   if (!index->GetDictionaryByField(3, &streets)) …
#ifndef INDEX_SEARCH_GG_DATA_MANAGER_H_
#define INDEX_SEARCH_GG_DATA_MANAGER_H_

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <vector>

#include "index/search/data_fields_info.h"
#include "index/search/key_combinations.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "index/structures/relationship/flat_relationship.h"
#include "index/structures/relationship/gg_l2_dictionary.h"
#include "index/structures/relationship/gg_l2_relationship.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "index/structures/shape/shape_storage.h"
#include "index/structures/spatial/spat_index.h"
#include "interfaces/index/search/data_manager.h"
#include "interfaces/index/structures/dictionary/gg_dictionary.h"
#include "interfaces/index/structures/labels/gg_address_labels_collection.h"
#include "interfaces/storage/index-files/read_only_array.h"
#include "interfaces/storage/index-files/simple_file_factory.h"
#include "interfaces/storage/streams/stream_adapter.h"
#include "platform/core/lock.h"
#include "platform/core/text.h"
#include "storage/index-files/memory_manager.h"

namespace Vrel {

class CGGAddressLabelsCollection;
class CGGSearch;
class SearchClock;
struct IUnknownEnum;

// How an index is opened.
struct IndexOptions {
  // Indexed by field number. Missing and empty entries stand for the default.
  StringArray separators = {};    // separate the words of the field's texts; default: a blank
  StringArray search_modes = {};  // "TryIntegers", "OnlyIntegers" or "CHNBrokering"; default: none
};

// One opened index with all its components. Getters answer true and fill the handle, or false and
// leave it alone: there is none. They throw what they cannot read. Names are bare file names of
// components, in any letter case. Any thread may call; "own copy" marks what each caller gets for
// himself, everything else is shared and locks itself.
class CGGDataManager final : public EngineObject<> {
 public:
  CGGDataManager();
  ~CGGDataManager() override;

  // Once. Throws when a component cannot be read; the object is then of no use.
  void LoadIndexDirectory(const CHndl<CSimpleFileFactoryI>& files,
                          const IndexOptions& options = {});
  // Whether a file with this name is one of an index.
  static bool IsComponent(const String& name);
  // Components with names of their own stay unread until this call.
  void LoadDeferredComponents();

  // Without a clock there is no limit; when it expires, the search ends with what it has. Searches
  // are pooled: the last release of one calls ReturnSearch.
  CHndl<CGGSearch> CreateSearch(SearchClock* clock);
  void ReturnSearch(CGGSearch* search);

  // Dictionaries of the fields: own copies.
  void CheckDictionaries();  // throws unless every dictionary has its word tree
  uint32_t GetDictionaryCount();
  bool GetDictionaryByName(const char16_t* name, CHndl<CGGDictionaryI>* out);
  bool GetDictionary(uint32_t index, CHndl<CGGDictionaryI>* out);
  bool GetDictionaryByField(uint32_t field, CHndl<CGGDictionaryI>* out);

  uint32_t GetHashedDictionaryCount();
  bool GetHashedDictionary(uint32_t index, CHndl<CGGHashedDictionary>* out);

  // From keys to records.
  uint32_t GetRelationshipCount();
  bool GetRelationshipByName(const char16_t* name, CHndl<CGGRelationshipI>* out);
  // The whole field list must be equal, here and for GetL2DictionaryByFields.
  bool GetRelationshipByFields(const std::vector<uint32_t>& fields, CHndl<CGGRelationshipI>* out);
  bool GetRelationship(uint32_t index, CHndl<CGGRelationshipI>* out);

  // Compound keys.
  bool GetL2DictionaryByFields(const std::vector<uint32_t>& fields, CHndl<CGGL2Dictionary>* out);

  // Components of a suggestions index.
  bool GetL2RelationshipByName(const char16_t* name, CHndl<CGGL2Relationship>* out);
  bool GetFlatRelationshipByName(const char16_t* name, CHndl<CFlatRelationship>* out);
  uint32_t GetLabelsCollectionCount();
  bool GetLabelsCollection(uint32_t index, CHndl<CGGAddressLabelsCollectionI>* out);

  // Records and shapes. Reverse relationships are own copies when the index is uncompressed.
  uint32_t GetShapeStorageCount();
  bool GetShapeStorage(uint32_t index, CHndl<CGGShapeStorage>* out);
  uint32_t GetReverseRelationshipCount();
  bool GetReverseRelationship(uint32_t index, CHndl<CGGReverseRelationship>* out);
  bool GetDataFieldsInfo(CHndl<CDataFieldsInfo>* out);
  uint32_t GetRecordCount();
  bool GetExtent(ShapeExtent* out);
  // Does the geometry cover all stored shapes? Fails when there are none.
  bool TestGeometryCoverage(IGeometry* geometry);

  // Records near a point, which comes in the coordinates of the shapes.
  bool HasProximityIndex(uint32_t field);
  // The records that meet every condition. Nothing when a field has no proximity index or the point
  // no place on the globe.
  CHndl<CGGSearchResultI> ProximitySearch(const std::vector<SearchCondition>& conditions, double x,
                                          double y);
  void PrepareProximitySearches();  // reads what the first one would otherwise read
  // A list of ISpatialIndexDesc.
  ComPtr<IUnknownEnum> GetSpatialIndexDescriptions();

  // Bytes of all components together, see CGGMemoryConsumerI.
  void GetMemoryUsage(uint64_t* limit, uint64_t* used, uint64_t* wanted);
  uint64_t GetMemoryBudget();
  void SetMemoryBudget(uint64_t bytes);

 private:
  using Numbers = CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>;
  struct Kind;  // of files, by their extension
  static const Kind kKinds[];
  static const Kind* FindKind(std::u16string_view extension);

  struct File {
    String name;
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
  struct FieldNumbers {
    uint32_t field;
    Numbers numbers;
  };

  // All that belongs to one opened index.
  struct Components {
    List<CGGDictionaryI> dictionaries;
    List<CGGDictionaryI> word_dictionaries;
    List<CGGRelationshipI> word_relationships;
    List<CGGHashedDictionary> hashed_dictionaries;
    List<CGGRelationshipI> relationships;
    List<CGGL2Dictionary> l2_dictionaries;
    List<CGGL2Relationship> l2_relationships;
    List<CFlatRelationship> flat_relationships;
    List<CGGReverseRelationship> reverse_relationships;
    List<CGGShapeStorage> shape_storages;
    List<CGGAddressLabelsCollection> label_collections;
    std::vector<FieldNumbers> frequencies;  // of the keys in a field's dictionary
    std::vector<FieldNumbers> letter_frequencies;
    CHndl<CDataFieldsInfo> data_fields;
    std::vector<Geocoding::CRefHandle<SpatIndex>> spatial_indexes;  // by field; some empty
    std::optional<ShapeExtent> extent;
    uint32_t record_count = 0;  // for an index without stored values
    StringArray deferred;       // files that are not read yet
  };

  // ---- Opening ----

  // A file of no known kind is left alone.
  void LoadFile(const String& name);
  // Throws when the component cannot be read, as all that follow.
  template <class T>
  CHndl<T> Read(const File& file);
  void Enroll(const File& file, const CHndl<CGGMemoryConsumerI>& component);
  CHndl<IStreamAdapter> Open(const File& file);

  // The loaders of kKinds.
  template <class T, auto kList>
  void Load(const File& file);
  template <auto kList>
  void LoadDictionary(const File& file);
  template <auto kList>
  void LoadFrequencies(const File& file);
  void LoadDataFields(const File& file);
  void LoadBounds(const File& file);
  void LoadCounters(const File& file);

  // ---- Handing out ----

  template <class T>
  uint32_t Count(const List<T>& list);
  template <class T>
  bool Get(const List<T>& list, uint32_t index, CHndl<T>* out);
  bool IsMapped() const { return files_ && files_->IsMapped(); }

  std::unique_ptr<CGGSearch> TakeIdleSearch();  // empty when there is none

  // Join what several files tell about one field.
  void LoadSpatialIndexes();
  void AttachWords();
  void AttachFrequencies();

  HmCriticalSection lock_;  // taken before the locks of components, memory and searches
  CHndl<CSimpleFileFactoryI> files_;
  IndexOptions options_;
  MemoryManager memory_;
  uint64_t memory_budget_ = 0;  // in bytes
  Components components_;

  HmCriticalSection search_lock_;
  // The oldest first.
  std::list<std::unique_ptr<CGGSearch>> idle_searches_;
};

}  // namespace Vrel

#endif  // INDEX_SEARCH_GG_DATA_MANAGER_H_
