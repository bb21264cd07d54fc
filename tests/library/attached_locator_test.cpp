// A table that remembers the locator that it was matched with, in another process and after both
// have moved.
#include <filesystem>

#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/workspaces/manager/locator_attach.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "new_process.h"
#include "paths.h"

namespace Vrel {

namespace {

// Runs the library in processes of their own against one shared folder. Attach gives three tables
// a locator each, Rematch asks a fresh manager for those locators by table alone after the folder
// was renamed, and SaveWhereItLies tells whether a locator may be written back to its workspace.
// Nothing passes between the two processes but files, so whatever Rematch finds was stored by
// Attach.
class AttachedLocator : public testing::Test {
 protected:
  // One table was matched with a locator of a folder, one with the user's own, one with a
  // composite of the former.
  static constexpr const char16_t* kTables[] = {u"Customers", u"Friends", u"Members"};
  // Names its part, Streets, by a relative path, so that it is still found once the folder has
  // another name. Line is its one input field, the same that Match fills for the other locators.
  static constexpr char kComposite[] = R"(
Category = Address
CLSID = {29B85A89-D2CE-4AEB-BC3F-661A3D2C296E}
Fields = Line
FieldAliases = Line
FieldNames.0 = Address
FieldSizes = 200
FieldsRequired = True
CL.SR.Descr = EPSG:4326
CL.Locator = One
CL.One.Name = Streets
CL.One.LocWks = Type=Local;Path="."
CL.One.Input = Line
CL.One.Input =
CL.One.Input =
CL.One.Input =
)";

  // A failure is recorded but does not stop the caller, who then gets a null table.
  ComPtr<ITable> Open(const char16_t* file, const char16_t* name) {
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, OpenStreetFile(folder_ / file)->OpenTable(name, table.Out()));
    return table;
  }

  // The order of kTables matters: the composite of the third round needs the Streets that the
  // first round adds to work/locators.
  void Attach() {
    PrepareTown(folder_);
    CreateFolder(folder_ / u"work");
    CreateFolder(folder_ / u"work/locators");
    CreateFolder(folder_ / u"work/results");
    // Declared before the pointers, because locals are destroyed in reverse order and the objects
    // have to be released while the library is still there.
    LoadedLibrary library(VREL_LIBRARY);
    ComPtr<ILocatorManager> manager;
    ComPtr<ILocatorWorkspace> locators, defaults;
    ASSERT_EQ(S_OK, CreateInstance(kLocatorManagerClass, manager.Out()));
    manager->GetLocatorWorkspaceFromPath((folder_ / u"work/locators").c_str(), locators.Out());
    manager->GetLocatorWorkspace(nullptr, defaults.Out());
    const auto style = OpenTownStyle(manager.Get(), folder_);
    for (const char16_t* table : kTables) {
      CreateStreetTable(folder_ / u"work/results/tables.gpkg", table);
      ComPtr<ILocator> locator;
      // Compares pointers, not text, which works because the loop copies them out of kTables
      // itself.
      if (table == kTables[2]) {
        ASSERT_TRUE(WriteWholeFile(folder_ / u"work/locators/Both.loc", kComposite));
        ASSERT_EQ(S_OK, locators->GetLocator(u"Both", locator.Out()));
      } else {
        // Both workspaces get a locator named Streets, so the name alone does not tell which of
        // them a table was matched with.
        const auto& workspace = table == kTables[0] ? locators : defaults;
        ASSERT_EQ(S_OK,
                  workspace->AddLocator(u"Streets", style.Get(), nullptr, nullptr, locator.Out()));
      }
      // Whichever workspace is asked.
      ASSERT_EQ(S_OK, defaults.As<ILocatorAttach2>()->AttachLocatorSimple(
                          locator.Get(), Open(u"work/results/tables.gpkg", table).Get(),
                          u"full_name", u""));
      // Shows that the locator answers here already, so that a failure in Rematch is due to the
      // move or the new process.
      EXPECT_EQ("150 N MAIN ST, Springfield, MA 01101", Match(locator.Get()));
    }
  }

  void Rematch() {
    LoadedLibrary library(VREL_LIBRARY);
    ComPtr<ILocatorManager> manager;
    ASSERT_EQ(S_OK, CreateInstance(kLocatorManagerClass, manager.Out()));
    for (const char16_t* table : kTables) {
      ComPtr<IAttachedLocator> attached;
      ComPtr<ILocator> locator;
      ASSERT_EQ(S_OK, manager->GetAttachedLocator(Open(u"moved/results/tables.gpkg", table).Get(),
                                                  attached.Out()));
      // Guards the call through this pointer below in case S_OK comes without a locator.
      ASSERT_TRUE(attached);
      attached->GetLocator(locator.Out());
      EXPECT_EQ("150 N MAIN ST, Springfield, MA 01101", Match(locator.Get())) << ToUtf8(table);
      // A locator that was found through its table answers but cannot be saved in its workspace.
      EXPECT_EQ(E_INVALIDARG, SaveWhereItLies(locator.Get())) << ToUtf8(table);
    }
  }

