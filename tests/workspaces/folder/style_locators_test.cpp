// From a style file to the files of a locator in a folder.
#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "assign_tables.h"
#include "build/index_builder.h"
#include "full_disk.h"
#include "interfaces/engine/definition/string_enum.h"
#include "interfaces/locators/address_inputs.h"
#include "locators/style/ref_data_style.h"
#include "new_process.h"
#include "platform/com/failure.h"
#include "stop_at.h"
#include "street_definition.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

constexpr GUID kFileLocatorClass = Uuid("DA70B7E3-10B2-42E3-BFF7-6C81355862BC");

// Gives each test a folder with a street table and a style parsed from a file. The style has no
// table until AssignTable is called, which is what the first test depends on.
class StyleLocatorsTest : public FolderTest {
 protected:
  void SetUp() override {
    CreateStreetTable(folder / u"town.gpkg");
    WriteStyle(kStreetStyle);
  }
  // Replaces the file and the parsed style. A table assigned before belongs to the old object, so
  // AssignTable must be called again afterwards. A failed assertion here leaves only this method,
  // not the test that called it.
  void WriteStyle(const std::string& text) {
    WriteWholeFile(folder / u"a.lot.xml", text);
    ComPtr<IUnknownEnum> styles;
    ComPtr<IUnknown> style;
    ASSERT_EQ(S_OK, LE::ParseLocatorXml((folder / u"a.lot.xml").c_str(), styles.Out()));
    ASSERT_EQ(S_OK, styles->Next(style.Out()));
    style_ = style.As<ILocator>();
  }
  void AssignTable() {
    ASSERT_EQ(S_OK, AssignTables(style_.Get(), {OpenStreetTable(folder / u"town.gpkg").Get()}));
  }
  // Compares the beginning of the names, with case: "Town" finds Town.loc and would find Town1.loc
  // too, but not town.gpkg.
  std::vector<std::string> FilesOf(const std::string& locator) {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder.Native())) {
      const std::string name = entry.path().filename();
      if (name.starts_with(locator)) names.push_back(name);
    }
    // A directory is listed in no fixed order, and ElementsAre compares by position.
    std::ranges::sort(names);
    return names;
  }

  ClassForTest<IndexBuilder, kIndexBuilderClass> builders_;
  ClassForTest<TestLocator, kFileLocatorClass> locators_;
  // Declared last and so released first, while the two members above still exist.
  ComPtr<ILocator> style_;
};

TEST_F(StyleLocatorsTest, StoresALocatorMadeFromAStyle) {
  const auto add = [&](const char16_t* name) {
    return workspace->AddLocator(name, style_.Get(), nullptr, nullptr, nullptr);
  };
  // The refused attempt must leave no file behind, and the same name must be free for the second
  // attempt below.
  EXPECT_EQ(E_FAIL, add(u"Town"));  // without its table
  EXPECT_THAT(FilesOf("Town"), testing::ElementsAre());
  AssignTable();
  ASSERT_EQ(S_OK, add(u"Town"));
  EXPECT_THAT(FilesOf("Town"), testing::ElementsAre("Town.loc", "Town.loc.xml", "Town.lox"));

  // The stored definition has to be readable by itself, without the style it came from.
  const auto definition = MakeObject<LE::Configuration>();
  EXPECT_EQ(S_OK, definition->LoadFromFile((folder / u"Town.loc.xml").c_str()));
  // Making a locator does not use the style up: the same object makes another one.
  EXPECT_EQ(S_OK, add(u"Second"));
}

// There it would find the user's own files.
TEST_F(StyleLocatorsTest, LeavesNoIncludeInALocator) {
  std::string style = kStreetStyle;
  // The style must contain "<plugins>", since inserting at npos throws.
  style.insert(style.find("<plugins>"), "<include uri='accounts.xml' strict='false'/>");
  WriteStyle(style);
  AssignTable();
  ASSERT_EQ(S_OK, workspace->AddLocator(u"Town", style_.Get(), nullptr, nullptr, nullptr));
  std::string definition;
  ASSERT_TRUE(ReadWholeFile(folder / u"Town.loc.xml", &definition));
  EXPECT_EQ(definition.npos, definition.find("<include"));
}

TEST_F(StyleLocatorsTest, ClosesWhatIsMadeOfAClosedStyle) {
  AssignTable();
  // The style was already parsed in SetUp, so the rights of its file have to be looked up when the
  // locator is made. Every file of the locator must then have the same 0600.
  ASSERT_EQ(0, chmod((folder.Native() + "/a.lot.xml").c_str(), 0600));
  ASSERT_EQ(S_OK, workspace->AddLocator(u"Town", style_.Get(), nullptr, nullptr, nullptr));
  for (const std::string& file : FilesOf("Town")) {
    const auto rights = std::filesystem::status(folder.Native() + '/' + file).permissions();
    EXPECT_EQ(std::filesystem::perms(0600), rights) << file;
  }
}

