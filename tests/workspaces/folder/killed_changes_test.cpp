// A process can be killed at any moment while it changes locators. Everybody else finds each of them
// whole then, as it was or as it was to be, and the next change takes away what is left over.
#include <gmock/gmock.h>

#include <filesystem>
#include <functional>

#include "file_locators.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "killed_process.h"
#include "module/com/enum_string.h"
#include "platform/data/arrays.h"
#include "suggest/completing_locator.h"
#include "workspaces/folder/suggestion_words.h"

namespace Vrel {

namespace {

namespace fs = std::filesystem;

class KilledChanges : public testing::Test, protected FileLocators {
 protected:
  void SetUp() override {
    if (!ScratchHold::IsPossible(folder / u"")) GTEST_SKIP() << "on this file system they stay";
  }
  void SaveState() {
    fs::remove_all(before.Native());
    fs::copy(folder.Native(), before.Native(), fs::copy_options::recursive);
  }
  void BringBackState() {
    for (const auto& entry : fs::directory_iterator(folder.Native())) fs::remove_all(entry);
    fs::copy(before.Native(), folder.Native(), fs::copy_options::recursive);
  }

  static std::string Answer(LocatorWorkspace* from, const String& name) {
    ComPtr<ILocator> locator;
    ComPtr<IPropertySet> answer;
    if (Failed(from->GetLocator(name.c_str(), locator.Out()))) return "cannot be opened";
    const HRESULT hr = locator.As<IAddressGeocoding>()->GeocodeAddress(
        NewRequest({{u"Line", u"120 N Main St"}}).Get(), answer.Out());
    if (Failed(hr)) return "has no index";
    const std::string match = ToUtf8(TextOf(answer.Get(), u"Match_addr"));
    if (match != kRight) return match;

    ComPtr<IPropertySet> properties;
    ComPtr<IArray> rows;
    locator.As<ILocatorImpl>()->GetProperties(properties.Out());
    if (TextOf(properties.Get(), u"UseSuggestions") == u"-") return {};
    const auto completer = locator.As<ICompleter>();
    if (completer) completer->Suggest(NewRequest({{u"text", u"120 n ma"}}).Get(), rows.Out());
    return CountOf(rows.Get()) == 1 ? "suggests" : "suggests nothing";
  }
  // All locators, and what of each is not as usual.
  std::string Find() {
    const auto fresh = LocatorWorkspace::Open(folder / u"");
    ComPtr<IEnumLocatorName> names;
    EXPECT_EQ(S_OK, fresh->GetLocatorNames(ILocatorWorkspace::kLocators, nullptr, names.Out()));
    std::string found;
    for (ComPtr<ILocatorName> name; names->Next(name.Out()) == S_OK;) {
      BString text;
      name->GetName(text.Out());
      const std::string answer = Answer(fresh.Get(), text.Str());
      found += ToUtf8(text) + (answer.empty() ? "" : " " + answer) + "; ";
    }
    return found;
  }
  std::vector<std::string> Files() {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder.Native())) {
      names.push_back(entry.path().filename());
    }
    std::ranges::sort(names);
    return names;
  }

  // Kills the change at each step: what is found then has to be `allowed`, whose last one is what
  // the change is for. Whoever does it again gets that and no other files.
  void Run(const char* what, const std::function<HRESULT(LocatorWorkspace*)>& change,
           const std::vector<std::string>& allowed, const std::vector<std::string>& files) {
    int calls = 0;
    const auto run = [&] { return change(LocatorWorkspace::Open(folder / u"").Get()); };
    for (; IsKilledAfter(calls, folder.Native(), run); ++calls) {
      const std::string found = Find();
      EXPECT_THAT(allowed, testing::Contains(found)) << what << " killed after " << calls;
      if (found == allowed.back()) {  // any other change
        Store(u"Other", u"");
        EXPECT_EQ(S_OK, workspace->DeleteLocator(u"Other"));
      } else {
        EXPECT_EQ(S_OK, run()) << what << " killed after " << calls;
      }
      EXPECT_EQ(allowed.back(), Find()) << what << " killed after " << calls;
      EXPECT_THAT(Files(), testing::ElementsAreArray(files)) << what << " killed after " << calls;
      BringBackState();
    }
    EXPECT_GT(calls, 1) << what;
    EXPECT_EQ(allowed.back(), Find()) << what;
    BringBackState();
  }

  const ClassForTest<Completer, kCompleterClass> completers_;
  static constexpr char kRight[] = "120 N MAIN ST, Springfield, MA 01101";
  TempFolder before;
};

