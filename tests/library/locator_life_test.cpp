// What a host does with a locator once it is there: copies, moves, other names, packages. In the
// end every one of them still finds an address, in a process that knows nothing of the others.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>

#include "interfaces/locators/address_geocoding.h"
#include "interfaces/workspaces/manager/locator_manager_impl.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "new_process.h"
#include "paths.h"
#include "platform/data/arrays.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

// Makes address locators in one process and has addresses found with them in a second, with
// nothing but the files in folder_ passing between the two. Make copies, moves, renames and
// packages one locator through a Host, which holds the opened library and its manager. Ask opens
// the results through a Host of its own, finds an address with each row of its table and deletes
// that row's locator. A locator that Make adds to town therefore needs a row in Ask, or the check
// on leftover files fails.
class LocatorLife : public testing::Test {
 protected:
  // The library is a member before manager, so it is open when the constructor asks for the class
  // and is closed after manager is released. Declare a Host before the pointers it hands out, for
  // the same reason.
  struct Host {
    Host() { CreateInstance(kLocatorManagerClass, manager.Out()); }
    ComPtr<ILocatorWorkspace> Open(const String& path) {
      ComPtr<ILocatorWorkspace> folder;
      EXPECT_EQ(S_OK, manager->GetLocatorWorkspaceFromPath(path.c_str(), folder.Out()));
      return folder;
    }
    ComPtr<ILocatorName> Name(ILocatorWorkspace* from, const char16_t* name) {
      ComPtr<ILocatorName> found;
      EXPECT_EQ(S_OK, from->GetLocatorName(name, found.Out())) << ToUtf8(name);
      return found;
    }
    LoadedLibrary library{VREL_LIBRARY};
    ComPtr<ILocatorManager> manager;
  };

  // Sorted, since a directory is listed in no certain order. An empty folder gives "".
  std::string Files(const char16_t* folder) const {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(NativePath(folder_ / folder))) {
      names.push_back(file.path().filename().string());
    }
    std::sort(names.begin(), names.end());
    std::string joined;
    for (const std::string& name : names) joined += (joined.empty() ? "" : " ") + name;
    return joined;
  }
  // Failures come back as text too, so a comparison shows whether opening or geocoding went wrong,
  // and with which code. A success code other than S_OK counts as failed.
  static std::string Find(ILocatorWorkspace* from, const char16_t* name,
                          const char16_t* line = u"150 N Main St") {
    ComPtr<ILocator> locator;
    ComPtr<IPropertySet> match;
    if (HRESULT hr = from->GetLocator(name, locator.Out()); Failed(hr)) {
      return "not opened: " + std::to_string(hr);
    }
    const auto address = NewPropertySet();
    address->SetProperty(u"Line", Variant(line));
    const HRESULT hr = locator.As<IAddressGeocoding>()->GeocodeAddress(address.Get(), match.Out());
    return hr == S_OK ? TextOf(match.Get(), u"Match_addr") : "failed: " + std::to_string(hr);
  }

  void Make();
  void Ask();

  const SharedFolder folder_;
};

