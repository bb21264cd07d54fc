/*
 * Drives a locator workspace on an enterprise database through the interfaces for locators and the
 * one for tables. An add stores the locator and still returns kLocatorNotFound, so the tests judge
 * by what GetLocators lists afterwards and not by that result. The fixture opens the file as ann.
 * Further calls of Open on the same file stand for another user or another process, whose names
 * may or may not collide with hers.
 */
#include "workspaces/database/database_locator_workspace.h"

#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/tables.h"
#include "workspaces/database/database_test.h"

namespace Vrel {

namespace {

class EnterpriseTest : public DatabaseTest {
 protected:
  // Members are initialised in the order of their declaration, and locators is made from database,
  // so this one has to stay first.
  const ComPtr<IWorkspace> database = Open(kEnterpriseWorkspaceFactoryClass);
  const ComPtr<ILocatorWorkspace> locators = LocatorsOf(database);
};

TEST_F(EnterpriseTest, LocatorsAreStoredAndOpenedTogether) {
  // A single one by its name is refused, after it was stored.
  EXPECT_EQ(kLocatorNotFound, Add(locators.Get(), u"Main streets"));
  EXPECT_EQ(kNotHere, MessageOfThread());
  EXPECT_EQ("Main streets", Opened(locators, ILocatorWorkspace::kLocators));
  EXPECT_EQ("Main streets", Opened(locators, ILocatorWorkspace::kBoth, u"Address"));
  EXPECT_EQ("", Opened(locators, ILocatorWorkspace::kStyles));
  // The listing by List stays empty, although Opened has just found the locator.
  EXPECT_EQ("", List(locators.Get()));

  ComPtr<IEnumLocator> opened;
  ComPtr<ILocator> locator;
  locators->GetLocators(ILocatorWorkspace::kLocators, nullptr, opened.Out());
  ASSERT_EQ(S_OK, opened->Next(locator.Out()));
  IPropertySet* properties = static_cast<TestLocator*>(locator.Get())->properties.Get();
  // The blank becomes an underscore and the owner goes in front: Main streets is kept as
  // ann.Main_streets, and its index table adds _lox to that.
  EXPECT_EQ(u"ann.Main_streets", TextOf(properties, u"SafeLocatorName"));
  EXPECT_EQ(u"", TextOf(properties, u"DefaultPath"));

  const auto store = locators.As<ILocatorWorkspaceImpl>();
  ComPtr<IEnumBSTR> tables;
  BString table;
  ASSERT_EQ(S_OK, store->GetIndexTableNames(tables.Out()));
  ASSERT_EQ(S_OK, tables->Next(table.Out()));
  EXPECT_EQ(table, u"ann.Main_streets_lox");
  ComPtr<IPropertySet> metadata;
  EXPECT_EQ(S_OK, store->GetMetadata(u"Main streets", metadata.Out()));
  EXPECT_EQ(u"Main streets", TextOf(metadata.Get(), u"FromStyle"));
  // Reading, changing, writing and reading again shows that PutMetadata replaces what was stored
  // by the add.
  metadata->SetProperty(u"FromStyle", Variant(u"Other"));
  EXPECT_EQ(S_OK, store->PutMetadata(u"Main streets", metadata.Get()));
  EXPECT_EQ(S_OK, store->GetMetadata(u"Main streets", metadata.Out()));
  EXPECT_EQ(u"Other", TextOf(metadata.Get(), u"FromStyle"));
}

TEST_F(EnterpriseTest, NamesThatShareATableAreOneName) {
  Add(locators.Get(), u"Main streets");
  calls.clear();
  // Both names lead to the table main_streets_lox when letter case is ignored, so the second one
  // has to be refused before its build starts.
  EXPECT_EQ(kLocatorExists, Add(locators.Get(), u"main_Streets"));
  EXPECT_TRUE(calls.empty()) << "nothing may be built over the other one's table";
  EXPECT_EQ(kBadLocatorName, Add(locators.Get(), String(32, u'a').c_str()));
  // Deleting and renaming are refused with the same result as for a missing locator, although it
  // exists. The listing further down still shows it.
  EXPECT_EQ(kLocatorNotFound, locators->DeleteLocator(u"Main streets"));
  EXPECT_EQ(kLocatorNotFound, locators->RenameLocator(u"Main streets", u"Ways"));

  failing_call = "UpdateMetadata";
  EXPECT_EQ(E_ACCESSDENIED, Add(locators.Get(), u"Other"));
  EXPECT_EQ("Main streets", Opened(locators, ILocatorWorkspace::kBoth));
  // Another user has names of his own, and sees all.
  failing_call.clear();
  const auto others = LocatorsOf(Open(kEnterpriseWorkspaceFactoryClass, u"bob"));
  EXPECT_EQ(kLocatorNotFound, Add(others.Get(), u"Main streets"));
  // The name is there twice, once from each owner, since the listed names leave the owner out.
  EXPECT_EQ("Main streets Main streets", Opened(others, ILocatorWorkspace::kBoth));
}

TEST_F(EnterpriseTest, AFailedAddTakesBackOnlyItsOwn) {
  // A user's table has the name that the index would get.
  const auto tables = database.As<ITableStore>();
  const auto fields = NewFields();
  fields->AddField(NewField(u"Notes", kFieldText, 20).Get());
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, tables->CreateTable(u"ann.Other_lox", fields.Get(), nullptr, nullptr, nullptr,
                                      table.Out()));
  // Let go of here, so that the check below depends on the table in the database and not on this
  // reference.
  table.Reset();
  failing_call = "UpdateMetadata";
  // The failed add would have used ann.Other_lox for its index. Cleaning up by name alone would
  // drop the user's table, which must still open afterwards.
  EXPECT_EQ(E_ACCESSDENIED, Add(locators.Get(), u"Other"));
  EXPECT_EQ(S_OK, tables->OpenTable(u"ann.Other_lox", table.Out()));

