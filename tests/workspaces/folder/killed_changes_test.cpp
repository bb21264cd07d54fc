// A process can be killed at any moment while it changes locators. Everybody else finds each of them
// whole then, as it was or as it was to be, and the next change takes away what is left over. Several
// processes may change one at once: then it is as if one had done so after the other.
#include <gmock/gmock.h>
#include <unistd.h>

#include <chrono>
#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <set>

#include "file_locators.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "killed_process.h"
#include "module/com/enum_string.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"
#include "platform/data/metadata.h"
#include "platform/geometry/geometry.h"
#include "suggest/completing_locator.h"
#include "workspaces/folder/suggestion_words.h"
#include "workspaces/manager/locator_packaging.h"

namespace Vrel {

namespace {

namespace fs = std::filesystem;

class KilledChanges : public testing::Test, protected FileLocators {
 protected:
  // A skip in SetUp also keeps the body of the test from running.
  void SetUp() override {
    if (!ScratchHold::IsPossible(folder / u"")) GTEST_SKIP() << "on this file system they stay";
  }
  // Replaces the earlier state as a whole, so a test can call this again when it needs another
  // starting point.
  void SaveState() {
    fs::remove_all(before.Native());
    fs::copy(folder.Native(), before.Native(), fs::copy_options::recursive);
  }
  void BringBackState() {
    // Empties the folder without removing it, so the owner that a test has given to it stays.
    for (const auto& entry : fs::directory_iterator(folder.Native())) fs::remove_all(entry);
    fs::copy(before.Native(), folder.Native(), fs::copy_options::recursive);
  }

  // Tells how far a locator gets: it opens, has an index, finds the right address, suggests. The
  // empty text means that it is as usual, with the right match and no setting for suggestions. A
  // wrong match is returned as it is, so that the failure shows it.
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
    // Opened anew each time, so that the answer comes from the files and not from what the
    // workspace of the fixture may still know.
    const auto fresh = LocatorWorkspace::Open(folder / u"");
    ComPtr<IEnumLocatorName> names;
    EXPECT_EQ(S_OK, fresh->GetLocatorNames(ILocatorWorkspace::kLocators, nullptr, names.Out()));
    std::string found;
    for (ComPtr<ILocatorName> name; names->Next(name.Out()) == S_OK;) {
      BString text;
      name->GetName(text.Out());
      const std::string answer = Answer(fresh.Get(), text.Str());
      // Gives, for example, "Copy suggests; Streets; " for two locators of which just the first
      // has suggestions. An empty folder gives "".
      found += ToUtf8(text) + (answer.empty() ? "" : " " + answer) + "; ";
    }
    return found;
  }
  std::vector<std::string> Files() {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder.Native())) {
      names.push_back(entry.path().filename());
    }
    // A directory is read in no particular order, while the callers compare the names one by one.
    std::ranges::sort(names);
    return names;
  }

  // Kills the change at each step, or each n-th: what is found then has to be `allowed`, whose last
  // one is what the change is for. Whoever does it again gets that and no other files.
  void Run(const char* what, const std::function<HRESULT(LocatorWorkspace*)>& change,
           const std::vector<std::string>& allowed, const std::vector<std::string>& files,
           int n = 1) {
    int calls = 0;
    const auto run = [&] { return change(LocatorWorkspace::Open(folder / u"").Get()); };
    // IsKilledAfter is false once the change gets to its end before its turn to be killed, which
    // ends the loop. With n = 5 the change is killed after 0, 5, 10 and so on calls.
    for (; IsKilledAfter(calls, folder.Native(), run); calls += n) {
      const std::string found = Find();
      EXPECT_THAT(allowed, testing::Contains(found)) << what << " killed after " << calls;
      // The change has reached its goal already and could fail if repeated: after a rename there
      // is no Streets left to rename. So adding and deleting another locator has to clear away the
      // leftovers instead.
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
    // Makes sure that the loop has killed the change at all; otherwise the checks in it would have
    // proved nothing.
    EXPECT_GT(calls, 1) << what;
    // The last run was not killed, so its result must be the goal itself.
    EXPECT_EQ(allowed.back(), Find()) << what;
    BringBackState();
  }

  const ClassForTest<Completer, kCompleterClass> completers_;
  static constexpr char kRight[] = "120 N MAIN ST, Springfield, MA 01101";
  TempFolder before;
};