void LocatorLife::Make() {
  PrepareTown(folder_);
  CreateFolder(folder_ / u"package");
  CreateFolder(folder_ / u"other");
  CreateFolder(folder_ / u"clipped");
  Host host;
  const auto town = host.Open(folder_ / u"town"), other = host.Open(folder_ / u"other"),
             defaults = host.Open(u"");
  const auto style = OpenTownStyle(host.manager.Get(), folder_);
  ASSERT_EQ(S_OK, town->AddLocator(u"Streets", style.Get(), nullptr, nullptr, nullptr));
  const auto more = host.manager.As<ILocatorManagerImpl>();
  // The flag goes in by address and is read again afterwards: it has to come back saying whether
  // the locator was moved. VARIANT_TRUE is -1, hence the comparison with 0.
  const auto copy = [&](const char16_t* name, ILocatorWorkspace* to, bool and_delete) {
    VARIANT_BOOL move = and_delete ? VARIANT_TRUE : VARIANT_FALSE;
    EXPECT_EQ(S_OK,
              more->CopyLocator(host.Name(town.Get(), name).Get(), to, &move, nullptr, nullptr));
    EXPECT_EQ(and_delete, move != 0);
  };
  // The name is taken in its own folder, so the two copies become "Streets Copy" and "Streets Copy
  // 2". In the default workspace it stays Streets.
  copy(u"Streets", town.Get(), false);
  copy(u"Streets", town.Get(), false);
  copy(u"Streets", defaults.Get(), false);
  // A refused AddLocator must leave the existing file as it was, byte for byte. Two failed reads
  // would also be equal, so before must not be empty.
  std::string before, after;
  ReadWholeFile(folder_ / u"Vrel/Locators/Streets.lox", &before);
  EXPECT_EQ(HRESULT(0x8004020E),
            defaults->AddLocator(u"Streets", style.Get(), nullptr, nullptr, nullptr));
  ReadWholeFile(folder_ / u"Vrel/Locators/Streets.lox", &after);
  EXPECT_TRUE(!before.empty() && before == after);
  copy(u"Streets Copy 2", other.Get(), true);
  // Its streets are still where they were.
  EXPECT_EQ(S_OK, other->RebuildLocator(u"Streets Copy 2", nullptr));
  EXPECT_EQ(S_OK, town->RenameLocator(u"Streets", u"STREETS"));
  // A locator's own files are one thing, also where one of them is closed.
  EXPECT_EQ(0, chmod(NativePath(folder_ / u"town/STREETS.lox").c_str(), 0600));
  EXPECT_EQ(S_OK, town->RebuildLocator(u"STREETS", nullptr));
  EXPECT_EQ(S_OK, town->CopyLocator(u"STREETS", u"Old"));
  EXPECT_EQ(S_OK, town->DeleteLocator(u"Old"));

  // Both packages go to the same folder, and the second must leave the three files of the first in
  // place.
  const auto package = [&](const char16_t* name) {
    ComPtr<IEnumBSTR> packaged;
    EXPECT_EQ(S_OK, more->PackageLocatorStrings(host.Name(town.Get(), name).Get(),
                                                (folder_ / u"package").c_str(), VARIANT_FALSE,
                                                nullptr, nullptr, packaged.Out()));
  };
  package(u"STREETS");
  package(u"Streets Copy");
  EXPECT_EQ(
      "STREETS.loc STREETS.loc.xml STREETS.lox Streets Copy.loc Streets Copy.loc.xml "
      "Streets Copy.lox",
      Files(u"package/v101"));

  // Of the streets in the west only.
  const auto west = CreateObject<IEnvelope>(kEnvelopeClass);
  ComPtr<IEnumBSTR> packaged;
  const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
  west->SetSpatialReference(degrees.Get());
  // West, south, east, north in degrees: a box 0.0115 wide and 0.02 high. It has to hold 150 N
  // Main St and leave out 8 Elm St, as Ask checks both.
  west->SetBounds(-72.6, 42.09, -72.5885, 42.11);
  EXPECT_EQ(S_OK, more->PackageLocatorClipped(host.Name(town.Get(), u"STREETS").Get(), west.Get(),
                                              (folder_ / u"clipped").c_str(), VARIANT_FALSE,
                                              nullptr, nullptr, packaged.Out()));
}

void LocatorLife::Ask() {
  // Set before Host opens the library, so that loading it already sees the shared folder.
  setenv("VREL_HOME", ToUtf8(folder_ / u"").c_str(), 1);
  setenv("XDG_DATA_HOME", ToUtf8(folder_ / u"").c_str(), 1);
  // After this, a package that remembered its old path would find nothing there.
  std::filesystem::rename(NativePath(folder_ / u"package"), NativePath(folder_ / u"moved"));
  Host host;
  const auto clipped = host.Open(folder_ / u"clipped/v101");
  // Asked before the loop, which deletes this locator.
  EXPECT_EQ("(none)", Find(clipped.Get(), u"STREETS", u"8 Elm St"));
  const String own = GetUserName() + u".Streets";
  // A null folder stands for the default workspace, where the name carries the user's name in
  // front. The first row asks for "streets" although the locator was renamed to STREETS: case does
  // not count.
  const struct {
    const char16_t *folder, *name;
  } cases[] = {
      {u"town", u"streets"},       {u"town", u"Streets Copy"},       {u"other", u"Streets Copy 2"},
      {u"moved/v101", u"STREETS"}, {u"moved/v101", u"Streets Copy"}, {u"clipped/v101", u"STREETS"},
      {nullptr, own.c_str()}};
  for (const auto& each : cases) {
    const auto folder = host.Open(each.folder ? folder_ / each.folder : u"");
    EXPECT_EQ("150 N MAIN ST, Springfield, MA 01101", Find(folder.Get(), each.name))
        << ToUtf8(ViewOf(each.folder)) << " " << ToUtf8(each.name);
    // The locator in town goes first, so the later rows show that copies and packages work without
    // the original.
    EXPECT_EQ(S_OK, folder->DeleteLocator(each.name));
  }
  // Deleting locators must spare the street data they were built from.
  EXPECT_EQ("streets.gpkg", Files(u"town"));
  EXPECT_EQ("", Files(u"other") + Files(u"moved/v101") + Files(u"Vrel/Locators"));
}

// The order is fixed: Ask renames and deletes what Make wrote.
TEST_F(LocatorLife, EveryCopyFindsTheAddress) {
  InNewProcess([&] { Make(); });
  InNewProcess([&] { Ask(); });
}

}  // namespace

}  // namespace Vrel
