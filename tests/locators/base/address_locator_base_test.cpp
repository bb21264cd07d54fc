#include "locators/base/address_locator_base.h"

#include <gmock/gmock.h>

#include "locator_lib.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/workspaces/test_locators.h"
#include "module/workspaces/workspace_description.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// Notes what it is asked, and how it is to match.
class Library final : public TestLocatorLibWith<IRulLocatorLibrary> {
 public:
  static inline std::string calls;
  static inline HRESULT result = S_OK;

  HRESULT SetConnection(IWorkspace* workspace) override {
    calls += workspace ? "SetConnection " : "null ";
    return result;
  }
  HRESULT MatchAddress(ILocator* locator, const VARIANT& values, IArray** out) override {
    calls += "MatchAddress " + ToUtf8(VariantToText(values)) + " " + ModeOf(locator);
    auto found = NewArray();
    found->Add(NewPropertySet().Get());
    found.CopyTo(out);
    return result;
  }
  HRESULT GetAddressInputs(ILocator* locator, IFields**) override {
    calls += "GetAddressInputs " + ModeOf(locator);
    return result;
  }
  HRESULT DefineLocator(IPropertySet* properties, VARIANT_BOOL refresh, const char16_t*,
                        ITrackCancel*) override {
    calls += "DefineLocator " + Value(properties, u"ConfigKeyword") + (refresh ? " again" : "");
    return result;
  }
  HRESULT CopyLocator(IPropertySet*, IPropertySet* target, ITrackCancel*) override {
    calls += "CopyLocator " + Value(target, u"ConfigKeyword");
    return result;
  }

  static std::string Value(IPropertySet* set, const char16_t* name) {
    String text;
    GetPropertyAsString(set, name, &text, u"-");
    return ToUtf8(text);
  }

 private:
  static std::string ModeOf(ILocator* locator) {
    ComPtr<IPropertySet> set;
    QueryFor<ILocatorImpl>(locator)->GetProperties(set.Out());
    return Value(set.Get(), u"Mode") + "/" + Value(set.Get(), u"CandidateMode") + "/" +
           Value(set.Get(), u"InputAddressType");
  }
};

class Locator final : public AddressLocatorBase {
 public:
  HRESULT Clone(IUnknown**) override { return E_NOTIMPL; }
  HRESULT GetAddressFields(IFields** out) override { return CreateAddressFields(out); }
  HRESULT GetPlaceNameAliasWorkspaceName(IWorkspaceName** out) override {
    return alias_workspace.CopyTo(out);
  }
  ComPtr<IWorkspaceName> alias_workspace;
};

class AddressLocatorBaseTest : public testing::Test {
 protected:
  static constexpr char16_t kLocal[] = u"{B5D3AB87-EED1-11D3-9F76-00C04F8ED1C4}";
  static constexpr char16_t kDatabase[] = u"{04FCADCF-ED3B-11D2-9F48-00C04F8ED1C4}";

  AddressLocatorBaseTest() {
    Library::calls.clear();
    Library::result = S_OK;
  }
  HRESULT Configure(std::initializer_list<std::pair<const char16_t*, Variant>> values) {
    ComPtr<IPropertySet> set = NewPropertySet();
    for (const auto& [name, value] : values) set->SetProperty(name, value);
    return locator_->SetProperties(set.Get());
  }
  template <class I>
  bool Answers() {
    return static_cast<bool>(QueryFor<I>(locator_->Identity()));
  }
  std::string Property(const char16_t* name) {
    ComPtr<IPropertySet> set;
    locator_->GetProperties(set.Out());
    return Library::Value(set.Get(), name);
  }

  ClassForTest<Library, kLocalLocatorLibClass> local_library_;
  ClassForTest<Library, kRulLocatorLibClass> database_library_;
  ComPtr<Locator> locator_ = MakeObject<Locator>();
};

