// One opened index as the engine sees it, in two interfaces. Several requests may use it at once;
// each makes a search of its own.
//
//   ComPtr<IOrimundSearch> search;
//   if (HRESULT hr = index->CreateSearch(&clock, search.Out()); Failed(hr)) return hr;
//
// Before the index is open, members answer E_UNEXPECTED.
//
// When the storage cannot be read, members of this interface and of all objects that come from it
// answer kIndexUnreadable, never "not found", "no more" or a part of what there is.
#ifndef INTERFACES_INDEX_SEARCH_DATA_MANAGER_H_
#define INTERFACES_INDEX_SEARCH_DATA_MANAGER_H_

#include <cstdint>

#include "interfaces/index/structures/extent.h"
#include "platform/com/com.h"

namespace Vrel {

struct ICompleter;
struct IConfiguration;
struct IDataFieldsInfo;
struct IDictionary;
struct IGeometry;
struct IHashDictionary;
struct IIndexRelationship;
struct IOrimundSearch;
struct ISearchResult;
struct IShapeStorage;
struct ISpatialReference;
class SearchClock;
namespace LE {
struct IFileStorageOpener;
}

// The index is damaged, or its disk does not answer. The next call may succeed.
constexpr HRESULT kIndexUnreadable = HRESULT(0x8007001E);

struct IDataManager : IUnknown {
  static constexpr GUID kIid = Uuid("90ACA4B8-517D-45AC-A536-510842610570");
  // The clock is the caller's and outlives the search; null: no limit.
  virtual HRESULT CreateSearch(SearchClock* clock, IOrimundSearch** out) = 0;
  // Rows in the order of the ids; one beyond the record count gives E_INVALIDARG.
  virtual HRESULT GetRecords(const uint32_t* ids, uint32_t count, ISearchResult** out) = 0;
  virtual HRESULT GetAllRecords(ISearchResult** out) = 0;
  virtual HRESULT GetStoredRecordCount(uint64_t* out) = 0;
  virtual HRESULT CheckDictionaries() = 0;  // fails when one lacks its data
  virtual HRESULT GetDictionaryCount(uint32_t* out) = 0;
  virtual HRESULT GetDictionary(uint32_t index, IDictionary** out) = 0;
  virtual HRESULT GetDataFieldsInfo(IDataFieldsInfo** out) = 0;
  virtual HRESULT GetExtent(ShapeExtent* out) = 0;
  virtual HRESULT GetMemoryUsage(uint32_t* limit, uint32_t* used, uint32_t* wanted) = 0;  // KB
  virtual HRESULT SetMemoryBudget(int32_t kilobytes) = 0;
  // Writes the records whose shapes touch `selection`, which has their coordinates, as an index
  // into another locator's storage. S_FALSE: there are none. The folder is made when it is missing; the
  // caller deletes it.
  virtual HRESULT ExtractIndex(IGeometry* selection, LE::IFileStorageOpener* target,
                               const char16_t* scratch_folder) = 0;
  virtual HRESULT TestGeometryCoverage(IGeometry* geometry, VARIANT_BOOL* out) = 0;
};

struct IDataManagerImpl : IUnknown {
  static constexpr GUID kIid = Uuid("8FCE2B01-A391-41BC-9A89-D84F586FEB86");
  virtual HRESULT GetRelationshipCount(uint32_t* out) = 0;
  virtual HRESULT GetRelationship(uint32_t index, IIndexRelationship** out) = 0;
  virtual HRESULT GetHashedDictionaryCount(uint32_t* out) = 0;
  virtual HRESULT GetHashedDictionary(uint32_t index, IHashDictionary** out) = 0;
  virtual HRESULT GetShapeStorage(uint32_t unused, IShapeStorage** out) = 0;  // the first one
  // Suggestions from this index. A null definition gives E_NOINTERFACE; the reference may be null.
  virtual HRESULT CreateCompleter(IConfiguration* definition, ISpatialReference* reference,
                                  ICompleter** out) = 0;
};

// The same object.
struct IAreaSearches : IUnknown {
  static constexpr GUID kIid = Uuid("8D1B32AE-02DF-4342-8FD1-6DB061A23F4A");
  // Reads what the first search near a place would otherwise read: whoever limits the time of his
  // searches calls it before. Later calls do nothing.
  virtual HRESULT PrepareAreaSearches() = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_DATA_MANAGER_H_
