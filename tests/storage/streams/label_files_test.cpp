/*
 * Checks the files of text lines that CLinesFile writes and CLinesReader reads back: the exact
 * bytes, lines with unusual content, and files that are cut short or altered, which may fail or
 * give other lines but must not yield lines without end.
 */
#include "storage/streams/label_files.h"

#include <gmock/gmock.h>

#include "platform/com/com_object.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

std::string HexOf(const String& path) {
  std::string bytes, hex;
  EXPECT_TRUE(ReadWholeFile(path, &bytes));
  for (const char byte : bytes) hex += ToUtf8(Format(u"%02X", static_cast<uint8_t>(byte)));
  return hex;
}

StringArray LinesOf(const String& path) {
  StringArray texts;
  for (CLinesReader lines(path); lines.Next();) texts.push_back(lines.GetLine());
  return texts;
}

TEST(LabelFiles, KeepLines) {
  TempFolder folder;
  const String path = folder / u"new/lines.txt";
  CLinesFile two(path);
  two.WriteLine(u"A");
  two.WriteLine(u"BC");
  EXPECT_THROW(LinesOf(path), StatusError);  // not finished
  two.Finish();
  // Eight bytes hold the line count 2 and eight the size of the text, 10 bytes; then A and BC
  // follow in UTF-16, each closed by 0A00.
  EXPECT_EQ(HexOf(path), "02000000000000000A0000000000000041000A00420043000A00");

  const String longest(100000, u'x');
  CLinesFile file(path);
  // A line break inside a line comes back as a blank, so one written line stays one line.
  for (const String& line : {String(), String(u"a\nb"), String(u"a b"), longest, String()}) {
    file.WriteLine(line);
  }
  file.Finish();
  EXPECT_THAT(LinesOf(path), ElementsAre(u"", u"a b", u"a b", longest, u""));
}

TEST(LabelFiles, RefuseDamage) {
  TempFolder folder;
  const String path = folder / u"whole", damaged = folder / u"damaged";
  const auto read = [&](std::string_view bytes) {
    ASSERT_TRUE(WriteWholeFile(damaged, bytes));
    // The result of Guard is ignored because some damage, such as another letter, still leaves a
    // readable file.
    Guard([&] { EXPECT_LT(LinesOf(damaged).size(), 100u); });
  };
  CLinesFile lines(path);
  for (const char16_t* line : {u"A", u"B"}) lines.WriteLine(line);
  lines.Finish();
  std::string bytes;
  ASSERT_TRUE(ReadWholeFile(path, &bytes));
  for (size_t i = 0; i < bytes.size(); ++i) {
    read(std::string_view(bytes).substr(0, i));
    std::string changed = bytes;
    changed[i] ^= 0xFF;
    read(changed);
  }
}

}  // namespace

}  // namespace Vrel