TEST_F(KilledChanges, LeaveLocatorsWhole) {
  AddStreets();
  // In a container root often works in a folder of somebody else. Others work in their own.
  EXPECT_EQ(geteuid() == 0, chown(folder.Native().c_str(), 65534, 65534) == 0);
  SaveState();
  const std::vector<std::string> files = Files();
  // The rename has to keep its promise both with hard links and on a file system that has none.
  for (const bool has_links : {true, false}) {
    has_hard_links = has_links;
    Run("rename", [](LocatorWorkspace* town) { return town->RenameLocator(u"Streets", u"Roads"); },
        {"Streets; ", "Roads; "}, {"Roads.loc", "Roads.loc.xml", "Roads.lox", "town.gpkg"});
  }
  // The flag outlives this loop, so it is set back for what follows.
  has_hard_links = true;
  // The old and the new name differ in case alone, so the locator must not be in its own way.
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
  const auto copy = [&](LocatorWorkspace* town) {
    // "Copy; Streets; " is not among the allowed states below: nobody may see the copy before it
    // has its suggestions.
    return town->AddLocatorWithSuggestions(u"Copy", Open().Get(), nullptr, nullptr, nullptr);
  };
  Run("add", copy, {"Streets; ", "Copy suggests; Streets; "},
      {"Copy.loc", "Copy.loc.xml", "Copy.lox", "Streets.loc", "Streets.loc.xml", "Streets.lox",
       "town.gpkg"});
  const auto build = [](LocatorWorkspace* town) { return town->BuildSuggestions(u"Streets"); };
  // The list of files was taken before there were suggestions and is expected after the build as
  // well: they get no file of their own.
  Run("build", build, {"Streets; ", "Streets suggests; "}, files);
  // Builds once without being killed, so that the saved state for the next two runs has
  // suggestions: a rebuild has to keep them, and their removal must leave a whole locator.
  EXPECT_EQ(S_OK, build(workspace.Get()));
  SaveState();
  Run(
      "rebuild", [](LocatorWorkspace* town) { return town->RebuildLocator(u"Streets", nullptr); },
      {"Streets suggests; "}, files);
  Run(
      "remove", [](LocatorWorkspace* town) { return town->RemoveSuggestions(u"Streets"); },
      {"Streets suggests; ", "Streets; "}, files);
}

TEST_F(KilledChanges, LeaveNoHalfPackage) {
  const TempFolder source;
  const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
  const ComPtr<IEnvelope> area = MakeEnvelope(-72.6, 42.09, -72.5885, 42.11, degrees.Get());
  AddStreets(u"Streets", AddSuggestionWords);
  ASSERT_EQ(S_OK, workspace->BuildSuggestions(u"Streets"));
  // The locator moves to a folder of its own and is deleted here, so that the package starts from
  // a folder with nothing but town.gpkg and whatever appears comes from packaging.
  fs::copy(folder.Native(), source.Native(), fs::copy_options::recursive);
  ASSERT_EQ(S_OK, workspace->DeleteLocator(u"Streets"));
  SaveState();
  const auto package = [&](LocatorWorkspace*) {
    ComPtr<ILocatorName> name;
    LocatorWorkspace::Open(source / u"")->GetLocatorName(u"Streets", name.Out());
    PackageOptions options{.version_folder = false, .area = area.Get()};
    // Turns a failure into an HRESULT, which is what Run expects of a change.
    return Guard([&] { PackageLocator(name.Get(), folder / u"", options); });
  };
  Run("package", package, {"", "Streets suggests; "},
      {"Streets.loc", "Streets.loc.xml", "Streets.lox", "town.gpkg"}, /*n=*/5);
}

