// File-based locators in a package: what their definitions name comes along or is left out.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "file_locators.h"
#include "interfaces/locators/locator_extent_info.h"
#include "interfaces/locators/place_name_alias.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

// The tests package, copy, compile or extract the locator Streets and then judge the resulting
// files: their text, their rights, and whether they still answer when the sources are gone.
struct PackagedDefinition : testing::Test, FileLocators {
  // Gives null when the locator has no table of place names, and also when it cannot be opened.
  // The second case is recorded as a failure of its own, so a check for null cannot pass for a
  // missing locator.
  static ComPtr<ITableName> PlaceNamesOf(ILocatorWorkspace* from) {
    ComPtr<ILocator> locator;
    ComPtr<ITableName> table;
    EXPECT_EQ(S_OK, from->GetLocator(u"Streets", locator.Out()));
    if (locator) locator.As<IPlaceNameAlias>()->GetAliasTable(table.Out());
    return table;
  }
};

// The same locator is packaged whole and clipped. Each package is looked at twice: with the
// sources in place, and again when it was moved and the sources are deleted.
TEST_F(PackagedDefinition, TheTableOfPlaceNamesStaysAtHome) {
  AddStreets();
  ComPtr<ITable> places;
  ComPtr<IName> name;
  CreateStreetTable(folder / u"places.gpkg", u"Places");
  ASSERT_EQ(S_OK, OpenStreetFile(folder / u"places.gpkg")->OpenTable(u"Places", places.Out()));
  places.As<IDataset>()->GetFullName(name.Out());
  const auto aliases = OpenAs<IPlaceNameAlias>();
  ASSERT_EQ(S_OK, aliases->SetAliasTable(name.As<ITableName>().Get()));
  ASSERT_EQ(S_OK, aliases->SetAliasColumn(u"full_name"));
  ASSERT_EQ(S_OK, aliases->SetAddressColumns(u"name"));
  // Packaging starts from the name of the stored locator, not from this object, so the new
  // settings have to be saved first.
  ASSERT_EQ(S_OK, workspace->SaveLocator(aliases.As<ILocator>().Get()));
  // Shows that there is a table to leave out. Otherwise the checks on the packages would also pass
  // for a locator that had none.
  ASSERT_TRUE(PlaceNamesOf(workspace.Get()));

  ComPtr<ILocatorName> streets;
  workspace->GetLocatorName(u"Streets", streets.Out());
  const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
  const ComPtr<IEnvelope> west = MakeEnvelope(-72.6, 42.09, -72.5885, 42.11, degrees.Get());
  // A null area packages the whole locator, the envelope a part of it. The cast is needed because
  // the elements of a braced list must agree on one type, and nullptr has its own.
  for (IEnvelope* area : {static_cast<IEnvelope*>(nullptr), west.Get()}) {
    const String to = folder / (area ? u"part" : u"whole");
    ComPtr<IEnumBSTR> packaged;
    CreateFolder(to);
    ASSERT_EQ(S_OK, MakeObject<LocatorManager>()->PackageLocatorClipped(
                        streets.Get(), area, to.c_str(), VARIANT_FALSE, nullptr, nullptr,
                        packaged.Out()));
    const auto package = LocatorWorkspace::Open(to + u"/v101");
    EXPECT_FALSE(PlaceNamesOf(package.Get()));
    std::string definition;
    ReadWholeFile(to + u"/v101/Streets.loc.xml", &definition);
    // The raw text is searched, so a path that stays in some other setting would show as well.
    EXPECT_EQ(std::string::npos, definition.find("places.gpkg"));
    // The streets are found from here, and the locator can be built anew.
    if (area) continue;
    // Building anew reads the streets again, so this has to come before town.gpkg is deleted
    // below.
    EXPECT_EQ(S_OK, package->RebuildLocator(u"Streets", nullptr));
  }
  EXPECT_TRUE(PlaceNamesOf(workspace.Get()));

  // Neither needs anything that stays behind.
  ASSERT_EQ(S_OK, workspace->DeleteLocator(u"Streets"));
  for (const char16_t* file : {u"town.gpkg", u"places.gpkg"}) DeleteFile(folder / file);
  for (const char16_t* package : {u"part", u"whole"}) {
    ASSERT_TRUE(MoveFile(folder / package, folder / (package + String(u" moved")), false));
    // The member is replaced because OpenAs takes no workspace: the query has to go to the moved
    // package, not to the original folder.
    workspace = LocatorWorkspace::Open(folder / (package + String(u" moved/v101")));
    const auto answer = Geocode(OpenAs<IAddressGeocoding>().Get(), u"120 N Main St");
    // Both packages must match, so the address has to lie inside the west envelope too.
    EXPECT_EQ(u"M", TextOf(answer.Get(), u"Status")) << ToUtf8(ViewOf(package));
  }
}

