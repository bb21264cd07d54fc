// Metadata and release of a locator.
#ifndef INTERFACES_LOCATORS_LOCATOR_METADATA_H_
#define INTERFACES_LOCATORS_LOCATOR_METADATA_H_

#include "platform/com/com.h"

namespace Vrel {

struct IPropertySet;
struct IXMLDOMNode;

struct ILocatorMetadata : IUnknown {
  static constexpr GUID kIid = Uuid("A577B522-EC00-4F1E-8FA3-B0634E16CDBC");
  // Writes the locator's entries into a copy, never into the argument.
  virtual HRESULT UpdateMetadata(IPropertySet* metadata, VARIANT_BOOL with_reference_data,
                                 IPropertySet** out) = 0;
  // Classic and composite locators: E_NOTIMPL.
  virtual HRESULT GetLocatorUiNode(IXMLDOMNode** out) = 0;
};

struct IVrelLocatorReleaseInfo : IUnknown {
  static constexpr GUID kIid = Uuid("FDE5639F-468D-4F00-9558-6246E56E7852");
  virtual HRESULT GetVersion(BSTR* out) = 0;  // not stored: "0.0", file-based locators "10.0"
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_METADATA_H_