// The settings stand in the entry and in the definition.
TEST_F(KilledChanges, LeaveSettingsThatBelongTogether) {
  AddStreets();
  SaveState();
  const std::vector<std::string> files = Files();
  // Changes two settings and saves them. Results are not checked here, because the process may be
  // killed in between; the files tell what came of it.
  const auto save = [&] {
    const auto town = LocatorWorkspace::Open(folder / u"");
    ComPtr<ILocator> locator;
    town->GetLocator(u"Streets", locator.Out());
    locator->SetDescription(u"Changed");
    locator.As<IGeocodingProperties>()->SetMatchIfScoresTie(VARIANT_TRUE);
    town->SaveLocator(locator.Get());
  };
  // Compares the bytes with those of the saved state. Through a link it reads the target, so it
  // also works for a definition that lies elsewhere.
  const auto is_changed = [&](const char16_t* file) {
    std::string now, old;
    EXPECT_TRUE(ReadWholeFile(folder / file, &now) && ReadWholeFile(before / file, &old));
    return now != old;
  };
  const TempFolder disk;
  const String far = disk / u"far.loc.xml";
  for (const std::string way : {"hard links", "no hard links", "a definition elsewhere"}) {
    has_hard_links = way != "no hard links";
    // Sets up the folder for one trial. The distant definition lies outside the folder, where
    // BringBackState does not reach; copying it again undoes what the last trial has written
    // there.
    const auto begin = [&] {
      BringBackState();
      if (way != "a definition elsewhere") return;
      ASSERT_TRUE(CopyFile(folder / u"Streets.loc.xml", far));
      ASSERT_TRUE(DeleteFile(folder / u"Streets.loc.xml"));
      fs::create_symlink(NativePath(far), NativePath(folder / u"Streets.loc.xml"));
    };
    int calls = 0;
    for (begin(); IsKilledAfter(calls, folder.Native(), save); ++calls) {
      EXPECT_EQ("Streets; ", Find()) << way << calls;
      // Both files have changed or neither has: a reader must not find new settings in one and old
      // ones in the other.
      EXPECT_EQ(is_changed(u"Streets.loc"), is_changed(u"Streets.loc.xml")) << way << calls;
      // Saving again has to succeed over the leftovers and to take them away, so that the files
      // are those of the beginning.
      save();
      EXPECT_THAT(Files(), testing::ElementsAreArray(files)) << way << calls;
      begin();
    }
    EXPECT_GT(calls, 5);
    // The run that ended the loop was not killed, so both files must have the new settings.
    EXPECT_TRUE(is_changed(u"Streets.loc") && is_changed(u"Streets.loc.xml"));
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
    // The entry decides which of the two names the locator has after the kill.
    const std::string name = FileExists(folder / u"Streets.loc") ? "Streets" : "Roads";
    const auto town = LocatorWorkspace::Open(folder / u"");
    EXPECT_EQ(S_OK, town->BuildSuggestions(ToWide(name).c_str())) << calls;
    // Other files may remain at this point. What counts are the next two checks, by which exactly
    // one of the two names has an index and one a definition.
    EXPECT_THAT(Files(), testing::IsSupersetOf({name + ".loc", name + ".loc.xml", name + ".lox"}));
    EXPECT_EQ(FileExists(folder / u"Streets.lox"), !FileExists(folder / u"Roads.lox")) << calls;
    EXPECT_EQ(FileExists(folder / u"Streets.loc.xml"), !FileExists(folder / u"Roads.loc.xml"));
    BringBackState();
  }
  EXPECT_GT(calls, 1);
}

// ---- Several processes at once -----------------------------------------------------------------

class ChangesAtOnce : public KilledChanges {
 protected:
  struct Change {
    const char* name;
    std::function<HRESULT(LocatorWorkspace*)> run;
    bool is_build = false;  // fails when others have changed the locator meanwhile
  };

  // Leaves the word Changed in the files and Describe leaves Described. State() looks for these
  // two to see whose work has survived.
  static HRESULT Save(LocatorWorkspace* town) {
    ComPtr<ILocator> locator;
    if (const HRESULT hr = town->GetLocator(u"Streets", locator.Out()); Failed(hr)) return hr;
    locator->SetDescription(u"Changed");
    locator.As<IGeocodingProperties>()->SetMatchIfScoresTie(VARIANT_TRUE);
    return town->SaveLocator(locator.Get());
  }

  static HRESULT Describe(LocatorWorkspace* town) {
    const auto metadata = CreateObject<IPropertySet>(kXmlPropertySetClass);
    metadata->SetProperty(u"Title", Variant(u"Described"));
    return town->PutMetadata(u"Streets", metadata.Get());
  }

  static HRESULT Synchronize(LocatorWorkspace* town) {
    ComPtr<ILocatorName> name;
    const HRESULT hr = town->GetLocatorName(u"Streets", name.Out());
    return Failed(hr) ? hr : name.As<IMetadata>()->Synchronize();
  }

