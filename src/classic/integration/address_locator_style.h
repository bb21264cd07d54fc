// The style from which classic locators are made: all properties that such a locator has, and
// tables of reference data that a host may choose.
//
//   ComPtr<ILocatorStyle> style;
//   defaults->GetLocatorStyle(u"Streets (classic)", style.Out());
//   ComPtr<IEnumReferenceDataTable> tables;
//   ComPtr<IReferenceDataTable> table;
//   style.As<IReferenceDataTables>()->GetTables(tables.Out());
//   tables->Next(table.Out());
//   table.As<IReferenceDataTableEdit>()->SetDataset(streets.Get());
//   folder->AddLocator(u"Town", style.As<ILocator>().Get(), nullptr, nullptr, locator.Out());
//
// It takes addresses apart without reference data, and matches none.
#ifndef CLASSIC_INTEGRATION_ADDRESS_LOCATOR_STYLE_H_
#define CLASSIC_INTEGRATION_ADDRESS_LOCATOR_STYLE_H_

#include "interfaces/locators/create_loc_style.h"
#include "locators/base/address_locator_base.h"

namespace Vrel {

inline constexpr GUID kAddressLocatorStyleClass = Uuid("600A589B-DDC1-11D3-9F74-00C04F8ED1C4");

class AddressLocatorStyle final
    : public WithFaces<AddressLocatorBase, ILocatorStyle, IGeocodingOutputs> {
 public:
  explicit AddressLocatorStyle(IUnknown* outer = nullptr) : WithFaces(outer) { is_style_ = true; }

  HRESULT Clone(IUnknown** out) override;
  // From a classic locator or style. E_FAIL when it has no library.
  HRESULT Assign(IUnknown* source) override;
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;

  HRESULT GetAddressFields(IFields** out) override { return CreateAddressFields(out); }
  HRESULT GetOutputFields(IFields** out) override;
  HRESULT StandardizeTable(ITable* input, const char16_t* address_fields, const char16_t* filter,
                           IUnknown* output, const char16_t* output_fields,
                           IPropertySet* properties, ITrackCancel* tracker) override;
  HRESULT GetStandardizationFields(IFields** out) override;
  HRESULT StandardizeAddress(const char16_t* address, IPropertySet** out) override;

 protected:
  GUID ClassIdentifier() const override { return kAddressLocatorStyleClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.AddressLocatorStyle\"";
  }
  const char16_t* GetHelpFile() const override { return u"\"Zezazeraz.adi\""; }

 private:
  AddressLocatorStyle(const AddressLocatorStyle& other) : WithFaces(other) {}
  // Calls the library without index and rules, which a style has not.
  template <class Call>
  HRESULT AsStyle(Call call);
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_ADDRESS_LOCATOR_STYLE_H_
