// Takes the data by which a broker rates its locators out of them, and makes a folder of files a
// locator's storage.
//
//   auto manager = CreateObject<ILocatorBrokerDataManager>(kLocatorBrokerDataManagerClass);
//   HRESULT hr = manager->ListIndexFieldNames(u"/data/Town.loc", fields.Get());
//   hr = manager->CopyFieldIndexFiles(u"/data/Town.loc", u"/broker/Town", fields.Get());
//
// A locator is given by the path of its file. The target folder is made when it is missing, its
// parent must exist; files in it are replaced. What was copied before a failure stays there. A null
// argument gives E_INVALIDARG.
#ifndef INTERFACES_BROKER_LOCATOR_BROKER_DATA_MANAGER_H_
#define INTERFACES_BROKER_LOCATOR_BROKER_DATA_MANAGER_H_

#include "platform/com/com.h"

namespace Vrel {

struct IStringList;

inline constexpr GUID kLocatorBrokerDataManagerClass = Uuid("F2E49429-4056-47D3-8428-642C2CF3B082");
struct ILocatorBrokerDataManager : IUnknown {
  static constexpr GUID kIid = Uuid("8F6E0735-9206-42E7-9E1F-ACA360982573");
  // All files of its index.
  virtual HRESULT CopyStorageToFolder(const char16_t* locator, const char16_t* folder) = 0;
  // What the index holds of these fields alone. Letter case counts; other names are passed over.
  virtual HRESULT CopyFieldIndexFiles(const char16_t* locator, const char16_t* folder,
                                      IStringList* fields) = 0;
  // Files of its index by their names, in any letter case; other names are passed over.
  virtual HRESULT CopyNamedStorageFiles(const char16_t* locator, const char16_t* folder,
                                        IStringList* names) = 0;
  virtual HRESULT ListIndexFieldNames(const char16_t* locator, IStringList* fields) = 0;  // appends
  // The locator gets the folder's files as its storage, in place of the one it has. After a failure
  // it keeps that.
  virtual HRESULT ImportFolderIntoLocatorStorage(const char16_t* folder,
                                                 const char16_t* locator) = 0;
};

// The same object writes down which words a locator knows, so that a broker can rank it.
struct ILocatorBrokerDataWriter : IUnknown {
  static constexpr GUID kIid = Uuid("8EC4EC68-AC81-4F17-B433-C1413F123EE8");
  // Those in these fields of the locator's index, with their frequencies. The folder is the broker's
  // "Freq/<name of the participant>". Fields that the index lacks are passed over; when it has none
  // of them, the call fails.
  virtual HRESULT StoreWords(const char16_t* locator, const char16_t* folder,
                             IStringList* fields) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_BROKER_LOCATOR_BROKER_DATA_MANAGER_H_
