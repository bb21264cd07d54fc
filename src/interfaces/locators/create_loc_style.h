// Locator styles: the models from which locators are made.
#ifndef INTERFACES_LOCATORS_CREATE_LOC_STYLE_H_
#define INTERFACES_LOCATORS_CREATE_LOC_STYLE_H_

#include "platform/com/com.h"

namespace Vrel {

struct IFields;
struct ILocatorImpl;

// Implemented by a class factory, not by a locator: creates the style that belongs to the class.
struct ICreateLocStyle : IUnknown {
  static constexpr GUID kIid = Uuid("B959DDB9-A759-47C6-869A-72882C27CDA9");
  virtual HRESULT CreateLocatorStyle(ILocatorImpl** out) = 0;
};

// The plain style, for classes that bring none of their own.
inline constexpr GUID kGenericLocatorStyleClass = Uuid("E0F10B7C-EB7C-11D2-9F47-00C04F8ED1C4");

// Marks a style.
struct ILocatorStyle : IUnknown {
  static constexpr GUID kIid = Uuid("CFC5EF8C-4FCC-40DE-928A-21B354EAE9BD");
};

// From which style a locator was made.
struct ILocatorStyleInfo : IUnknown {
  static constexpr GUID kIid = Uuid("B836715D-61DB-40DF-A5BF-1703AC158521");
  virtual HRESULT GetStyleName(BSTR* out) = 0;
  virtual HRESULT GetStyleDescription(BSTR* out) = 0;
};
struct ILocatorStyleInfo2 : ILocatorStyleInfo {
  static constexpr GUID kIid = Uuid("4349BA90-AC5E-4BF5-8E03-D3248BEF9641");
  using Extends = ILocatorStyleInfo;
  virtual HRESULT GetStyleType(BSTR* out) = 0;
};

struct IGeocodingOutputs : IUnknown {
  static constexpr GUID kIid = Uuid("CB7B12D8-B15E-4CD3-9EFA-8D93F384BD7B");
  virtual HRESULT GetOutputFields(IFields** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_CREATE_LOC_STYLE_H_
