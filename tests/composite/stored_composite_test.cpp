// A composite as hosts keep it: stored beside file-based locators, and then moved, packaged and
// handed to a server. It finds addresses as long as its participants are where it looks for them.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "composite/composite_locator.h"
#include "file_locators.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "module/values/field_names.h"
#include "module/values/variants.h"
#include "module/workspaces/test_locators.h"
#include "platform/com/failure.h"
#include "platform/data/arrays.h"
#include "platform/system/temp_folder_path.h"
#include "workspaces/folder/locator_file.h"

namespace Vrel {

namespace {

// SetUp lays out folders side by side, stores the composite and asks it once, so a test begins
// with an arrangement that has already answered. What follows in a test is a change to the folders
// and then Ask again, which reads the composite through the workspace of the folder it should now
// work from.
class StoredComposite : public testing::Test {
 protected:
  // The streets in the folder "data", the composite in "town".
  void SetUp() override {
    town_.AddStreets();
    for (const char16_t* name : {u"data", u"town", u"other"}) CreateFolder(town_.folder / name);
    VARIANT_BOOL move = VARIANT_TRUE;
    // The flag goes in as the wish to move and is read again afterwards: the assertion below takes
    // it as the answer whether the locator really was moved.
    ASSERT_EQ(S_OK, manager_->CopyLocator(NameIn(u"", u"Streets").Get(), Open(u"data").Get(), &move,
                                          nullptr, nullptr));
    ASSERT_TRUE(move);
    ComPtr<ILocator> streets;
    ComPtr<IFields> fields;
    ASSERT_EQ(S_OK, Open(u"data")->GetLocator(u"Streets", streets.Out()));
    ASSERT_EQ(S_OK, streets.As<IAddressInputs>()->GetAddressFields(fields.Out()));
    // The composite takes over the field names of its participant. All arrays below are built from
    // this list, so entry i of each belongs to the same field.
    const StringArray names = ListFieldNames(fields.Get());
    // The path to the streets is relative and counts from the folder of the composite: from
    // "town", "..\data" climbs one level and goes down into "data".
    const auto set = NewRequest({{u"CL.SR.Descr", kWgs84Text},
                                 {u"CL.Locator", u"Streets"},
                                 {u"CL.Streets.Name", u"Streets"},
                                 {u"CL.Streets.LocWks", u"Type=Local;Path=\"..\\data\""},
                                 {u"SingleLineField", u"Line"},
                                 {u"SingleLineFieldAlias", u"Line"},
                                 {u"SingleLineFieldSize", u"200"},
                                 {u"SingleLineFieldNames", u"Line"},
                                 {u"UseRelativePaths", u"True"}});
    set->SetProperty(u"CLSID", Variant(GuidToText(kCompositeLocatorClass)));
    // The same names serve as the fields, as their captions and as the inputs of Streets, so each
    // field of the composite feeds the one of the same name.
    for (const char16_t* key : {u"Fields", u"FieldAliases", u"CL.Streets.Input"}) {
      set->SetProperty(key, StringArrayToSafeArray(names));
    }
    set->SetProperty(u"FieldsRequired", StringArrayToSafeArray(StringArray(names.size())));
    set->SetProperty(u"FieldSizes", StringArrayToSafeArray(StringArray(names.size(), u"60")));
    ASSERT_EQ(S_OK, WriteLocatorFile(town_.folder / u"town/Town.loc", u"Address", u"", set.Get()));
    // The composite has to answer before anything is done to it; a later failure then comes from
    // the step that the test took.
    ASSERT_EQ("M", Ask(u"town"));
  }