TEST_F(KilledChanges, LeaveLocatorsWhole) {
  AddStreets();
  SaveState();
  const std::vector<std::string> files = Files();
  for (const bool has_links : {true, false}) {
    has_hard_links = has_links;
    Run("rename", [](LocatorWorkspace* town) { return town->RenameLocator(u"Streets", u"Roads"); },
        {"Streets; ", "Roads; "}, {"Roads.loc", "Roads.loc.xml", "Roads.lox", "town.gpkg"});
  }
  has_hard_links = true;
  Run("respell", [](LocatorWorkspace* town) { return town->RenameLocator(u"Streets", u"STREETS"); },
      {"Streets; ", "STREETS; "}, {"STREETS.loc", "STREETS.loc.xml", "STREETS.lox", "town.gpkg"});
  Run(
      "rebuild", [](LocatorWorkspace* town) { return town->RebuildLocator(u"Streets", nullptr); },
      {"Streets; "}, files);
  Run("copy", [](LocatorWorkspace* town) { return town->CopyLocator(u"Streets", u"Copy"); },
      {"Streets; ", "Copy; Streets; "},
      {"Copy.loc", "Copy.loc.xml", "Copy.lox", "Streets.loc", "Streets.loc.xml", "Streets.lox",
       "town.gpkg"});
  // One that is half deleted says so and can be deleted.
  Run("delete", [](LocatorWorkspace* town) { return town->DeleteLocator(u"Streets"); },
      {"Streets; ", "Streets has no index; ", "Streets cannot be opened; ", ""}, {"town.gpkg"});
}

TEST_F(KilledChanges, LeaveSuggestionsWhole) {
  AddStreets(u"Streets", AddSuggestionWords);
  SaveState();
  const std::vector<std::string> files = Files();
  const auto build = [](LocatorWorkspace* town) { return town->BuildSuggestions(u"Streets"); };
  Run("build", build, {"Streets; ", "Streets suggests; "}, files);
  EXPECT_EQ(S_OK, build(workspace.Get()));
  SaveState();
  Run(
      "rebuild", [](LocatorWorkspace* town) { return town->RebuildLocator(u"Streets", nullptr); },
      {"Streets suggests; "}, files);
  Run(
      "remove", [](LocatorWorkspace* town) { return town->RemoveSuggestions(u"Streets"); },
      {"Streets suggests; ", "Streets; "}, files);
}

// The settings stand in the entry and in the definition.
TEST_F(KilledChanges, LeaveSettingsThatBelongTogether) {
  AddStreets();
  SaveState();
  const std::vector<std::string> files = Files();
  const auto save = [&] {
    const auto town = LocatorWorkspace::Open(folder / u"");
    ComPtr<ILocator> locator;
    town->GetLocator(u"Streets", locator.Out());
    locator->SetDescription(u"Changed");
    locator.As<IGeocodingProperties>()->SetMatchIfScoresTie(VARIANT_TRUE);
    town->SaveLocator(locator.Get());
  };
  const auto is_changed = [&](const char16_t* file) {
    std::string now, old;
    EXPECT_TRUE(ReadWholeFile(folder / file, &now) && ReadWholeFile(before / file, &old));
    return now != old;
  };
  for (const bool has_links : {true, false}) {
    has_hard_links = has_links;
    int calls = 0;
    for (; IsKilledAfter(calls, folder.Native(), save); ++calls) {
      EXPECT_EQ("Streets; ", Find()) << calls;
      EXPECT_EQ(is_changed(u"Streets.loc"), is_changed(u"Streets.loc.xml")) << calls;
      save();
      EXPECT_THAT(Files(), testing::ElementsAreArray(files)) << calls;
      BringBackState();
    }
    EXPECT_GT(calls, 5);
    EXPECT_TRUE(is_changed(u"Streets.loc") && is_changed(u"Streets.loc.xml"));
    BringBackState();
  }
  has_hard_links = true;
}

// A new index takes the place of one of the two names that the old one has: the other would keep it.
TEST_F(KilledChanges, LeaveNoSecondIndexBehindARename) {
  AddStreets(u"Streets", AddSuggestionWords);
  SaveState();
  const auto rename = [&] {
    LocatorWorkspace::Open(folder / u"")->RenameLocator(u"Streets", u"Roads");
  };
  int calls = 0;
  for (; IsKilledAfter(calls, folder.Native(), rename); ++calls) {
    const std::string name = FileExists(folder / u"Streets.loc") ? "Streets" : "Roads";
    const auto town = LocatorWorkspace::Open(folder / u"");
    EXPECT_EQ(S_OK, town->BuildSuggestions(ToWide(name).c_str())) << calls;
    EXPECT_THAT(Files(), testing::IsSupersetOf({name + ".loc", name + ".loc.xml", name + ".lox"}));
    EXPECT_EQ(FileExists(folder / u"Streets.lox"), !FileExists(folder / u"Roads.lox")) << calls;
    EXPECT_EQ(FileExists(folder / u"Streets.loc.xml"), !FileExists(folder / u"Roads.loc.xml"));
    BringBackState();
  }
  EXPECT_GT(calls, 1);
}

}  // namespace

}  // namespace Vrel
