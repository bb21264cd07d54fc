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
  CMemFile plain;
  std::mt19937 random(1);
  std::string data(200000, '\0'), other = data;
  for (char& byte : data) byte = static_cast<char>(random());
  for (int i = 0; i < 5000; ++i) {
    // Mostly small pieces, some as large as the window and some larger.
    const uint64_t sizes[] = {random() % 70000, CCachedFile::kWindow, CCachedFile::kWindow + 1};
    const uint32_t size =
        static_cast<uint32_t>(random() % 16 == 0 ? sizes[random() % 3] : random() % 100);
    switch (random() % 8) {
      case 0:
      case 1:
      case 2: {
        const char* bytes = data.data() + random() % 100;
        file->Write(bytes, size);
        plain.Write(bytes, size);
        break;
      }
      case 3:
      case 4:
      case 5: {
        std::string read(size, '\0');
        const uint32_t count = plain.Read(read.data(), size);
        ASSERT_EQ(count, file->Read(other.data(), size));
        ASSERT_EQ(read.substr(0, count), other.substr(0, count));
        break;
      }
      case 6: {
        // Often a little behind the end: what a write then leaves out is zero.
        const uint64_t end = plain.GetLength() + 1;
        const uint64_t place = random() % 3 == 0 ? end + random() % 300 : random() % end;
        ASSERT_EQ(place, file->Seek(static_cast<int64_t>(place), CFileBase::kBegin));
        plain.Seek(static_cast<int64_t>(place), CFileBase::kBegin);
        break;
      }
      default:
        ASSERT_EQ(plain.Seek(-static_cast<int64_t>(plain.GetLength() / 2), CFileBase::kEnd),
                  file->Seek(-static_cast<int64_t>(plain.GetLength() / 2), CFileBase::kEnd));
        if (random() % 50 == 0) {
          plain.SetEndOfFile();
          file->SetEndOfFile();
        }
    }
    ASSERT_EQ(plain.GetPosition(), file->GetPosition());
    ASSERT_EQ(plain.GetLength(), file->GetLength());
  }
  file->Flush();
  std::string all(plain.GetLength(), '\0');
  plain.Seek(0, CFileBase::kBegin);
  plain.Read(all.data(), static_cast<uint32_t>(all.size()));
  EXPECT_TRUE(all == FileBytes(folder / u"file"));
}

TEST(CachedFile, LeavesNoName) {
  TempFolder folder;
  WriteBytes(folder / u"old", "old");
  const CHndl<CCachedFile> named = OpenCachedFile(folder / u"old"), unnamed = OpenCachedFile();
  EXPECT_EQ(0u, named->GetLength());
  EXPECT_FALSE(FileExists(folder / u"old"));
  EXPECT_NE(String::npos, unnamed->Path().find(u"/bzm"));
  EXPECT_FALSE(FileExists(unnamed->Path()));
  named->Write("new", 3);
  named->Close();
  char byte;
  EXPECT_THROW(named->Read(&byte, 1), CFileException);
  EXPECT_THROW(named->Write(&byte, 1), CFileException);
  EXPECT_THROW(OpenCachedFile(folder / u"none/x"), CFileException);
}

// Every cut file ends in an exception or at the end of a text, never in an invented one.
TEST(CachedFile, KeepsTextsAndRefusesCutOnes) {
  const StringArray texts = {u"\xD83D\xDE00 a\nb", u"", String(100000, u'x')};
  CMemFile whole;
  for (const String& text : texts) QBIndex::WriteText(text, whole);
  std::string bytes(whole.GetLength(), '\0');
  whole.Seek(0, CFileBase::kBegin);
  whole.Read(bytes.data(), static_cast<uint32_t>(bytes.size()));
  EXPECT_EQ(std::string("\6\0\0\0\x3D\xD8\0\xDE \0a\0\n\0b\0\0\0\0\0", 20), bytes.substr(0, 20));
  const size_t ends[] = {16, 20, bytes.size()};
  for (size_t size : {0, 3, 4, 15, 16, 19, 20, 23, 24, 1000, static_cast<int>(bytes.size())}) {
    const CHndl<CCachedFile> file = OpenCachedFile();
    file->Write(bytes.data(), static_cast<uint32_t>(size));
    file->Seek(0, CFileBase::kBegin);
    String text;
    for (size_t i = 0; i < texts.size(); ++i) {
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