  // What a user finds: the answers of all locators, their settings and other files.
  std::string State() {
    // Might begin with "Streets; Streets.loc (Changed) ". Other files than entries and definitions
    // add just their names.
    std::string state = Find();
    for (const std::string& file : Files()) {
      std::string text;
      state += file + " ";
      if (!file.ends_with(".loc") && !file.ends_with(".loc.xml")) continue;
      EXPECT_TRUE(ReadWholeFile(folder / ToWide(file), &text));
      for (const char* word : {"Changed", "Described"}) {
        if (text.find(word) != std::string::npos) state += "(" + std::string(word) + ") ";
      }
      // An entry that lacks the first start time has been rebuilt. The new time itself is not
      // shown, as it differs from run to run and results could not be compared.
      if (file.ends_with(".loc") && text.find(start_time_) == std::string::npos) {
        state += "(rebuilt) ";
      }
    }
    return state;
  }
  // Ends a trial: it also brings back the saved state. The map sorts by name, so the text is the
  // same whichever change came first.
  std::string Tell(const std::map<std::string, bool>& told) {
    std::string text;
    for (const auto& [name, done] : told) text += name + (done ? " done, " : " failed, ");
    text += State();
    BringBackState();
    return text;
  }
  bool Do(const Change& change) {
    return Succeeded(change.run(LocatorWorkspace::Open(folder / u"").Get()));
  }

  // All that may come of two changes.
  const std::set<std::string>& OneAfterTheOther(const Change& a, const Change& b) {
    // The results are worked out once for a pair and then looked up by both names, such as
    // "savedescribe".
    std::set<std::string>& results = allowed_[a.name + std::string(b.name)];
    if (!results.empty()) return results;
    // Runs the two in both orders, each time from the saved state that Tell has brought back.
    for (const auto& [first, second] : {std::pair(&a, &b), std::pair(&b, &a)}) {
      const bool done = Do(*first);
      results.insert(Tell({{first->name, done}, {second->name, Do(*second)}}));
      if (!first->is_build) continue;
      // A build may give up because of the other change. Then the second alone has had an effect,
      // and that result is allowed, too.
      results.insert(Tell({{first->name, false}, {second->name, Do(*second)}}));
    }
    return results;
  }
  // The second one comes when the first has done some of its steps, and waits for it or not. False
  // when the first has no more steps.
  bool AtOnce(const Change& a, const Change& b, int calls, std::string* result) {
    StoppedProcess first(calls, folder.Native(), [&] { return Do(a) ? 0 : 1; });
    const bool is_stopped = first.IsStopped();
    if (is_stopped) {
      const pid_t second = fork();
      // Leaves the forked copy at once; otherwise it would go on with the test and remove the
      // folder under its parent.
      if (second == 0) _exit(Do(b) ? 0 : 1);
      int status = 0;
      pid_t ended = 0;
      // Waits up to 20 times 5 ms, so 100 ms. If the second has not ended by then it is taken to
      // wait for the first, which must go on before anybody waits for the second without a limit.
      for (int i = 0; i < 20 && ended == 0; ++i) {
        usleep(5000);
        ended = waitpid(second, &status, WNOHANG);
      }
      const bool done = first.Continue() == 0;
      // Needed just when the loop above has not collected the process yet; a second wait for it
      // would fail.
      if (ended == 0) waitpid(second, &status, 0);
      EXPECT_TRUE(WIFEXITED(status)) << b.name;
      *result = Tell({{a.name, done}, {b.name, WEXITSTATUS(status) == 0}});
    }
    // Tell has done this already if there was a result. It is for a first change that ran to its
    // end without being stopped.
    BringBackState();
    return is_stopped;
  }

  // Each change while another one stands still after any of its steps. There are more of them than a
  // test has time for: VREL_TEST_SECONDS may be longer. A busy machine gets the time for two trials.
  void RunPairs(std::initializer_list<Change> changes, int seconds = 15) {
    ComPtr<IPropertySet> properties;
    ASSERT_EQ(S_OK, Open().As<ILocatorImpl>()->GetProperties(properties.Out()));
    // Noted before any trial, as State() recognizes a rebuilt entry by the lack of this text.
    start_time_ = ToUtf8(TextOf(properties.Get(), u"RebuildStartTime"));
    SaveState();
    struct Trial {
      const Change *first, *second;
      int calls;
    };
    std::deque<Trial> trials;
    for (const Change& a : changes) {
      for (const Change& b : changes) {
        // Both orders are tried, as it matters which one is stopped: 7 changes give 42 pairs. The
        // addresses are compared because a change is no pair with itself.
        if (&a != &b) trials.push_back({&a, &b, 0});
      }
    }
    const char* const patience = getenv("VREL_TEST_SECONDS");
    // A value that is no number counts as 0 seconds, which leaves the two trials that are made in
    // any case.
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::seconds(patience ? std::atoi(patience) : seconds);
    int count = 0;
    // The pairs take turns: each goes to the end of the queue with one more step, so that all have
    // been tried at step 0 before one is tried at step 1. When the time is up, no pair has been
    // left out for another.
    for (; !trials.empty() && (count < 2 || std::chrono::steady_clock::now() < end);
         trials.pop_front()) {
      const auto [first, second, calls] = trials.front();
      std::string result;
      // The first had no more steps. The continue still runs pop_front, so the pair is dropped for
      // good.
      if (!AtOnce(*first, *second, calls, &result)) continue;
      EXPECT_THAT(OneAfterTheOther(*first, *second), testing::Contains(result))
          << second->name << " after " << calls << " steps of " << first->name;
      trials.push_back({first, second, calls + 1});
      ++count;
    }
    EXPECT_GT(count, 1);
  }