TEST_F(AddressLocatorBaseTest, HasAReferenceFileOrTables) {
  EXPECT_TRUE(Failed(Configure({})));
  EXPECT_EQ(Configure({{u"CLSID", u"{B5D3AB87-0000-0000-0000-00C04F8ED1C4}"}}), E_UNEXPECTED);
  ASSERT_EQ(Configure({{u"CLSID", kLocal}, {u"RD.Table", Variant()}}), S_OK);
  EXPECT_TRUE(Answers<IReferenceDataTables>());
  EXPECT_FALSE(Answers<IReferenceDataFile>() || Answers<IRulLocator>());
  VARIANT_BOOL complete = VARIANT_FALSE;
  EXPECT_EQ(locator_->AreTablesComplete(&complete), S_OK);
  BString text;
  EXPECT_EQ(locator_->GetReferenceDataFile(text.Out()), E_UNEXPECTED);

  ASSERT_EQ(Configure({{u"CLSID", kLocal},
                       {u"Ref.File", u"..\\Ref\\a.ref"},
                       {u"DefaultPath", u"/data/loc/"},
                       {u"UseRelativePaths", u"True"}}),
            S_OK);
  EXPECT_TRUE(Answers<IReferenceDataFile2>());
  EXPECT_FALSE(Answers<IReferenceDataTables>());
  EXPECT_EQ(locator_->GetReferenceDataFile(text.Out()), S_OK);
  EXPECT_EQ(text, u"/data/Ref/a.ref");
  EXPECT_EQ(locator_->SetReferenceDataFile(u"/data/loc/b.ref"), S_OK);
  EXPECT_EQ(Property(u"Ref.File"), "b.ref");
  EXPECT_EQ(locator_->SetUseRelativePaths(VARIANT_FALSE), S_OK);  // converts it
  EXPECT_EQ(Property(u"Ref.File"), "/data/loc/b.ref");
}

TEST_F(AddressLocatorBaseTest, ConnectsToItsDatabase) {
  // Without a workspace there is no library, and calls say so.
  ASSERT_EQ(Configure({{u"CLSID", kDatabase}}), S_OK);
  ComPtr<IPropertySet> answer;
  EXPECT_EQ(locator_->StandardizeAddress(u"1 Main St", answer.Out()), E_UNEXPECTED);
  EXPECT_EQ(locator_->OnDelete(0), E_UNEXPECTED);
  ComPtr<IWorkspace> workspace;
  EXPECT_EQ(locator_->GetDatabaseWorkspace(workspace.Out()), E_UNEXPECTED);

  TempFolder folder;
  const String file = folder / u"a.gpkg";
  ASSERT_EQ(CreateWorkspaceFile(file.c_str()), S_OK);
  String description;
  ASSERT_EQ(FormatConnectionDescription(u"vrelPlenvor.RulWorkspaceFactory.1", u"DATABASE=" + file,
                                        &description),
            S_OK);
  ASSERT_EQ(Configure({{u"CLSID", kDatabase},
                       {u"LocatorWorkspaceString", description},
                       {u"RD.Table", Variant()}}),
            S_OK);
  EXPECT_EQ(Library::calls, "SetConnection ");
  EXPECT_TRUE(Answers<IRulLocator>() && Answers<IReferenceDataTables>());
  EXPECT_EQ(locator_->GetDatabaseWorkspace(workspace.Out()), S_OK);
  EXPECT_EQ(locator_->SetOwnerName(u"me"), S_OK);
  BString owner;
  EXPECT_EQ(locator_->GetOwnerName(owner.Out()), S_OK);
  EXPECT_EQ(owner, u"me");

  ComPtr<IWorkspace> plain;
  CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass)
      ->OpenFromPath(file.c_str(), 0, plain.Out());
  EXPECT_EQ(locator_->SetDatabaseWorkspace(plain.Get()), E_INVALIDARG);
  EXPECT_EQ(locator_->SetDatabaseWorkspace(workspace.Get()), S_OK);
}

