// How a host's catalog reaches the library: the library implements these interfaces.
#ifndef PLATFORM_GEOPROCESSING_CATALOG_H_
#define PLATFORM_GEOPROCESSING_CATALOG_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IDataElement;  // platform/geoprocessing/values.h
struct IName;         // platform/data/names.h

// Reads paths as the catalog shows them: "/data/locators/Streets.loc".
struct IParseNameString : IUnknown {
  static constexpr GUID kIid = Uuid("DB1ECCBF-C6C6-11D2-9F24-00C04F6BC69E");
  virtual HRESULT CanParse(const char16_t* path, VARIANT_BOOL* out) = 0;  // opens nothing
  virtual HRESULT Parse(const char16_t* path, IName** out) = 0;  // S_FALSE and null when it cannot
};

// The host's wish how much a data element is to tell.
struct IBrowseOptions : IUnknown {
  static constexpr GUID kIid = Uuid("B8FBD24B-808C-4E18-9717-8BCEA9F2F934");
  virtual HRESULT GetFullProperties(VARIANT_BOOL* out) = 0;  // false: the name only
};
struct IWorkspaceDataElements : IUnknown {
  static constexpr GUID kIid = Uuid("94DDE7CE-AA25-4682-8290-F7DDFFEE5D98");
  virtual HRESULT Reserved() = 0;  // E_NOTIMPL
  // No options count as "the name only".
  virtual HRESULT MakeDataElement(IUnknown* object, IBrowseOptions* options,
                                  IDataElement** out) = 0;
};

// Objects saved in a host's documents, which may be of an older version.
struct IDocumentVersionSupport : IUnknown {
  static constexpr GUID kIid = Uuid("C9E7A782-3DDC-411F-8A66-908C579F123D");
  virtual HRESULT IsSupported(int32_t version, VARIANT_BOOL* out) = 0;
  // What to save instead; null with S_OK when the object has no form in that version.
  virtual HRESULT ConvertTo(int32_t version, IUnknown** out) = 0;
};

// Dragging from the catalog. The host's helper for it is not there: E_NOINTERFACE.
struct IMiscDNDObjectName : IUnknown {
  static constexpr GUID kIid = Uuid("E931E4C3-368A-4C44-AC8F-196465267C6D");
  virtual HRESULT Drag() = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_GEOPROCESSING_CATALOG_H_
