// From a style file to the files of a locator in a folder.
#include <gmock/gmock.h>

#include "build/index_builder.h"
#include "interfaces/engine/definition/string_enum.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "locators/style/ref_data_style.h"
#include "street_definition.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

constexpr GUID kFileLocatorClass = Uuid("DA70B7E3-10B2-42E3-BFF7-6C81355862BC");

class StyleLocatorsTest : public FolderTest {
 protected:
  void SetUp() override {
    CreateStreetTable(folder / u"town.gpkg");
    WriteWholeFile(folder / u"a.lot.xml", kStreetStyle);
    ComPtr<IUnknownEnum> styles;
    ComPtr<IUnknown> style;
    ASSERT_EQ(S_OK, LE::ParseLocatorXml((folder / u"a.lot.xml").c_str(), styles.Out()));
    ASSERT_EQ(S_OK, styles->Next(style.Out()));
    style_ = style.As<ILocator>();
  }
  void AssignTable() {
    ComPtr<IWorkspace> file;
    ComPtr<ITable> streets;
    ComPtr<IEnumReferenceDataTable> tables;
    ComPtr<IReferenceDataTable> table;
    CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass)
        ->OpenFromPath((folder / u"town.gpkg").c_str(), 0, file.Out());
    ASSERT_EQ(S_OK, file.As<ITableStore>()->OpenTable(u"Streets", streets.Out()));
    ASSERT_EQ(S_OK, style_.As<IReferenceDataTables>()->GetTables(tables.Out()));
    ASSERT_EQ(S_OK, tables->Next(table.Out()));
    ASSERT_EQ(S_OK, table.As<IReferenceDataTableEdit>()->SetDataset(streets.Get()));
  }
  std::vector<std::string> FilesOf(const std::string& locator) {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder.Native())) {
      const std::string name = entry.path().filename();
      if (name.starts_with(locator)) names.push_back(name);
    }
    std::ranges::sort(names);
    return names;
  }

  ClassForTest<IndexBuilder, kIndexBuilderClass> builders_;
  ClassForTest<TestLocator, kFileLocatorClass> locators_;
  ComPtr<ILocator> style_;
};

TEST_F(StyleLocatorsTest, StoresALocatorMadeFromAStyle) {
  const auto add = [&](const char16_t* name) {
    return workspace->AddLocator(name, style_.Get(), nullptr, nullptr, nullptr);
  };
  EXPECT_EQ(E_FAIL, add(u"Town"));  // without its table
  EXPECT_THAT(FilesOf("Town"), testing::ElementsAre());
  AssignTable();
  ASSERT_EQ(S_OK, add(u"Town"));
  EXPECT_THAT(FilesOf("Town"), testing::ElementsAre("Town.loc", "Town.loc.xml", "Town.lox"));

  const auto definition = MakeObject<LE::Configuration>();
  EXPECT_EQ(S_OK, definition->LoadFromFile((folder / u"Town.loc.xml").c_str()));
  EXPECT_EQ(S_OK, add(u"Second"));
}

}  // namespace

}  // namespace Vrel
