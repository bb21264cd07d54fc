#include "classic/integration/gp_geocoding_data_type_factory.h"

#include "classic/integration/de_address_locator.h"
#include "classic/integration/gp_address_locator_style.h"
#include "module/core/basic_enumerator.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"

namespace Vrel {

namespace {

struct Row {
  const char16_t* name;
  GUID clsid;
  uint32_t display_name, description;  // messages
};
constexpr Row kRows[] = {
    {u"DEAddressLocator", kAddressLocatorElementTypeClass, 1020, 1021},
    {u"GPAddressLocatorStyle", kLocatorStyleValueTypeClass, 1023, 1024},
};
constexpr uint32_t kCategory = 1025;

const Row* FindRow(const char16_t* name) {
  for (const Row& row : kRows) {
    if (CompareNoCase(ViewOf(name), row.name) == 0) return &row;
  }
  return nullptr;
}

ComPtr<IGPName> MakeName(const Row& row, IGPDataTypeFactory* factory) {
  ComPtr<IGPName> name;
  Check(CreateInstance(kGPNameClass, name.Out()));
  Check(name->PutName(row.name));
  Check(name->PutDisplayName(ModuleMessage(row.display_name).c_str()));
  Check(name->PutDescription(ModuleMessage(row.description).c_str()));
  Check(name->PutCategory(ModuleMessage(kCategory).c_str()));
  Check(name->PutFactory(factory));
  return name;
}

}  // namespace

HRESULT GPGeocodingDataTypeFactory::get_CLSID(IClassIdentifier** out) {
  return GuardOut(out, [&] { return NewClassIdentifier(kDataTypeFactoryClass).CopyTo(out); });
}

HRESULT GPGeocodingDataTypeFactory::GetDataType(const char16_t* name, IGPDataType** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const Row* row = FindRow(name);
  if (!row) return E_FAIL;
  ComPtr<IGPDataType>& type = types_[row - kRows];
  if (!type) type = CreateObject<IGPDataType>(row->clsid);
  return type ? type.CopyTo(out) : E_FAIL;
}

HRESULT GPGeocodingDataTypeFactory::GetDataTypeName(const char16_t* name, IGPName** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const Row* row = FindRow(name);
  return row ? Guard([&] { return MakeName(*row, this).CopyTo(out); }) : E_FAIL;
}

HRESULT GPGeocodingDataTypeFactory::GetDataTypeNames(IEnumGPName** out) {
  return HandOutItems(kRows, out, [this](const Row& row) { return MakeName(row, this); });
}

}  // namespace Vrel
