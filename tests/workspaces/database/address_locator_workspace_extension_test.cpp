/*
 * Runs the workspace extension against a host that notes in the list calls what it is told. One
 * locator gets an index table and the other does not, so one registration run shows both a skipped
 * and an added locator. The run is repeated with three results of AddItem, which the host takes
 * from add_result. The names of the tables are asked for before Init, after it and after Shutdown,
 * because they are to be had only in between.
 */
#include "workspaces/database/address_locator_workspace_extension.h"

#include <gmock/gmock.h>

#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/tables.h"
#include "platform/geoprocessing/registration.h"
#include "workspaces/database/database_test.h"

namespace Vrel {

namespace {

// The host: its workspace, its report and its catalog, which note what they are told.
class Host final : public ComObject<IWorkspaceHost, IRegistrationReport, ICatalogContainer> {
 public:
  explicit Host(const ComPtr<IWorkspace>& workspace) : workspace_(workspace) {}
  HRESULT GetWorkspace(IWorkspace** out) override { return workspace_.CopyTo(out); }

  // The host is its own container, so it hands out another of its interfaces, with the reference
  // that QueryInterface adds.
  HRESULT GetContainer(ICatalogContainer** out) override {
    return QueryInterface(ICatalogContainer::kIid, reinterpret_cast<void**>(out));
  }
  // The item itself keeps no name. The table's name is noted here, so that the expected lists can
  // tell which table it was made for.
  HRESULT MakeItem(IDataset* table, ICatalogItem** out) override {
    BString name;
    table->GetName(name.Out());
    *out = MakeObject<Item>().Detach();
    return Note("item", name.c_str());
  }
  HRESULT PutTitle(const char16_t* text) override { return Note("title", text); }
  HRESULT PutMessage(const char16_t* text) override { return Note("message", text); }
  HRESULT ReportFatal(HRESULT status, const char16_t*) override { return status; }
  HRESULT ReportFailure(HRESULT, const char16_t* text, const char16_t*) override {
    Note("failure", text);
    // Goes with the check below that RegisterLocators ends in S_OK even after AddItem gave E_FAIL.
    return S_OK;
  }
  HRESULT ReportSkipped(HRESULT, const char16_t* text, const char16_t*) override {
    return Note("skipped", text);
  }

  HRESULT AddItem(ICatalogItem*) override {
    Note("add");
    return add_result;
  }
  HRESULT AddNewItem(ICatalogItem*) override { return Note("add new"); }
  HRESULT CreateItem(const GUID&, const char16_t*, ICatalogItem** out) override {
    *out = MakeObject<Item>().Detach();
    return S_OK;
  }

  HRESULT add_result = S_OK;

 private:
  class Item final : public ComObject<ICatalogItem> {
    HRESULT PutMetadata(IPropertySet*) override { return S_OK; }
  };
  const ComPtr<IWorkspace> workspace_;
};

TEST_F(DatabaseTest, TheCatalogGetsTheLocatorsThatHaveATable) {
  const auto database = Open(kEnterpriseWorkspaceFactoryClass);
  const auto locators = LocatorsOf(database);
  Add(locators.Get(), u"Roads");
  Add(locators.Get(), u"Streets");
  const auto fields = NewFields();
  fields->AddField(NewField(u"ID", kFieldIdentifier).Get());
  // Only Streets gets its table. Opening the one of Roads fails, which gives the skipped message
  // in each run.
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, database.As<ITableStore>()->CreateTable(u"Streets_lox", fields.Get(), nullptr,
                                                          nullptr, nullptr, table.Out()));
  const auto extension = MakeObject<AddressLocatorWorkspaceExtension>();
  const auto host = MakeObject<Host>(database);
  ComPtr<IEnumBSTR> tables;
  EXPECT_EQ(E_UNEXPECTED, extension->get_DataDictionaryTableNames(tables.Out()));
  extension->Init(host.Get());
  ASSERT_EQ(S_OK, extension->get_DataDictionaryTableNames(tables.Out()));
  BString name;
  tables->Next(name.Out());
  // The name of a table is the owner, a full stop, the locator's name and _lox, so Roads gives
  // ann.Roads_lox.
  EXPECT_EQ(name, u"ann.Roads_lox");

  using testing::ElementsAre;
  const auto run = [&](HRESULT add_result) {
    host->add_result = add_result;
    calls.clear();
    EXPECT_EQ(S_OK, extension->RegisterLocators(static_cast<IRegistrationReport*>(host.Get())));
    // Opening the locators notes calls such as SetName too. Without them the list holds just what
    // the host was told.
    std::erase_if(calls, [](const std::string& call) { return call.starts_with("Set"); });
    return calls;
  };
  const std::string title = "title Address Locators", begin = "message Adding address locators.",
                    skipped = "skipped Could not open locator index table (ann.Roads_lox).",
                    end = "message Added address locators.";
  EXPECT_THAT(run(S_OK), ElementsAre(title, begin, skipped, "item Streets_lox", "add", end));
  // This one result makes the extension try AddNewItem and go on to the closing message. E_FAIL
  // below is reported as a failure instead, and no closing message follows.
  EXPECT_THAT(run(HRESULT(0x80042602)),
              ElementsAre(title, begin, skipped, "item Streets_lox", "add", "add new", end));
  EXPECT_THAT(run(E_FAIL),
              ElementsAre(title, begin, skipped, "item Streets_lox", "add",
                          "failure Could not add locator to catalog (ann.Streets_lox)."));
  extension->Shutdown();
  EXPECT_EQ(E_UNEXPECTED, extension->get_DataDictionaryTableNames(tables.Out()));
}

}  // namespace

}  // namespace Vrel
