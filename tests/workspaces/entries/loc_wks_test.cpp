/*
 * Takes locators through opening, adding, renaming, deleting and rebuilding on a TestStore, which
 * has its entries in the map records and its index and metadata as .lox and .loc.xml files in a
 * temporary folder. The objects of the tests note their calls in the list calls, from which the
 * order of steps is checked. A step named in failing_call fails with E_ACCESSDENIED, and the test
 * then compares entries and files with what was there before. Both variables are shared, so tests
 * clear them before the next step.
 */
#include "workspaces/entries/loc_wks.h"

#include <gmock/gmock.h>

#include "interfaces/build/index_builder.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "storage/locator/locator_storage.h"
#include "workspaces/entries/test_store.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// Gives an empty string when the thread has no error, which is how the tests check that a success
// or a skipped locator leaves no message.
String MessageOfThread() {
  ComPtr<IErrorInfo> info;
  BString text;
  GetErrorInfo(info.Out());
  if (info) info->GetDescription(text.Out());
  return text.Str();
}

// ---- Opening -----------------------------------------------------------------------------------

TEST_F(StoreTest, ALocatorGetsItsPropertiesLast) {
  ASSERT_EQ(S_OK, Add(u"Streets"));
  // Drops what the add has noted, so that the list below holds the calls of the opening alone.
  calls.clear();
  ComPtr<ILocator> locator;
  // Asked for in small letters, but the locator is told the name as it was stored, Streets.
  ASSERT_EQ(S_OK, store->GetLocator(u"streets", locator.Out()));
  // The order is part of the check: when SetProperties runs, the locator already knows its
  // workspace, name, category and description.
  EXPECT_THAT(calls,
              ElementsAre("SetLocatorWorkspaceName", "SetName Streets", "SetCategory Address",
                          "SetDescription From a test", "SetProperties"));
  const auto* opened = static_cast<TestLocator*>(locator.Get());
  EXPECT_EQ(u"Streets", TextOf(opened->properties.Get(), u"SafeLocatorName"));
  EXPECT_EQ(folder / u"", TextOf(opened->properties.Get(), u"DefaultPath"));
  EXPECT_EQ(u"ProgID = Test; Path = here",
            TextOf(opened->properties.Get(), u"LocatorWorkspaceString"));
}

TEST_F(StoreTest, ThePropertyCLSIDDecidesWhatIsMade) {
  const String test_class = GuidToText(kTestLocatorClass);
  const String none = u"{11111111-2222-3333-4444-555555555555}";
  // In the second row CLSID names a class that does not exist, but Tolvane::CLSID holds the test's
  // class and wins. RUL::CLSID in the third has no such effect, so the missing class is reported.
  // The number 7 is no text for a class and gives CO_E_CLASSSTRING.
  const struct {
    int32_t type;
    const char16_t* override_key;  // holds the class of the test; CLSID then names none
    Variant clsid;
    HRESULT result;
  } cases[] = {
      {LocInfoBase::kLocator, nullptr, test_class, S_OK},
      {LocInfoBase::kLocator, u"Tolvane::CLSID", none, S_OK},
      {LocInfoBase::kLocator, u"RUL::CLSID", none, CLASS_E_CLASSNOTAVAILABLE},
      {LocInfoBase::kLocator, nullptr, Variant(int32_t{7}), CO_E_CLASSSTRING},
      {LocInfoBase::kStyle, nullptr, none, S_OK},  // any class: the generic style
  };
  // Must live as long as the loop, because the style in the last row is made through this class.
  ClassForTest<TestLocator, kGenericLocatorStyleClass> styles;
  for (const auto& each : cases) {
    const auto set = NewPropertySet();
    set->SetProperty(u"CLSID", each.clsid);
    if (each.override_key) set->SetProperty(each.override_key, Variant(test_class));
    store->records[u"A"] = {each.type, u"", u"Address", set};
    ComPtr<ILocator> locator;
    EXPECT_EQ(each.result, store->GetLocator(u"A", locator.Out()))
        << each.type << ToUtf8(ViewOf(each.override_key));
    // The pointer is set exactly when the call succeeds.
    EXPECT_EQ(Succeeded(each.result), bool(locator));
  }
}

