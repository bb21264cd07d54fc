// A locator style as the value of a tool's parameter, and its data type.
//
// The text is where the style lies and its name: "Streets (classic)" in the default workspace,
// "/data/town.rul/Streets" in the database of a connection. Setting it reads all that the style
// says of itself; a style that is not there leaves everything empty.
//
// The value's stream:
//
//   version:16                     1 to 4; 3 for documents before version 4
//   base                           platform/geoprocessing/gp_value.h
//   name, path, was_read:16        the rest is there only when the style was read
//   standardize fields, address fields, match fields
//   count:32, roles of tables
//   one byte                       in version 1 only
//   default names                  since version 2, a property set
//   has_aliases:16                 since version 3; then the default names of the fields for place
//                                  names, and the table
//
//   role: name; required:16 (since version 4); count:32, filters (none in version 1); count:32,
//   fields, that many default names; mapped table
#ifndef CLASSIC_INTEGRATION_GP_ADDRESS_LOCATOR_STYLE_H_
#define CLASSIC_INTEGRATION_GP_ADDRESS_LOCATOR_STYLE_H_

#include "classic/integration/style_description.h"
#include "interfaces/classic/integration/address_locator_style_value.h"
#include "module/com/module.h"
#include "platform/geoprocessing/catalog.h"
#include "platform/geoprocessing/gp_data_type.h"
#include "platform/geoprocessing/gp_value.h"

namespace Vrel {

class GPAddressLocatorStyle : public GPValue<GPAddressLocatorStyle, IGPAddressLocatorStyle,
                                             IGPAddressLocatorStyleImpl, IDocumentVersionSupport> {
 public:
  static constexpr GUID kClass = kLocatorStyleValueClass;

  HRESULT IsEmpty(VARIANT_BOOL* out) override { return HandOut(members_.name.empty(), out); }
  HRESULT GetAsText(BSTR* out) override;
  HRESULT SetAsText(const char16_t* text, IGPMessages** messages) override;

  HRESULT GetStyleName(BSTR* out) override { return HandOut(members_.name, out); }
  HRESULT SetStyleName(const char16_t* name) override;
  HRESULT GetStandardizeFields(IFields** out) override;
  HRESULT SetStandardizeFields(IFields* fields) override;
  HRESULT GetAddressFields(IFields** out) override;
  HRESULT SetAddressFields(IFields* fields) override;
  HRESULT GetDefaultInputFieldName(const char16_t* field, VARIANT* out) override;
  HRESULT SetDefaultInputFieldName(const char16_t* field, const VARIANT& names) override;
  HRESULT GetMatchFields(IFields** out) override;
  HRESULT SetMatchFields(IFields* fields) override;

  HRESULT GetReferenceDataTableCount(int32_t* out) override;
  HRESULT SetReferenceDataTableCount(int32_t count) override;
  HRESULT GetReferenceDataTableName(int32_t table, BSTR* out) override;
  HRESULT SetReferenceDataTableName(int32_t table, const char16_t* name) override;
  HRESULT CreateReferenceDataFilters(int32_t table, IArray** out) override;
  HRESULT GetReferenceDataFilters(int32_t table, IArray** out) override;
  HRESULT SetReferenceDataFilters(int32_t table, IArray* filters) override;
  HRESULT GetReferenceDataFields(int32_t table, IFields** out) override;
  HRESULT SetReferenceDataFields(int32_t table, IFields* fields) override;
  HRESULT GetDefaultFieldName(int32_t table, int32_t field, VARIANT* out) override;
  HRESULT SetDefaultFieldName(int32_t table, int32_t field, const VARIANT& names) override;
  HRESULT GetRequired(int32_t table, VARIANT_BOOL* out) override;
  HRESULT SetRequired(int32_t table, VARIANT_BOOL required) override;
  HRESULT GetMappedTable(const char16_t* role, IUnknown** out) override;
  HRESULT SetMappedTable(const char16_t* role, IUnknown* table) override;

  HRESULT GetSupportsPNAT(VARIANT_BOOL* out) override;
  HRESULT SetSupportsPNAT(VARIANT_BOOL supports) override;
  HRESULT GetDefaultAliasFieldNames(VARIANT* out) override;
  HRESULT SetDefaultAliasFieldNames(const VARIANT& names) override;
  HRESULT GetAliasTable(IUnknown** out) override;
  HRESULT SetAliasTable(IUnknown* table) override;

  HRESULT IsSupported(int32_t, VARIANT_BOOL* out) override { return HandOut(true, out); }
  HRESULT ConvertTo(int32_t, IUnknown** out) override {  // it is saved as it is
    return ComPtr<IUnknown>().CopyTo(out);
  }

  void CopyFrom(const GPAddressLocatorStyle& other);
  // The same name in any letter case.
  bool Equals(const GPAddressLocatorStyle& other) const;
  void SaveContent(IStream* stream) const;
  void LoadContent(IStream* stream);
  void WriteContent(XmlSerializer* document) const;
  void ReadContent(XmlSerializer* document);

 private:
  struct Members : StyleDescription {
    String name, path;
    bool was_read = false;
  };
  template <class Form, class M>
  static void List(Form& form, M& members);

  // Reads the style that the name and path say. Failures are thrown.
  void ReadDescription();

  // One role, or the default names of one of its fields. E_UNEXPECTED is thrown when there is none.
  RDTable& TableAt(int32_t table);
  RDTable& TableOf(const char16_t* role);
  Variant& DefaultNameAt(int32_t table, int32_t field);

  Members members_;
  ModuleHold hold_;
};

inline constexpr GUID kLocatorStyleValueTypeClass = Uuid("D72424D6-2D82-4F90-A2CF-37D911AE628B");
class GPAddressLocatorStyleType : public GPDataType<IGPAddressLocatorStyleType> {
 public:
  GPAddressLocatorStyleType() : GPDataType(ModuleMessage(1023), kLocatorStyleValueClass) {}
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_GP_ADDRESS_LOCATOR_STYLE_H_
