/*
 * Runs the converter on a locator name that points into a temporary folder and looks at the files
 * left there. Convert() builds the name, makes the call and reduces its outcome to a string: empty
 * for S_OK, otherwise the tail of the description in the thread's COM error info. The tests vary
 * the definition file, the workspace and the name, then check whether the .locb file exists.
 */
#include "styles/compiler/xml_to_binary_locator_converter.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "full_disk.h"
#include "module/workspaces/test_locators.h"
#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

constexpr char kDefinition[] =
    "<locators><locator><outputs><output component='Score'/></outputs></locator></locators>";

class ConverterTest : public testing::Test {
 protected:
  // The answer for the locator "Town" in the folder, and the end of what it says of a failure.
  std::string Convert(const char16_t* name = u"Town") {
    // The error object belongs to the thread, so a text left by an earlier call could otherwise
    // pass for this one's.
    SetErrorInfo(nullptr);
    const auto locator = MakeObject<StoredName>();
    locator->name = name;
    locator->workspace = workspace_;
    const HRESULT hr = XMLToBinaryLocatorConverter().Convert(locator.Get());
    if (hr == S_OK) return "";
    EXPECT_EQ(hr, XMLToBinaryLocatorConverter::kNotConverted);
    ComPtr<IErrorInfo> error;
    BString text;
    GetErrorInfo(error.Out());
    if (!error) return "no error";
    error->GetDescription(text.Out());
    const std::string all = ToUtf8(text.View());
    const std::string begin = "Zeverin. ";
    return all.substr(all.find(begin) + begin.size());
  }
  bool HasRules() const { return FileExists(folder_ / u"Town.locb"); }
  void Write(const char16_t* name, const std::string& text) {
    ASSERT_TRUE(WriteWholeFile(folder_ / name, text));
  }

  TempFolder folder_;
  // Members are initialized in the order of their declaration, so folder_ must stay above this
  // one, whose initializer reads it.
  ComPtr<TestWorkspaceName> workspace_ = [this] {
    auto name = MakeObject<TestWorkspaceName>();
    name->SetPath((folder_ / u"").c_str());
    return name;
  }();
};

TEST_F(ConverterTest, WritesTheRulesBesideTheDefinition) {
  Write(u"Town.loc.xml", kDefinition);
  Write(u"Town.lox", "index");
  EXPECT_EQ("", Convert());
  std::string rules, index;
  ReadWholeFile(folder_ / u"Town.locb", &rules);
  EXPECT_EQ("QRXF", rules.substr(0, 4));
  ReadWholeFile(folder_ / u"Town.lox", &index);
  EXPECT_EQ("index", index);

  // A locator on a server has no file.
  Write(u"Town.locb", "old");
  workspace_->kind = ILocatorWorkspaceName::kServer;
  EXPECT_EQ("", Convert());
  EXPECT_TRUE(HasRules());
}

TEST_F(ConverterTest, SaysWhyThereAreNoRules) {
  const struct {
    const char* definition;
    const char* message;
  } cases[] = {
      {"<locators>", "Couldn't load locator's xml file for parsing."},
      {"<other/>", "Locator must be 10.0 or newer."},
      {"<locators><locator/></locators>", "Writing error."},
  };
  for (const auto& test : cases) {
    // The old file is planted so that its absence afterwards proves that a failed conversion
    // removes stale rules and doesn't merely write none.
    Write(u"Town.locb", "old");
    Write(u"Town.loc.xml", test.definition);
    EXPECT_EQ(test.message, Convert());
    EXPECT_FALSE(HasRules());
  }
  Write(u"Town.loc.xml", kDefinition);
  {
    // The definition is valid here, which leaves the full disk as the cause of the failure.
    const FullDisk disk(100);
    EXPECT_EQ("Writing error.", Convert());
  }
  EXPECT_FALSE(HasRules());
}

TEST_F(ConverterTest, TouchesNothingOutsideTheFolder) {
  Write(u"x.locb", "other");
  CreateFolder(folder_ / u"inner");
  workspace_->SetPath((folder_ / u"inner").c_str());
  // From the inner folder, both spellings of the parent path would reach x.locb above it.
  for (const char16_t* name : {u"..\\x", u"../x", u""}) {
    EXPECT_EQ("Locator must be 10.0 or newer.", Convert(name));
  }
  workspace_->SetPath((folder_ / u"").c_str());
  EXPECT_EQ("Couldn't load locator's xml file for parsing.", Convert(u"x"));  // it has none
  // A broken definition costs the old rules file, but a missing one gives the same message and
  // leaves the file alone.
  EXPECT_TRUE(FileExists(folder_ / u"x.locb"));
  workspace_ = nullptr;
  EXPECT_EQ("Locator must be 10.0 or newer.", Convert());
  EXPECT_EQ(E_INVALIDARG, XMLToBinaryLocatorConverter().Convert(nullptr));
}

}  // namespace

}  // namespace Vrel