  // The same for a copy, where there can be one.
  static HRESULT SaveWhereItLies(ILocator* locator) {
    ComPtr<ILocatorWorkspace> workspace;
    ComPtr<IUnknown> copy;
    EXPECT_EQ(S_OK, QueryFor<ILocatorDataset>(locator)->GetLocatorWorkspace(workspace.Out()));
    const HRESULT hr = workspace->SaveLocator(locator);
    // A locator that cannot be cloned is no failure here. Where there is a copy, it must get the
    // same answer as its original, so that cloning is no way around a refusal.
    if (Succeeded(QueryFor<IClone>(locator)->Clone(copy.Out()))) {
      EXPECT_EQ(hr, workspace->SaveLocator(copy.As<ILocator>().Get()));
    }
    return hr;
  }

  static std::string Match(ILocator* locator) {
    const auto address = NewPropertySet();
    ComPtr<IPropertySet> match;
    address->SetProperty(u"Line", Variant(u"150 N Main St"));
    EXPECT_EQ(S_OK,
              QueryFor<IAddressGeocoding>(locator)->GeocodeAddress(address.Get(), match.Out()));
    return match ? TextOf(match.Get(), u"Match_addr") : "";
  }

  // Belongs to the fixture and so exists before the first of the new processes starts, which gives
  // them the same path.
  const SharedFolder folder_;
};

TEST_F(AttachedLocator, MatchesInANewProcessAfterBothHaveMoved) {
  InNewProcess([&] { Attach(); });
  InNewProcess([&] {
    // Locators and results move together, so paths from one to the other still hold while those
    // through work lead nowhere. It happens before Rematch loads the library.
    std::filesystem::rename(NativePath(folder_ / u"work"), NativePath(folder_ / u"moved"));
    Rematch();
  });
}

// One that keeps only the settings that it knows, in a folder that the host named as seen from its
// own.
TEST_F(AttachedLocator, KnowsTheTablesOfAWebLocatorToo) {
  InNewProcess([&] {
    // Puts the user's data folder into the test's own, before the library is loaded and could look
    // for it.
    setenv("XDG_DATA_HOME", ToUtf8(folder_ / u"").c_str(), 1);
    CreateFolder(folder_ / u"web");
    WriteWholeFile(folder_ / u"web/Web.loc",
                   "Category = Address\nCLSID = {85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}\nUICLSID =\n"
                   "ServerConnectionURL = http://127.0.0.1:1/\nServerCredential =\n"
                   "FindServiceName = find.xml\n");
    for (const char16_t* table : kTables) CreateStreetTable(folder_ / u"tables.gpkg", table);
    const auto matched = Open(u"tables.gpkg", kTables[0]), input = Open(u"tables.gpkg", kTables[1]);
    const LoadedLibrary library(VREL_LIBRARY);
    ComPtr<ILocatorManager> manager;
    ComPtr<ILocatorWorkspace> workspace;
    ComPtr<ILocator> locator;
    ComPtr<IAttachedLocator> attached;
    CreateInstance(kLocatorManagerClass, manager.Out());
    // The relative path web below is resolved against this folder, so the change has to come
    // first.
    std::filesystem::current_path(NativePath(folder_ / u""));
    manager->GetLocatorWorkspaceFromPath(u"web", workspace.Out());
    ASSERT_EQ(S_OK, workspace->GetLocator(u"Web", locator.Out()));
    // The columns full_name and name go in here and are asked for again below, as the input field
    // names and the join field.
    ASSERT_EQ(S_OK, workspace.As<ILocatorAttach>()->AttachLocator(locator.Get(), matched.Get(),
                                                                  input.Get(), u"full_name",
                                                                  u"name", nullptr, u"", nullptr));
    ASSERT_EQ(S_OK, manager->GetAttachedLocator(matched.Get(), attached.Out()));
    ASSERT_TRUE(attached);
    ComPtr<ITable> table;
    BString key, columns;
    EXPECT_EQ(S_OK, attached->GetInputTable(table.Out()));
    EXPECT_TRUE(IsSameObject(input.Get(), table.Get()));
    EXPECT_EQ(S_OK, attached->GetInputJoinFieldName(key.Out()));
    EXPECT_EQ(key, u"name");
    EXPECT_EQ(S_OK, attached->GetInputFieldNames(columns.Out()));
    EXPECT_EQ(columns, u"full_name");
    ComPtr<ILocator> remembered;
    EXPECT_EQ(S_OK, attached->GetLocator(remembered.Out()));
    // The refusal depends on how the locator was reached: the one opened by its name can be saved,
    // the one remembered by the table cannot.
    EXPECT_EQ(E_INVALIDARG, SaveWhereItLies(remembered.Get()));
    EXPECT_EQ(S_OK, SaveWhereItLies(locator.Get()));
  });
}

}  // namespace

}  // namespace Vrel
