// Where a geocoding server is.
//
//   ComPtr<IPropertySet> set;                                  // URL=…, CONNECTIONTYPE=2, USER=…
//   files->ReadFile(u"/data/city.srv", set.Out());             // kConnectionFilesClass
//   connection->PutProperties(set.Get());                      // kServerConnectionClass
//
// Keys: URL, MACHINE, CONNECTIONTYPE (1 local, 2 internet), USER, PASSWORD, HIDEUSERPROPERTY,
// CONNECTIONMODE, SERVERTYPE, UseSSOIdentityIfPortalOwned, TOKENPROVIDERTYPE, restUrl,
// TokenServiceUrl, HTTPTIMEOUT (seconds). A file from others may hold any of them: whoever connects asks the portal itself
// whether it owns all the addresses, before they get the user's identity.
#ifndef PLATFORM_DATA_SERVER_CONNECTION_H_
#define PLATFORM_DATA_SERVER_CONNECTION_H_

#include "platform/com/com.h"

namespace Vrel {

struct IPropertySet;  // platform/data/property_set.h

// The object is also IServerConnectionText, IName, IClone and IPersistStream.
inline constexpr GUID kServerConnectionClass = Uuid("CBA35C3F-EDEF-408F-8B51-510784C78EB9");
struct IServerConnection : IUnknown {
  static constexpr GUID kIid = Uuid("298CCE6A-4D86-40EE-8F4A-BEBC419B9A4D");
  // Keeps a copy, in which an ENCRYPTED_PASSWORD is PASSWORD again.
  virtual HRESULT PutProperties(IPropertySet* properties) = 0;
  // That copy itself: a later change counts at the next request.
  virtual HRESULT GetProperties(IPropertySet** out) = 0;
};
struct IServerConnectionText : IUnknown {
  static constexpr GUID kIid = Uuid("C65DC76B-B454-4B35-83EC-E9082B57A56F");
  virtual HRESULT GetConnectionText(BSTR* out) = 0;  // as WriteConnectionText of names.h
};

// Reads server connections from files and texts.
inline constexpr GUID kConnectionFilesClass = Uuid("7932A86E-F371-4C64-AB84-9E83DDA2581B");
struct IConnectionFiles : IUnknown {
  static constexpr GUID kIid = Uuid("0264CA94-B0EB-435F-9D3A-5FCC5DA0FBAE");
  // KEY=VALUE lines in UTF-8, first CONNECTIONTYPE. Any other file fails, which tells server files
  // from others.
  virtual HRESULT ReadFile(const char16_t* path, IPropertySet** out) = 0;
};
struct IConnectionTexts : IUnknown {
  static constexpr GUID kIid = Uuid("D88FAC5C-E42D-4718-9F85-01AA85B2540E");
  virtual HRESULT ReadText(const char16_t* text, IPropertySet** out) = 0;
};

// Asked of objects in older saved names; the layer's answer it nowhere.
struct IConnectionHolder : IUnknown {
  static constexpr GUID kIid = Uuid("657F65FD-9795-40B4-B1CE-E235EF08614C");
  virtual HRESULT GetConnection(IServerConnection** out) = 0;
};

// The locators of a server. The object, which the library makes, also answers its locator
// workspace.
inline constexpr GUID kServerLocatorsClass = Uuid("94050E8B-BB0E-4D4D-9711-FE0D735897DA");
struct IServerLocators : IUnknown {
  static constexpr GUID kIid = Uuid("18BC49A4-1DA7-4B44-9477-6EFC17B6EAA0");
  virtual HRESULT SetConnection(IServerConnection* connection) = 0;
};
// A workspace that answers it is remote.
struct IServerWorkspace : IUnknown {
  static constexpr GUID kIid = Uuid("B7D1D9A0-8DA7-45B8-B3ED-B07B8FFB5721");
  virtual HRESULT GetServer(IServerConnection** out) = 0;
};

// A locator on a server, made from what a broker keeps of it in its cache. The class is not
// registered here.
struct SRemoteAddressLocatorCache;
inline constexpr GUID kRemoteLocatorClass = Uuid("47A9F8CE-597B-11D5-9BE2-000000000000");
struct IRemoteLocatorInit : IUnknown {
  static constexpr GUID kIid = Uuid("85F458D0-D931-49EC-9CBF-85D512B24E3A");
  virtual HRESULT Init(SRemoteAddressLocatorCache* record, IPropertySet* connection) = 0;
  virtual HRESULT GetServerProperties(IPropertySet** out) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_SERVER_CONNECTION_H_