TEST_F(StyleLocatorsTest, MakesLocatorsForSeveralThreads) {
  // The threads share one style object and its table, while each opens a workspace of its own over
  // the same folder.
  AssignTable();
  std::vector<std::jthread> threads;
  for (const String name : {u"Town1", u"Town2", u"Town3"}) {
    // The name is copied into the thread, since the loop variable is gone before the thread needs
    // it. The rest is taken by reference and outlives the threads.
    threads.emplace_back([&, name] {
      const auto own = LocatorWorkspace::Open(folder / u"");
      EXPECT_EQ(S_OK, own->AddLocator(name.c_str(), style_.Get(), nullptr, nullptr, nullptr));
    });
  }
  // Destroying a jthread joins it, so the files are looked at after the last thread has finished.
  threads.clear();
  for (const std::string name : {"Town1", "Town2", "Town3"}) {
    EXPECT_THAT(FilesOf(name),
                testing::ElementsAre(name + ".loc", name + ".loc.xml", name + ".lox"));
  }
}

TEST_F(StyleLocatorsTest, SavesNoStyleOverOneOfAnotherFolder) {
  ASSERT_TRUE(CreateFolder(folder / u"sent"));
  const auto sent = LocatorWorkspace::Open(folder / u"sent");
  ComPtr<ILocatorStyle> style;
  // Both folders get a style of the same name. The refusal below is therefore about where the
  // style was opened, not about a name that the folder lacks.
  for (LocatorWorkspace* each : {workspace.Get(), sent.Get()}) {
    ASSERT_EQ(S_OK, each->AddLocatorStyle(u"Mine", style_.As<ILocatorStyle>().Get()));
  }
  ASSERT_EQ(S_OK, sent->GetLocatorStyle(u"Mine", style.Out()));
  EXPECT_EQ(E_INVALIDARG, workspace->SaveLocator(style.As<ILocator>().Get()));
  EXPECT_EQ(S_OK, sent->SaveLocator(style.As<ILocator>().Get()));
}

// The default workspace has those of two folders, and styles of files that hold several.
TEST_F(StyleLocatorsTest, SavesOnlyWhatWasOpenedByWhateverWay) {
  // The environment belongs to the whole process, so it is changed in a separate one that the
  // other tests do not see.
  InNewProcess([&] {
    setenv("XDG_DATA_HOME", folder.Native().c_str(), 1);
    setenv("VREL_HOME", folder.Native().c_str(), 1);
    std::filesystem::create_directories(folder.Native() + "/Locators");
    std::filesystem::create_directories(folder.Native() + "/Vrel/Locators");
    // The default workspace covers the two folders that are also opened one by one here, so each
    // locator can be reached in two ways.
    const auto defaults = LocatorWorkspace::Open(u""),
               installed = LocatorWorkspace::Open(folder / u"Locators"),
               own = LocatorWorkspace::Open(folder / u"Vrel/Locators");
    const auto open = [](LocatorWorkspace* from, const char16_t* name, bool is_style) {
      ComPtr<ILocatorStyle> style;
      ComPtr<ILocator> locator;
      EXPECT_EQ(S_OK, is_style ? from->GetLocatorStyle(name, style.Out())
                               : from->GetLocator(name, locator.Out()));
      return is_style ? style.As<ILocator>() : locator;
    };
    // The same names lie in both folders. What the default workspace opens under them must be the
    // installed one, as the results below show.
    for (LocatorWorkspace* each : {installed.Get(), own.Get()}) {
      EXPECT_EQ(S_OK, Add(each, u"World"));
      EXPECT_EQ(S_OK, each->AddLocatorStyle(u"Mine", style_.As<ILocatorStyle>().Get()));
    }
    // Saving works between the default workspace and the installed folder in both directions. With
    // the own folder it is refused in both, though that folder has a locator and a style of these
    // names.
    for (const auto& [name, is_style] : {std::pair(u"World", false), {u"Mine", true}}) {
      EXPECT_EQ(S_OK, installed->SaveLocator(open(defaults.Get(), name, is_style).Get()));
      EXPECT_EQ(S_OK, defaults->SaveLocator(open(installed.Get(), name, is_style).Get()));
      EXPECT_EQ(E_INVALIDARG, own->SaveLocator(open(defaults.Get(), name, is_style).Get()));
      EXPECT_EQ(E_INVALIDARG, defaults->SaveLocator(open(own.Get(), name, is_style).Get()));
    }
    BString name;
    EXPECT_EQ(S_OK, style_->GetName(name.Out()));
    // Now the installed folder has the style inside a file, and the own folder a stored one of the
    // same name. The default workspace opens the one from the file, so the own folder must refuse
    // to save it.
    std::filesystem::copy_file(folder.Native() + "/a.lot.xml",
                               folder.Native() + "/Locators/a.lot.xml");
    EXPECT_EQ(S_OK, own->AddLocatorStyle(name.c_str(), style_.As<ILocatorStyle>().Get()));
    EXPECT_EQ(E_INVALIDARG, own->SaveLocator(open(defaults.Get(), name.c_str(), true).Get()));
  });
}

