/*
 * Runs ApplyReferenceDataDefinitions on a fake locator and checks what it leaves behind. One
 * object plays every part on the way from the locator through its table and the table's name to
 * the database, so each step there hands out the same object under another interface. The tests
 * set its public fields first, make the one call, and then read the properties or the version text
 * back. Methods that answer E_NOTIMPL are ones whose answer the expected results do not need.
 */
#include "workspaces/entries/reference_data.h"

#include <gtest/gtest.h>

#include "interfaces/locators/locator_build_options.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_table.h"
#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

// A locator, its one reference table, the table's name, and the database that this leads to, in one
// object.
class Everything final
    : public ComObject<ILocatorImpl, IVrelLocatorBuildOptionsEdit, IReferenceDataTables,
                       IEnumReferenceDataTable, IReferenceDataTable, IDatasetName, IWorkspaceName,
                       IName, IWorkspace, IDatabaseKind, IBuildTextSource, IBuildText> {
 public:
  HRESULT SetName(const char16_t*) override { return S_OK; }
  HRESULT SetCategory(const char16_t*) override { return S_OK; }
  // Callers get a copy, so what they change in it reaches the locator only through SetProperties.
  HRESULT GetProperties(IPropertySet** out) override {
    return CopyPropertySet(properties.Get(), out);
  }
  HRESULT SetProperties(IPropertySet* set) override {
    // Refuses before anything is stored, so a busy locator keeps the properties it had.
    if (is_busy) return E_ACCESSDENIED;
    properties = ComPtr<IPropertySet>(set);
    return S_OK;
  }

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
  // Gives the same table at each call and never S_FALSE, so a caller that reads until the end
  // would not stop.
  HRESULT Next(IReferenceDataTable** out) override { return Self(out); }
  HRESULT Reset() override { return S_OK; }
  HRESULT DisplayName(BSTR*) override { return E_NOTIMPL; }
  HRESULT Fields(IEnumReferenceDataField**) override { return E_NOTIMPL; }
  HRESULT Indexes(IEnumReferenceDataIndex**) override { return E_NOTIMPL; }
  // Identity gives the one IUnknown of the object; a plain conversion would be ambiguous among so
  // many interface bases. The caller owns the reference added here.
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
  // The name opens to the object itself, which is then asked for its workspace interfaces.
  HRESULT Open(IUnknown** out) override { return Dataset(out); }
  HRESULT GetPathName(BSTR*) override { return E_NOTIMPL; }
  // The test picks the number, and with it which prefixed definitions apply.
  HRESULT GetKind(int32_t* out) override {
    *out = kind;
    return S_OK;
  }
  HRESULT GetBuildObject(IBuildText** out) override { return Self(out); }
  // A fixed text that differs from any the tests give the locator, so its origin shows in the
  // result.
  HRESULT GetText(BSTR* out) override { return HandOut(u"database's", out); }

  ComPtr<IPropertySet> properties = NewPropertySet();
  int32_t kind = 0;
  bool is_busy = false;  // with a table
  String version;

 private:
  template <class I>
  HRESULT Self(I** out) {
    return ComPtr<I>(this).CopyTo(out);
  }
};

TEST(ReferenceData, ItsDatabaseDecidesWhichDefinitionsCount) {
  // Kind 3 takes the RdSQL table over the common one, kind 1 has only the common table but also
  // the RdOra hint, and kind 5 is left with the RdDef definitions alone.
  for (const auto& [kind, table, hint] :
       {std::tuple{1, u"common", u"ora"}, {3, u"sql", u"-"}, {5, u"common", u"-"}}) {
    const auto locator = MakeObject<Everything>();
    locator->kind = kind;
    for (const auto& [name, value] : {std::pair{u"RdSQL::Table", u"sql"},
                                      {u"RdDef::Table", u"common"},
                                      {u"RdOra::Hint", u"ora"}}) {
      // Every locator gets all three definitions, so only its kind can explain a different result.
      locator->properties->SetProperty(name, Variant(value));
    }
    ApplyReferenceDataDefinitions(locator->Identity());
    String found;
    GetPropertyAsString(locator->properties.Get(), u"Table", &found);
    EXPECT_EQ(table, found) << kind;
    // The last argument stands in for a missing property: kinds 3 and 5 must get no Hint at all,
    // not an empty one.
    GetPropertyAsString(locator->properties.Get(), u"Hint", &found, u"-");
    EXPECT_EQ(hint, found) << kind;
  }
}

TEST(ReferenceData, GivesItsTextToALocatorWithoutOne) {
  // An empty version is filled from the database, while "own" must stay as it is.
  for (const auto& [own, expected] : {std::pair{u"", u"database's"}, {u"own", u"own"}}) {
    const auto locator = MakeObject<Everything>();
    locator->version = own;
    // SetProperties now answers E_ACCESSDENIED, and the text must arrive in spite of that.
    locator->is_busy = true;  // it is saved or copied all the same
    ApplyReferenceDataDefinitions(locator->Identity());
    EXPECT_EQ(expected, locator->version);
  }
}

}  // namespace

}  // namespace Vrel
