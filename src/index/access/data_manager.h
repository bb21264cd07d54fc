// Opens the index of a locator for the engine.
//
//   IndexSource source = {definition, storage};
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
  IConfiguration* definition = nullptr;       // how texts are split into words, and some settings
  LE::IFileStorageOpener* storage = nullptr;  // a locator's storage, or an uncompressed container
};

// The object also answers IDataManagerImpl.
HRESULT CreateDataManager(const IndexSource& source, IDataManager** out);
// Hands out the index that the process has open under this key, or opens it. Keys are
// case-sensitive.
HRESULT GetSharedDataManager(const IndexSource& source, const char16_t* key, IDataManager** out);

// Makes a dictionary in memory. Of words that differ only in letter case it keeps the first one.
// `positions`, as long as the list, gets for each key the position of its word in the list; the
// rest of it is filled with 0xFFFFFFFF.
HRESULT CreateMemoryDictionary(const char16_t* const* words, uint32_t count, uint32_t* positions,
                               IDictionary** out);

}  // namespace Vrel

#endif  // INDEX_ACCESS_DATA_MANAGER_H_
