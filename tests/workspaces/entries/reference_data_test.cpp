#include "workspaces/entries/reference_data.h"

#include <gtest/gtest.h>

#include "interfaces/locators/locator_build_options.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_table.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

// A locator, its one reference table, the table's name, and the database that this leads to, in one
// object.
class Everything final
    : public ComObject<IVrelLocatorBuildOptionsEdit, IReferenceDataTables, IEnumReferenceDataTable,
                       IReferenceDataTable, IDatasetName, IWorkspaceName, IName, IWorkspace,
                       IBuildTextSource, IBuildText> {
 public:
  HRESULT GetStoreStandardizedRefData(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT GetEmbedGeocodingRules(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT GetGeodatabaseVersion(BSTR* out) override { return HandOut(version, out); }
  HRESULT SetStoreStandardizedRefData(VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT SetEmbedGeocodingRules(VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT SetGeodatabaseVersion(const char16_t* text) override {
    version = text;
    return S_OK;
  }

  HRESULT GetTables(IEnumReferenceDataTable** out) override { return Self(out); }
  HRESULT AreTablesComplete(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT Count(int32_t*) override { return E_NOTIMPL; }
  HRESULT Next(IReferenceDataTable** out) override { return Self(out); }
  HRESULT Reset() override { return S_OK; }
  HRESULT DisplayName(BSTR*) override { return E_NOTIMPL; }
  HRESULT Fields(IEnumReferenceDataField**) override { return E_NOTIMPL; }
  HRESULT Indexes(IEnumReferenceDataIndex**) override { return E_NOTIMPL; }
  HRESULT Dataset(IUnknown** out) override {
    *out = Identity();
    AddRef();
    return S_OK;
  }
  HRESULT Filters(IArray**) override { return E_NOTIMPL; }

  HRESULT GetName(BSTR*) override { return E_NOTIMPL; }
  HRESULT PutName(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetWorkspaceName(IWorkspaceName** out) override { return Self(out); }
  HRESULT PutWorkspaceName(IWorkspaceName*) override { return E_NOTIMPL; }
  HRESULT GetPath(BSTR*) override { return E_NOTIMPL; }
  HRESULT PutPath(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetFactoryProgId(BSTR*) override { return E_NOTIMPL; }
  HRESULT PutFactory(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetFactoryClass(IClassIdentifier**) override { return E_NOTIMPL; }
  HRESULT PutConnectionProperties(IPropertySet*) override { return E_NOTIMPL; }
  HRESULT GetConnectionProperties(IPropertySet**) override { return E_NOTIMPL; }
  HRESULT GetType(int32_t*) override { return E_NOTIMPL; }
  HRESULT PutNameString(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetNameString(BSTR*) override { return E_NOTIMPL; }
  HRESULT Open(IUnknown** out) override { return Dataset(out); }
  HRESULT GetPathName(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetBuildObject(IBuildText** out) override { return Self(out); }
  HRESULT GetText(BSTR* out) override { return HandOut(u"database's", out); }

  String version;

 private:
  template <class I>
  HRESULT Self(I** out) {
    return ComPtr<I>(this).CopyTo(out);
  }
};

TEST(ReferenceData, GivesItsTextToALocatorWithoutOne) {
  for (const auto& [own, expected] : {std::pair{u"", u"database's"}, {u"own", u"own"}}) {
    const auto locator = MakeObject<Everything>();
    locator->version = own;
    SetBuildText(locator->Identity());
    EXPECT_EQ(expected, locator->version);
  }
}

}  // namespace

}  // namespace Vrel
