// A locator style as the parameter of a geoprocessing tool that makes locators: what the tool shows
// of the style, and the tables that the user chooses for it.
//
//   auto style = CreateObject<IGPValue>(kLocatorStyleValueClass);
//   style->SetAsText(u"Streets (classic)", nullptr);                     // reads all of the style
//   auto roles = style.As<IGPAddressLocatorStyle>();
//   roles->GetReferenceDataTableName(0, name.Out());
//   roles->SetMappedTable(name.c_str(), table);
//
// Roles of tables and their fields are counted from 0; an index out of range gives E_UNEXPECTED.
// Fields are handed out as copies; what is not set gives E_FAIL.
#ifndef INTERFACES_CLASSIC_INTEGRATION_ADDRESS_LOCATOR_STYLE_VALUE_H_
#define INTERFACES_CLASSIC_INTEGRATION_ADDRESS_LOCATOR_STYLE_VALUE_H_

#include "platform/com/com.h"

namespace Vrel {

struct IArray;
struct IFields;

inline constexpr GUID kLocatorStyleValueClass = Uuid("C0B10685-71F8-4CD2-B33A-8C9190B8E807");
struct IGPAddressLocatorStyle : IUnknown {
  static constexpr GUID kIid = Uuid("2F0B6C8E-51D7-4A39-9E64-B8D03C7A15F1");
  virtual HRESULT GetStyleName(BSTR* out) = 0;
  virtual HRESULT SetStyleName(const char16_t* name) = 0;
  virtual HRESULT GetStandardizeFields(IFields** out) = 0;
  virtual HRESULT SetStandardizeFields(IFields* fields) = 0;
  virtual HRESULT GetAddressFields(IFields** out) = 0;
  virtual HRESULT SetAddressFields(IFields* fields) = 0;
  // The column names under which tables usually carry an input field; empty when it is unknown.
  virtual HRESULT GetDefaultInputFieldName(const char16_t* field, VARIANT* out) = 0;
  virtual HRESULT SetDefaultInputFieldName(const char16_t* field, const VARIANT& names) = 0;
  virtual HRESULT GetMatchFields(IFields** out) = 0;
  virtual HRESULT SetMatchFields(IFields* fields) = 0;

  virtual HRESULT GetReferenceDataTableCount(int32_t* out) = 0;
  virtual HRESULT SetReferenceDataTableCount(int32_t count) = 0;  // of new, empty roles
  virtual HRESULT GetReferenceDataTableName(int32_t table, BSTR* out) = 0;
  virtual HRESULT SetReferenceDataTableName(int32_t table, const char16_t* name) = 0;
  // What a host's file dialog shows for the role: new filters, and their IClassIdentifier.
  virtual HRESULT CreateReferenceDataFilters(int32_t table, IArray** out) = 0;
  virtual HRESULT GetReferenceDataFilters(int32_t table, IArray** out) = 0;
  virtual HRESULT SetReferenceDataFilters(int32_t table, IArray* filters) = 0;
  virtual HRESULT GetReferenceDataFields(int32_t table, IFields** out) = 0;
  virtual HRESULT SetReferenceDataFields(int32_t table, IFields* fields) = 0;  // drops the names
  // The column names under which tables usually carry the field.
  virtual HRESULT GetDefaultFieldName(int32_t table, int32_t field, VARIANT* out) = 0;
  virtual HRESULT SetDefaultFieldName(int32_t table, int32_t field, const VARIANT& names) = 0;
  // The data element that the user chose for a role, by its name in any letter case; null for none.
  virtual HRESULT GetMappedTable(const char16_t* role, IUnknown** out) = 0;
  virtual HRESULT SetMappedTable(const char16_t* role, IUnknown* table) = 0;

  // A table of place names.
  virtual HRESULT GetSupportsPNAT(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetSupportsPNAT(VARIANT_BOOL supports) = 0;
  virtual HRESULT GetDefaultAliasFieldNames(VARIANT* out) = 0;
  virtual HRESULT SetDefaultAliasFieldNames(const VARIANT& names) = 0;
  virtual HRESULT GetAliasTable(IUnknown** out) = 0;
  virtual HRESULT SetAliasTable(IUnknown* table) = 0;
};

struct IGPAddressLocatorStyleImpl : IUnknown {
  static constexpr GUID kIid = Uuid("2F0B6C8F-51D7-4A39-9E64-B8D03C7A15F1");
  virtual HRESULT GetRequired(int32_t table, VARIANT_BOOL* out) = 0;
  virtual HRESULT SetRequired(int32_t table, VARIANT_BOOL required) = 0;
};
// The mark of its data type.
struct IGPAddressLocatorStyleType : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C19-7D54-4B0E-9E57-0C5A1D6B8E21");
};

}  // namespace Vrel

#endif  // INTERFACES_CLASSIC_INTEGRATION_ADDRESS_LOCATOR_STYLE_VALUE_H_
