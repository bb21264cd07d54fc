/*
 * Checks files of lines and of texts linked to numbers, both by their exact bytes and by reading
 * them back. It then feeds shortened and altered copies to three readers, which must either finish
 * or refuse with a StatusError.
 */
#include "build/suggestions/intermediate_files.h"

#include <gmock/gmock.h>

#include "platform/com/com_object.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

std::string HexOf(const String& path) {
  std::string bytes, hex;
  EXPECT_TRUE(ReadWholeFile(path, &bytes));
  // The cast keeps a byte of 0x80 or more from being widened as a negative number where char is
  // signed.
  for (const char byte : bytes) hex += ToUtf8(Format(u"%02X", static_cast<uint8_t>(byte)));
  return hex;
}

StringArray LinesOf(const String& path) {
  StringArray texts;
  for (CLinkedItemsReader lines(path, false); lines.Next();) texts.push_back(lines.GetKey());
  return texts;
}

TEST(IntermediateFiles, KeepLines) {
  TempFolder folder;
  const String path = folder / u"new/lines.txt";
  CLinesFile two(path);
  two.WriteLine(u"A");
  two.WriteLine(u"BC");
  // A file can be read only after Finish; until then the reader throws.
  EXPECT_THROW(LinesOf(path), StatusError);  // not finished
  two.Finish();
  EXPECT_EQ(HexOf(path), "02000000000000000A0000000000000041000A00420043000A000000");

  const String longest(100000, u'x');
  CLinesFile file(path);
  // A newline inside a line comes back as a blank, so it cannot split the line in two. Empty lines
  // survive at both ends.
  for (const String& line : {String(), String(u"a\nb"), String(u"a b"), longest, String()}) {
    file.WriteLine(line);
  }
  file.Finish();
  EXPECT_THAT(LinesOf(path), ElementsAre(u"", u"a b", u"a b", longest, u""));
}

// Each pair is a position in texts and a number linked to that text; pairs may come in any order.
void WriteLinks(const String& path, const StringArray& texts, const std::vector<UIntPair>& all) {
  CTmpFileArray<UIntPair> links;
  links.Create(path + u"_scratch");
  for (const UIntPair& link : all) links.Append(link);
  WriteLinkedItemsFile(path, texts, &links);
}

TEST(IntermediateFiles, KeepNumbersOfTexts) {
  TempFolder folder;
  const String path = folder / u"links";
  // Texts and numbers come back sorted, and the repeated {1, 3} counts once: AB has 3 and 7.
  WriteLinks(path, {u"ABC", u"AB"}, {{0, 1}, {1, 7}, {1, 3}, {1, 3}, {0, 7}});
  EXPECT_EQ(HexOf(path + u"_links"), "040000000000000003000000070000800100000007000080");
  CLinkedItemsReader reader(path, true), places(path, false);
  ASSERT_TRUE(reader.Next() && places.Next() && places.Next());
  EXPECT_EQ(reader.GetKey(), u"AB");
  EXPECT_THAT(reader.GetValues(), ElementsAre(3, 7));
  EXPECT_EQ(places.GetKey(), u"ABC");
  // Opened with false, the reader gives only the 1 for ABC, though 7 is linked to it as well.
  EXPECT_THAT(places.GetValues(), ElementsAre(1));
  EXPECT_TRUE(reader.Next());
  EXPECT_FALSE(reader.Next());
  EXPECT_FALSE(reader.Next());
}

// All that the items of a reader say, or nothing when it is refused.
template <class Reader, class... Args>
void ReadAll(const Args&... args) {
  try {
    Reader reader(args...);
    // The limit turns a reader that never ends into a failed test instead of a hang.
    for (int items = 0; reader.Next(); ++items) ASSERT_LT(items, 100);
  } catch (const StatusError&) {
  }
}

TEST(IntermediateFiles, RefuseDamage) {
  TempFolder folder;
  const String path = folder / u"whole", damaged = folder / u"damaged";
  // Reads the file at path afresh on each call, so it must be finished by then. For every byte i
  // it tries a copy cut to i bytes and a copy with only that byte inverted, so n bytes make 2n
  // reads.
  const auto try_all = [&](void (*read)(const String&)) {
    std::string bytes;
    ASSERT_TRUE(ReadWholeFile(path, &bytes));
    for (size_t i = 0; i < bytes.size(); ++i) {
      ASSERT_TRUE(WriteWholeFile(damaged, std::string_view(bytes).substr(0, i)));
      read(damaged);
      std::string changed = bytes;
      changed[i] ^= 0xFF;
      ASSERT_TRUE(WriteWholeFile(damaged, changed));
      read(damaged);
    }
  };
  WriteLinks(path, {u"A", u"B"}, {{0, 1}, {1, 7}});
  // Only the main file is copied and damaged, not the _links file beside it. The lambda must
  // capture nothing, as try_all takes a plain function pointer.
  try_all([](const String& file) { ReadAll<CLinkedItemsReader>(file, false); });

  CIntermediateWriter keys(path, 1);
  keys.WriteUInt64(12);
  keys.WriteUInt32(1);
  keys.WriteUInt64(5);
  keys.Finish({1});
  try_all([](const String& file) { ReadAll<CSearchKeysReader>(file); });

  CIntermediateWriter items(path, 0);
  items.WriteUInt32(kItemShapes | kItemRelated);
  items.WriteUInt64(1);
  for (const uint32_t value : {1, 5, 1, 6, 1, 8, 9}) items.WriteUInt32(value);
  items.Finish();
  // ReadAll deduces its argument types, so 0u reaches the reader as unsigned.
  try_all([](const String& file) { ReadAll<CSearchItemsReader>(file, 0u); });
}

}  // namespace

}  // namespace Vrel
