// A fault in a style file, as its author meets it: what the library says, and that it says it before
// anybody asks for an address. The same for the files of a locator.
#include <gmock/gmock.h>

#include <cstring>

#include "interfaces/locators/address_geocoding.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "new_process.h"
#include "paths.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

// Makes a locator of the style and asks it; the first failure.
HRESULT TryStyle(ILocatorManager* manager, const SharedFolder& folder, const String& name) {
  ComPtr<ILocatorWorkspace> defaults, town;
  ComPtr<ILocatorStyle> style;
  ComPtr<ILocator> locator;
  ComPtr<IPropertySet> match;
  const ComPtr<IPropertySet> address = NewPropertySet();
  address->SetProperty(u"Line", Variant(u"150 N Main St"));
  // A step that fails ends the sequence, and its code becomes the result. The caller can then not
  // tell which step it was, and looks at the error text instead.
  return Guard([&] {
    Check(manager->GetLocatorWorkspace(nullptr, defaults.Out()));
    // The caller rewrites the file of this style between calls, so the style is fetched anew each
    // time. One kept from an earlier call would hide the fault.
    Check(defaults->GetLocatorStyle(u"Sample - Ranges", style.Out()));
    Check(AssignTables(style.Get(), {OpenStreetTable(folder / u"town/streets.gpkg").Get()}));
    Check(manager->GetLocatorWorkspaceFromPath((folder / u"town").c_str(), town.Out()));
    Check(town->AddLocator(name.c_str(), style.As<ILocator>().Get(), nullptr, nullptr, nullptr));
    Check(town->GetLocator(name.c_str(), locator.Out()));
    return locator.As<IAddressGeocoding>()->GeocodeAddress(address.Get(), match.Out());
  });
}

void ExpectFaultsToBeTold() {
  struct Fault {
    // The text to replace in the good style, what takes its place, and a part of the message that
    // must follow.
    const char *from, *to, *said;
  };
  // Each entry spoils one thing. In the third, for example, length="60" becomes "6o" with a letter
  // at the end, and the message has to name both the input City and the attribute length.
  const Fault kFaults[] = {
      {"</inputs>", "<inputs>", "streets.lot.xml, line "},
      {"<plugins>", "<include uri=\"none.xml\"/><plugins>",
       "streets.lot.xml: cannot include \"none.xml\": there is no such file"},
      {"name=\"City\" length=\"60\"", "name=\"City\" length=\"6o\"",
       "inputs/input(City): is no number: attribute length"},
      {"<builtin>Interpolate</builtin>", "", "plugins/plugin(along): names no method"},
      {"<table role_ref=\"streets\"/>", "", "data_source/queries/query/tables: has no table"},
      {"<dictionary ref=\"Name\"", "<dictionary ref=\"Label\"",
       "field Label is searched, but no symbol of the grammar means it"},
      {"grammar_ref=\"Name\"", "grammar_ref=\"Nome\"",
       "a searched field belongs to the symbol Nome, which the grammar does not define"},
      {"<mapping base_ref=\"Start\">", "<mapping base_ref=\"Strat\">",
       "mapping schema two_sides fills a field that its base one_side does not have: Strat"},
      {"<field_ref ref=\"Name\"/><field_ref ref=\"Type2\"/>", "<field_ref ref=\"Type2\"/>",
       "The field Name has a spatial index, but no reverse_relationship stores it"},
      {"<field name=\"House\"/>",
       "<field name=\"House\"/><field name=\"Zone\" required=\"false\"/>",
       "compares its symbol Zone with the field Zone, which no reverse_relationship stores"},
      {"<output component=\"Core\"", "<output component=\"Coer\"",
       "build/outputs: name a component that the grammar does not define: Coer"},
      {"<format_ref ref=\"one\"/></result>", "<format_ref ref=\"none\"/></result>",
       "/result/format_ref(none): names no format"},
      {"<result tag=\"StreetAddress\"><search_value ref=\"a\"/>",
       "<result tag=\"StreetAddress\"><field_value ref=\"None\"/>", "there is no field None"},
      {"<builtin>Interpolate", "<builtin>Interpolat", "there is no method Interpolat"},
      {"<output ref=\"Side\"", "<output ref=\"Sied\"", "Sied"},
      {"type=\"indexed\"", "type=\"live\"", "no locator searches its table itself"},
      {"<standardization>", "<standardization/><standardization>",
       "no mapping schema has standardization/build, which the setting StoreStandardizedRefData"},
      {"<builtin>Interpolate", "<builtin>CreatePointMGRS",
       "The method CreatePointMGRS needs the setting GZDand100kmIDOption"},
      {"<reverse_geocoding>", "<ranking><field_ref ref=\"Size\"/></ranking><reverse_geocoding>",
       "the ranking names a field that is not there: Size"},
  };
  const SharedFolder folder;
  PrepareTown(folder);
  const LoadedLibrary library(VREL_LIBRARY);
  ComPtr<ILocatorManager> manager;
  ASSERT_EQ(S_OK, CreateInstance(kLocatorManagerClass, manager.Out()));
  // The untouched style must work first. Otherwise the failures below could have a cause that has
  // nothing to do with the faults.
  EXPECT_EQ(S_OK, TryStyle(manager.Get(), folder, u"Town"));
  int count = 0;
  for (const auto& [from, to, said] : kFaults) {
    // Starts from the good style each time, so that faults do not add up and hide one another.
    std::string style = kStreetStyle;
    // Only the first occurrence is replaced. A text that is no longer in the style stops the test
    // here, where an unspoiled style would be tried otherwise.
    const size_t place = style.find(from);
    ASSERT_NE(place, style.npos) << from;
    WriteWholeFile(folder / u"Locators/streets.lot.xml",
                   style.replace(place, std::strlen(from), to));
    // Drops the error of the round before, so that the text checked below can only come from this
    // attempt.
    SetErrorInfo(nullptr);
    // Town1, Town2 and so on: with a fresh name each time, the file looked for below cannot come
    // from an earlier round, and the good locator Town is not touched.
    EXPECT_TRUE(Failed(TryStyle(manager.Get(), folder, Format(u"Town%d", ++count)))) << from;
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr(said)) << from;
    // Before its index is built, which may take hours.
    EXPECT_FALSE(FileExists(folder / Format(u"town/Town%d.loc", count))) << from;
  }
}

