// A locator as the geoprocessing tools and the catalog see it: what a tool needs to map a table
// onto a locator without opening it. The object is an IDataElement too, which has the name.
//
// A field that was not set gives E_UNEXPECTED; fields are handed out as copies.
#ifndef INTERFACES_CLASSIC_INTEGRATION_ADDRESS_LOCATOR_ELEMENT_H_
#define INTERFACES_CLASSIC_INTEGRATION_ADDRESS_LOCATOR_ELEMENT_H_

#include "platform/com/com.h"

namespace Vrel {

struct IField;
struct IFields;

inline constexpr GUID kAddressLocatorElementClass = Uuid("69175164-88EB-446D-8291-AAF0ACA3E9D8");
struct IDEAddressLocator : IUnknown {
  static constexpr GUID kIid = Uuid("438EF066-D70C-4FF0-95BD-E026B1E27070");
  virtual HRESULT GetAddressFields(IFields** out) = 0;
  virtual HRESULT SetAddressFields(IFields* fields) = 0;
  // The column names under which tables usually carry an input field: one text or an array.
  virtual HRESULT GetDefaultInputFieldName(const char16_t* field, VARIANT* out) = 0;
  virtual HRESULT SetDefaultInputFieldName(const char16_t* field, const VARIANT& names) = 0;
  virtual HRESULT GetMatchFields(IFields** out) = 0;
  virtual HRESULT SetMatchFields(IFields* fields) = 0;
  virtual HRESULT GetAddressTable(IUnknown** out) = 0;  // the user's choice; none: E_FAIL
  virtual HRESULT SetAddressTable(IUnknown* table) = 0;
  // Whether more than the name was filled in.
  virtual HRESULT GetLocatorFlag(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetLocatorFlag(VARIANT_BOOL complete) = 0;
  virtual HRESULT GetSingleLineField(IField** out) = 0;
  virtual HRESULT SetSingleLineField(IField* field) = 0;
};
// The mark of its data type.
struct IDEAddressLocatorType : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C18-7D54-4B0E-9E57-0C5A1D6B8E21");
};

}  // namespace Vrel

#endif  // INTERFACES_CLASSIC_INTEGRATION_ADDRESS_LOCATOR_ELEMENT_H_