  std::map<std::string, std::set<std::string>> allowed_;
  std::string start_time_;
};

TEST_F(ChangesAtOnce, LeaveWhatOneAfterTheOtherWould) {
  AddStreets();
  // Some of these have to fail in some orders, such as "rename back" while there is no Roads. That
  // is part of the expected text, so a wrong success is noticed as well.
  RunPairs({{"save", Save},
            {"describe", Describe},
            {"delete", [](auto* town) { return town->DeleteLocator(u"Streets"); }},
            {"rename", [](auto* town) { return town->RenameLocator(u"Streets", u"Roads"); }},
            {"rename back", [](auto* town) { return town->RenameLocator(u"Roads", u"Streets"); }},
            {"rebuild", [](auto* town) { return town->RebuildLocator(u"Streets", nullptr); }, true},
            {"copy", [](auto* town) { return town->CopyLocator(u"Streets", u"Roads"); }}});
}

// What a locator writes into its metadata stands beside the settings that others save.
TEST_F(ChangesAtOnce, SynchronizeTheMetadataWithoutLosingAny) {
  // Three changes make just 6 pairs, hence the shorter time.
  AddStreets();
  RunPairs({{"save", Save}, {"describe", Describe}, {"synchronize", Synchronize}}, 5);
}

// Another locator may get the name of the one that is being copied.
TEST_F(ChangesAtOnce, CopyTheIndexThatBelongsToTheDefinition) {
  AddStreets();
  const String other = folder / u"other.gpkg";
  // The other table holds one street, the last, so Lanes cannot give the usual answer. If Copy got
  // the definition of one and the index of the other, its answer would give that away.
  CreateStreetTable(other, u"Streets", std::span(kStreets).last(1));
  AddStreets(u"Lanes", [&](String* definition) { *definition = StreetDefinition(other); });
  ASSERT_NE("", Answer(workspace.Get(), u"Lanes"));
  SaveState();
  does_call_before = true;
  int swaps = 0;
  bool is_stopped = true;
  // The last round is the one in which the copy is no longer stopped; it is still checked, and
  // then the loop ends.
  for (int calls = 0; is_stopped; ++calls) {
    StoppedProcess copying(calls, folder.Native(), [&] {
      const auto town = LocatorWorkspace::Open(folder / u"");
      return Succeeded(town->CopyLocator(u"Streets", u"Copy")) ? 0 : 1;
    });
    is_stopped = copying.IsStopped();
    const bool is_free = !FileExists(folder / u"Streets.saving");  // else nobody can rename it
    if (is_free) {
      EXPECT_EQ(S_OK, workspace->RenameLocator(u"Streets", u"Old"));
      // From here on the name Streets belongs to the locator with the other table, while the copy
      // is still under way.
      EXPECT_EQ(S_OK, workspace->RenameLocator(u"Lanes", u"Streets"));
      ++swaps;
    }
    // The copy may report a failure after the swap. If it reports success, it must answer like the
    // Streets that it was started for.
    if (copying.Continue() == 0) EXPECT_EQ("", Answer(workspace.Get(), u"Copy")) << calls;
    BringBackState();
  }
  // If the claim had been held at every stop, nothing would have been swapped and the test would
  // show nothing.
  EXPECT_GT(swaps, 0);
  does_call_before = false;
}

TEST_F(ChangesAtOnce, LeaveTheSuggestionsOfTheirIndex) {
  AddStreets(u"Streets", AddSuggestionWords);
  ASSERT_EQ(S_OK, workspace->BuildSuggestions(u"Streets"));
  // All but the save are marked as builds, so they may fail when the other change comes in
  // between.
  RunPairs(
      {{"save", Save},
       {"remove", [](auto* town) { return town->RemoveSuggestions(u"Streets"); }, true},
       {"build", [](auto* town) { return town->BuildSuggestions(u"Streets"); }, true},
       {"rebuild", [](auto* town) { return town->RebuildLocator(u"Streets", nullptr); }, true}});
}

}  // namespace

}  // namespace Vrel
