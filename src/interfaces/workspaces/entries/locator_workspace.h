// The locators and locator styles of a folder or database.
//
//   ComPtr<ILocator> locator;
//   HRESULT hr = workspace->GetLocator(u"Streets", locator.Out());      // or kLocatorNotFound
//
// Names may be qualified, "owner.name". Local geodatabases refuse every change and still list their
// locators.
#ifndef INTERFACES_WORKSPACES_ENTRIES_LOCATOR_WORKSPACE_H_
#define INTERFACES_WORKSPACES_ENTRIES_LOCATOR_WORKSPACE_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IEnumLocator;
struct IEnumLocatorName;
struct ILocator;
struct ILocatorName;
struct ILocatorStyle;
struct ILocatorWorkspaceName;
struct IPropertySet;
struct ITrackCancel;

// Why a workspace refuses.
inline constexpr HRESULT kBadLocatorName = static_cast<HRESULT>(0x8004020C);
inline constexpr HRESULT kLocatorExists = static_cast<HRESULT>(0x8004020E);
inline constexpr HRESULT kLocatorNotFound = static_cast<HRESULT>(0x80040215);

struct ILocatorWorkspace : IUnknown {
  static constexpr GUID kIid = Uuid("AE5A3A08-F756-11D2-9F4F-00C04F8ED1C4");
  enum Kind : int32_t {
    kStyles = 0,
    kLocators = 1,
    kBoth = 2,
  };
  virtual HRESULT GetLocatorWorkspaceName(ILocatorWorkspaceName** out) = 0;
  // A null category means all of them.
  virtual HRESULT GetLocatorNames(int32_t kind, const char16_t* category,
                                  IEnumLocatorName** out) = 0;
  virtual HRESULT GetLocators(int32_t kind, const char16_t* category, IEnumLocator** out) = 0;
  virtual HRESULT GetLocatorName(const char16_t* name, ILocatorName** out) = 0;
  virtual HRESULT GetLocator(const char16_t* name, ILocator** out) = 0;
  virtual HRESULT GetLocatorStyle(const char16_t* name, ILocatorStyle** out) = 0;

  // Stores the locator, lets it build its index, and hands out the stored one. kLocatorExists, or
  // kBadLocatorName for a name that is not allowed. Whoever gives a name, here or in a call below, replaces files of
  // that name that belong to no locator. A name that comes with a sent locator replaces none.
  virtual HRESULT AddLocator(const char16_t* name, ILocator* locator, const char16_t* keyword,
                             ITrackCancel* tracker, ILocator** stored) = 0;
  virtual HRESULT AddLocatorStyle(const char16_t* name, ILocatorStyle* style) = 0;
  // Writes a changed one back. E_INVALIDARG for one that was opened elsewhere, unless SetLocatorWorkspaceName has said
  // that it belongs here.
  virtual HRESULT SaveLocator(ILocator* locator) = 0;
  virtual HRESULT DeleteLocator(const char16_t* name) = 0;  // even one that cannot be opened
  // Another letter case of the same name is allowed.
  virtual HRESULT RenameLocator(const char16_t* old_name, const char16_t* new_name) = 0;
  virtual HRESULT CopyLocator(const char16_t* name, const char16_t* new_name) = 0;
  virtual HRESULT RebuildLocator(const char16_t* name, ITrackCancel* tracker) = 0;
  virtual HRESULT AddLocatorWithSuggestions(const char16_t* name, ILocator* locator,
                                            const char16_t* keyword, ITrackCancel* tracker,
                                            ILocator** stored) = 0;
  virtual HRESULT HasCompleterFormat(const char16_t* name, VARIANT_BOOL* out) = 0;  // folders only
  // Only stores: no check of the name, no index.
  virtual HRESULT StoreLocator(ILocator* locator, const char16_t* name,
                               IPropertySet* properties) = 0;
  virtual HRESULT BuildSuggestions(const char16_t* name) = 0;
  virtual HRESULT RemoveSuggestions(const char16_t* name) = 0;
};

// The same members under the names by which newer hosts ask for them.
struct ILocatorWorkspace2 : ILocatorWorkspace {
  static constexpr GUID kIid = Uuid("3238F288-F52C-45F0-A4C4-CB9E7D2488F2");
  using Extends = ILocatorWorkspace;
};
struct ILocatorWorkspace3 : ILocatorWorkspace2 {
  static constexpr GUID kIid = Uuid("8F7A98CE-288F-420B-B490-79EDD8E5E9A6");
  using Extends = ILocatorWorkspace2;
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_ENTRIES_LOCATOR_WORKSPACE_H_
