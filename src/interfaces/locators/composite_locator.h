// The locators that a composite asks in turn, by the names that it gives them. A locator may
// implement either interface without the other.
#ifndef INTERFACES_LOCATORS_COMPOSITE_LOCATOR_H_
#define INTERFACES_LOCATORS_COMPOSITE_LOCATOR_H_

#include "platform/com/com.h"

namespace Vrel {

struct IEnumBSTR;
struct IEnumLocatorName;
struct ILocator;
struct ILocatorName;

struct ICompositeLocator : IUnknown {
  static constexpr GUID kIid = Uuid("096760F8-2253-4F07-828A-8BE24DC67BFE");
  // An array of texts; without participants E_FAIL.
  virtual HRESULT ListParticipantNames(VARIANT* out) = 0;
  virtual HRESULT FindParticipantLocator(const char16_t* name, ILocator** out) = 0;
};

struct ICompositeLocatorImpl : IUnknown {
  static constexpr GUID kIid = Uuid("A467283D-451D-40A2-AF6F-3E202FC46140");
  // Two lists in the same order: where the participants are stored, and their names.
  virtual HRESULT GetParticipantNames(IEnumLocatorName** stored, IEnumBSTR** names) = 0;
  virtual HRESULT SetParticipantLocatorName(const char16_t* name, ILocatorName* stored) = 0;
  // Replaces the open participant only. An unknown name gives E_INVALIDARG.
  virtual HRESULT SetParticipantLocator(const char16_t* name, ILocator* locator) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_COMPOSITE_LOCATOR_H_
