// Moves files between the storages of locators and folders, and writes down the words of locators
// (interfaces/broker/locator_broker_data_manager.h). Keeps nothing from one call to the next.
#ifndef BROKER_SERVICE_LOCATOR_BROKER_DATA_MANAGER_H_
#define BROKER_SERVICE_LOCATOR_BROKER_DATA_MANAGER_H_

#include "interfaces/broker/locator_broker_data_manager.h"
#include "module/com/unknown.h"

namespace Vrel {

class LocatorBrokerDataManager final
    : public WithFaces<Unknown, ILocatorBrokerDataManager, ILocatorBrokerDataWriter> {
 public:
  explicit LocatorBrokerDataManager(IUnknown* outer = nullptr) : WithFaces(outer) {}

  HRESULT CopyStorageToFolder(const char16_t* locator, const char16_t* folder) override;
  HRESULT CopyFieldIndexFiles(const char16_t* locator, const char16_t* folder,
                              IStringList* fields) override;
  HRESULT CopyNamedStorageFiles(const char16_t* locator, const char16_t* folder,
                                IStringList* names) override;
  HRESULT ListIndexFieldNames(const char16_t* locator, IStringList* fields) override;
  HRESULT ImportFolderIntoLocatorStorage(const char16_t* folder, const char16_t* locator) override;
  HRESULT StoreWords(const char16_t* locator, const char16_t* folder, IStringList* fields) override;

 protected:
  GUID ClassIdentifier() const override { return kLocatorBrokerDataManagerClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.LocatorBrokerDataManager\"";
  }
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_LOCATOR_BROKER_DATA_MANAGER_H_
