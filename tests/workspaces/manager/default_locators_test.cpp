/*
 * Checks how the manager puts its default locators together from two XML lists, one of the user
 * and one of the installation. Both lists are written into a temporary home, and Names turns the
 * result into a line of display names that can be compared.
 */
#include "workspaces/manager/default_locators.h"

#include "new_process.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

class DefaultLocatorsTest : public FolderTest {
 protected:
  // Names to show, joined by commas.
  static std::string Names(HRESULT result = S_OK) {
    // A new manager for each call, so that nothing an earlier one has read can answer.
    const auto manager = MakeObject<LocatorManager>();
    ComPtr<IEnumLocatorName> names;
    EXPECT_EQ(result, manager->GetDefaultLocatorNames(names.Out()));
    std::string joined;
    // The enumerator may be null after a failure, and then the loop does not run.
    for (ComPtr<ILocatorName> name; names && names->Next(name.Out()) == S_OK;) {
      BString text;
      name.As<ILocatorDisplayName>()->GetDisplayName(text.Out());
      joined += ToUtf8(text) + ",";
    }
    return joined;
  }
};

TEST_F(DefaultLocatorsTest, TheUsersAndThoseOfTheInstallation) {
  // The environment belongs to the whole process, so it is changed in a separate one.
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    setenv("VREL_HOME", home.Native().c_str(), 1);
    CreateFolder(home / u"Locators");
    const String own = home / u"Vrel/Locators/DefaultLocators.xml";
    const String system = home / u"Locators/DefaultLocators.xml";

    // A file that explains the form, and that is valid itself.
    EXPECT_EQ("", Names());
    std::string text;
    ASSERT_TRUE(ReadWholeFile(own, &text));
    EXPECT_NE(std::string::npos, text.find("in the " + ToUtf8(system) + " file."));
    EXPECT_EQ("", Names());

    TempFolder town;
    const auto workspace = LocatorWorkspace::Open(town / u"");
    ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
    const auto reference = [&](const std::string& name, const std::string& shown) {
      return "<locator_ref><name>" + name + "</name><display_name>" + shown +
             "</display_name><workspace_properties>"
             "<factory_progid>vrelTassvirn.ShapefileWorkspaceFactory</factory_progid><path>" +
             town.Native() + "</path></workspace_properties></locator_ref>";
    };
    const auto list = [](const std::string& append, const std::string& references) {
      return "<default_locators append_system_locators='" + append + "'><!-- -->" + references +
             "</default_locators>";
    };
    // The missing locator is skipped without an error, and an empty display name gives way to the
    // locator's own name.
    WriteWholeFile(system, list("false", reference("Missing", "") + reference("Streets", "")));
    const struct {
      const char *append, *result;
    } cases[] = {{"false", "Mine,"}, {"true", "Mine,Streets,"}, {"perhaps", "Streets,"}};
    // With "true" the installation's list follows the user's. A value that is neither true nor
    // false drops the user's list, and "Streets" of the installation remains.
    for (const auto& each : cases) {
      WriteWholeFile(own, list(each.append, reference("Streets", "Mine")));
      EXPECT_EQ(each.result, Names()) << each.append;
    }
    std::string beside = reference("Streets", "Beside");
    const auto there = std::filesystem::relative(town.Native(), home.Native() + "/Vrel/Locators");
    // A relative path counts from the folder of the list that contains it.
    beside.replace(beside.find(town.Native()), town.Native().size(), there);
    WriteWholeFile(own, list("false", beside));
    EXPECT_EQ("Beside,", Names());
    ComPtr<IEnumLocator> locators;
    ComPtr<ILocator> locator;
    ASSERT_EQ(S_OK, MakeObject<LocatorManager>()->GetDefaultLocators(locators.Out()));
    EXPECT_EQ(S_OK, locators->Next(locator.Out()));

    WriteWholeFile(own, "damaged");
    WriteWholeFile(system, "damaged");
    EXPECT_EQ("", Names(E_FAIL));
    // The explaining text is written where no list exists; a damaged one must stay as the user
    // left it.
    ReadWholeFile(own, &text);
    EXPECT_EQ("damaged", text);
  });
}

}  // namespace

}  // namespace Vrel
