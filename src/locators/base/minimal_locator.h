// The root of every locator class: who the locator is, its properties and where it is stored. It
// answers no request.
//
//   class BrokerMatcher final : public WithFaces<MinimalLocator, IAddressGeocoding> {
//    public:
//     HRESULT Clone(IUnknown** out) override { … }
//     …
//   };
//
// A locator is made empty. The workspace that opens it hands it, in this order, the workspace's
// name, its own name, category, description and properties. Whatever a locator needs later stands
// in its properties.
//
// The interfaces IRulLocator, IRulLocatorImpl and ISQLPrivilege belong to locators in an enterprise
// database: others do not answer them, see LiesInDatabase. A class that answers further ones only
// at times overrides InternalQueryInterface.
#ifndef LOCATORS_BASE_MINIMAL_LOCATOR_H_
#define LOCATORS_BASE_MINIMAL_LOCATOR_H_

#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_display_name.h"
#include "interfaces/locators/locator_events.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/locator_settings_copy.h"
#include "interfaces/locators/rul_locator.h"
#include "interfaces/locators/setting_changes.h"
#include "locators/base/stored_locator.h"
#include "module/workspaces/performance_properties.h"
#include "platform/data/property_set.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"

namespace Vrel {

class MinimalLocator
    : public IdentityMembers<
          WithFaces<StoredLocator, IClone, ILocator2, ILocatorDisplayName, IRulLocator,
                    IRulLocatorImpl, ISQLPrivilege, ILocatorEvents, ILocatorSettingsCopy,
                    ISettingChanges, CLocatorPerformancePropertiesImplMixin>,
          E_POINTER> {
 public:
  // Takes over the name, description, category and properties. E_INVALIDARG for what is no locator. Clone
  // is the concrete class's.
  HRESULT Assign(IUnknown* source) override;
  // The same are equal.
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;
  HRESULT IsIdentical(IUnknown* other, VARIANT_BOOL* out) override;  // S_FALSE when it is not

  HRESULT SetDescription(const char16_t* text) override;
  HRESULT CreateUserInterface(IUnknown** out) override;
  HRESULT GetRebuildStartTime(VARIANT* out) override;

  // The locator's own set, with the performance settings written into it.
  HRESULT GetProperties(IPropertySet** out) override;
  HRESULT CopySettings(IPropertySet** out) override;
  // Takes only the performance settings. Derived classes call it and then keep the properties.
  HRESULT SetProperties(IPropertySet* properties) override;
  uint64_t CountSettingChanges() override { return setting_changes_; }

  // Told by the workspace of an enterprise database.
  HRESULT GetOwnerName(BSTR* out) override;
  HRESULT SetOwnerName(const char16_t* owner) override;
  HRESULT GetDatabaseWorkspace(IWorkspace** out) override;
  HRESULT SetDatabaseWorkspace(IWorkspace* workspace) override;
  // Forwarded to the table that is the locator's storage in a database.
  HRESULT GetPrivileges(int32_t* out) override;
  HRESULT Grant(const char16_t* user, int32_t privileges, VARIANT_BOOL with_grant) override;
  HRESULT Revoke(const char16_t* user, int32_t privileges) override;

  // In a database an empty storage is made, deleted, renamed and made for the copy. In a folder
  // nothing happens.
  HRESULT OnCreate(int32_t reason, int32_t reserved, const char16_t* keyword,
                   ITrackCancel* tracker) override;
  HRESULT OnDelete(int32_t reserved) override;
  HRESULT OnRename(const char16_t* new_name, int32_t reserved) override;
  HRESULT OnCopy(ILocatorWorkspace* target, const char16_t* new_name, IPropertySet* properties,
                 const char16_t* keyword, ITrackCancel* tracker) override;

 protected:
  explicit MinimalLocator(IUnknown* outer = nullptr);
  // Takes over the name, category, description, style flag, workspace and owner. The copy has no display
  // name, an empty property set and the usual performance settings.
  MinimalLocator(const MinimalLocator& other);

  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  virtual bool LiesInDatabase() const { return IsInRemoteDatabase(); }
  bool IsInRemoteDatabase() const;  // by the name of its workspace

  // "UseMultithreading" and, where they are set, the numbers. Throws a StatusError.
  void WritePerformanceSettings(IPropertySet* properties) const;
  static constexpr char16_t kGeodatabaseVersion[] = u"RD.WksGDBVersion";
  // Null for a property that is not there or is no text. Setting an empty one removes it.
  HRESULT GetTextProperty(const char16_t* name, BSTR* out) const;
  HRESULT SetTextProperty(const char16_t* name, const char16_t* text);
  // A property as an array of texts, or empty. E_FAIL when it is not there.
  HRESULT GetStringArrayProperty(const char16_t* name, VARIANT* out) const;

  ComPtr<IPropertySet> properties_;  // never null
  String owner_name_;                // both only in an enterprise database
  ComPtr<IWorkspace> database_workspace_;
};

}  // namespace Vrel

#endif  // LOCATORS_BASE_MINIMAL_LOCATOR_H_
