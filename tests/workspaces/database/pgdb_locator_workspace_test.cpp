/*
 * Writes entries to the tables GDB_Locators and GDB_LocatorProperties and reads them back as
 * locators. The public interface refuses changes to such a database, so the tests write through
 * entries of a PGDBLocatorWorkspace of their own and read through the workspace that the manager
 * gives for the same database. CountRows looks at the tables directly, which shows rows that a
 * listing of locators would not.
 */
#include "workspaces/database/pgdb_locator_workspace.h"

#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/tables.h"
#include "workspaces/database/database_test.h"

namespace Vrel {

namespace {

class LocalTest : public DatabaseTest {
 protected:
  // Only fills an entry in memory; the rows are written when the caller uses Create. Its
  // properties cover a text, an array and an empty value.
  std::unique_ptr<LocInfoBase> NewEntry(const char16_t* name, int32_t type) {
    auto entry = workspace_->NewEntry();
    const auto properties = NewPropertySet();
    properties->SetProperty(u"CLSID", Variant(GuidToText(kTestLocatorClass)));
    properties->SetProperty(u"List", StringArrayToSafeArray({u"a", u"b", u"c"}));
    properties->SetProperty(u"None", Variant());
    entry->SetName(name);
    entry->SetType(type);
    entry->SetCategory(u"Address");
    entry->SetProperties(properties.Get());
    return entry;
  }
  int32_t CountRows(const char16_t* name) {
    ComPtr<ITable> table;
    // Stays -1 if the table cannot be opened, which keeps a missing table apart from an empty one
    // with 0 rows.
    int32_t count = -1;
    if (Succeeded(database.As<ITableStore>()->OpenTable(name, table.Out()))) {
      table->CountRows(nullptr, &count);
    }
    return count;
  }

