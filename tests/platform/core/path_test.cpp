/*
 * Checks how FileSystemPath cleans paths up, takes them apart, changes and compares them, by text
 * alone except for MakeAbsolute. Two notations live side by side: paths from a single root
 * separator are written with slashes, while drive, server and relative paths use backslashes. Most
 * tests are tables of inputs and expected parts, so a new rule is best added as a row.
 */
#include "platform/core/path.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(FileSystemPath, CanonicalText) {
  // ".." removes the folder before it but cannot climb above a root, a drive or a server's share.
  // In a relative path the surplus ones stay in front: "a/../../../b/" keeps two. If nothing is
  // left of a path that was not empty, the result is ".".
  const std::pair<const char16_t*, const char16_t*> rows[] = {
      {u"C:/a/./b/../c", u"C:\\a\\c"},
      {u"\\data\\loc\\", u"/data/loc/"},
      {u"//data//x", u"/data/x"},
      {u"\\\\srv/share/x", u"\\\\srv\\share\\x"},
      {u"\\\\srv\\share\\..\\..\\x", u"\\\\srv\\share\\x"},
      {u"../Ref/S", u"..\\Ref\\S"},
      {u"a/../../../b/", u"..\\..\\b\\"},
      {u"/a/../../b", u"/b"},
      {u"C:\\..\\x", u"C:\\x"},
      {u"C:x/..\\y", u"C:y"},
      {u"/", u"/"},
      {u"/..", u"/"},
      {u".", u"."},
      {u"a/..", u"."},
      {u"./x", u"x"},
      {u"", u""},
      {u"a..b/.hidden/...", u"a..b\\.hidden\\..."},
  };
  for (auto [path, text] : rows) {
    EXPECT_EQ(FileSystemPath(path).Text(), text) << ToUtf8(path);
    // Canonical text must come out unchanged when it is parsed again.
    EXPECT_EQ(FileSystemPath(text).Text(), text) << "once more: " << ToUtf8(path);
  }
}

TEST(FileSystemPath, Absolute) {
  for (const char16_t* path : {u"C:\\x", u"\\\\srv\\share", u"/x", u"\\x"}) {
    EXPECT_TRUE(FileSystemPath(path).IsAbsolute()) << ToUtf8(path);
  }
  // "C:x" depends on the current folder of the drive, so it is not absolute despite its letter.
  for (const char16_t* path : {u"x", u"..\\x", u"C:x", u"C:", u""}) {
    EXPECT_FALSE(FileSystemPath(path).IsAbsolute()) << ToUtf8(path);
  }
  FileSystemPath here(u".");
  here.MakeAbsolute();
  FileSystemPath below(u"b/../a");
  below.MakeAbsolute();
  EXPECT_TRUE(here.IsAbsolute());
  // "b/../a" is cleaned up as well as prefixed, so no trace of "b" remains.
  EXPECT_EQ(below.Text(), JoinPath(here.Text(), u"a"));
}

TEST(FileSystemPath, Components) {
  struct Row {
    const char16_t *path, *folder, *folder_with_separator, *name, *base, *extension;
  };
  // A trailing separator means an empty name. A root keeps its separator even when none is asked
  // for, as it would otherwise turn into another path. The extension starts at the last dot of the
  // name, so "N.loc.xml" gives ".xml", and dots in folders do not count.
  const Row rows[] = {
      {u"a\\b\\c", u"a\\b", u"a\\b\\", u"c", u"c", u""},
      {u"a\\b\\", u"a\\b", u"a\\b\\", u"", u"", u""},
      {u"/a.b/N", u"/a.b", u"/a.b/", u"N", u"N", u""},
      {u"/N.loc.xml", u"/", u"/", u"N.loc.xml", u"N.loc", u".xml"},
      {u"C:\\x", u"C:\\", u"C:\\", u"x", u"x", u""},
      {u"N.", u"", u"", u"N.", u"N", u"."},
      {u"..", u"", u"", u"..", u"..", u""},
      {u"", u"", u"", u"", u"", u""},
  };
  for (const Row& row : rows) {
    FileSystemPath path(row.path);
    EXPECT_EQ(path.GetPath(false), row.folder) << ToUtf8(row.path);
    EXPECT_EQ(path.GetPath(true), row.folder_with_separator) << ToUtf8(row.path);
    EXPECT_EQ(path.GetName(), row.name) << ToUtf8(row.path);
    EXPECT_EQ(path.GetBaseName(), row.base) << ToUtf8(row.path);
    EXPECT_EQ(path.GetExtension(), row.extension) << ToUtf8(row.path);
  }
}

TEST(FileSystemPath, Changes) {
  EXPECT_EQ(JoinPath(u"/data", u"x"), u"/data/x");
  // The first path decides the notation, and a separator at the start of the second does not make
  // it start from the root again.
  EXPECT_EQ(JoinPath(u"/data/", u"\\Ref\\x"), u"/data/Ref/x");
  EXPECT_EQ(JoinPath(u"..\\Ref", u"x"), u"..\\Ref\\x");
  EXPECT_EQ(JoinPath(u"", u"x"), u"x");

  auto with_extension = [](const char16_t* path, const char16_t* extension) {
    FileSystemPath changed(path);
    changed.SetExtension(extension);
    return changed.Text();
  };
  EXPECT_EQ(with_extension(u"/a.b/N", u"lox"), u"/a.b/N.lox");
  // The old extension is replaced, not extended, and the new one may come with or without its dot;
  // an empty one removes the dot too.
  EXPECT_EQ(with_extension(u"N.loc", u".loc.xml"), u"N.loc.xml");
  EXPECT_EQ(with_extension(u"N", u".loc.xml"), u"N.loc.xml");
  EXPECT_EQ(with_extension(u"N.loc", u""), u"N");

  FileSystemPath path(u"/a/N.loc");
  path.SetBaseName(u"M");
  EXPECT_EQ(path.Text(), u"/a/M.loc");
}

TEST(FileSystemPath, Comparison) {
  EXPECT_TRUE(FileSystemPath::EqualNoCase(u"/Data/Loc/", u"\\data\\loc"));
  EXPECT_FALSE(FileSystemPath::EqualNoCase(u"/data/loc", u"/data/lo"));
  // A trailing separator is ignored in comparisons, but the root must not shrink to the empty
  // path.
  EXPECT_FALSE(FileSystemPath::EqualNoCase(u"/", u""));
}

TEST(FileSystemPath, PlainNames) {
  for (const char16_t* name : {u"Streets", u".hidden", u"a b.loc", u"Straße", u"..."}) {
    EXPECT_TRUE(FileSystemPath::IsPlainName(name)) << ToUtf8(name);
  }
  // Refused are names that mean a folder, contain a separator, colon or wildcard, or hold control
  // characters, including U+0085 beyond ASCII.
  for (const char16_t* name :
       {u"", u".", u"..", u"a/b", u"a\\b", u"C:", u"*", u"a?", u"a\n", u"\x85"}) {
    EXPECT_FALSE(FileSystemPath::IsPlainName(name)) << ToUtf8(name);
  }
}

}  // namespace

}  // namespace Vrel
