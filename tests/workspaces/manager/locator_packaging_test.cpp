/*
 * Packages locators into a folder and checks that the result works without its source and that
 * little or nothing is left after a failure. The fixture stores three locators and the composite
 * Town, which names them by full paths. Package runs the manager and returns the packaged names,
 * while Packaged lists the files that were written. With an area, TestLocator::cuts sets what
 * clipping answers for a locator, and Messages reads the explanation from the thread. The last
 * test checks the arithmetic of a progress bar shared by several parts.
 */
#include "workspaces/manager/locator_packaging.h"

#include <gmock/gmock.h>

#include "killed_process.h"
#include "platform/data/arrays.h"
#include "platform/geometry/geometry.h"
#include "platform/progress/host_tracker.h"
#include "workspaces/manager/multiprocess_progress_indicator.h"
#include "workspaces/manager/test_composite.h"

namespace Vrel {

namespace {

class PackagingTest : public CompositeTest {
 protected:
  PackagingTest() {
    CreateFolder(folder / u"source");
    CreateFolder(folder / u"package");
    source = LocatorWorkspace::Open(folder / u"source");
    for (const char16_t* name : {u"Streets", u"Places", u"Zones"}) {
      EXPECT_EQ(S_OK, Add(source.Get(), name));
    }
    const String here = folder / u"source";
    WriteComposite(here, u"Town", {{u"Streets", here}, {u"Places", here}, {u"Zones", here}});
  }
  // The names of what was packaged.
  std::string Package(const char16_t* name, HRESULT result, IGeometry* area = nullptr) {
    ComPtr<IEnumBSTR> packaged;
    // An enumerator that was not handed out gives an empty string, which is what the tests expect
    // of a refusal.
    EXPECT_EQ(result, manager->PackageLocatorInGeometry(
                          NameIn(source.Get(), name).Get(), area, (folder / u"package").c_str(),
                          VARIANT_FALSE, nullptr, nullptr, packaged.Out()));
    std::string joined;
    for (BString text; packaged && packaged->Next(text.Out()) == S_OK;) {
      joined += (joined.empty() ? "" : " ") + ToUtf8(text);
    }
    return joined;
  }
  std::string Packaged() const { return FilesIn(folder / u"package/v101"); }
  static std::string Messages() {
    // GetErrorInfo takes the error object from the thread, so a second call without a new message
    // would give an empty text.
    ComPtr<IErrorInfo> info;
    BString text;
    GetErrorInfo(info.Out());
    if (info) info->GetDescription(text.Out());
    return ToUtf8(text);
  }