// A sent definition can include any document of the user, and copies are handed on.
TEST_F(PackagedDefinition, TakesNoIncludedTextAlong) {
  ASSERT_TRUE(WriteWholeFile(folder / u"accounts.xml", "<accounts>hunter2</accounts>"));
  AddStreets(u"Streets", [](String* definition) {
    // The property goes in just before the closing tag. Its include names accounts.xml relative to
    // the definition and picks the text of that file by its xpath.
    definition->insert(definition->find(u"</properties>"),
                       u"<prop name='Note'><include uri='accounts.xml' strict='false' "
                       u"xpath='//accounts/text()'/></prop>");
  });
  ComPtr<ILocatorName> streets;
  workspace->GetLocatorName(u"Streets", streets.Out());
  const auto manager = MakeObject<LocatorManager>();
  const String to = folder / u"to";
  VARIANT_BOOL move = VARIANT_FALSE;
  CreateFolder(to);
  EXPECT_EQ(E_FAIL, manager->CopyLocator(streets.Get(), LocatorWorkspace::Open(to).Get(), &move,
                                         nullptr, nullptr));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("includes other files"));
  // Saving within the same workspace is refused too, not just copies that go elsewhere.
  EXPECT_EQ(E_FAIL, workspace->SaveLocator(Open().Get()));
  ComPtr<IEnumBSTR> packaged;
  EXPECT_EQ(E_FAIL, manager->PackageLocatorStrings(streets.Get(), to.c_str(), VARIANT_FALSE,
                                                   nullptr, nullptr, packaged.Out()));
  // Neither refused call may leave anything behind, so each entry found here, even an empty
  // folder, is a failure.
  for (const auto& entry : std::filesystem::recursive_directory_iterator(NativePath(to))) {
    ADD_FAILURE() << entry.path();
  }
}

TEST_F(PackagedDefinition, ALocatorIsAsPrivateAsWhatItIsMadeOf) {
  namespace fs = std::filesystem;
  CreateStreetTable(folder / u"town.gpkg");
  // Closed before the locator is built from it, as the definition is closed below before it is
  // compiled: each output is written when its source is already private.
  fs::permissions(folder.Native() + "/town.gpkg", fs::perms(0600));
  AddStreets();
  fs::permissions(folder.Native() + "/Streets.loc.xml", fs::perms(0600));
  ComPtr<ILocatorName> streets;
  workspace->GetLocatorName(u"Streets", streets.Out());
  EXPECT_EQ(S_OK, MakeObject<LocatorManager>()->CompileLocator(streets.Get(), nullptr));
  for (const char* file : {"/Streets.lox", "/Streets.locb"}) {
    EXPECT_EQ(fs::perms(0600), fs::status(folder.Native() + file).permissions()) << file;
  }
}