  // Another process comes with the same name, whose table would be the same.
  failing_call.clear();
  // Starts as S_OK, so the check for kLocatorExists also fails if the callback is not run.
  HRESULT told = S_OK;
  // Runs in the middle of the outer add, through a database opened anew. The inner add must
  // already find the name taken, so the name has to be claimed before the index is built.
  TestLocator::during_build = [&] {
    told = Add(LocatorsOf(Open(kEnterpriseWorkspaceFactoryClass)).Get(), u"streets");
  };
  EXPECT_EQ(kLocatorNotFound, Add(locators.Get(), u"Streets"));
  EXPECT_EQ(kLocatorExists, told);
  EXPECT_EQ("Streets", Opened(locators, ILocatorWorkspace::kBoth));
  ComPtr<IPropertySet> metadata;
  // The rival that was refused must not have taken the winner's metadata away with its own.
  EXPECT_EQ(S_OK, locators.As<ILocatorWorkspaceImpl>()->GetMetadata(u"Streets", metadata.Out()));
}

TEST_F(EnterpriseTest, TheManagerCopiesNothingIntoIt) {
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  ComPtr<ILocatorName> name;
  workspace->GetLocatorName(u"Streets", name.Out());
  VARIANT_BOOL move = VARIANT_FALSE;
  EXPECT_EQ(E_FAIL, manager->CopyLocator(name.Get(), locators.Get(), &move, nullptr, nullptr));
  EXPECT_EQ(kNotHere, MessageOfThread());
  ComPtr<ILocatorWorkspaceName> place;
  locators->GetLocatorWorkspaceName(place.Out());
  // The second way in: the name of a locator in the folder is pointed at the database, and opening
  // it there is refused with the same message.
  name->SetWorkspaceName(place.Get());
  ComPtr<IUnknown> opened;
  EXPECT_EQ(E_FAIL, name.As<IName>()->Open(opened.Out()));
  EXPECT_EQ(kNotHere, MessageOfThread());
}

TEST_F(EnterpriseTest, SecretsAreStoredEncrypted) {
  const auto style = NewStyle();
  const String secret(200, u's');
  style->properties->SetProperty(u"ServerCredential", Variant(secret));
  // The result is not looked at, as an add here reports kLocatorNotFound even when it has stored.
  // That Next finds a locator below shows that it did.
  locators->AddLocator(u"Streets", style.Get(), nullptr, nullptr, nullptr);
  std::string bytes;
  // The file is read past the database to look for the plain text. The locator opened afterwards
  // must still give all 200 letters back.
  ASSERT_TRUE(ReadWholeFile(file, &bytes));
  EXPECT_EQ(std::string::npos, bytes.find("ssssssssss"));
  ComPtr<IEnumLocator> opened;
  ComPtr<ILocator> locator;
  locators->GetLocators(ILocatorWorkspace::kLocators, nullptr, opened.Out());
  ASSERT_EQ(S_OK, opened->Next(locator.Out()));
  EXPECT_EQ(secret, TextOf(static_cast<TestLocator*>(locator.Get())->properties.Get(),
                           u"ServerCredential"));
}

}  // namespace

}  // namespace Vrel
