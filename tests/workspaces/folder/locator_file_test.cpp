/*
 * Writes property sets to a locator file and reads them back, checking the exact text on one side
 * and the recovered header and values on the other. Written stores the fixture's set and
 * description at path and returns the bytes; Read parses that path into a new set and refills the
 * header. A test therefore changes the set, calls Written and then Read. Other cases give
 * handwritten text straight to ReadLocatorFile, which accepts looser forms than the writer
 * produces.
 */
#include "workspaces/folder/locator_file.h"

#include <gmock/gmock.h>

#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::HasSubstr;
using testing::Not;

class LocatorFileTest : public testing::Test {
 protected:
  std::string Written() {
    std::string text;
    EXPECT_EQ(S_OK, WriteLocatorFile(path, u"Address", description, set.Get()));
    ReadWholeFile(path, &text);
    return text;
  }
  // What the file says now, in a new set.
  ComPtr<IPropertySet> Read() {
    // With a new set, no value from the written set or an earlier read can hide one that the file
    // has lost.
    ComPtr<IPropertySet> read = NewPropertySet();
    EXPECT_EQ(S_OK, ReadLocatorFile(path, &header, read.Get()));
    return read;
  }
  static StringArray Texts(const ComPtr<IPropertySet>& from, const char16_t* name) {
    StringArray texts;
    GetPropertyStrings(from.Get(), name, &texts);
    return texts;
  }

  TempFolder folder;
  const String path = folder / u"Streets.loc";
  String description;
  ComPtr<IPropertySet> set = NewPropertySet();
  LocatorFileHeader header;
};

TEST_F(LocatorFileTest, HasHeadersForItsSections) {
  set->SetProperty(u"RD.Table1.Column", Variant(u"A"));
  set->SetProperty(u"CLSID", Variant(u"B"));
  // DefaultPath and a value that is an object are left out of the file, and the write still
  // succeeds.
  set->SetProperty(u"DefaultPath", Variant(u"/not/stored"));
  set->SetProperty(u"Object", Variant(NewPropertySet()));
  const std::string line(59, ';');
  EXPECT_EQ("\r\nLocFileUseUTF8 = True\r\nCategory = Address\r\nDescription = \r\n\r\n" + line +
                "\r\n;  Properties Required by Tolvane\r\n" + line +
                "\r\n\r\nCLSID = B\r\n\r\nRD.Table1.Column = A\r\n",
            Written());
}

TEST_F(LocatorFileTest, GroupsItsLines) {
  // Zebra goes in first and comes out last, and Filter goes in before Column and comes out after
  // it. An array becomes one line for each element with the key repeated, and a blank line parts
  // the RD. groups.
  set->SetProperty(u"Zebra", Variant(int32_t{7}));
  set->SetProperty(u"Apple", Variant(true));
  set->SetProperty(u"RD.Table1.Filter", Variant(u"f"));
  set->SetProperty(u"RD.Table1.Column", StringArrayToSafeArray({u"ID", u"Shape"}));
  set->SetProperty(u"RD.Table2.Column", Variant(u"ID"));
  EXPECT_THAT(Written(), HasSubstr("\r\n\r\nRD.Table1.Column = ID\r\nRD.Table1.Column = Shape\r\n"
                                   "\r\nRD.Table1.Filter = f\r\n\r\nRD.Table2.Column = ID\r\n"
                                   "\r\nApple = true\r\nZebra = 7\r\n"));
}

TEST_F(LocatorFileTest, KeepsEveryValue) {
  // These values strain the line format: blanks or quotes at the ends, which plain trimming or
  // unquoting would eat, an empty value, a semicolon, an equals sign and long text. 254 euro signs
  // take 762 bytes in UTF-8, so a limit in bytes is met sooner than one in characters.
  const StringArray values[] = {{String(254, u'€')},
                                {u"\"x\""},
                                {u"\""},
                                {u"\ttab"},
                                {u" both "},
                                {u""},
                                {u"a", u" b", u"\"c\""},
                                {u"Straße; =1"},
                                {u"c:\\data\\"},
                                {String(3000, u'x') + u"!"}};
  int number = 0;
  for (const StringArray& each : values) {
    // A single value goes in as a string and several go in as an array, yet both come back as a
    // list of texts.
    set->SetProperty((u"Key" + ToWide(std::to_string(number++))).c_str(),
                     each.size() == 1 ? Variant(each[0]) : StringArrayToSafeArray(each));
  }
  Written();
  const ComPtr<IPropertySet> read = Read();
  for (int i = 0; i < number; ++i) {
    const String name = u"Key" + ToWide(std::to_string(i));
    EXPECT_EQ(values[i], Texts(read, name.c_str())) << i;
  }
}