  ComPtr<LocatorWorkspace> source;
  // An envelope without extent is enough, since the results that matter here are set through
  // TestLocator::cuts.
  const ComPtr<IGeometry> area = CreateObject<IGeometry>(kEnvelopeClass);
};

TEST_F(PackagingTest, APackageWorksElsewhere) {
  // Participants come before the composite that holds them. In the package each gets a numbered
  // folder in the same order, so Places lies in 01.
  EXPECT_EQ("Streets Places Zones Town", Package(u"Town", S_OK));
  EXPECT_EQ("00 01 02 Town.loc Town.loc.xml", Packaged());
  // With the package renamed and the source deleted, participants can be found only by their way
  // from the composite itself.
  std::filesystem::rename(NativePath(folder / u"package/v101"), NativePath(folder / u"moved"));
  std::filesystem::remove_all(NativePath(folder / u"source"));
  EXPECT_EQ("Streets Places Zones", Participants(folder / u"moved", u"Town"));
  EXPECT_TRUE(Opens(LocatorWorkspace::Open(folder / u"moved/01").Get(), u"Places"));
}

TEST_F(PackagingTest, ANameMayBeAsLongAsFilesAllow) {
  // The size of the literal counts its final zero, hence the one added: 255 - 9 + 1 gives 247
  // letters, and with the 8 of the longest ending exactly 255.
  const String here = folder / u"source", name(255 - std::size(".loc.xml") + 1, u'N');
  WriteComposite(here, name.c_str(), {{u"Streets", here}});
  EXPECT_EQ("Streets " + ToUtf8(name), Package(name.c_str(), S_OK)) << Messages();
}

// Who may write the folder puts a file of the user into the place of his own one, once that was read.
TEST_F(PackagingTest, ABrokerOfOthersTakesNoClosedFileAlong) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  struct Exchange : ComObject<ITrackCancel> {
    HRESULT put_Progressor(IUnknown*) override { return S_OK; }
    HRESULT get_Progressor(IUnknown** out) override { return ComPtr<IUnknown>().CopyTo(out); }
    HRESULT Cancel() override { return S_OK; }
    HRESULT Reset() override { return S_OK; }
    // Packaging asks this while it works, and the first call swaps the files. Later calls find
    // nothing left to move, and the packaging is told to go on regardless.
    HRESULT Continue(VARIANT_BOOL* go_on) override {
      MoveFile(mine, broker, /*replace=*/true);
      return HandOut(true, go_on);
    }
    String mine, broker;
  };
  const String here = folder / u"source";
  ASSERT_TRUE(CreateFolder(folder / u"closed"));
  ASSERT_TRUE(WriteWholeFile(folder / u"closed/words", "Quay 2"));
  WriteComposite(here, u"City", {{u"Streets", here}},
                 "CategoryPath = " + ToUtf8(folder / u"closed/words\n"));
  const auto tracker = MakeObject<Exchange>();
  tracker->broker = here + u"/City.loc";
  tracker->mine = folder / u"mine";
  // Copied before the original is given away, so the copy belongs to the user who runs the test
  // while the original belongs to another.
  ASSERT_TRUE(CopyFile(tracker->broker, tracker->mine));
  ASSERT_EQ(0, chown(NativePath(tracker->broker).c_str(), 65534, 65534));
  // The outer folder can be entered by others, the closed one by its owner alone. The single bar
  // lets both calls run before their results are compared with zero.
  ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755) |
                   chmod(NativePath(folder / u"closed").c_str(), 0700));
  ComPtr<IEnumBSTR> packaged;
  EXPECT_EQ(E_ACCESSDENIED, manager->PackageLocatorStrings(
                                NameIn(source.Get(), u"City").Get(), (folder / u"package").c_str(),
                                VARIANT_FALSE, nullptr, tracker.Get(), packaged.Out()));
  // Its absence proves that the swap took place, so the refusal was not caused by something
  // earlier.
  EXPECT_FALSE(FileExists(tracker->mine));
  EXPECT_FALSE(FileExists(folder / u"package/v101/City files/words"));
}

TEST_F(PackagingTest, APackageIsAsPrivateAsWhatItHolds) {
  namespace fs = std::filesystem;
  ASSERT_TRUE(WriteWholeFile(folder / u"source/words", "Quay 2"));
  WriteComposite(folder / u"source", u"City", {{u"Streets", folder / u"source"}},
                 "CategoryPath = " + ToUtf8(folder / u"source/words\n"));
  // With the sources readable by their owner alone, files created with usual permissions would
  // stand out in the package.
  for (const auto& file : fs::directory_iterator(NativePath(folder / u"source"))) {
    fs::permissions(file, fs::perms(0600));
  }
  EXPECT_EQ("Streets City", Package(u"City", S_OK));
  int files = 0;
  for (const auto& file : fs::recursive_directory_iterator(NativePath(folder / u"package"))) {
    if (!file.is_regular_file()) continue;
    EXPECT_EQ(fs::perms(0600), file.status().permissions()) << file.path();
    ++files;
  }
  // Three files of Streets, the two of City and the words that it refers to. The count keeps the
  // loop from passing on an empty folder.
  EXPECT_EQ(6, files);
}

TEST_F(PackagingTest, NothingIsWrittenWhereALinkLeads) {
  const std::string home = folder.Native() + "/home";
  ASSERT_TRUE(std::filesystem::create_directory(home));
  // The target folder of the package is a link, so packaging has to fail instead of following it.
  std::filesystem::create_directory_symlink(home, folder.Native() + "/package/v101");
  EXPECT_EQ("", Package(u"Streets", E_FAIL));
  EXPECT_TRUE(std::filesystem::is_empty(home));
}

