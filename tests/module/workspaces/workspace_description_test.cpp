/*
 * Tests the text that describes a workspace: a ProgID with either a path or connection properties,
 * stored relative to a base folder. Most tests write a name with GetWorkspaceDescription, read it
 * back with OpenWorkspaceFromDescription and compare the paths, sometimes with another base folder
 * to act out a move. Others feed hand-written texts to the reader, and the last stores a text in a
 * variant, moves real folders and opens the workspace there.
 */
#include "module/workspaces/workspace_description.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "module/values/variants.h"
#include "platform/data/property_set.h"
#include "platform/data/tables.h"
#include "temp_folder.h"
#include "test_locators.h"

namespace Vrel {

namespace {

constexpr const char16_t* kFolder = u"ProgID = vrelTassvirn.ShapefileWorkspaceFactory.1; Path = ";
// Ends in an open parenthesis; an expected text built on it has to bring the closing one.
constexpr const char16_t* kFile = u"ProgID = vrelTassvirn.FileWorkspaceFactory.1; Conn = (";

String Describe(const ComPtr<IWorkspaceName>& name, std::u16string_view base_folder) {
  String text;
  EXPECT_EQ(GetWorkspaceDescription(name.Get(), base_folder, &text), S_OK);
  return text;
}

// For texts that must open: after a failure the test goes on with a null name, which PathOf would
// call through. Texts that should fail are passed to OpenWorkspaceFromDescription directly.
ComPtr<IWorkspaceName> Read(std::u16string_view text, std::u16string_view base_folder) {
  ComPtr<IWorkspaceName> name;
  EXPECT_EQ(OpenWorkspaceFromDescription(text, base_folder, name.Out()), S_OK) << ToUtf8(text);
  return name;
}

String PathOf(const ComPtr<IWorkspaceName>& name) {
  BString path;
  EXPECT_EQ(name->GetPath(path.Out()), S_OK);
  return path.Str();
}

TEST(WorkspaceDescription, FoldersRelativeToTheLocator) {
  struct Row {
    const char16_t *path, *base, *stored;
  };
  // From C:\Data\Locators, one step up and down again gives ..\Streets; the same folder gives a
  // dot. Relative paths are stored with backslashes even when the path came with slashes. Without
  // a base, or from another drive, the path stays absolute, and an empty path stays empty instead
  // of turning into a dot.
  const Row rows[] = {
      {u"C:\\Data\\Streets", u"C:\\Data\\Locators", u"..\\Streets"},
      {u"C:\\Data\\Streets", u"C:\\Data\\Streets", u"."},
      {u"C:\\Data\\Streets", u"", u"C:\\Data\\Streets"},
      {u"D:\\Streets", u"C:\\Data", u"D:\\Streets\\"},  // another drive
      {u"/data/ref (old)", u"/data/loc", u"..\\ref (old)"},
      {u"/data/ref", u"", u"/data/ref"},
      {u"", u"/data/loc", u""},
  };
  for (const Row& row : rows) {
    String text = Describe(NewWorkspaceName(kFolderWorkspaceFactoryClass, row.path), row.base);
    EXPECT_EQ(text, kFolder + String(row.stored));
    String path = PathOf(Read(text, row.base));
    EXPECT_TRUE(FileSystemPath::EqualNoCase(path, row.path)) << ToUtf8(path);
  }
}

TEST(WorkspaceDescription, DatabaseMovesWithTheLocator) {
  ComPtr<IWorkspaceName> name = NewWorkspaceName(kFileWorkspaceFactoryClass, u"/data/ref/a;b.gpkg");
  ComPtr<IPropertySet> properties;
  name->GetConnectionProperties(properties.Out());
  properties->SetProperty(u"PASSWORD", Variant(u"secret"));
  name->PutConnectionProperties(properties.Get());

  const String text = Describe(name, u"/data/loc");
  // The value stands in parentheses of its own, since the semicolon in a;b would otherwise look
  // like the end of a property. Only the beginning is compared; the next check makes sure that the
  // password is nowhere in the text.
  EXPECT_TRUE(text.starts_with(kFile + String(u"DATABASE=(..\\ref\\a;b.gpkg)"))) << ToUtf8(text);
  EXPECT_EQ(text.find(u"secret"), text.npos);
  EXPECT_EQ(PathOf(name), u"/data/ref/a;b.gpkg");  // the caller's name is as it was
  // The same relative text, read from /copy/loc, leads to /copy/ref: the data moved along with the
  // locator.
  EXPECT_EQ(PathOf(Read(text, u"/copy/loc")), u"/copy/ref/a;b.gpkg");

  // One that other users share stays where it is.
  name = NewWorkspaceName(kEnterpriseWorkspaceFactoryClass, u"/data/ref/all.gpkg");
  EXPECT_EQ(Describe(name, u"/data/loc"),
            u"ProgID = vrelPlenvor.RulWorkspaceFactory.1; Conn = (DATABASE=/data/ref/all.gpkg)");
  // Somebody may have written another place.
  EXPECT_EQ(PathOf(Read(u"ProgID = vrelPlenvor.RulWorkspaceFactory.1; Conn = (DATABASE=all.gpkg)",
                        u"/data/loc")),
            u"/data/loc/all.gpkg");
}

TEST(WorkspaceDescription, KnowsFoldersOfAnyName) {
  for (const GUID& kind : {kFolderWorkspaceFactoryClass, kFileWorkspaceFactoryClass}) {
    // Each of these characters means something in the description itself. The base /copy must have
    // no effect, as the stored paths are absolute.
    for (const char16_t* path : {u"/data/a;b", u"/data/a(b", u"/data/1) a", u"/data/a\"b"}) {
      const String text = Describe(NewWorkspaceName(kind, path), u"");
      EXPECT_EQ(PathOf(Read(text, u"/copy")), path) << ToUtf8(text);
    }
  }
}

TEST(WorkspaceDescription, RefusesWhatItCouldNotReadBack) {
  // Unlike a;b above, a;b=c is refused, as are a blank at the end and a line break. The text
  // starts as old to show that a failure empties it.
  for (const char16_t* path : {u"/data/a;b=c", u"/data/a ", u"/data/a\nb"}) {
    String text = u"old";
    ComPtr<IWorkspaceName> name = NewWorkspaceName(kFolderWorkspaceFactoryClass, path);
    EXPECT_EQ(GetWorkspaceDescription(name.Get(), u"", &text), E_INVALIDARG) << ToUtf8(path);
    EXPECT_EQ(text, u"");
  }
  // A name that knows nothing is no failure.
  EXPECT_EQ(Describe(CreateObject<IWorkspaceName>(kWorkspaceNameClass), u"/data"),
            u"ProgID = ; Path = ");
}

TEST(WorkspaceDescription, ReadsStoredTexts) {
  const String folder = GuidToText(kFolderWorkspaceFactoryClass);
  // Blanks around keys and values are dropped, those inside x y are kept. Unknown keys and pieces
  // without an equals sign are skipped, the order is free, and a GUID may stand for the ProgID.
  EXPECT_EQ(PathOf(Read(u"  Path =  x y ;Other=1; none ; ProgID=" + folder + u";", u"/a")),
            u"/a/x y");
  EXPECT_EQ(PathOf(Read(u"ProgID = othrData.ShapefileWorkspaceFactory; Path = ..\\x", u"C:\\a")),
            u"C:\\x");
  ComPtr<IWorkspaceName> name;
  struct Row {
    String text;
    HRESULT result;
  };
  // A text has at most 32 pieces between semicolons: the ProgID followed by 31 semicolons makes 32
  // and opens, one more makes 33 and fails. The long text that fails comes right after the one
  // that opens, with the same `name`, so it also shows that a failure clears the result.
  const Row rows[] = {
      {u"progid=" + folder + u"; Path=/a", E_NOINTERFACE},  // letter case of keys counts
      {u"Path=/a", E_NOINTERFACE},
      {u"", E_NOINTERFACE},
      {u"ProgID=" + folder + u"; Path=a)b", E_FAIL},
      {u"ProgID=" + folder + u"; Path=(a", E_FAIL},
      {u"ProgID=" + folder + String(31, u';'), S_OK},
      {u"ProgID=" + folder + String(32, u';'), E_FAIL},
      {u"ProgID=vrelTassvirn.FileWorkspaceFactory; Conn=(no key)", E_FAIL},
  };
  for (const Row& row : rows) {
    EXPECT_EQ(OpenWorkspaceFromDescription(row.text, u"/a", name.Out()), row.result)
        << ToUtf8(row.text);
    EXPECT_EQ(bool(name), row.result == S_OK);
  }
}

constexpr GUID kOtherClass = Uuid("5B8E3C10-6C0F-4D0A-9C59-2A7E61D0F3B1");
class Other final : public ComObject<IUnknown> {
 public:
  // Counts the objects made, so that a test can tell whether a class was created behind its back.
  Other() { ++made; }
  static inline int made = 0;
};

TEST(WorkspaceDescription, MakesNoObjectsButFactories) {
  ClassForTest<Other, kOtherClass> other;
  // Proves that the class can be created at all, and accounts for the one object counted below.
  // Without this step a count of zero could just mean that the class was unknown.
  ASSERT_TRUE(CreateObject<IUnknown>(kOtherClass));
  ComPtr<IWorkspace> workspace;
  EXPECT_EQ(OpenWorkspaceFromDescription(u"ProgID = " + GuidToText(kOtherClass) + u"; Path = /",
                                         u"", workspace.Out()),
            E_NOINTERFACE);
  EXPECT_EQ(Other::made, 1);
}

// The whole way: stored in pieces beside the data, moved together, opened at the new place.
TEST(WorkspaceDescription, OpensAfterAMove) {
  TempFolder folder;
  // Two folder names of 120 letters make the description long enough to be stored as an array of
  // strings, which the check of the kind below relies on.
  const std::string name = "/" + std::string(120, 'r') + "/" + std::string(120, 's');
  std::filesystem::create_directories(folder.Native() + "/old/loc");
  std::filesystem::create_directories(folder.Native() + "/old" + name);
  const String file = folder / (u"old" + ToWide(name) + u"/Town.gpkg");
  ASSERT_EQ(CreateWorkspaceFile(file.c_str()), S_OK);

  Variant stored = StringToVariantChunked(
      Describe(NewWorkspaceName(kFileWorkspaceFactoryClass, file), folder / u"old/loc"));
  EXPECT_EQ(stored.Kind(), VT_ARRAY | VT_BSTR);
  std::filesystem::rename(folder.Native() + "/old", folder.Native() + "/new");
  ComPtr<IWorkspace> workspace;
  // The old base leads to a folder that the rename took away, so success here would mean that the
  // base was ignored.
  EXPECT_TRUE(Failed(OpenWorkspaceFromVariant(stored, folder / u"old/loc", workspace.Out())));
  ASSERT_EQ(OpenWorkspaceFromVariant(stored, folder / u"new/loc", workspace.Out()), S_OK);
  EXPECT_TRUE(workspace.As<ITableStore>());

  // Written anew: absolute, then relative to another folder.
  String text;
  // The order matters: once the text is absolute, the next call can take another base folder and
  // still find the file. Seen from its own folder, only Town.gpkg remains.
  ASSERT_EQ(ReopenWorkspaceFromVariant(false, folder / u"new/loc", &stored), S_OK);
  VariantToString(stored, &text);
  EXPECT_EQ(text, kFile + (u"DATABASE=" + (folder / (u"new" + ToWide(name)))) + u"/Town.gpkg)");
  ASSERT_EQ(ReopenWorkspaceFromVariant(true, folder / (u"new" + ToWide(name)), &stored), S_OK);
  EXPECT_EQ(stored, Variant(kFile + String(u"DATABASE=Town.gpkg)")));
  // A text that cannot be read must leave the variant as it was, so that nothing stored is lost.
  stored = Variant(u"none");
  EXPECT_EQ(ReopenWorkspaceFromVariant(true, u"/", &stored), E_FAIL);
  EXPECT_EQ(stored, Variant(u"none"));
}

}  // namespace

}  // namespace Vrel
