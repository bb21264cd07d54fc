// One opened index with all its components.
//
//   CHndl<CGGDictionaryI> streets;
//   if (!index->GetDictionaryByField(3, &streets)) return false;     // no such dictionary
//
// Getters answer true and fill the handle, or false and leave it alone: there is none. They throw what
// they cannot read. Names are bare file names of components, in any letter case. Any thread may call; "own
// copy" marks what each caller gets for himself, everything else is shared and locks itself.
#ifndef INTERFACES_INDEX_SEARCH_GG_DATA_MANAGER_H_
#define INTERFACES_INDEX_SEARCH_GG_DATA_MANAGER_H_

#include <cstdint>
#include <vector>

#include "interfaces/index/search/data_fields_info.h"
#include "interfaces/index/structures/dictionary/gg_dictionary.h"
#include "interfaces/index/structures/dictionary/gg_hash_calculator.h"
#include "interfaces/index/structures/extent.h"
#include "interfaces/index/structures/gg_search_result.h"
#include "interfaces/index/structures/labels/gg_address_labels_collection.h"
#include "interfaces/index/structures/relationship/flat_relationship.h"
#include "interfaces/index/structures/relationship/gg_l2_dictionary.h"
#include "interfaces/index/structures/relationship/gg_relationship.h"
#include "interfaces/index/structures/relationship/gg_reverse_relationship.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "interfaces/index/structures/spatial/spat_index.h"
#include "interfaces/module/core/counting.h"
#include "platform/com/com.h"

namespace Vrel {

class CGGSearch;
class SearchClock;
struct CGGSearchI;
struct IUnknownEnum;

struct CGGDataManagerI {
  // Without a clock there is no limit; when it expires, the search ends with what it has. Searches are
  // pooled: the last release of one calls ReturnSearch.
  virtual CHndl<CGGSearchI> CreateSearch(SearchClock* clock) = 0;
  virtual void ReturnSearch(CGGSearch* search) = 0;

  // Dictionaries of the fields: own copies.
  virtual void CheckDictionaries() = 0;  // throws unless every dictionary has its word tree
  virtual uint32_t GetDictionaryCount() = 0;
  virtual bool GetDictionaryByName(const char16_t* name, CHndl<CGGDictionaryI>* out) = 0;
  virtual bool GetDictionary(uint32_t index, CHndl<CGGDictionaryI>* out) = 0;
  virtual bool GetDictionaryByField(uint32_t field, CHndl<CGGDictionaryI>* out) = 0;
  // A new one in memory: the words of dictionary `index` and the given ones.
  virtual CHndl<CGGDictionaryI> CreateExtendedDictionary(uint32_t index,
                                                         const char16_t* const* words,
                                                         uint32_t count) = 0;

  virtual uint32_t GetHashedDictionaryCount() = 0;
  virtual bool GetHashedDictionaryByName(const char16_t* name,
                                         CHndl<CGGHashedDictionaryI>* out) = 0;
  virtual bool GetHashedDictionary(uint32_t index, CHndl<CGGHashedDictionaryI>* out) = 0;

  // From keys to records. Own copies when the index is compressed and was opened that way.
  virtual uint32_t GetRelationshipCount() = 0;
  virtual bool GetRelationshipByName(const char16_t* name, CHndl<CGGRelationshipI>* out) = 0;
  // The whole field list must be equal, here and for GetL2DictionaryByFields.
  virtual bool GetRelationshipByFields(const std::vector<uint32_t>& fields,
                                       CHndl<CGGRelationshipI>* out) = 0;
  virtual bool GetRelationship(uint32_t index, CHndl<CGGRelationshipI>* out) = 0;

  // Compound keys.
  virtual uint32_t GetL2DictionaryCount() = 0;
  virtual bool GetL2DictionaryByFields(const std::vector<uint32_t>& fields,
                                       CHndl<CGGL2DictionaryI>* out) = 0;
  virtual bool GetL2Dictionary(uint32_t index, CHndl<CGGL2DictionaryI>* out) = 0;

  // Components of a suggestions index: own copies.
  virtual uint32_t GetL2RelationshipCount() = 0;
  virtual bool GetL2RelationshipByName(const char16_t* name, CHndl<CGGL2RelationshipI>* out) = 0;
  virtual bool GetL2Relationship(uint32_t index, CHndl<CGGL2RelationshipI>* out) = 0;
  virtual uint32_t GetFlatRelationshipCount() = 0;
  virtual bool GetFlatRelationshipByName(const char16_t* name, CHndl<CFlatRelationshipI>* out) = 0;
  virtual bool GetFlatRelationship(uint32_t index, CHndl<CFlatRelationshipI>* out) = 0;
  virtual uint32_t GetLabelsCollectionCount() = 0;
  virtual bool GetLabelsCollection(uint32_t index, CHndl<CGGAddressLabelsCollectionI>* out) = 0;

  // From the words of a linked dictionary to those of its field's dictionary.
  virtual uint32_t GetWordRelationshipCount() = 0;
  virtual bool GetWordRelationshipByName(const char16_t* name, CHndl<CGGRelationshipI>* out) = 0;
  virtual bool GetWordRelationship(uint32_t index, CHndl<CGGRelationshipI>* out) = 0;

  // Records and shapes. Shape storages as GetRelationship; reverse relationships are own copies
  // when the index is uncompressed.
  virtual uint32_t GetShapeStorageCount() = 0;
  virtual bool GetShapeStorage(uint32_t index, CHndl<CGGShapeStorageI>* out) = 0;
  virtual uint32_t GetReverseRelationshipCount() = 0;
  virtual bool GetReverseRelationship(uint32_t index, CHndl<CGGReverseRelationshipI>* out) = 0;
  virtual bool GetDataFieldsInfo(CHndl<CDataFieldsInfoI>* out) = 0;
  virtual uint32_t GetRecordCount() = 0;
  virtual bool GetExtent(ShapeExtent* out) = 0;
  // Does the geometry cover all stored shapes? Fails when there are none.
  virtual bool TestGeometryCoverage(IGeometry* geometry) = 0;

  // Records near a point, which comes in the coordinates of the shapes.
  virtual bool HasProximityIndex(uint32_t field) = 0;
  // The records that meet every condition. These two give nothing when a field has no proximity
  // index or the point no place on the globe.
  virtual CHndl<CGGSearchResultI> ProximitySearch(const std::vector<SearchCondition>& conditions,
                                                  double x, double y) = 0;
  virtual CHndl<CGGSearchResultI> SearchProximityIndex(uint32_t field, uint32_t key, double x,
                                                       double y) = 0;
  virtual uint64_t GetProximityIndexCount() = 0;  // 1 + the largest field that has one
  // No reference added; true and null for a field below the count that has none.
  virtual bool GetProximityIndex(uint32_t field, SpatIndexI** out) = 0;
  // A list of ISpatialIndexDesc.
  virtual ComPtr<IUnknownEnum> GetSpatialIndexDescriptions() = 0;

  // Bytes of all components together, see CGGMemoryConsumerI.
  virtual void GetMemoryUsage(uint64_t* limit, uint64_t* used, uint64_t* wanted) = 0;
  virtual uint64_t GetMemoryBudget() = 0;
  virtual void SetMemoryBudget(uint64_t bytes) = 0;
  virtual void EnableLocking(bool enable) = 0;  // no effect: locks are always taken

  // Components with names of their own stay unread until this call.
  virtual void LoadDeferredComponents() = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGDataManagerI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_GG_DATA_MANAGER_H_
