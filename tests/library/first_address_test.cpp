// What the library is for, as a host does it: a locator from a style and a table, and an address
// found by another process.
#include <gmock/gmock.h>

#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/manager/locator_manager_impl.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "new_process.h"
#include "paths.h"
#include "platform/data/property_set.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

// Where the locator is kept.
enum Place { kInFolder, kInDatabase };
// The two steps of the test run in processes of their own, so the fixture carries nothing but the
// folder from one to the other. What FindAddress sees has to have reached the disk in MakeLocator.
class FirstAddress : public testing::TestWithParam<Place> {
 protected:
  // Both steps come through here, so they agree on the place that the parameter names. The manager
  // goes back to the caller as well, because MakeLocator needs it for the style and for Share.
  ComPtr<ILocatorWorkspace> OpenTown(ComPtr<ILocatorManager>* manager) {
    ComPtr<ILocatorWorkspace> town;
    EXPECT_EQ(S_OK, CreateInstance(kLocatorManagerClass, manager->Out()));
    if (GetParam() == kInFolder) {
      EXPECT_EQ(S_OK,
                (*manager)->GetLocatorWorkspaceFromPath((folder_ / u"town").c_str(), town.Out()));
      return town;
    }
    const ComPtr<IPropertySet> connection = NewPropertySet();
    ComPtr<IWorkspace> database;
    connection->SetProperty(u"DATABASE", Variant(folder_ / u"locators.gpkg"));
    EXPECT_EQ(S_OK, CreateObject<IWorkspaceFactory>(kEnterpriseWorkspaceFactoryClass)
                        ->OpenFromProperties(connection.Get(), 0, database.Out()));
    EXPECT_EQ(S_OK, (*manager)->GetLocatorWorkspace(database.Get(), town.Out()));
    return town;
  }
  void MakeLocator();
  void Share(ILocatorManager* manager, ILocatorWorkspace* town);
  void FindAddress();

  const SharedFolder folder_;
};

void FirstAddress::MakeLocator() {
  PrepareTown(folder_);
  // The database is made for both parameters, though only kInDatabase connects to it in OpenTown.
  ASSERT_EQ(S_OK, CreateWorkspaceFile((folder_ / u"locators.gpkg").c_str()));
  const LoadedLibrary library(VREL_LIBRARY);

  ComPtr<ILocatorManager> manager;
  const ComPtr<ILocatorWorkspace> town = OpenTown(&manager);
  const ComPtr<ILocator> style = OpenTownStyle(manager.Get(), folder_);
  ASSERT_TRUE(style);

  // A database stores it, too, but opens no single locator by its name.
  constexpr HRESULT kLocatorNotFound = static_cast<HRESULT>(0x80040215);
  ComPtr<ILocator> locator;
  // With a database the error code is the expected outcome and `locator` is not used afterwards.
  // That the locator was stored nevertheless is shown by FindAddress, which lists what the
  // workspace holds.
  ASSERT_EQ(GetParam() == kInFolder ? S_OK : kLocatorNotFound,
            town->AddLocator(u"Town", style.Get(), nullptr, nullptr, locator.Out()));
  if (GetParam() == kInFolder) Share(manager.Get(), town.Get());
}

// With programs that read no definitions. The index is not touched.
void FirstAddress::Share(ILocatorManager* manager, ILocatorWorkspace* town) {
  ComPtr<ILocatorName> name;
  std::string before, after;
  // The index is read in full before and after compiling, so a compilation that rewrote it would
  // show even if the size stayed the same. The comparison is wrapped in EXPECT_TRUE, as EXPECT_EQ
  // would print both files when it fails.
  ASSERT_TRUE(ReadWholeFile(folder_ / u"town/Town.lox", &before));
  ASSERT_EQ(S_OK, town->GetLocatorName(u"Town", name.Out()));
  EXPECT_EQ(S_OK, QueryFor<ILocatorManagerImpl>(manager)->CompileLocator(name.Get(), nullptr));
  EXPECT_TRUE(FileExists(folder_ / u"town/Town.locb"));
  ASSERT_TRUE(ReadWholeFile(folder_ / u"town/Town.lox", &after));
  EXPECT_TRUE(before == after);
}

void FirstAddress::FindAddress() {
  const LoadedLibrary library(VREL_LIBRARY);
  ComPtr<ILocatorManager> manager;
  const ComPtr<ILocatorWorkspace> town = OpenTown(&manager);
  ComPtr<IEnumLocator> locators;
  ComPtr<ILocator> locator;
  // The locator is reached through the list and not by its name, since a database opens none by
  // name. The same path then serves both places, and the first entry is the one that MakeLocator
  // added.
  ASSERT_EQ(S_OK, town->GetLocators(ILocatorWorkspace::kLocators, nullptr, locators.Out()));
  ASSERT_EQ(S_OK, locators->Next(locator.Out()));
  const ComPtr<IPropertySet> address = NewPropertySet();
  ComPtr<IPropertySet> match;
  address->SetProperty(u"Line", Variant(u"150 N Main St"));
  ASSERT_EQ(S_OK, locator.As<IAddressGeocoding>()->GeocodeAddress(address.Get(), match.Out()));
  EXPECT_EQ("M", TextOf(match.Get(), u"Status"));
  EXPECT_EQ("150 N MAIN ST, Springfield, MA 01101", TextOf(match.Get(), u"Match_addr"));
  Variant shape;
  double x = 0, y = 0;
  ASSERT_EQ(S_OK, match->GetProperty(u"Shape", shape.Out()));
  ASSERT_EQ(S_OK, QueryFor<IPoint>(shape.Get().punkVal)->GetXY(&x, &y));
  // Back from there, also without a file of its own for the index.
  ComPtr<IPropertySet> back;
  EXPECT_EQ(S_OK, locator.As<IReverseGeocoding>()->ReverseGeocode(
                      QueryFor<IPoint>(shape.Get().punkVal).Get(), VARIANT_FALSE, back.Out()));
  // A failed call may leave `back` null. It is already reported by the EXPECT above, which lets
  // the test go on, so the pointer is tested before it is used.
  if (back) EXPECT_EQ("150 N MAIN ST, Springfield", TextOf(back.Get(), u"Match_addr"));
  // Half way along the block, ten meters to the left, where the even numbers are.
  EXPECT_NEAR(x, -72.588984, 1e-6);
  EXPECT_NEAR(y, 42.100090, 1e-6);
}

TEST_P(FirstAddress, IsFoundByALocatorThatAHostHasMadeFromAStyle) {
  // The order matters: the second process reads what the first has left in the folder. Nothing
  // that the library keeps in memory can help it, as the first process has its own.
  InNewProcess([&] { MakeLocator(); });
  InNewProcess([&] { FindAddress(); });
}
INSTANTIATE_TEST_SUITE_P(Places, FirstAddress, testing::Values(kInFolder, kInDatabase));

}  // namespace

}  // namespace Vrel