TEST_F(StyleLocatorsTest, GivesAStoredStyleBackWhole) {
  ComPtr<ILocatorStyle> stored;
  BString name;
  // This score has a long way to go: into the stored style, back out of it, and into the entry of
  // the locator made from it, where it is looked for below.
  ASSERT_EQ(S_OK, style_.As<IGeocodingProperties>()->SetMinimumMatchScore(77));
  ASSERT_EQ(S_OK, workspace->AddLocatorStyle(u"Mine", style_.As<ILocatorStyle>().Get()));
  // A class that somebody else has written there makes no other kind of locator.
  std::ofstream(folder.Native() + "/Mine.lot", std::ios::app)
      << "\nTolvane::CLSID = {85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}\n";
  ASSERT_EQ(S_OK, workspace->GetLocatorStyle(u"Mine", stored.Out()));
  // From here AssignTable and AddLocator work on the stored style instead of the parsed one.
  style_ = stored.As<ILocator>();
  style_->GetName(name.Out());
  EXPECT_EQ(name, u"Mine");
  AssignTable();
  EXPECT_EQ(S_OK, workspace->AddLocator(u"Town", style_.Get(), nullptr, nullptr, nullptr));
  EXPECT_THAT(FilesOf("Town"), testing::ElementsAre("Town.loc", "Town.loc.xml", "Town.lox"));
  std::string entry;
  ReadWholeFile(folder / u"Town.loc", &entry);
  // The line break in front makes this match a CLSID at the start of a line only, so the line
  // "Tolvane::CLSID" could not satisfy it.
  EXPECT_THAT(entry, testing::HasSubstr("\nCLSID = " + ToUtf8(GuidToText(kFileLocatorClass))));
  EXPECT_THAT(entry, testing::Not(testing::HasSubstr("::CLSID")));
  EXPECT_THAT(entry, testing::HasSubstr("MinimumMatchScore = 77"));

  // Without a definition a locator would find nothing.
  const auto bare = NewStyle();
  // The class alone is not enough to make a locator, and the attempt must leave no file.
  bare->properties->SetProperty(u"CLSID", Variant(GuidToText(kFileLocatorClass)));
  EXPECT_EQ(E_FAIL, workspace->AddLocator(u"Bare", bare.Get(), nullptr, nullptr, nullptr));
  EXPECT_THAT(FilesOf("Bare"), testing::ElementsAre());
}

TEST_F(StyleLocatorsTest, LeavesNothingOfWhatDoesNotComeToItsEnd) {
  AssignTable();
  const std::string before = Files();
  const auto add = [&](const char16_t* name, ITrackCancel* tracker) {
    return workspace->AddLocator(name, style_.Get(), nullptr, tracker, nullptr);
  };
  // Far more patience than the work needs. What is left tells how often the tracker was asked:
  // with 999,980 left, there were 20 questions.
  constexpr int kPatient = 1'000'000;
  const auto count = MakeObject<StopAt>(kPatient);
  ASSERT_EQ(S_OK, add(u"Trial", count.Get()));
  // The trial must be gone again, or the folder would differ from the state in "before".
  ASSERT_EQ(S_OK, workspace->DeleteLocator(u"Trial"));
  const int questions = kPatient - count->left;
  ASSERT_GT(questions, 3);
  // Stops at the start, in the middle and at the last question. For 20 questions the values are 0,
  // 10 and 19.
  for (const int patience : {0, questions / 2, questions - 1}) {
    EXPECT_EQ(E_ABORT, add(u"Town", MakeObject<StopAt>(patience).Get())) << patience;
    EXPECT_EQ(before, Files()) << patience;
  }
  HRESULT hr = E_FAIL;
  int failed = 0;
  // The limits are 100, 400, 1600, 6400 and so on, until the locator fits. More than three
  // failures are asked for below, so that the disk runs full at different steps of the work.
  for (rlim_t bytes = 100; Failed(hr); bytes *= 4) {
    {
      // The limit ends with this block, before the folder is read and compared.
      const FullDisk disk(bytes);
      hr = add(u"Town", nullptr);
    }
    if (Succeeded(hr)) break;
    ++failed;
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::ContainsRegex(FullDisk::kSentence)) << bytes;
    EXPECT_EQ(before, Files()) << bytes;
  }
  EXPECT_GT(failed, 3);
}

}  // namespace

}  // namespace Vrel
