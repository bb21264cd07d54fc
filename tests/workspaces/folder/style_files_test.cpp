/*
 * Checks how a workspace over an own folder and a system folder presents style files that hold
 * several styles each. The workspace gets a fake reader that makes styles from the names in a
 * file's leading comment, so no real style parsing takes part. The test writes three files, one of
 * which the reader refuses, and then asks the same workspace for lists, single styles and
 * completer formats.
 */
#include "workspaces/folder/style_files.h"

#include <gmock/gmock.h>

#include "interfaces/engine/definition/string_enum.h"
#include "module/core/basic_enumerator.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

// The styles of a file are named by its text: "One,Two".
HRESULT ReadNames(const char16_t* path, IUnknownEnum** out) {
  std::string text;
  ReadWholeFile(path, &text);
  if (text.find("damaged") != text.npos) return E_FAIL;
  auto list = MakeObject<LE::BasicEnumerator<IUnknownEnum>>();
  // The 4 steps over "<!--" itself, so "<!--Streets,Points-->" is cut to "Streets,Points" and
  // gives two styles.
  const size_t begin = text.find("<!--") + 4;
  for (const String& name :
       DelimitedList(ToWide(text.substr(begin, text.find("-->") - begin)), u",", true, false)) {
    auto style = MakeObject<TestLocator>();
    style->is_style = true;
    style->name = name;
    list->Add(style.As<IUnknown>());
  }
  *out = list.Detach();
  return S_OK;
}

TEST_F(FolderTest, StyleFilesAddStylesToTheDefaultWorkspace) {
  CreateFolder(folder / u"own");
  CreateFolder(folder / u"system");
  const auto write = [&](const char16_t* name, const std::string& text) {
    WriteWholeFile(folder / u"system" + u"/" + name, text);
  };
  write(u"a.lot.xml",
        "<!--Streets,Points--><locators><locator><output_formats>"
        "<format_definition name='format_completer_Streets'/>"
        "</output_formats></locator></locators>");
  write(u"b.lot.xml", "<!--Streets--><locators/>");
  // The reader answers this one with E_FAIL, which must not cost the styles of the other two
  // files.
  write(u"c.lot.xml", "damaged");
  const auto defaults = MakeObject<LocatorWorkspace>(
      LocatorFolders{u"", folder / u"own/", folder / u"system/"}, ReadNames);
  ASSERT_EQ(S_OK, Add(defaults.Get(), u"Roads"));
  // Streets comes twice because both readable files hold one; equal names are not merged.
  EXPECT_THAT(List(defaults.Get()), testing::EndsWith("Roads Streets Points Streets"));
  EXPECT_THAT(List(defaults.Get(), u"Other"), "");
  ComPtr<IEnumLocator> locators;
  int32_t count = 0;
  ASSERT_EQ(S_OK, defaults->GetLocators(ILocatorWorkspace::kStyles, nullptr, locators.Out()));
  locators->Count(&count);
  EXPECT_EQ(3, count);

  ComPtr<ILocatorStyle> style;
  // A style is found whatever the case of its name, unlike the formats below, where "streets" is
  // not "Streets".
  EXPECT_EQ(S_OK, defaults->GetLocatorStyle(u"points", style.Out()));
  EXPECT_TRUE(static_cast<TestLocator*>(style.As<ILocator>().Get())->workspace);
  EXPECT_EQ(kLocatorNotFound, defaults->GetLocatorStyle(u"Areas", style.Out()));
  for (const auto& [name, has] : {std::pair(u"Streets", true),
                                  {u"streets", false},
                                  {u"Points", false},
                                  {u"Areas", false},
                                  {u"", false}}) {
    // A missing format is a plain no with S_OK, not an error.
    VARIANT_BOOL answer;
    EXPECT_EQ(S_OK, defaults->HasCompleterFormat(name, &answer));
    EXPECT_EQ(has, answer != 0) << ToUtf8(name);
  }
}

}  // namespace

}  // namespace Vrel
