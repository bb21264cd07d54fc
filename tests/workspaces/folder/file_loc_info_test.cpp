/*
 * Checks on disk where a FileLocInfo puts the files of locators and styles, what it reads back
 * from them and what it deletes. An entry with its values comes from New; a test then calls
 * Create, Open, Save or Delete on it and looks at the files. To see that the file alone carries
 * the values, a second entry is made from nothing but the path and has to read them again.
 */
#include "workspaces/folder/file_loc_info.h"

#include <gmock/gmock.h>

#include "platform/system/process.h"
#include "workspaces/entries/test_store.h"

namespace Vrel {

namespace {

class FileLocInfoTest : public StoreTest {
 protected:
  FileLocInfoTest() {
    CreateFolder(folder / u"own");
    CreateFolder(folder / u"system");
  }
  std::unique_ptr<FileLocInfo> New(const LocatorFolders& folders, int32_t type,
                                   const char16_t* name) {
    auto entry = std::make_unique<FileLocInfo>(store.Get(), folders);
    const auto properties = NewPropertySet();
    properties->SetProperty(u"CLSID", Variant(GuidToText(kTestLocatorClass)));
    // Has to come back as HundredKmIDDefaultValue with the same value 1, while the name set here
    // is then expected to give "-".
    properties->SetProperty(u"100kmIDDefaultValue", Variant(u"1"));
    entry->SetProperties(properties.Get());
    entry->SetName(name);
    entry->SetType(type);
    entry->SetCategory(u"Address");
    // No case expects this owner: what counts is the folder, which gives either no owner or the
    // current user.
    entry->SetOwner(u"whoever");
    return entry;
  }

  const LocatorFolders one{folder / u"", u"", u""};
  const LocatorFolders defaults{u"", folder / u"own/", folder / u"system/"};
};

TEST_F(FileLocInfoTest, TheFileSaysWhereAndWhoseALocatorIs) {
  const struct {
    const LocatorFolders& folders;
    int32_t type;
    const char16_t* file;
    // Null stands for an empty DefaultPath, as with the style in own/, and u"" for the folder
    // itself.
    const char16_t* default_path;
    String owner;
  } cases[] = {
      {one, LocInfoBase::kLocator, u"Streets.loc", u"", u""},
      {one, LocInfoBase::kStyle, u"Streets.lot", u"", u""},
      {defaults, LocInfoBase::kLocator, u"own/Streets.loc", u"own/", GetUserName()},
      {defaults, LocInfoBase::kStyle, u"own/Streets.lot", nullptr, GetUserName()},
  };
  ClassForTest<TestLocator, kGenericLocatorStyleClass> styles;
  for (const auto& each : cases) {
    const auto made = New(each.folders, each.type, u"Streets");
    made->Create();
    EXPECT_EQ(folder / each.file, made->GetPath());
    EXPECT_EQ(each.owner, made->GetOwner()) << ToUtf8(each.file);
    // The entry just made is in the way although its name differs in case.
    EXPECT_EQ(kLocatorExists, Guard([&] { New(each.folders, each.type, u"STREETS")->Create(); }));

    FileLocInfo found(store.Get(), each.folders, made->GetPath());
    ASSERT_EQ(S_OK, found.ReadFile(true)) << ToUtf8(each.file);
    EXPECT_EQ(each.type, found.GetType());
    EXPECT_EQ(each.owner, found.GetOwner());
    ComPtr<IPropertySet> properties;
    found.Open()->GetProperties(properties.Out());
    EXPECT_EQ(each.default_path ? folder / each.default_path : String(),
              TextOf(properties.Get(), u"DefaultPath"));
    EXPECT_EQ(u"1", TextOf(properties.Get(), u"HundredKmIDDefaultValue"));
    EXPECT_EQ(u"-", TextOf(properties.Get(), u"100kmIDDefaultValue"));
  }
}

TEST_F(FileLocInfoTest, ALocatorOpensInAnyFolder) {
  CreateFolder(folder / u"Roads; (old");
  const LocatorFolders odd{folder / u"Roads; (old/", u"", u""};
  EXPECT_TRUE(New(odd, LocInfoBase::kLocator, u"Streets")->Open());
}

TEST_F(FileLocInfoTest, OlderLocatorsAreOnlyDeleted) {
  WriteWholeFile(folder / u"Old.MXS", "x");
  // Delete is called for Old.MXS and has to take this one along: just the two folders from the
  // constructor are left.
  WriteWholeFile(folder / u"Old.iXS", "x");
  FileLocInfo entry(store.Get(), one, folder / u"Old.MXS");
  entry.SetCategory(u"Address");
  EXPECT_EQ(E_FAIL, Guard([&] { entry.Save(); }));
  entry.Delete();
  EXPECT_EQ("own system", Files());
}

}  // namespace

}  // namespace Vrel