TEST(StyleFaults, AreToldWithTheirPlace) { InNewProcess(ExpectFaultsToBeTold); }

// The damage adds up: first the table of streets goes, then the index, then the definition. The
// order matters, because each step relies on the files that are still whole.
void ExpectDamagedFilesToBeNamed() {
  const SharedFolder folder;
  PrepareTown(folder);
  const LoadedLibrary library(VREL_LIBRARY);
  ComPtr<ILocatorManager> manager;
  ComPtr<ILocatorWorkspace> town;
  ASSERT_EQ(S_OK, CreateInstance(kLocatorManagerClass, manager.Out()));
  ASSERT_EQ(S_OK, TryStyle(manager.Get(), folder, u"Town"));
  ASSERT_EQ(S_OK, manager->GetLocatorWorkspaceFromPath((folder / u"town").c_str(), town.Out()));
  // Opens the locator anew at each call, so that damage done since the last one is noticed. It may
  // show on opening or only when an address is asked for; either failure is returned.
  const auto find = [&] {
    ComPtr<ILocator> locator;
    ComPtr<IPropertySet> match;
    const ComPtr<IPropertySet> address = NewPropertySet();
    address->SetProperty(u"Line", Variant(u"150 N Main St"));
    const HRESULT hr = town->GetLocator(u"Town", locator.Out());
    return Failed(hr) ? hr
                      : locator.As<IAddressGeocoding>()->GeocodeAddress(address.Get(), match.Out());
  };
  // The call under test has already run when this begins, so the error text is still the one that
  // it left.
  const auto expect_failure = [](HRESULT hr, const char* said) {
    EXPECT_TRUE(Failed(hr)) << said;
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr(said));
  };

  // Rebuilding needs the table of streets, but finding does not: the locator answers from its own
  // index, as the check after the next shows.
  ASSERT_TRUE(MoveFile(folder / u"town/streets.gpkg", folder / u"away.gpkg", false));
  expect_failure(town->RebuildLocator(u"Town", nullptr), "streets.gpkg cannot be opened");
  EXPECT_EQ(S_OK, find());
  WriteWholeFile(folder / u"town/Town.lox", "no index");
  expect_failure(find(), "The index of the locator Town ");
  // A missing index must be told in the same words as a damaged one.
  DeleteFile(folder / u"town/Town.lox");
  expect_failure(find(), "The index of the locator Town ");
  // The index is still missing at this point, yet the message is about the definition: a fault
  // there is told first.
  WriteWholeFile(folder / u"town/Town.loc.xml", "<locators>");
  expect_failure(find(), "Town.loc.xml, line 1: ");
  DeleteFile(folder / u"town/Town.loc.xml");
  expect_failure(find(), "The definition of the locator Town ");
}

TEST(LocatorFiles, AreNamedWhenTheyAreDamaged) { InNewProcess(ExpectDamagedFilesToBeNamed); }

}  // namespace

}  // namespace Vrel
