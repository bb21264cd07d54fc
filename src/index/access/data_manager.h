// Opens the index of a locator for the engine.
//
//   IndexSource source = {definition, storage, u"Town"};
//   ComPtr<IDataManager> index;
//   if (HRESULT hr = GetSharedDataManager(source, path, index.Out()); Failed(hr)) return hr;
//   ComPtr<IOrimundSearch> search;
//   index->CreateSearch(nullptr, search.Out());
//
// Any number of threads may use one. It stays open until its last reference is released.
#ifndef INDEX_ACCESS_DATA_MANAGER_H_
#define INDEX_ACCESS_DATA_MANAGER_H_

#include "interfaces/engine/definition/configuration.h"
#include "interfaces/index/search/data_manager.h"
#include "interfaces/index/search/find_result.h"
#include "interfaces/storage/locator/file_storage.h"

namespace Vrel {

struct IndexSource {
  IConfiguration* definition = nullptr;       // how texts part into words, and some settings
  LE::IFileStorageOpener* storage = nullptr;  // a locator's storage, or an uncompressed container
  // Components may also lie as plain files in the folder <name>.tmp. Null or empty: none do.
  const char16_t* name = nullptr;
  // As in IndexOptions (index/search/gg_data_manager.h).
  bool managed_dictionaries = true;
  bool copy_per_caller = false;
};

// The object also answers IDataManagerImpl.
HRESULT CreateDataManager(const IndexSource& source, IDataManager** out);
// The one that is open under this key, in any thread of the process; else it is opened. Letter case
// counts in keys.
HRESULT GetSharedDataManager(const IndexSource& source, const char16_t* key, IDataManager** out);

// A dictionary of its own, in memory. Of words that differ at most in letter case the first one is
// taken. `positions`, as long as the list, tells for each key which word it is; behind the last key
// it holds 0xFFFFFFFF.
HRESULT CreateMemoryDictionary(const char16_t* const* words, uint32_t count, uint32_t* positions,
                               IDictionary** out);

}  // namespace Vrel

#endif  // INDEX_ACCESS_DATA_MANAGER_H_