  ComPtr<LocatorWorkspace> Open(const char16_t* folder) {
    return LocatorWorkspace::Open(town_.folder / folder);
  }
  ComPtr<ILocatorName> NameIn(const char16_t* folder, const char16_t* name) {
    ComPtr<ILocatorName> found;
    EXPECT_EQ(S_OK, Open(folder)->GetLocatorName(name, found.Out())) << ToUtf8(name);
    return found;
  }
  // "M" when the composite in that folder finds an address.
  std::string Ask(const char16_t* folder) {
    ComPtr<ILocator> composite;
    ComPtr<IPropertySet> answer;
    // The two words for a failure keep the steps apart: a composite that can't be opened, and one
    // that opens but whose search returns something other than S_OK, S_FALSE included.
    if (Failed(Open(folder)->GetLocator(u"Town", composite.Out()))) return "not opened";
    const HRESULT hr = composite.As<IAddressGeocoding>()->GeocodeAddress(
        NewRequest({{u"Line", u"120 N Main St"}}).Get(), answer.Out());
    return hr == S_OK ? ToUtf8(TextOf(answer.Get(), u"Status")) : "failed";
  }

  FileLocators town_;
  ClassForTest<CompositeLocator, kCompositeLocatorClass> composites_;
  const ComPtr<LocatorManager> manager_ = MakeObject<LocatorManager>();
};

TEST_F(StoredComposite, FindsItsParticipantsAfterAMove) {
  VARIANT_BOOL move = VARIANT_TRUE;
  EXPECT_EQ(S_OK, manager_->CopyLocator(NameIn(u"town", u"Town").Get(), Open(u"other").Get(), &move,
                                        nullptr, nullptr));
  EXPECT_TRUE(move);
  // With the file gone from "town", the answer below can't come from the original.
  EXPECT_FALSE(FileExists(town_.folder / u"town/Town.loc"));
  EXPECT_EQ("M", Ask(u"other"));
}

TEST_F(StoredComposite, FindsThemFromACopyToo) {
  ComPtr<ILocator> town;
  ASSERT_EQ(S_OK, Open(u"town")->GetLocator(u"Town", town.Out()));
  // One level deeper than "town", the old text "..\data" would lead to "other/data". The copy
  // works only if its path is written anew for its place, climbing two levels.
  CreateFolder(town_.folder / u"other/deep");
  ASSERT_EQ(S_OK, Open(u"other/deep")->AddLocator(u"Town", town.Get(), nullptr, nullptr, nullptr));
  EXPECT_EQ("M", Ask(u"other/deep"));
  // The original, and who has it open, keep their own ways.
  ASSERT_EQ(S_OK, Open(u"town")->SaveLocator(town.Get()));
  // Had adding the copy changed the paths inside the open object, saving it would have put them
  // into town/Town.loc, and the streets would be lost here.
  EXPECT_EQ("M", Ask(u"town"));
  // Finding an address doesn't prove that the paths stayed relative, since absolute ones would
  // work as well. So the text of both files is looked at.
  for (const char16_t* file : {u"town/Town.loc", u"other/deep/Town.loc"}) {
    std::string text;
    ReadWholeFile(town_.folder / file, &text);
    EXPECT_THAT(text, testing::HasSubstr("UseRelativePaths = True"));
    EXPECT_THAT(text, testing::HasSubstr("..\\"));
  }
}

TEST_F(StoredComposite, SaysWhatOnlyItsParticipantsHave) {
  const auto town = Open(u"town");
  // The refusal needs a text besides its code, since the user has to learn that the work is to be
  // done on the participants.
  EXPECT_EQ(HRESULT(0x80040214), town->RebuildLocator(u"Town", nullptr));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("rebuild the locators that it asks"));
  ComPtr<ILocator> locator;
  ASSERT_EQ(S_OK, town->GetLocator(u"Town", locator.Out()));
  EXPECT_EQ(E_UNEXPECTED, locator.As<IGeocodingProperties>()->SetMinimumMatchScore(90));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("MinimumMatchScore: each of its"));
}

