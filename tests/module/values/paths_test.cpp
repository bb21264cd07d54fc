/*
 * Checks the turning of paths into ones relative to a base folder and back, the resolving of dots
 * and the canonical form of folders. MakeRelativePath and NormalizePath rewrite the string they
 * are given, so the tests copy each literal into a String first. The first table runs through both
 * in turn, so one row proves the relative text and that it leads back to the same path.
 */
#include "module/values/paths.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(Paths, RelativeToAFolderAndBack) {
  struct Row {
    const char16_t *base, *path, *relative;
  };
  // Relative texts take backslashes even between slash paths, and the way back has to restore the
  // slashes. Folders are compared whole: C:\Data\Location shares only C:\Data with C:\Data\Loc,
  // hence ..\Location.
  const Row rows[] = {
      {u"C:\\Data\\Loc", u"C:\\Data\\Loc", u"."},
      {u"C:\\Data\\Loc", u"C:\\Data\\Loc\\Ref", u"Ref"},
      {u"C:\\Data\\Loc\\", u"C:\\Data\\Ref\\Streets.gdb", u"..\\Ref\\Streets.gdb"},
      {u"C:\\Data\\Loc", u"C:\\Other", u"..\\..\\Other"},
      {u"C:\\Data\\Loc", u"C:\\Data", u".."},
      {u"C:\\Data\\Loc", u"C:\\Data\\Location", u"..\\Location"},
      {u"C:\\", u"C:\\Data\\Ref", u"Data\\Ref"},
      {u"\\\\srv\\share\\a", u"\\\\srv\\share\\b", u"..\\b"},
      {u"/data/loc", u"/data/ref/Streets.gpkg", u"..\\ref\\Streets.gpkg"},
      {u"/data/loc", u"/data/LOC/a", u"..\\LOC\\a"},  // two folders here
      {u"/", u"/data/..hidden", u"data\\..hidden"},
      {u"/data/loc", u"/", u"..\\.."},
      {u"/data", u"/data/C:/loc", u"/data/C:/loc"},  // else it would name a drive
  };
  for (const Row& row : rows) {
    String path = row.path;
    EXPECT_TRUE(MakeRelativePath(&path, row.base));
    EXPECT_EQ(path, row.relative) << ToUtf8(row.path);
    EXPECT_TRUE(NormalizePath(&path, row.base));
    EXPECT_EQ(path, row.path);
  }
  // On a drive path case is ignored when folders are compared, and what is left keeps its own
  // spelling.
  String path = u"c:\\data\\Sub";
  EXPECT_TRUE(MakeRelativePath(&path, u"C:\\DATA"));
  EXPECT_EQ(path, u"Sub");
}

TEST(Paths, StayAsTheyAre) {
  for (const char16_t* absolute : {u"D:\\Data", u"\\\\srv\\share\\x", u"/x", u"C:\\"}) {
    String path = absolute;
    EXPECT_TRUE(NormalizePath(&path, u"E:\\a"));
    EXPECT_TRUE(MakeRelativePath(&path, u"E:\\a"));  // another drive
    EXPECT_TRUE(MakeRelativePath(&path, u""));
    EXPECT_EQ(path, absolute);
  }
}

TEST(Paths, ResolvesDots) {
  struct Row {
    const char16_t *base, *path, *result;  // null: refused
  };
  // Going up from a drive path fails when the folders run out, as C:\a\b has only two to leave,
  // while a slash path stops at its root.
  const Row rows[] = {
      {u"C:\\a\\b", u"..\\..\\x", u"C:\\x"},
      {u"C:\\a\\b", u"..\\..\\..\\x", nullptr},
      {u"C:\\a", u"./x/y", u"C:\\a\\x\\y"},
      {u"/a/b", u"../../x/", u"/x"},
      {u"/a/b", u"x/../../../../y",
       u"/y"},  // left relative, it would count from the current folder
      {u"/a/b", u"..\\..", u"/"},
      {u"C:\\a", u"..", u"C:\\"},
      {u"/a", u".hidden\\x", u"/a/.hidden/x"},
      {u"\\\\srv", u"x", nullptr},
      {u"/a", u"", nullptr},
  };
  for (const Row& row : rows) {
    String path = row.path;
    EXPECT_EQ(NormalizePath(&path, row.base), row.result != nullptr) << ToUtf8(row.path);
    if (row.result) {
      EXPECT_EQ(path, row.result);
    }
  }
  // A server without a share is refused as a path, as it is as a base above.
  String path = u"\\\\server";
  EXPECT_FALSE(MakeRelativePath(&path, u"C:\\a"));

  // Without a base folder the current one counts.
  FileSystemPath here(u"x\\y");
  here.MakeAbsolute();
  path = u"x/y";
  EXPECT_TRUE(NormalizePath(&path, u""));
  EXPECT_EQ(path, here.Text());
}

TEST(Paths, CanonicalFolders) {
  // Unlike NormalizePath, which made /x of ../../x/ above, this keeps a closing slash, and it adds
  // none where there was none.
  EXPECT_EQ(NormalizeFolderPath(u"/data//loc/./x/", u"/base"), u"/data/loc/x/");
  EXPECT_EQ(NormalizeFolderPath(u"C:/data/../x", u"/base"), u"C:\\x");
  EXPECT_EQ(NormalizeFolderPath(u"..\\x", u"/base/loc"), u"/base/x");
}

}  // namespace

}  // namespace Vrel
