// What a host's geodatabase loads so that it knows the locators in it: which tables are theirs,
// their names, and their entry into the host's catalog when the file is upgraded.
#ifndef WORKSPACES_DATABASE_ADDRESS_LOCATOR_WORKSPACE_EXTENSION_H_
#define WORKSPACES_DATABASE_ADDRESS_LOCATOR_WORKSPACE_EXTENSION_H_

#include <optional>

#include "module/com/unknown.h"
#include "platform/data/class_extensions.h"

namespace Vrel {

struct ICatalogContainer;
struct ILocator;
struct ILocatorWorkspace;
struct IRegistrationReport;

inline constexpr GUID kWorkspaceExtensionClass = Uuid("413C86B6-1326-42AC-B6AB-9B31A8C2DA18");

class AddressLocatorWorkspaceExtension final
    : public WithFaces<Unknown, IWorkspaceExtensionControl, IWorkspaceExtension3,
                       IWorkspaceDataElementsExtension, IWorkspaceExtensionImpl> {
 public:
  explicit AddressLocatorWorkspaceExtension(IUnknown* outer = nullptr) : WithFaces(outer) {}

  // Before Init and after Shutdown, members that need the workspace return E_UNEXPECTED.
  HRESULT Init(IWorkspaceHost* host) override;
  HRESULT Shutdown() override;

  HRESULT get_Name(BSTR* out) override;
  HRESULT get_GUID(IClassIdentifier** out) override;
  HRESULT get_PrivateDatasetNames(IEnumBSTR** out) override;
  HRESULT get_DataDictionaryTableNames(IEnumBSTR** out) override;
  HRESULT IsPrivateDataset(const char16_t* name, VARIANT_BOOL* out) override;
  HRESULT get_Workspace(IWorkspace** out) override;
  HRESULT GetDatasetNames(IEnumDatasetName** first, IEnumDatasetName** second) override;

  HRESULT GetName(IDataElement* element, IName** out) override;

  // A locator without its table is reported and left out; other failures end it.
  HRESULT RegisterLocators(IUnknown* report) override;

 protected:
  GUID ClassIdentifier() const override { return kWorkspaceExtensionClass; }

 private:
  ComPtr<ILocatorWorkspace> OpenLocatorWorkspace();
  // Returns the host's status when a failure ends the registration, else nothing.
  std::optional<HRESULT> Register(ILocator* locator, ILocatorWorkspace* locators,
                                  ICatalogContainer* catalog, IRegistrationReport* report);

  IWorkspaceHost* host_ = nullptr;  // borrowed
};

}  // namespace Vrel

#endif  // WORKSPACES_DATABASE_ADDRESS_LOCATOR_WORKSPACE_EXTENSION_H_
