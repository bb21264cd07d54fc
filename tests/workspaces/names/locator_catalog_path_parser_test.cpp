#include "workspaces/names/locator_catalog_path_parser.h"

#include "interfaces/workspaces/names/locator_name.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

TEST_F(FolderTest, PathsOfTheCatalogLeadToLocators) {
  const auto manager = MakeObject<LocatorManager>();
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  CreateFolder(folder / u"city");
  WriteWholeFile(folder / u"city.tql", "CONNECTIONTYPE=2\nURL=https://localhost/services\n");
  const struct {
    const char16_t* path;
    bool can_parse, is_found;
  } cases[] = {
      {u"Streets.loc", true, true},
      {u"STREETS", true, true},
      {u"Roads.loc", true, false},
      {u" ", false, false},
      {u".loc", false, false},
      {u"no/Streets.loc", false, false},
      {u"x.gdb/Streets", true, false},
      {u"x.rul/Streets", true, false},
      {u"x.MDB/Streets", true, false},
      {u"city/Streets", true, false},
      {u"city/Maps/Streets", true, false},
  };
  for (const auto& each : cases) {
    const String path = folder / each.path;
    VARIANT_BOOL can_parse;
    ComPtr<IName> name;
    EXPECT_EQ(S_OK, manager->CanParse(path.c_str(), &can_parse));
    EXPECT_EQ(each.can_parse, can_parse != 0) << ToUtf8(path);
    EXPECT_EQ(each.is_found ? S_OK : S_FALSE, manager->Parse(path.c_str(), name.Out()))
        << ToUtf8(path);
    EXPECT_EQ(each.is_found, bool(name.As<ILocatorName>()));
  }
}

}  // namespace

}  // namespace Vrel
