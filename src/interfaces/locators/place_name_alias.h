// The table of place names that stand for addresses: "City Hall" for "Marktplatz 1".
#ifndef INTERFACES_LOCATORS_PLACE_NAME_ALIAS_H_
#define INTERFACES_LOCATORS_PLACE_NAME_ALIAS_H_

#include "platform/com/com.h"

namespace Vrel {

struct ITableName;

struct IPlaceNameAlias : IUnknown {
  static constexpr GUID kIid = Uuid("E5AAA254-3EBD-49A7-AA9F-62AE8C762F9C");
  virtual HRESULT GetAliasTable(ITableName** out) = 0;
  virtual HRESULT SetAliasTable(ITableName* table) = 0;  // null removes it
  virtual HRESULT GetAliasColumn(BSTR* out) = 0;         // holds the place names
  virtual HRESULT SetAliasColumn(const char16_t* column) = 0;
  // Hold the addresses: read joined by ", ", written split at ",".
  virtual HRESULT GetAddressColumns(BSTR* out) = 0;
  virtual HRESULT SetAddressColumns(const char16_t* columns) = 0;
  // The input fields in which a place name is expected.
  virtual HRESULT GetDefaultFieldNames(VARIANT* out) = 0;
  virtual HRESULT SetDefaultFieldNames(const VARIANT& names) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_PLACE_NAME_ALIAS_H_