TEST_F(StoredComposite, APackageNeedsNothingOfTheOriginal) {
  ComPtr<IEnumBSTR> packaged;
  CreateFolder(town_.folder / u"package");
  EXPECT_EQ(S_OK, manager_->PackageLocatorStrings(NameIn(u"town", u"Town").Get(),
                                                  (town_.folder / u"package").c_str(),
                                                  VARIANT_FALSE, nullptr, nullptr, packaged.Out()));
  // The package is written into a subfolder "v101". Renaming it breaks any path that leads to the
  // place where it was made.
  std::filesystem::rename(NativePath(town_.folder / u"package/v101"),
                          NativePath(town_.folder / u"moved"));
  // Removed only after packaging, which reads both. From here on neither the stored composite nor
  // the stored Streets can help.
  std::filesystem::remove_all(NativePath(town_.folder / u"town"));
  std::filesystem::remove_all(NativePath(town_.folder / u"data"));
  EXPECT_EQ("M", Ask(u"moved"));
}

TEST_F(StoredComposite, AServersCopyFindsThemWhereTheyAre) {
  const auto server = MakeObject<TestServer>();
  server->registered = false;
  ComPtr<ILocatorName> copy;
  EXPECT_EQ(S_OK, manager_->CopyCompositeParticipants(NameIn(u"town", u"Town").Get(), server.Get(),
                                                      (town_.folder / u"other/deep").c_str(),
                                                      copy.Out()));
  // The copy lies deeper than the original, so a relative path taken over unchanged would miss the
  // streets.
  EXPECT_EQ("M", Ask(u"other/deep"));
  // Making the copy must leave the original as it was.
  EXPECT_EQ("M", Ask(u"town"));
}

// Else whoever has written the one would have the user copy the other, and read what that one names.
TEST_F(StoredComposite, NobodyCopiesAClosedOneThatAColleagueNames) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  const String town = town_.folder / u"town/Town.loc", closed = town_.folder / u"closed";
  ASSERT_TRUE(CreateFolder(closed));
  // The participant is itself a copy of the composite, under the name that the composite looks
  // for. It is taken before the text is changed below and so still leads to "..\data"; taken
  // later, it would name its own folder.
  ASSERT_TRUE(CopyFile(town, closed + u"/Streets.loc"));
  std::string text;
  ASSERT_TRUE(ReadWholeFile(town, &text));
  // The seven characters are those of "..\data". If they weren't there, replace would throw and
  // end the test.
  text.replace(text.find("..\\data"), 7, "..\\closed");
  ASSERT_TRUE(WriteWholeFile(town, text));
  // Others may pass through the outer folder, but only root, who made it, can enter "closed". The
  // bitwise or runs both calls and is 0 only if both succeed.
  ASSERT_EQ(0,
            chmod(town_.folder.Native().c_str(), 0755) | chmod(NativePath(closed).c_str(), 0700));
  const auto server = MakeObject<TestServer>();
  server->registered = false;
  // The stranger comes first: a copy made for root would leave 00/Streets.loc behind, and the
  // check that no such file exists would then fail for him.
  for (const uid_t maker : {65534, 0}) {
    ASSERT_EQ(0, chown(NativePath(town).c_str(), maker, maker));
    ComPtr<ILocatorName> copy;
    const HRESULT hr =
        manager_->CopyCompositeParticipants(NameIn(u"town", u"Town").Get(), server.Get(),
                                            (town_.folder / u"other/deep").c_str(), copy.Out());
    EXPECT_EQ(maker == 0, hr == S_OK) << ToUtf8(TakeErrorText());
    EXPECT_EQ(maker == 0, FileExists(town_.folder / u"other/deep/00/Streets.loc"));
    // The names that it gives to a host lead there for him, too.
    ComPtr<ICompositeLocatorImpl> composite;
    ComPtr<IEnumLocatorName> names;
    ComPtr<IEnumBSTR> texts;
    ComPtr<ILocatorName> name;
    ComPtr<ILocator> participant;
    ASSERT_EQ(S_OK, OpenName(NameIn(u"town", u"Town").Get(), composite.Out()));
    // Listing the names works for both makers; the difference shows only when a name is opened.
    ASSERT_EQ(S_OK, composite->GetParticipantNames(names.Out(), texts.Out()));
    ASSERT_EQ(S_OK, names->Next(name.Out()));
    EXPECT_EQ(maker == 0, Succeeded(OpenName(name.Get(), participant.Out())));
  }
}

}  // namespace

}  // namespace Vrel
