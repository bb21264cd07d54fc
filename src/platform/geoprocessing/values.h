// Locators and styles as a host's tools see them: values that can be typed as text, saved and
// compared, their data types, and the factory from which a host gets the types.
#ifndef PLATFORM_GEOPROCESSING_VALUES_H_
#define PLATFORM_GEOPROCESSING_VALUES_H_

#include "platform/com/com.h"

namespace Vrel {

struct IArray;            // platform/data/arrays.h
struct IClassIdentifier;  // platform/data/arrays.h
class XmlSerializer;

// What SetAsText has to say; always empty.
inline constexpr GUID kGPMessagesClass = Uuid("FD0BB2D3-6C4E-43AF-B084-A806A6C8E66E");
struct IGPMessages : IUnknown {
  static constexpr GUID kIid = Uuid("93D8ACCB-3A6E-4FA2-B283-197EE5D0E334");
};

struct IGPValue : IUnknown {
  static constexpr GUID kIid = Uuid("3F95423D-743F-4D5F-BDCD-6FA47CB829DE");
  virtual HRESULT IsEmpty(VARIANT_BOOL* out) = 0;
  virtual HRESULT Empty() = 0;  // back to the state of a new value
  virtual HRESULT GetAsText(BSTR* out) = 0;
  virtual HRESULT SetAsText(const char16_t* text, IGPMessages** messages) = 0;  // may be null
};

// A value that stands for something in the catalog. Its text is the catalog path.
struct IDataElement : IUnknown {
  static constexpr GUID kIid = Uuid("E2C87DF0-33D9-4A47-9B67-FA54B2FD7966");
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT PutName(const char16_t* name) = 0;
};

struct IGPDataType : IUnknown {
  static constexpr GUID kIid = Uuid("172A93A9-AFC1-432D-8F04-54B7309BA432");
  virtual HRESULT GetDisplayName(BSTR* out) = 0;
  virtual HRESULT CreateValue(IGPValue** out) = 0;  // a new, empty one
};
// Data types of data elements: what a host's file dialog shows for them. Both lists hold one filter
// for locators; null with S_OK when its class is not there.
struct IDataElementType : IUnknown {
  static constexpr GUID kIid = Uuid("8BEC4133-E468-4401-874F-32EFA907D72A");
  virtual HRESULT GetFilters(IArray** out) = 0;
  virtual HRESULT GetFilters2(IArray** out) = 0;
};

// Takes part in XML documents. The serializer is used during the call only.
struct IXMLSerialize : IUnknown {
  static constexpr GUID kIid = Uuid("B2259392-4C62-4FD6-AA0D-017EADCFF2C2");
  virtual HRESULT Serialize(XmlSerializer* document) = 0;
  virtual HRESULT Deserialize(XmlSerializer* document) = 0;
};

// ---- The factory of data types -----------------------------------------------------------------

struct IGPDataTypeFactory;

// Describes a data type before it is made.
inline constexpr GUID kGPNameClass = Uuid("960CB02A-8CAF-442B-ACF7-6B6256FC19F9");
struct IGPName : IUnknown {
  static constexpr GUID kIid = Uuid("17A47938-E1ED-4D82-A1D1-D274465FCBC4");
  virtual HRESULT PutName(const char16_t* text) = 0;
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT PutDisplayName(const char16_t* text) = 0;
  virtual HRESULT GetDisplayName(BSTR* out) = 0;
  virtual HRESULT PutDescription(const char16_t* text) = 0;
  virtual HRESULT GetDescription(BSTR* out) = 0;
  virtual HRESULT PutCategory(const char16_t* text) = 0;
  virtual HRESULT GetCategory(BSTR* out) = 0;
  virtual HRESULT PutFactory(IGPDataTypeFactory* factory) = 0;
  virtual HRESULT GetFactory(IGPDataTypeFactory** out) = 0;
};
struct IEnumGPName : IUnknown {
  static constexpr GUID kIid = Uuid("FA6C3D1E-5521-4473-B4A1-37C9A13525ED");
  virtual HRESULT Next(IGPName** out) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// Names compare without letter case.
struct IGPDataTypeFactory : IUnknown {
  static constexpr GUID kIid = Uuid("1AFF0D88-E9B8-4571-8DF1-217DCAF48A50");
  virtual HRESULT get_CLSID(IClassIdentifier** out) = 0;
  virtual HRESULT GetDataType(const char16_t* name, IGPDataType** out) = 0;  // always the same one
  virtual HRESULT GetDataTypeName(const char16_t* name, IGPName** out) = 0;
  virtual HRESULT GetDataTypeNames(IEnumGPName** out) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_GEOPROCESSING_VALUES_H_
