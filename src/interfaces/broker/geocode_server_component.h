// Smaller interfaces of the broker: its logger, its countries, the names of its input fields.
#ifndef INTERFACES_BROKER_GEOCODE_SERVER_COMPONENT_H_
#define INTERFACES_BROKER_GEOCODE_SERVER_COMPONENT_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ILocatorLogger;
struct IStringList;

struct IGeocodeServerComponent : IUnknown {
  static constexpr GUID kIid = Uuid("3CE8BE52-5AD9-4CDA-980C-F5963E705799");
  virtual HRESULT SetLocatorLogger(ILocatorLogger* logger) = 0;  // null gives E_INVALIDARG
};

struct ICountrySupportInfo : IUnknown {
  static constexpr GUID kIid = Uuid("26051FF0-FEC4-4B67-9379-58B92BC5A9E4");
  virtual HRESULT GetSupportedCountries(IStringList** out) = 0;  // a new list of codes
};

// The captions of one input field by language.
struct IEnumLocalizedFieldNames : IUnknown {
  static constexpr GUID kIid = Uuid("B1B635B7-FA54-4C52-A203-948AA5A56B44");
  virtual HRESULT GetCount(int32_t* languages) = 0;
  virtual HRESULT Next(BSTR* language, BSTR* caption) = 0;  // S_FALSE at the end
  virtual HRESULT Reset() = 0;
};

// The names under which a table's column is taken for the input field, by language.
struct IEnumRecognizedFieldNames : IUnknown {
  static constexpr GUID kIid = Uuid("E3447D87-879F-4F24-A814-27143CF1B338");
  virtual HRESULT GetCount(int32_t* languages) = 0;
  virtual HRESULT Next(BSTR* language,
                       VARIANT* names) = 0;  // an array of texts; S_FALSE at the end
  virtual HRESULT Reset() = 0;
};

struct ILocalizedFieldsInfo : IUnknown {
  static constexpr GUID kIid = Uuid("06C80774-D214-4C11-8104-09E1F2CD3A58");
  virtual HRESULT GetLocalizedFieldNames(const char16_t* field, IEnumLocalizedFieldNames** out) = 0;
  virtual HRESULT GetRecognizedFieldNames(const char16_t* field,
                                          IEnumRecognizedFieldNames** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_BROKER_GEOCODE_SERVER_COMPONENT_H_