TEST_F(AddressLocatorBaseTest, TellsTheLibraryHowToMatch) {
  ASSERT_EQ(Configure({{u"CLSID", kLocal}, {u"Ref.File", u"a"}}), S_OK);
  for (HRESULT result : {S_OK, E_ACCESSDENIED}) {
    Library::result = result;
    ComPtr<IPropertySet> answer;
    Library::calls.clear();
    EXPECT_EQ(locator_->StandardizeAddress(u"1 Main St", answer.Out()), result);
    EXPECT_EQ(static_cast<bool>(answer), result == S_OK);
    EXPECT_EQ(Library::calls, "MatchAddress 1 Main St 1/False/1");
    Library::calls.clear();
    ComPtr<IFields> fields;
    EXPECT_EQ(locator_->GetStandardizationFields(fields.Out()), result);
    EXPECT_EQ(Library::calls, "GetAddressInputs 2/-/1");
    for (const char16_t* name : {u"Mode", u"CandidateMode", u"InputAddressType"}) {
      EXPECT_EQ(Property(name), "-");
    }
  }
  Library::result = S_OK;
  Library::calls.clear();
  EXPECT_EQ(locator_->OnCreate(ILocatorEvents::kRebuild, 0, u"FAST", nullptr), S_OK);
  EXPECT_EQ(Library::calls, "DefineLocator FAST again");
  EXPECT_EQ(Property(u"ConfigKeyword"), "-");

  Library::calls.clear();
  ComPtr<IPropertySet> target = NewPropertySet();
  EXPECT_EQ(locator_->OnCopy(nullptr, u"b", target.Get(), u"FAST", nullptr), S_OK);
  EXPECT_EQ(Library::calls, "");  // nothing to copy
  Configure({{u"CLSID", kLocal}, {u"Ref.File", u"a"}, {u"RD.LocatorIndex", u"a"}});
  EXPECT_EQ(locator_->OnCopy(nullptr, u"b", target.Get(), u"FAST", nullptr), S_OK);
  EXPECT_EQ(Library::calls, "CopyLocator FAST");
}

TEST_F(AddressLocatorBaseTest, HasATableOfPlaceNames) {
  ASSERT_EQ(Configure({{u"CLSID", kLocal}, {u"Ref.File", u"a"}}), S_OK);
  BString text;
  EXPECT_EQ(locator_->SetAliasColumn(u"NAME"), S_OK);
  EXPECT_EQ(locator_->GetAliasColumn(text.Out()), S_OK);
  EXPECT_EQ(text, u"NAME");
  EXPECT_EQ(locator_->SetAliasColumn(u""), S_OK);
  EXPECT_EQ(locator_->GetAliasColumn(text.Out()), S_OK);
  EXPECT_TRUE(text.IsNull());
  for (const char16_t* columns : {u"Street, City", u"Street"}) {
    EXPECT_EQ(locator_->SetAddressColumns(columns), S_OK);
    EXPECT_EQ(locator_->GetAddressColumns(text.Out()), S_OK);
    EXPECT_EQ(text, columns);
  }
  EXPECT_EQ(Property(u"PlacenameAlias.AddressColumns"), "Street");
  EXPECT_EQ(locator_->SetAddressColumns(nullptr), S_OK);
  EXPECT_EQ(locator_->GetAddressColumns(text.Out()), S_OK);
  EXPECT_TRUE(text.IsNull());

  ComPtr<ITableName> table;
  EXPECT_EQ(locator_->GetAliasTable(table.Out()), S_OK);
  EXPECT_FALSE(table);
  auto landmarks = CreateObject<ITableName>(kTableNameClass);
  landmarks->PutName(u"Landmarks");
  EXPECT_EQ(locator_->SetAliasTable(landmarks.Get()), E_FAIL);  // it lies nowhere
  locator_->alias_workspace = NewWorkspaceName(kFolderWorkspaceFactoryClass, u"/data/ref");
  landmarks->PutWorkspaceName(locator_->alias_workspace.Get());
  ASSERT_EQ(locator_->SetAliasTable(landmarks.Get()), S_OK);
  EXPECT_THAT(Property(u"PlacenameAlias.WorkspaceString"), testing::HasSubstr("Path = /data/ref"));
  ASSERT_EQ(locator_->GetAliasTable(table.Out()), S_OK);
  table->GetName(text.Out());
  EXPECT_EQ(text, u"Landmarks");
  EXPECT_EQ(locator_->SetAliasTable(nullptr), S_OK);
  EXPECT_EQ(Property(u"PlacenameAlias.WorkspaceString"), "-");
}

}  // namespace

}  // namespace Vrel