// The index holds all addresses. It is enough to close one of the files.
TEST_F(PackagedDefinition, CopiesAreAsPrivateAsTheirOriginal) {
  namespace fs = std::filesystem;
  AddStreets();
  ComPtr<ILocatorName> streets;
  workspace->GetLocatorName(u"Streets", streets.Out());
  const auto manager = MakeObject<LocatorManager>();
  const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
  const ComPtr<IEnvelope> west = MakeEnvelope(-72.6, 42.09, -72.5885, 42.11, degrees.Get());
  const auto rights = [](const fs::path& file) { return fs::status(file).permissions(); };
  const fs::perms open = rights(folder.Native() + "/Streets.lox");
  for (const fs::perms wanted : {open, fs::perms(0600)}) {
    // Only the index changes its rights. In the second round the definition may still be open, yet
    // each file of each copy is expected with 0600.
    fs::permissions(folder.Native() + "/Streets.lox", wanted);
    const String to = folder / (wanted == open ? u"open" : u"private");
    for (const char16_t* name : {u"", u"/copy", u"/whole", u"/part"}) CreateFolder(to + name);
    VARIANT_BOOL move = VARIANT_FALSE;
    EXPECT_EQ(S_OK, manager->CopyLocator(streets.Get(), LocatorWorkspace::Open(to + u"/copy").Get(),
                                         &move, nullptr, nullptr));
    for (IEnvelope* area : {static_cast<IEnvelope*>(nullptr), west.Get()}) {
      EXPECT_EQ(S_OK, manager->PackageLocatorClipped(streets.Get(), area,
                                                     (to + (area ? u"/part" : u"/whole")).c_str(),
                                                     VARIANT_FALSE, nullptr, nullptr, nullptr));
    }
    EXPECT_EQ(S_OK, workspace->CopyLocator(u"Streets", u"Copy"));
    // An index that is made anew has none to go by but the other files.
    DeleteFile(folder / u"Copy.lox");
    EXPECT_EQ(S_OK, workspace->RebuildLocator(u"Copy", nullptr));
    // Moved below the folder that is searched, so that they are counted with the others, and so
    // that the name Copy is free again for the second round.
    for (const char16_t* file : {u"Copy.loc", u"Copy.loc.xml", u"Copy.lox"}) {
      EXPECT_TRUE(MoveFile(folder / file, to + u"/" + file, /*replace=*/false));
    }
    int files = 0;
    for (const auto& entry : fs::recursive_directory_iterator(NativePath(to))) {
      if (!entry.is_regular_file()) continue;
      EXPECT_EQ(wanted, rights(entry.path())) << entry.path();
      ++files;
    }
    // Four copies with three files each: the one in copy, the whole package, the clipped one, and
    // Copy, which was moved here. 4 * 3 = 12.
    EXPECT_EQ(12, files);
  }
}

TEST_F(PackagedDefinition, APartOfAColleaguesLocatorGoesIntoAClosedFolder) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  AddStreets();
  const String closed = folder / u"closed";
  ASSERT_TRUE(CreateFolder(closed));
  // The closed folder belongs to root and is shut to the owner whom the files get below. Joined by
  // a bitwise or, the two results are 0 only if both calls succeed.
  ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755) | chmod(NativePath(closed).c_str(), 0700));
  for (const char* file : {"/Streets.loc", "/Streets.loc.xml", "/Streets.lox"}) {
    ASSERT_EQ(0, chown((folder.Native() + file).c_str(), 65534, 65534));
  }
  const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
  const ComPtr<IEnvelope> west = MakeEnvelope(-72.6, 42.09, -72.5885, 42.11, degrees.Get());
  const auto streets = OpenAs<ILocatorExtraction2>();
  EXPECT_EQ(S_OK, streets->ExtractByShape(west.Get(), nullptr, closed.c_str()))
      << ToUtf8(TakeErrorText());
  workspace = LocatorWorkspace::Open(closed);
  EXPECT_TRUE(OpenAs<ILocatorExtraction2>());
}

}  // namespace

}  // namespace Vrel