TEST_F(StoreTest, ListsAreSortedAndLeaveOutWhatIsBroken) {
  for (const char16_t* name : {u"gamma", u"Beta", u"alpha"}) ASSERT_EQ(S_OK, Add(name));
  // Has no CLSID, so no locator can be made from it. Its name can still be listed, as that needs
  // only the entry.
  store->records[u"broken"] = {LocInfoBase::kLocator, u"", u"Address", NewPropertySet()};
  store->records[u"Style"] = {LocInfoBase::kStyle, u"", u"Other", NewPropertySet()};

  ComPtr<IEnumLocatorName> names;
  // An empty category filters nothing here: Style is in the category Other and is listed with
  // those in Address.
  ASSERT_EQ(S_OK, store->GetLocatorNames(ILocatorWorkspace::kBoth, u"", names.Out()));
  std::vector<std::string> found;
  for (ComPtr<ILocatorName> name; names->Next(name.Out()) == S_OK;) {
    BString text;
    VARIANT_BOOL is_style;
    ComPtr<ILocatorWorkspaceName> place;
    name->GetName(text.Out());
    name->GetStyleFlag(&is_style);
    name->GetWorkspaceName(place.Out());
    found.push_back(ToUtf8(text) + (is_style ? "*" : ""));
    EXPECT_TRUE(place);
  }
  // Sorted without regard to letter case. By character codes Beta and Style would come before
  // alpha.
  EXPECT_THAT(found, ElementsAre("alpha", "Beta", "broken", "gamma", "Style*"));

  ComPtr<IEnumLocator> locators;
  int32_t count = 0;
  ASSERT_EQ(S_OK, store->GetLocators(ILocatorWorkspace::kLocators, nullptr, locators.Out()));
  locators->Count(&count);
  // Of the five entries the style is not asked for and the broken one is left out, which leaves
  // alpha, Beta and gamma.
  EXPECT_EQ(3, count);
  // Leaving one out is no failure of the listing, so its error must not stay on the thread.
  EXPECT_EQ(u"", MessageOfThread());
}

// ---- Adding ------------------------------------------------------------------------------------

TEST_F(StoreTest, NamesAreChecked) {
  // Must be there first, since the row with STREETS below is to collide with it.
  ASSERT_EQ(S_OK, Add(u"Streets"));
  constexpr char16_t kAllowed[] =
      u"Allowed characters for locator name are digits, letters, whitespace, underscore, minus "
      u"sign "
      u"and exclamation point.";
  // The rows mark the borders: 31 letters pass and 32 do not. One full stop may follow the owner,
  // in any letter case, so ANN.Own passes, while bob.Other names a stranger and a.b.c has one stop
  // too many. Blanks alone make no name, and an empty name is a wrong argument without a message.
  const struct {
    String name;
    HRESULT result;
    const char16_t* message;
  } cases[] = {
      {u"North-West_1 !", S_OK, u""},
      {u"Straßen", S_OK, u""},
      {u"ANN.Own", S_OK, u""},
      {String(31, u'a'), S_OK, u""},
      {String(32, u'a'), kBadLocatorName,
       u"Locator name should not be longer than 31 characters for this workspace"},
      {u"a/b", kBadLocatorName, kAllowed},
      {u"a.b.c", kBadLocatorName, kAllowed},
      {u"  ", kBadLocatorName, kAllowed},
      {u"bob.Other", E_FAIL, u"Before a full stop stands the owner, and \"bob\" is not ann."},
      {u"STREETS", kLocatorExists, u"A locator with this name already exists."},
      {u"", E_INVALIDARG, u""},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(each.result, Add(each.name.c_str())) << ToUtf8(each.name);
    EXPECT_EQ(each.message, MessageOfThread()) << ToUtf8(each.name);
  }
  ComPtr<ILocator> locator;
  EXPECT_EQ(kLocatorNotFound, store->GetLocator(u"Roads", locator.Out()));
  EXPECT_EQ(u"A locator with this name does not exist.", MessageOfThread());
}

