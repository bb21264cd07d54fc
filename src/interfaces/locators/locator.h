// What every locator and locator style answers: who it is.
//
//   ComPtr<ILocator> locator;
//   workspace->GetLocator(u"Streets", locator.Out());
//   BString name;
//   locator->GetName(name.Out());
//
// Texts are copies of the caller's.
#ifndef INTERFACES_LOCATORS_LOCATOR_H_
#define INTERFACES_LOCATORS_LOCATOR_H_

#include "platform/com/com.h"

namespace Vrel {

struct ILocator : IUnknown {
  static constexpr GUID kIid = Uuid("655C5C62-6478-11D3-9F57-00C04F6BDF06");
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT GetDescription(BSTR* out) = 0;
  // Classic, file-based and composite locators keep the first 63 units; null gives E_POINTER.
  virtual HRESULT SetDescription(const char16_t* text) = 0;
  virtual HRESULT GetCategory(BSTR* out) = 0;  // "Address" for address locators
  // The host's window for the locator, of the class that its property "UICLSID" names.
  virtual HRESULT CreateUserInterface(IUnknown** out) = 0;
};

struct ILocator2 : ILocator {
  static constexpr GUID kIid = Uuid("09D6643B-D40F-4988-86F5-432952FC38E7");
  using Extends = ILocator;
  virtual HRESULT GetRebuildStartTime(VARIANT* out) = 0;  // a date
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_H_
