// A locator can take hours to build. Whatever ends a change of one, the locators that were there
// still find addresses, and nothing half-made stays.
#include <gmock/gmock.h>

#include <functional>

#include "file_locators.h"
#include "full_disk.h"
#include "stop_at.h"

namespace Vrel {

namespace {

class WholeLocators : public testing::Test, protected FileLocators {
 protected:
  void SetUp() override {
    AddStreets();
    files = Files();
  }

  StringArray Files() const {
    std::vector<FolderEntry> entries;
    StringArray names;
    EXPECT_TRUE(ListFolder(folder / u"", u"*", &entries));
    for (const FolderEntry& entry : entries) names.push_back(entry.name);
    return names;
  }
  HRESULT Copy(ITrackCancel* tracker = nullptr) {
    return workspace->AddLocator(u"Copy", Open().Get(), nullptr, tracker, nullptr);
  }
  HRESULT Save() {
    const auto locator = Open();
    locator->SetDescription(u"Changed");
    locator.As<IGeocodingProperties>()->SetMatchIfScoresTie(VARIANT_TRUE);
    return workspace->SaveLocator(locator.Get());
  }
  HRESULT Rename() { return workspace->RenameLocator(u"Streets", u"Roads"); }
  void ExpectAsBefore(const std::string& what) {
    EXPECT_EQ(u"M",
              TextOf(Geocode(OpenAs<IAddressGeocoding>().Get(), u"120 N Main St").Get(), u"Status"))
        << what;
    EXPECT_EQ(files, Files()) << what;
  }

  StringArray files;  // in the beginning
};

TEST_F(WholeLocators, SurviveAFullDisk) {
  const struct {
    const char* name;
    std::function<HRESULT()> change;
  } changes[] = {{"save", [&] { return Save(); }}, {"copy", [&] { return Copy(); }}};
  for (const auto& each : changes) {
    HRESULT hr = E_FAIL;
    int failed = 0;
    for (rlim_t bytes = 16; Failed(hr); bytes *= 3) {
      {
        const FullDisk disk(bytes);
        hr = each.change();
      }
      if (Succeeded(hr)) break;
      ++failed;
      ExpectAsBefore(each.name + (" with " + std::to_string(bytes)));
    }
    EXPECT_GT(failed, 3) << each.name;
  }
}

TEST_F(WholeLocators, SurviveACancel) {
  EXPECT_EQ(E_ABORT, Copy(MakeObject<StopAt>(0).Get()));
  ExpectAsBefore("copy");
}

// What stands where one of the new files has to go.
TEST_F(WholeLocators, SurviveFoldersInTheirWay) {
  for (const char16_t* file : {u".lox", u".loc.xml", u".loc"}) {
    const String roads = folder / (u"Roads" + String(file)),
                 copy = folder / (u"Copy" + String(file));
    ASSERT_TRUE(CreateFolder(roads) && CreateFolder(copy));
    EXPECT_TRUE(Failed(Rename())) << ToUtf8(file);
    EXPECT_TRUE(Failed(Copy())) << ToUtf8(file);
    ASSERT_TRUE(RemoveFolder(roads) && RemoveFolder(copy));
    ExpectAsBefore(ToUtf8(file));
  }
  EXPECT_EQ(S_OK, Rename());
}

}  // namespace

}  // namespace Vrel