  // Has to be declared before the two members below, which are initialised from it.
  const ComPtr<IWorkspace> database = Open(kFileWorkspaceFactoryClass);
  const ComPtr<PGDBLocatorWorkspace> workspace_ = MakeObject<PGDBLocatorWorkspace>(database.Get());
  const ComPtr<ILocatorWorkspace> locators = LocatorsOf(database);
};

TEST_F(LocalTest, RowsOfTheTablesBecomeLocators) {
  EXPECT_EQ("", Opened(locators, ILocatorWorkspace::kBoth));
  EXPECT_EQ(-1, CountRows(u"GDB_Locators")) << "a listing makes no table";
  // An apostrophe ends a text in SQL, so this name checks that creating, saving and deleting cope
  // with one.
  const auto entry = NewEntry(u"O'Brien", LocInfoBase::kLocator);
  entry->Create();
  NewEntry(u"Template", LocInfoBase::kStyle)->Create();
  EXPECT_EQ("O'Brien", Opened(locators, ILocatorWorkspace::kLocators, u"Address"));
  EXPECT_EQ("Template", Opened(locators, ILocatorWorkspace::kStyles));
  // Categories are compared with their letter case, unlike names, where o'brien collides with
  // O'Brien further down.
  EXPECT_EQ("", Opened(locators, ILocatorWorkspace::kBoth, u"address"));
  // Two entries with the same properties make 8 rows, 4 for each. Saving one again must leave 8
  // and not 12, and deleting it leaves the 4 of Template.
  EXPECT_EQ(8, CountRows(u"GDB_LocatorProperties"));

  ComPtr<IEnumLocator> opened;
  ComPtr<ILocator> locator;
  locators->GetLocators(ILocatorWorkspace::kLocators, nullptr, opened.Out());
  ASSERT_EQ(S_OK, opened->Next(locator.Out()));
  Variant list;
  StringArray texts;
  static_cast<TestLocator*>(locator.Get())->properties->GetProperty(u"List", list.Out());
  GetBstrArrayFromVariant(list, &texts);
  EXPECT_EQ((StringArray{u"a", u"b", u"c"}), texts);

  // Guard turns the failure of Create into a result that can be compared.
  EXPECT_EQ(kLocatorExists, Guard([&] { NewEntry(u"o'brien", 1)->Create(); }));
  entry->Save();
  EXPECT_EQ(8, CountRows(u"GDB_LocatorProperties"));
  entry->Delete();
  EXPECT_EQ(4, CountRows(u"GDB_LocatorProperties"));
  EXPECT_EQ(1, CountRows(u"GDB_Locators"));
}

// The second table lacks a field, which is noticed after the first one was written.
TEST_F(LocalTest, AFailedWriteLeavesNoRow) {
  const auto fields = NewFields();
  fields->AddField(NewField(u"PropId", kFieldIdentifier).Get());
  fields->AddField(NewField(u"LocName", kFieldText, 32).Get());
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, database.As<ITableStore>()->CreateTable(u"GDB_LocatorProperties", fields.Get(),
                                                          nullptr, nullptr, nullptr, table.Out()));
  const auto session = database.As<IEditSession>();
  // Once without an edit session and once inside one that the caller has open. There the write
  // cannot count on a session of its own to take the first row back.
  for (bool in_session : {false, true}) {
    if (in_session) ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
    EXPECT_EQ(HRESULT(0x80040653),
              Guard([&] { NewEntry(u"Streets", LocInfoBase::kLocator)->Create(); }));
    if (in_session) EXPECT_EQ(S_OK, session->StopEditing(VARIANT_TRUE));
    // Accepts 0 and -1, since an empty table and a missing one both hold no row.
    EXPECT_GE(0, CountRows(u"GDB_Locators"));
  }
}

TEST_F(LocalTest, TablesThatCannotBeReadAreNoEmptyOnes) {
  // A local database whose tables exist but cannot be opened. A missing table gives an empty list,
  // as the first test shows, while this error has to reach the caller, or locked locators would
  // look like none.
  class Locked final : public ComObject<IWorkspace, ITableStore> {
   public:
    HRESULT GetWorkspaceName(IWorkspaceName**) override { return E_NOTIMPL; }
    HRESULT GetPathName(BSTR*) override { return E_NOTIMPL; }
    HRESULT GetType(int32_t* out) override { return HandOut(int32_t{kLocalDatabase}, out); }
    HRESULT OpenTable(const char16_t*, ITable**) override { return E_ACCESSDENIED; }
    HRESULT CreateTable(const char16_t*, IFields*, const GUID*, const GUID*, const char16_t*,
                        ITable**) override {
      return E_NOTIMPL;
    }
    HRESULT CreateQuery(IQueryDefinition**) override { return E_NOTIMPL; }
  };
  ComPtr<IEnumLocator> opened;
  EXPECT_EQ(E_ACCESSDENIED, MakeObject<PGDBLocatorWorkspace>(MakeObject<Locked>().Get())
                                ->GetLocators(ILocatorWorkspace::kBoth, nullptr, opened.Out()));
}

TEST_F(LocalTest, ChangesAreRefused) {
  EXPECT_EQ(E_FAIL, Add(locators.Get(), u"Streets"));
  EXPECT_EQ(kNotHere, MessageOfThread());
  EXPECT_EQ(E_FAIL, locators->RebuildLocator(u"Streets", nullptr));
  // Deleting has another result than adding and rebuilding, but leaves the same message.
  EXPECT_EQ(kLocatorNotFound, locators->DeleteLocator(u"Streets"));
  EXPECT_EQ(kNotHere, MessageOfThread());
  ComPtr<IEnumBSTR> tables;
  BString table;
  ASSERT_EQ(S_OK, locators.As<ILocatorWorkspaceImpl>()->GetIndexTableNames(tables.Out()));
  tables->Next(table.Out());
  // Here the list starts with the table of the locators itself, where an enterprise database names
  // an index table such as ann.Main_streets_lox.
  EXPECT_EQ(table, u"GDB_Locators");
}

}  // namespace

}  // namespace Vrel