TEST_F(LocatorFileTest, AValueAddsNoLine) {
  // If line breaks were kept, the text after them would be read as keys of their own. Each break
  // character becomes one space, so \n leaves one and \r\n leaves two before Type.
  description = u"a\nCLSID = C\r\nType = Template";
  set->SetProperty(u"Note", Variant(u"b\nCLSID = D"));
  Written();
  EXPECT_TRUE(Texts(Read(), u"CLSID").empty() || Texts(Read(), u"CLSID")[0].empty());
  EXPECT_EQ(u"a CLSID = C  Type = Template", header.description);

  // Bad keys are refused, not altered. Written as it stands, a=b would come back as the key a, and
  // ;a as a remark.
  for (const char16_t* key : {u"a=b", u"a\nCLSID", u" CLSID", u";a"}) {
    const ComPtr<IPropertySet> bad = NewPropertySet();
    bad->SetProperty(key, Variant(u"x"));
    EXPECT_EQ(E_INVALIDARG, WriteLocatorFile(path, u"Address", u"", bad.Get()));
  }
  EXPECT_EQ(E_INVALIDARG, WriteLocatorFile(path, u" ", u"", set.Get())) << "could not be read back";
}

// Other programs use the extension too. Nobody has to read all of a large file to see that.
TEST_F(LocatorFileTest, IsNoLargeFile) {
  Written();
  // Growing the file fills it with zero bytes, which do not spoil the header. The limit itself is
  // allowed and one byte more is refused. The null set asks for the header alone.
  std::filesystem::resize_file(NativePath(path), kLongestLocatorFile);
  EXPECT_EQ(S_OK, ReadLocatorFile(path, &header, nullptr));
  std::filesystem::resize_file(NativePath(path), kLongestLocatorFile + 1);
  EXPECT_EQ(E_FAIL, ReadLocatorFile(path, &header, nullptr));
}

TEST_F(LocatorFileTest, ReadsWhatPeopleWrite) {
  // The name comes from the file, not from a Name line, so a bare .loc fails. Empty Category and
  // Description lines are passed over, and the first Description with text counts. Either .lot or
  // Type = template makes a style. The literal is split after \xDF because the e that follows
  // would be taken as another hex digit.
  const struct {
    const char16_t* file;
    // G.loc needs a view with an explicit length, since its text contains a zero byte: 23 counts
    // that byte and the y after it.
    std::string_view text;
    HRESULT result;
    LocatorFileHeader header;
  } cases[] = {
      {u"A.loc", "CATEGORY=Address", S_OK, {u"A", u"Address", u"", false}},
      {u"B.lot",
       "Name = Other\n  ; Category = x\ncategory = \nCategory = A b  \nDescription =\n"
       "description = Stra\xDF"
       "en\nDescription = second\nType = Locator",
       S_OK,
       {u"B", u"A b", u"Straßen", true}},
      {u"C.txt", "Category = A\nType = template", S_OK, {u"C", u"A", u"", true}},
      {u"D.txt", "Category = A", E_FAIL, {}},
      {u"E.loc", "Description = A", E_FAIL, {}},
      {u"F.loc", "", E_FAIL, {}},
      {u"G.loc", {"Category = A\nPath = x\0y", 23}, E_FAIL, {}},
      {u".loc", "Name = ../own/H\nCategory = A", E_FAIL, {}},
  };
  for (const auto& each : cases) {
    const String file = folder / each.file;
    WriteWholeFile(file, each.text);
    // A new header for each case, so that the failing ones can be seen to leave it empty.
    LocatorFileHeader read;
    EXPECT_EQ(each.result, ReadLocatorFile(file, &read, nullptr)) << ToUtf8(each.file);
    EXPECT_EQ(each.header.name, read.name);
    EXPECT_EQ(each.header.category, read.category);
    EXPECT_EQ(each.header.description, read.description);
    EXPECT_EQ(each.header.is_style, read.is_style);
  }
  // A missing file gives another code than a file that is there but is no locator.
  EXPECT_EQ(E_INVALIDARG, ReadLocatorFile(folder / u"None.loc", &header, nullptr));
}

TEST_F(LocatorFileTest, NoSecretStandsInIt) {
  // A password typed in plainly is read as it stands. Once the same set is written, the file must
  // no longer show it, while reading still gives the original.
  WriteWholeFile(path, "Category = Address\nHotFix.Password = open sesame\n");
  ComPtr<IPropertySet> read = Read();
  EXPECT_EQ(StringArray{u"open sesame"}, Texts(read, u"HotFix.Password"));
  set = read;
  set->SetProperty(u"ServerCredential", Variant(String(200, u'k')));
  const std::string text = Written();
  EXPECT_THAT(text, Not(HasSubstr("open sesame")));
  EXPECT_THAT(text, Not(HasSubstr("kkkk")));
  read = Read();
  EXPECT_EQ(StringArray{u"open sesame"}, Texts(read, u"HotFix.Password"));
  EXPECT_EQ(StringArray{String(200, u'k')}, Texts(read, u"ServerCredential"));
}

}  // namespace

}  // namespace Vrel
