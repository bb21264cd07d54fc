// The geocoding services of a user's portal. A host supplies the objects; without one, nothing of a
// portal is found.
#ifndef PLATFORM_GEOPROCESSING_PORTAL_H_
#define PLATFORM_GEOPROCESSING_PORTAL_H_

#include "platform/com/com.h"

namespace Vrel {

struct IArray;             // platform/data/arrays.h
struct IServerConnection;  // platform/data/server_connection.h

// Asked of an object of kConnectionFilesClass, which the layer's own class does not answer.
struct IConnectionList : IUnknown {
  static constexpr GUID kIid = Uuid("02D56C6D-9134-42C7-B6B0-6804A125B7A9");
  virtual HRESULT GetConnections(IArray** out) = 0;  // each an IName, which opens an IPortalContent
};

struct IPortalGroupItem : IUnknown {
  static constexpr GUID kIid = Uuid("34C42E11-8B87-4BF8-B66D-25A738784AD5");
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT GetType(BSTR* out) = 0;
  virtual HRESULT GetAddress(BSTR* out) = 0;  // ".../services/World/GeocodeServer"
};
struct IEnumPortalGroupItem : IUnknown {
  static constexpr GUID kIid = Uuid("ADCD69A0-20B5-4674-BDF1-7F02CA48F337");
  virtual HRESULT Next(IPortalGroupItem** out) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

struct IPortalGroup : IUnknown {
  static constexpr GUID kIid = Uuid("71432A2C-EF0C-4662-AE54-6F9EDA2D6A43");
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT GetConnection(IServerConnection** out) = 0;
  virtual HRESULT GetItems(IEnumPortalGroupItem** out) = 0;
};
struct IEnumPortalGroup : IUnknown {
  static constexpr GUID kIid = Uuid("DECDC6A2-5120-4393-AF9B-9C307F297FAE");
  virtual HRESULT Next(IPortalGroup** out) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

struct IPortalContent : IUnknown {
  static constexpr GUID kIid = Uuid("7F9E05D4-265E-449A-838C-74A591BE6285");
  virtual HRESULT IsExcluded(VARIANT_BOOL* out) = 0;  // the connection is to be skipped
  virtual HRESULT GetGroups(IEnumPortalGroup** out) = 0;
};

// A service that the user picked in the host's catalog.
struct IPortalItem : IUnknown {
  static constexpr GUID kIid = Uuid("436BD37C-FE61-4A2E-9D74-1AE6FC8D654D");
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT GetConnection(IServerConnection** out) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_GEOPROCESSING_PORTAL_H_
