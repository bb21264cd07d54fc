// A stored locator or locator style, in a form that documents can keep: its name, what it is, and
// the name of its workspace. Each operation opens the workspace anew and lets it go again.
//
//   ComPtr<ILocator> locator;
//   HRESULT hr = OpenName(name, locator.Out());         // from a workspace, a path or a document
//
// In a stream:
//   version   16 bits: 1
//   name, description, category, name string
//   object    the name of the workspace
// The style flag and the names to show are not saved.
#ifndef WORKSPACES_NAMES_LOCATOR_NAME_H_
#define WORKSPACES_NAMES_LOCATOR_NAME_H_

#include "interfaces/locators/locator_display_name.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/com/unknown.h"
#include "module/values/objects.h"
#include "platform/com/value_object.h"
#include "platform/core/text.h"
#include "platform/data/metadata.h"
#include "platform/data/tables.h"
#include "platform/geoprocessing/catalog.h"
#include "platform/system/privacy.h"

namespace Vrel {

struct ILocatorWorkspaceImpl;

class LocatorName final : public WithFaces<Unknown, IName, ILocatorName, IPersistStream, IMetadata,
                                           ISQLPrivilege, IMiscDNDObjectName, IMetadataEdit,
                                           ILocatorDisplayName, IPortalLocatorDisplayName> {
 public:
  explicit LocatorName(IUnknown* outer = nullptr) : WithFaces(outer) {}

  HRESULT PutNameString(const char16_t* text) override { return Put(text, &name_string_); }
  HRESULT GetNameString(BSTR* out) override;
  // The locator or style. Locators in databases are refused, E_FAIL; without a workspace
  // E_UNEXPECTED.
  HRESULT Open(IUnknown** out) override;

  HRESULT GetName(BSTR* out) override;
  HRESULT SetName(const char16_t* name) override { return Put(name, &name_); }
  HRESULT GetDescription(BSTR* out) override;
  HRESULT SetDescription(const char16_t* text) override { return Put(text, &description_); }
  HRESULT GetCategory(BSTR* out) override;
  HRESULT SetCategory(const char16_t* category) override { return Put(category, &category_); }
  HRESULT GetStyleFlag(VARIANT_BOOL* is_style) override;
  HRESULT SetStyleFlag(VARIANT_BOOL is_style) override;
  HRESULT GetWorkspaceName(ILocatorWorkspaceName** out) override;
  HRESULT SetWorkspaceName(ILocatorWorkspaceName* name) override;

  HRESULT GetDisplayName(BSTR* out) override;
  HRESULT SetDisplayName(const char16_t* text) override;
  HRESULT GetPortalDisplayName(BSTR* out) override;
  HRESULT SetPortalDisplayName(const char16_t* text) override;

  HRESULT GetClassID(GUID* out) override;
  HRESULT IsDirty() override { return S_OK; }  // saved each time
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, VARIANT_BOOL clear_dirty) override;
  HRESULT GetSizeMax(uint64_t* out) override { return GetSavedSize(*this, out); }

  // The metadata that describe the locator to people. Where they are part of its definition,
  // PutMetadata leaves the rest of the definition as it is.
  HRESULT GetMetadata(IPropertySet** out) override;
  HRESULT PutMetadata(IPropertySet* metadata) override;
  HRESULT Synchronize() override;  // the locator writes its own entries
  HRESULT CanEdit(VARIANT_BOOL* out) override;

  // The privileges on the opened locator. Styles have none and lack the interface.
  HRESULT GetPrivileges(int32_t* out) override;
  HRESULT Grant(const char16_t* user, int32_t bits, VARIANT_BOOL with_grant) override;
  HRESULT Revoke(const char16_t* user, int32_t bits) override;

  HRESULT Drag() override { return E_NOINTERFACE; }

 protected:
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  GUID ClassIdentifier() const override { return kLocatorNameClass; }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.LocatorName\""; }

 private:
  static HRESULT Put(const char16_t* text, String* field);
  ComPtr<ILocatorWorkspaceImpl> OpenStore();
  template <class Call>
  HRESULT WithPrivileges(Call call);

  String name_, description_, category_, name_string_;
  ComPtr<IName> workspace_;
  bool is_style_ = false;
  String display_name_, portal_display_name_;
  const NamedBy file_ = OnBehalfOf::Current();  // where the name stands
};

}  // namespace Vrel

#endif  // WORKSPACES_NAMES_LOCATOR_NAME_H_