TEST_F(PackagingTest, WhatLiesOutsideTheAreaIsLeftOut) {
  ASSERT_EQ("Zones", Package(u"Zones", S_OK));
  // S_FALSE means wholly outside the area, and the locator is left out. An error means that
  // clipping failed, and the whole locator is taken. Zones has no entry and is cut.
  TestLocator::cuts = {{u"Streets", S_FALSE}, {u"Places", E_FAIL}};
  EXPECT_EQ("Places Zones Town", Package(u"Town", S_OK, area.Get()));
  EXPECT_EQ(
      "Locator \"Streets\" was not included in the package. The locator is completely outside "
      "of the map extent.\n"
      "Failed to clip locator \"Places\". The full extent of the locator was returned.",
      Messages());
  // The numbers are not closed up: without Streets there is no 00, and the others keep 01 and 02.
  // The three files of Zones at the top come from the first package.
  EXPECT_EQ("01 02 Town.loc Town.loc.xml Zones.loc Zones.loc.xml Zones.lox", Packaged());
  EXPECT_EQ("Places Zones", Participants(folder / u"package/v101", u"Town"));
  std::string text;
  ReadWholeFile(folder / u"package/v101/Town.loc", &text);
  // The composite must not mention the participant that was left out.
  EXPECT_EQ(std::string::npos, text.find("CL.Streets"));
  ReadWholeFile(folder / u"package/v101/02/Zones.lox", &text);
  EXPECT_EQ("part", text);

  // An earlier package is not written over, neither by a cut.
  const std::string before = Packaged();
  EXPECT_EQ("", Package(u"Zones", kLocatorExists, area.Get()));
  EXPECT_EQ("", Package(u"Town", kLocatorExists, area.Get()));
  EXPECT_EQ(before, Packaged());
}

TEST_F(PackagingTest, NothingStaysOfWhatIsLeftOutOrFails) {
  TestLocator::cuts = {{u"Streets", S_FALSE}, {u"Places", S_FALSE}, {u"Zones", S_FALSE}};
  // Leaving everything out is a success with no names, and not even the folder of the package
  // remains.
  EXPECT_EQ("", Package(u"Streets", S_OK, area.Get()));
  EXPECT_EQ("", Package(u"Town", S_OK, area.Get()));
  EXPECT_EQ("", FilesIn(folder / u"package"));
  // A locator that cannot be clipped is packaged whole, with a message of its own.
  TestLocator::cuts = {{u"Streets", E_NOINTERFACE}};
  EXPECT_EQ("Streets", Package(u"Streets", S_OK, area.Get()));
  EXPECT_EQ(
      "The locator \"Streets\" does not support clipping. The full extent of the locator was "
      "returned.",
      Messages());

  failing_call = "OnCopy";
  EXPECT_EQ("", Package(u"Town", E_ACCESSDENIED));
  // These files are from the successful package before. The numbered folders of the failed one
  // must be gone.
  EXPECT_EQ("Streets.loc Streets.loc.xml Streets.lox", Packaged());
  // The last participant is now missing, so the failure may come after others were already found.
  // Still nothing new may remain.
  DeleteFile(folder / u"source/Zones.loc");
  failing_call.clear();
  EXPECT_EQ("", Package(u"Town", kLocatorNotFound));
  EXPECT_EQ("Streets.loc Streets.loc.xml Streets.lox", Packaged());

  EXPECT_EQ(E_FAIL,
            manager->PackageLocatorStrings(NameIn(source.Get(), u"Streets").Get(), u"no/such",
                                           VARIANT_FALSE, nullptr, nullptr, nullptr));
  // The message shows the full path, so the relative one is completed with the current folder.
  const std::string here = std::filesystem::current_path();
  EXPECT_EQ("There is no folder " + here + "/no/such.", Messages());
}

