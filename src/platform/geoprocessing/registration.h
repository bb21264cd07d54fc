// The host's report while it enters the locators of a database into its catalog.
#ifndef PLATFORM_GEOPROCESSING_REGISTRATION_H_
#define PLATFORM_GEOPROCESSING_REGISTRATION_H_

#include "platform/com/com.h"

namespace Vrel {

struct IDataset;      // platform/data/names.h
struct IPropertySet;  // platform/data/property_set.h

struct ICatalogItem : IUnknown {
  static constexpr GUID kIid = Uuid("CB8458CC-DF0D-4B93-92A9-A475978C6E11");
  virtual HRESULT PutMetadata(IPropertySet* metadata) = 0;
};

inline constexpr GUID kLocatorItemType = Uuid("CD06BC3B-789D-4C51-AAFA-A467912B8965");
struct ICatalogContainer : IUnknown {
  static constexpr GUID kIid = Uuid("7A4690C5-7113-4F5B-A39A-7D711E707942");
  // 0x80042602: make a new item with CreateItem and add that one.
  virtual HRESULT AddItem(ICatalogItem* item) = 0;
  virtual HRESULT AddNewItem(ICatalogItem* item) = 0;
  virtual HRESULT CreateItem(const GUID& type, const char16_t* name, ICatalogItem** out) = 0;
};

// Texts are for the user.
struct IRegistrationReport : IUnknown {
  static constexpr GUID kIid = Uuid("85433E36-C594-49B8-9A95-1188D508B543");
  virtual HRESULT GetContainer(ICatalogContainer** out) = 0;
  virtual HRESULT MakeItem(IDataset* table, ICatalogItem** out) = 0;
  virtual HRESULT PutTitle(const char16_t* text) = 0;
  virtual HRESULT PutMessage(const char16_t* text) = 0;
  // The answers of these two end the registration.
  virtual HRESULT ReportFatal(HRESULT status, const char16_t* text) = 0;
  virtual HRESULT ReportFailure(HRESULT status, const char16_t* text, const char16_t* name) = 0;
  virtual HRESULT ReportSkipped(HRESULT status, const char16_t* text, const char16_t* name) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_GEOPROCESSING_REGISTRATION_H_
