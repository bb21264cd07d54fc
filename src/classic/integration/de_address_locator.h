// The data element of a locator, and its data type.
//
//   ComPtr<IDataElement> element;                                 // from IWorkspaceDataElements
//   HRESULT hr = manager->MakeDataElement(locator, options, element.Out());
//   element.As<IDEAddressLocator>()->GetAddressFields(fields.Out());
//
// Its stream:
//
//   version:16                   1 to 3; nothing at all in documents that know no locators
//   name, catalog path           as platform/geoprocessing/gp_value.h saves them
//   complete:16
//   address fields, match fields
//   count:32, default names      version 1 has no property set, but for each field its name, a
//                                count:32 and that many texts
//   address table
//   single-line field            since version 3
#ifndef CLASSIC_INTEGRATION_DE_ADDRESS_LOCATOR_H_
#define CLASSIC_INTEGRATION_DE_ADDRESS_LOCATOR_H_

#include "classic/integration/value_members.h"
#include "interfaces/classic/integration/address_locator_element.h"
#include "module/com/module.h"
#include "platform/geoprocessing/catalog.h"
#include "platform/geoprocessing/gp_data_type.h"
#include "platform/geoprocessing/gp_value.h"

namespace Vrel {

class DEAddressLocator
    : public DataElement<DEAddressLocator, IDEAddressLocator, IDocumentVersionSupport> {
 public:
  static constexpr GUID kClass = kAddressLocatorElementClass;

  HRESULT GetAddressFields(IFields** out) override;
  HRESULT SetAddressFields(IFields* fields) override;
  HRESULT GetDefaultInputFieldName(const char16_t* field, VARIANT* out) override;
  HRESULT SetDefaultInputFieldName(const char16_t* field, const VARIANT& names) override;
  HRESULT GetMatchFields(IFields** out) override;
  HRESULT SetMatchFields(IFields* fields) override;
  HRESULT GetAddressTable(IUnknown** out) override;
  HRESULT SetAddressTable(IUnknown* table) override;
  HRESULT GetLocatorFlag(VARIANT_BOOL* out) override;
  HRESULT SetLocatorFlag(VARIANT_BOOL complete) override;
  HRESULT GetSingleLineField(IField** out) override;
  HRESULT SetSingleLineField(IField* field) override;

  HRESULT IsSupported(int32_t, VARIANT_BOOL* out) override { return HandOut(true, out); }
  HRESULT ConvertTo(int32_t, IUnknown** out) override {  // it is saved as it is
    return ComPtr<IUnknown>().CopyTo(out);
  }

  void CopyFrom(const DEAddressLocator& other);
  // But for the address table, which is the user's choice.
  bool Equals(const DEAddressLocator& other) const;
  void SaveContent(IStream* stream) const;
  void LoadContent(IStream* stream);
  void WriteContent(XmlSerializer* document) const;
  void ReadContent(XmlSerializer* document);

 private:
  struct Members {
    bool is_complete = false;
    Owned<IFields> address_fields, match_fields;
    DefaultFieldNames default_names;
    Owned<IUnknown> address_table;
    Owned<IField> single_line_field;
  };
  template <class Form, class M>
  static void List(Form& form, M& members);

  Members members_;
  ModuleHold hold_;
};

inline constexpr GUID kAddressLocatorElementTypeClass =
    Uuid("8A88D12F-6515-4B30-BF46-E1092EF83FF1");
class DEAddressLocatorType : public GPDataType<IDataElementType, IDEAddressLocatorType> {
 public:
  DEAddressLocatorType();
  HRESULT GetFilters(IArray** out) override;
  HRESULT GetFilters2(IArray** out) override { return GetFilters(out); }
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_DE_ADDRESS_LOCATOR_H_