// Others may have put something into its folders meanwhile, so the next package does not take their place.
TEST_F(PackagingTest, AKilledOneStays) {
  const String here = folder / u"source", package = folder / u"package";
  ASSERT_TRUE(WriteWholeFile(folder / u"source/words", "Quay 2"));
  WriteComposite(here, u"City", {{u"Streets", here}, {u"Places", here}},
                 "UseRelativePaths = False\nCategoryPath = " + ToUtf8(folder / u"source/words\n"));
  int calls = 0, refused = 0;
  const auto write = [&] { Package(u"City", S_OK); };
  // Runs the packaging again and again, killed one call later each time, until it gets through.
  // That last package is not removed, and the checks after the loop look at it.
  for (; IsKilledAfter(calls, NativePath(package), write); ++calls) {
    // Succeeds only if the killed process had already created the folder of the first participant.
    if (WriteWholeFile(folder / u"package/v101/00/thesis", "of somebody")) {
      // The file of the composite tells a finished package from a broken one. Both are refused,
      // with different results, and the foreign file must survive either.
      const bool is_whole = FileExists(folder / u"package/v101/City.loc");
      EXPECT_EQ("", Package(u"City", is_whole ? kLocatorExists : E_FAIL)) << calls;
      EXPECT_TRUE(FileExists(folder / u"package/v101/00/thesis")) << calls;
      refused += !is_whole;
    }
    std::filesystem::remove_all(NativePath(folder / u"package/v101"));
  }
  // Makes sure that the loop really met unfinished packages, rather than passing without having
  // tested them.
  EXPECT_GT(refused, 5);
  EXPECT_EQ("00 01 City files City.loc City.loc.xml", Packaged());
  EXPECT_EQ("words", FilesIn(folder / u"package/v101/City files"));
  EXPECT_EQ("Streets Places", Participants(folder / u"package/v101", u"City"));
}

TEST_F(PackagingTest, ACompositeWithinItselfIsRefused) {
  const String here = folder / u"source";
  WriteComposite(here, u"Outer", {{u"Town", here}, {u"Streets", here}});
  // Streets is packaged twice, once within Town and once for Outer itself. Repetition is allowed;
  // only a ring is refused.
  EXPECT_EQ("Streets Places Zones Town Streets Outer", Package(u"Outer", S_OK));
  WriteComposite(here, u"Endless", {{u"Endless", here}});
  // Clears away the package of Outer, so that whatever is found at the end would be left from the
  // failed one.
  std::filesystem::remove_all(NativePath(folder / u"package/v101"));
  EXPECT_EQ("", Package(u"Endless", E_FAIL));
  EXPECT_EQ("", FilesIn(folder / u"package"));
}

TEST(MultiprocessProgress, EveryPartHasItsShare) {
  const auto bar = MakeObject<HostProgress>(nullptr);
  // The parts weigh 1000 and 3000, so the whole bar runs to 4000.
  const auto parts =
      MakeObject<MultiprocessProgressIndicator>(bar.Get(), std::vector<uint64_t>{1000, 3000});
  // Needed before the first part as well, as no part is current until then.
  parts->NextPart();
  parts->PutMaximum(100);
  parts->PutPosition(99);
  parts->Step();
  // 99 and one step make 100 of 100, which fills the first share of 1000.
  EXPECT_EQ(1000, bar->State().position);
  parts->NextPart();
  parts->PutPosition(50);
  // The maximum of 100 still holds in the second part: 1000 + 50 / 100 * 3000 = 2500.
  EXPECT_EQ(2500, bar->State().position);
  parts->PutMaximum(0);  // an empty range
  parts->PutPosition(7);
  // An empty range has no fraction to show, so the bar stands at the start of the part instead of
  // dividing by zero.
  EXPECT_EQ(1000, bar->State().position);
  // The sum exceeds 2,147,483,647, the largest signed 32-bit number, so the bar gets half of it.
  MakeObject<MultiprocessProgressIndicator>(bar.Get(), std::vector<uint64_t>{3'000'000'000});
  EXPECT_EQ(1'500'000'000, bar->State().maximum);
}

}  // namespace

}  // namespace Vrel