// The definition is part of the metadata, so both must be there before the entry is.
TEST_F(StoreTest, AStyleBecomesALocator) {
  const auto style = NewStyle();
  // The prefix before the two colons is taken off in the stored entry, so RdDef::Table is found
  // there as Table.
  style->properties->SetProperty(u"RdDef::Table", Variant(u"Main"));
  style->properties->SetProperty(u"Tolvane::DBEnv", Variant(u"x"));
  // Comes from elsewhere and must not decide where the index goes; the files below are named after
  // Streets.
  style->properties->SetProperty(u"Tolvane::SafeLocatorName", Variant(u"Elsewhere"));
  // No readable XML, left without an entry. The add must neither stumble over it nor take it for
  // the metadata of the new locator.
  WriteWholeFile(folder / u"Streets.loc.xml", "<left over");
  ComPtr<ILocator> stored;
  ASSERT_EQ(S_OK, store->AddLocator(u"Streets", style.Get(), u"Fast", nullptr, stored.Out()));
  EXPECT_EQ("Streets.loc.xml Streets.lox", Files());
  // The place of a call in the list, so a smaller number means an earlier call.
  const auto position = [](const char* call) {
    return std::find(calls.begin(), calls.end(), call) - calls.begin();
  };
  EXPECT_LT(position("OnCreate 0 Fast"), position("UpdateMetadata"));
  EXPECT_LT(position("UpdateMetadata"), position("Create"));
  // The style is only a template: the new name goes to the stored locator and not to the object
  // passed in.
  EXPECT_EQ(u"Template", style->name);

  IPropertySet* properties = store->records[u"Streets"].properties.Get();
  EXPECT_EQ(u"Fast", TextOf(properties, u"ConfigKeyword"));
  EXPECT_EQ(u"Main", TextOf(properties, u"Table"));
  EXPECT_EQ(u"x", TextOf(properties, u"DBEnv"));
  const int64_t started = ToNumber<int64_t>(ToUtf8(TextOf(properties, u"RebuildStartTime")));
  // The limit lies about 412 years after 1601. A time counted in seconds or milliseconds since
  // 1970 would be far below it.
  EXPECT_GT(started, 130'000'000'000'000'000) << "units of 100 ns since 1601";
  BString name;
  stored->GetName(name.Out());
  EXPECT_EQ(name, u"Streets");
}

TEST_F(StoreTest, AFailedAddLeavesNothing) {
  // Later steps leave more to take back: when Create fails, index and metadata have been made.
  // Each round uses the same store and name, so remains of one would also disturb the next.
  for (const char* step : {"SetProperties", "OnCreate 0", "UpdateMetadata", "Create"}) {
    failing_call = step;
    EXPECT_EQ(E_ACCESSDENIED, Add(u"Streets")) << step;
    EXPECT_EQ("", Files()) << step;
    EXPECT_TRUE(store->records.empty()) << step;
  }
}

TEST_F(StoreTest, ACopyLeavesItsSourceAlone) {
  ASSERT_EQ(S_OK, Add(u"Streets"));
  TempFolder other_folder;
  const auto other = MakeObject<TestStore>(other_folder / u"");
  ComPtr<ILocator> locator, copy;
  ASSERT_EQ(S_OK, store->GetLocator(u"Streets", locator.Out()));
  auto* opened = static_cast<TestLocator*>(locator.Get());
  opened->source = ComPtr<ILocatorWorkspace>(store.Get());
  // Kept to compare the pointer after the copy, as the source must still belong to its own
  // workspace.
  const ComPtr<ILocatorWorkspaceName> home = opened->workspace;

  calls.clear();
  ASSERT_EQ(S_OK, other->AddLocator(u"Copy", locator.Get(), nullptr, nullptr, copy.Out()));
  // A locator is copied through OnCopy, where a style is built through OnCreate.
  EXPECT_THAT(calls, testing::Contains("OnCopy Copy"));
  EXPECT_EQ(home, opened->workspace);
  // What is set during the copy may reach only the new entry, so the source does not show the True
  // that the copy has.
  EXPECT_EQ(u"-", TextOf(opened->properties.Get(), u"Copied"));
  EXPECT_EQ(u"True", TextOf(other->records[u"Copy"].properties.Get(), u"Copied"));
  ComPtr<IPropertySet> metadata;
  ASSERT_EQ(S_OK, other->GetMetadata(u"Copy", metadata.Out()));
  EXPECT_EQ(u"Streets", TextOf(metadata.Get(), u"FromLocator"));

  // A definition that cannot be read is not replaced by an empty one.
  ASSERT_TRUE(WriteWholeFile(folder / u"Streets.loc.xml", "<damaged"));
  EXPECT_TRUE(Failed(other->AddLocator(u"Second", locator.Get(), nullptr, nullptr, nullptr)));
  // Only Copy is there, so the refused add left no entry for Second.
  EXPECT_EQ(1u, other->records.size());
  opened->workspace.Reset();  // the name of this one leads to no store
  // Saving succeeds even so, but the metadata that could not be read must stay as it was, byte for
  // byte.
  ASSERT_EQ(S_OK, store->SaveLocator(locator.Get()));
  std::string text;
  ReadWholeFile(folder / u"Streets.loc.xml", &text);
  EXPECT_EQ("<damaged", text);
  // One that was never there is no reason to refuse.
  DeleteFile(folder / u"Streets.loc.xml");
  EXPECT_EQ(S_OK, other->AddLocator(u"Second", locator.Get(), nullptr, nullptr, nullptr));

  // Of one that does not tell its settings the stored ones stay.
  opened->properties = NewPropertySet();
  // Writing the empty set would lose the CLSID, without which the locator could not be opened
  // again as it is below.
  EXPECT_TRUE(Failed(store->SaveLocator(locator.Get())));
  EXPECT_EQ(S_OK, store->GetLocator(u"Streets", locator.Out()));
}

TEST_F(StoreTest, OldLocatorsStayInTheirKindOfWorkspace) {
  constexpr int32_t kFolder = ILocatorWorkspaceName::kFolder,
                    kDatabase = ILocatorWorkspaceName::kEnterpriseDatabase;
  ASSERT_EQ(S_OK, Add(u"Streets"));
  ComPtr<ILocator> locator;
  ASSERT_EQ(S_OK, store->GetLocator(u"Streets", locator.Out()));
  static_cast<TestLocator*>(locator.Get())->source = ComPtr<ILocatorWorkspace>(store.Get());
  // The release matters when the kind of workspace changes. A locator of 9.1 may go from folder to
  // folder but not into a database, for which 9.2 is enough. Out of a database an empty release is
  // refused and 10.0 is accepted.
  const struct {
    int32_t from, to;
    const char16_t* release;
    bool allowed;
  } cases[] = {
      {kFolder, kFolder, u"9.1", true},    {kFolder, kDatabase, u"9.1", false},
      {kFolder, kDatabase, u"9.2", true},  {kDatabase, kFolder, u"", false},
      {kDatabase, kFolder, u"10.0", true},
  };
  for (const auto& each : cases) {
    // A new store for each row, so that the name Copy is free every time.
    TempFolder other_folder;
    const auto other = MakeObject<TestStore>(other_folder / u"");
    store->kind = each.from;
    other->kind = each.to;
    TestLocator::release = each.release;
    EXPECT_EQ(each.allowed ? S_OK : HRESULT(0x80040216),
              other->AddLocator(u"Copy", locator.Get(), nullptr, nullptr, nullptr))
        << each.from << each.to << ToUtf8(each.release);
  }
  TestLocator::release = u"9.1";
  // Rebuilding one of 9.1 is refused as well, with a result of its own.
  EXPECT_EQ(HRESULT(0x80040214), store->RebuildLocator(u"Streets", nullptr));
  // The release is static and outlives this test, so it must not stay at 9.1 for those that run
  // later in the same process.
  TestLocator::release = u"10.0";
}

// ---- Renaming and deleting ---------------------------------------------------------------------

TEST_F(StoreTest, ARenameIsTakenBackWhole) {
  ASSERT_EQ(S_OK, Add(u"Streets"));
  ASSERT_EQ(S_OK, Add(u"Roads"));
  EXPECT_EQ(kLocatorExists, store->RenameLocator(u"Streets", u"roads"));
  EXPECT_EQ(E_FAIL, store->RenameLocator(u"Streets", u"bob.Ways"));
  // ann is the owner already, so ann.Streets and Streets are one name.
  EXPECT_EQ(S_OK, store->RenameLocator(u"Streets", u"ann.Streets")) << "nothing to do";

  failing_call = "RenameEntry";
  // When the entry cannot be renamed, the index must bear its old name again, or entry and file
  // would no longer belong together.
  EXPECT_EQ(E_ACCESSDENIED, store->RenameLocator(u"Streets", u"Ways"));
  EXPECT_TRUE(FileExists(folder / u"Streets.lox"));
  EXPECT_FALSE(FileExists(folder / u"Ways.lox"));

  failing_call.clear();
  EXPECT_EQ(S_OK, store->RenameLocator(u"Streets", u"Ways"));
  // The owner is dropped and WAYS differs from Ways in letter case alone. The locator must not
  // count as a collision with itself, and its file takes the new letters.
  EXPECT_EQ(S_OK, store->RenameLocator(u"Ways", u"ANN.WAYS")) << "another letter case";
  EXPECT_TRUE(FileExists(folder / u"WAYS.lox"));
  EXPECT_EQ(1u, store->records.count(u"WAYS"));
}

TEST_F(StoreTest, DeletingLeavesNothingUnlessItIsDenied) {
  ASSERT_EQ(S_OK, Add(u"Streets"));
  // The locator may object to being deleted. It has to be asked before a file or the entry goes,
  // since all of them must still be there afterwards.
  failing_call = "OnDelete";
  EXPECT_EQ(E_ACCESSDENIED, store->DeleteLocator(u"Streets"));
  EXPECT_EQ("Streets.loc.xml Streets.lox", Files());
  EXPECT_EQ(1u, store->records.size());

  // One that cannot be opened is deleted too.
  failing_call.clear();
  // This text names no class, so the locator cannot be made and not be asked either. That must not
  // keep its entry and files from being removed.
  store->records[u"Streets"].properties->SetProperty(u"CLSID", Variant(u"?"));
  EXPECT_EQ(S_OK, store->DeleteLocator(u"Streets"));
  EXPECT_EQ("", Files());
  EXPECT_TRUE(store->records.empty());
}

// ---- Rebuilding --------------------------------------------------------------------------------

class SuggestionsBuilder final : public ComObject<IIndexBuilder> {
 public:
  HRESULT BuildIndex(IConfiguration*, LE::IFileStorageOpener*, const char16_t*,
                     IProgressIndicator*) override {
    return E_NOTIMPL;
  }
  HRESULT BuildSuggestionsIndex(ILocator*, const char16_t* working_folder,
                                IProgressIndicator* progress) override {
    // The tests pass null to the store, so the indicator that arrives here is one that the store
    // provides itself.
    EXPECT_TRUE(progress);
    // Puts something into the folder, so that the later check covers the removal of a folder that
    // is not empty.
    EXPECT_TRUE(WriteWholeFile(JoinPath(working_folder, u"labels"), "x"));
    last_folder = working_folder;
    return Note("BuildSuggestionsIndex");
  }
  HRESULT RunCustomSteps(IEnumBSTR*) override { return E_NOTIMPL; }

  // Static, because the store makes the builder by its class and the test never holds the object.
  static inline String last_folder;
};

TEST_F(StoreTest, ARebuildRenewsTheSuggestions) {
  ClassForTest<SuggestionsBuilder, kIndexBuilderClass> builder;
  ASSERT_EQ(S_OK, store->AddLocatorWithSuggestions(u"Streets", NewStyle().Get(), nullptr, nullptr,
                                                   nullptr));
  // Looks the entry up at every call, as a rebuild may put another set of properties in its place.
  const auto uses_suggestions = [&] {
    return TextOf(store->records[u"Streets"].properties.Get(), u"UseSuggestions");
  };
  EXPECT_EQ(u"True", uses_suggestions());
  // The working folder is needed only for the build and must be gone when the add returns.
  EXPECT_FALSE(FolderExists(SuggestionsBuilder::last_folder));

  calls.clear();
  // An outdated name under a prefix must not lead the rebuild to another file; the files keep
  // their names below.
  store->records[u"Streets"].properties->SetProperty(u"RdDef::SafeLocatorName",
                                                     Variant(u"Elsewhere"));
  ASSERT_EQ(S_OK, store->RebuildLocator(u"Streets", nullptr));
  EXPECT_EQ("Streets.loc.xml Streets.lox", Files());
  // A rebuild passes -1 to OnCreate where an add passes 0. The search for the suggestions starts
  // at this call, so it fails if they were built earlier or if the index was not built at all.
  const auto built = std::find(calls.begin(), calls.end(), "OnCreate -1");
  EXPECT_NE(calls.end(), std::find(built, calls.end(), "BuildSuggestionsIndex"));
  EXPECT_EQ(u"True", uses_suggestions());

  // Compared as a pointer below: after a failed rebuild the entry must hold the very same set, not
  // an equal one.
  const auto before = store->records[u"Streets"].properties;
  // A text that can be recognised shows whether the old index came through. The second step fails
  // after the new index was built, so the old one has to be kept until the suggestions are done
  // too.
  ASSERT_TRUE(WriteWholeFile(folder / u"Streets.lox", "old"));
  for (const char* step : {"OnCreate -1", "BuildSuggestionsIndex"}) {
    failing_call = step;
    EXPECT_EQ(E_ACCESSDENIED, store->RebuildLocator(u"Streets", nullptr)) << step;
    EXPECT_EQ(before, store->records[u"Streets"].properties) << step;
    std::string index;
    EXPECT_TRUE(ReadWholeFile(folder / u"Streets.lox", &index)) << step;
    EXPECT_EQ("old", index) << step;
  }
}

TEST_F(StoreTest, SuggestionsGoAndTheIndexStays) {
  ASSERT_EQ(S_OK, Add(u"Streets"));
  DeleteFile(folder / u"Streets.lox");
  const auto fill = [](LE::IFileStorage* storage) {
    // Two files belong to the suggestions, Labels.csa and Categories.labels. The third, words.dat,
    // stands for the index and has to stay.
    for (const char* name : {"Labels.csa", "Categories.labels", "words.dat"}) {
      ComPtr<LE::ISequentialFile> file;
      EXPECT_EQ(S_OK, storage->OpenFile(name, "wb", file.Out()));
      file->Write("data", 4);
      file->Close();
    }
    return S_OK;
  };
  ASSERT_EQ(S_OK, ReplaceLocatorStorage(store.Get(), u"Streets", nullptr, fill));
  // The files of the suggestions are there, but the entry does not say UseSuggestions, and that
  // setting decides: S_FALSE means nothing was done.
  EXPECT_EQ(S_FALSE, store->RemoveSuggestions(u"Streets"));
  IPropertySet* properties = store->records[u"Streets"].properties.Get();
  properties->SetProperty(u"UseSuggestions", Variant(u"True"));
  EXPECT_EQ(S_OK, store->RemoveSuggestions(u"Streets"));
  // Read from the entry again and not through properties, which may be a set that has been
  // replaced.
  EXPECT_EQ(u"-", TextOf(store->records[u"Streets"].properties.Get(), u"UseSuggestions"));
  ComPtr<LE::IFileStorage> storage;
  std::vector<LE::StoredFile> left;
  ASSERT_EQ(S_OK, OpenLocatorStorageFromName(store.Get(), u"Streets", storage.Out()));
  EXPECT_EQ(S_OK, storage->ListFiles(&left));
  ASSERT_EQ(1u, left.size());
  EXPECT_EQ("words.dat", left[0].name);
}

}  // namespace

}  // namespace Vrel
