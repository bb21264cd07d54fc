/*
 * Compares a file that is read and written through a window with a plain string that gets the same
 * random reads, writes and seeks. Position and length are checked after each action and the bytes
 * on disk at the end. The other cases open files that lose their name at once and read texts from
 * files cut at chosen sizes.
 */
#include "storage/streams/cached_file.h"

#include <gmock/gmock.h>

#include <random>

#include "storage/container_fixture.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using QBIndex::CCachedFile;
using QBIndex::OpenCachedFile;

TEST(CachedFile, IsLikeTheFileWithoutAWindow) {
  TempFolder folder;
  CFile on_disk;
  ASSERT_TRUE(on_disk.Open(folder / u"file", FileMode::kCreate));
  const auto file = MakeEngineObject<CCachedFile>(std::move(on_disk));
  std::string plain;
  size_t place = 0;  // in both
  std::mt19937 random(1);
  std::string data(200000, '\0'), read = data;
  for (char& byte : data) byte = static_cast<char>(random());
  for (int i = 0; i < 5000; ++i) {
    // Mostly small pieces, some as large as the window and some larger.
    const uint64_t sizes[] = {random() % 70000, CCachedFile::kWindow, CCachedFile::kWindow + 1};
    // One piece in 16 is drawn from the large sizes, the others have 0 to 99 bytes.
    const uint32_t size =
        static_cast<uint32_t>(random() % 16 == 0 ? sizes[random() % 3] : random() % 100);
    switch (random() % 8) {
      case 0:
      case 1:
      case 2: {
        const char* bytes = data.data() + random() % 100;
        file->Write(bytes, size);
        // A write behind the end fills the gap with zeros: length 10, place 15 and size 3 give 18
        // bytes with 10 to 14 zero. An empty write must not lengthen the file, and replace would
        // throw for a place beyond the end.
        if (size > 0) plain.resize(std::max(plain.size(), place + size));
        if (size > 0) plain.replace(place, size, bytes, size);
        place += size;
        break;
      }
      case 3:
      case 4:
      case 5: {
        // substr throws for a start beyond the end, so the start is capped; the expected read is
        // then empty and the place stays.
        const std::string rest = plain.substr(std::min(place, plain.size()), size);
        ASSERT_EQ(rest.size(), file->Read(read.data(), size));
        ASSERT_EQ(rest, read.substr(0, rest.size()));
        place += rest.size();
        break;
      }
      default: {
        // Often a little behind the end: what a write then leaves out is zero.
        const size_t end = plain.size() + 1;
        // end is one more than the length, so this gives 1 to 300 bytes behind the end, or else a
        // place from 0 up to the end itself.
        place = random() % 3 == 0 ? end + random() % 300 : random() % end;
        file->Seek(place);
      }
    }
    ASSERT_EQ(place, file->GetPosition());
    ASSERT_EQ(plain.size(), file->GetLength());
  }
  // The file is read by name while still open, so whatever the window holds has to reach it first.
  file->WriteBack();
  EXPECT_TRUE(plain == FileBytes(folder / u"file"));
}

TEST(CachedFile, LeavesNoName) {
  TempFolder folder;
  WriteBytes(folder / u"old", "old");
  const CHndl<CCachedFile> named = OpenCachedFile(folder / u"old"), unnamed = OpenCachedFile();
  // The old content is dropped along with the name, yet the open handle remains usable.
  EXPECT_EQ(0u, named->GetLength());
  EXPECT_FALSE(FileExists(folder / u"old"));
  EXPECT_NE(String::npos, unnamed->Path().find(u"/bzm"));
  EXPECT_FALSE(FileExists(unnamed->Path()));
  EXPECT_THROW(OpenCachedFile(folder / u"none/x"), CFileException);
}

// Every cut file ends in an exception or at the end of a text, never in an invented one.
TEST(CachedFile, KeepsTextsAndRefusesCutOnes) {
  const StringArray texts = {u"\xD83D\xDE00 a\nb", u"", String(100000, u'x')};
  const CHndl<CCachedFile> whole = OpenCachedFile();
  for (const String& text : texts) QBIndex::WriteText(text, *whole);
  std::string bytes(whole->GetLength(), '\0');
  whole->Seek(0);
  whole->Read(bytes.data(), static_cast<uint32_t>(bytes.size()));
  EXPECT_EQ(std::string("\6\0\0\0\x3D\xD8\0\xDE \0a\0\n\0b\0\0\0\0\0", 20), bytes.substr(0, 20));
  // Where each text ends: a count of 4 bytes and 6 units of 2 bytes make 16, the empty text adds
  // only its count and makes 20.
  const size_t ends[] = {16, 20, bytes.size()};
  for (size_t size : {0, 3, 4, 15, 16, 19, 20, 23, 24, 1000, static_cast<int>(bytes.size())}) {
    const CHndl<CCachedFile> file = OpenCachedFile();
    file->Write(bytes.data(), static_cast<uint32_t>(size));
    file->Seek(0);
    String text;
    for (size_t i = 0; i < texts.size(); ++i) {
      // With 19 bytes the first text is read and the second throws, as its count lacks a byte.
      // Only the full size passes all three.
      if (size < ends[i]) {
        EXPECT_THROW(QBIndex::ReadText(&text, *file), CException) << size;
        break;
      }
      QBIndex::ReadText(&text, *file);
      EXPECT_EQ(text, texts[i]);
    }
  }
}

}  // namespace

}  // namespace Vrel
