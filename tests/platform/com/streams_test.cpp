/*
 * Exercises the memory stream and the file stream through the same IStream calls: Write, Seek,
 * Read and GetSize. Both must overwrite in place after a seek back without losing what follows.
 * The file tests share a fixture with a temporary folder and WriteWithTable, which leaves room at
 * the front and patches it later; one test runs it on a working file and another on a device that
 * is always full.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "platform/com/com.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// Each byte is the low eight bits of its index, so any position tells what belongs there.
TEST(MemoryStream, WritesInPlaceGrowsAndReadsAll) {
  ComPtr<IStream> stream = NewMemoryStream();
  constexpr uint32_t kCount = 1'000'000;
  for (uint32_t i = 0; i < kCount; ++i) {
    auto byte = static_cast<uint8_t>(i);
    ASSERT_EQ(stream->Write(&byte, 1, nullptr), S_OK);
  }
  uint64_t position = 0, size = 0;
  ASSERT_EQ(stream->Seek(10, IStream::kBegin, &position), S_OK);
  EXPECT_EQ(position, 10u);
  ASSERT_EQ(stream->Write("patch", 5, nullptr), S_OK);
  ASSERT_EQ(stream->Seek(0, IStream::kCurrent, &position), S_OK);
  EXPECT_EQ(position, 15u);
  // From 15, going back 16 would end at -1, before the start, so the call is refused.
  EXPECT_EQ(stream->Seek(-16, IStream::kCurrent, nullptr), E_INVALIDARG);
  ASSERT_EQ(stream->GetSize(&size), S_OK);
  EXPECT_EQ(size, kCount);

  ASSERT_EQ(stream->Seek(0, IStream::kBegin, nullptr), S_OK);
  // One byte more than the stream holds: a short read is still S_OK, and only the count tells
  // where the data ended.
  std::vector<uint8_t> bytes(kCount + 1);
  uint32_t read = 0;
  ASSERT_EQ(stream->Read(bytes.data(), kCount + 1, &read), S_OK);
  EXPECT_EQ(read, kCount);
  // Bytes 9 to 15: the untouched neighbours 0x09 and 0x0F with the five patched bytes between
  // them.
  EXPECT_EQ(std::string(bytes.begin() + 9, bytes.begin() + 16), "\x09patch\x0F");
  EXPECT_EQ(stream->Read(bytes.data(), 1, &read), S_OK);
  EXPECT_EQ(read, 0u);
}

class FileStream : public testing::Test {
 protected:
  std::string Content() {
    std::ifstream file(ToUtf8(path_), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // A file with a table in front that is filled in at the end.
  static HRESULT WriteWithTable(IStream* stream) {
    HRESULT hr = stream->Write("HEADER", 6, nullptr);
    for (int i = 0; i < 117 && Succeeded(hr); ++i) hr = stream->Write("\0", 1, nullptr);
    uint64_t position = 0;
    if (Succeeded(hr)) hr = stream->Seek(0, IStream::kCurrent, &position);
    // Checked even after a failure, so on a full disk too the 6 + 117 bytes must be accepted and
    // the error may surface only later.
    EXPECT_EQ(position, 123u);
    if (Succeeded(hr)) hr = stream->Write("text", 4, nullptr);
    if (Succeeded(hr)) hr = stream->Seek(10, IStream::kBegin, &position);
    if (Succeeded(hr)) hr = stream->Write("patch", 5, nullptr);
    return hr;
  }

  TempFolder folder_;
  // Built from folder_, so it has to be declared after it.
  String path_ = folder_ / u"stream";
};

TEST_F(FileStream, WritesAndPatches) {
  std::ofstream(ToUtf8(path_)) << std::string(1000, 'x');
  ComPtr<IFileStream> file;
  ASSERT_EQ(CreateInstance(kFileStreamClass, file.Out()), S_OK);
  ComPtr<IStream> stream = file.As<IStream>();
  // Before Open there is no file to write to.
  EXPECT_EQ(stream->Write("a", 1, nullptr), E_UNEXPECTED);
  ASSERT_EQ(file->Open(path_.c_str(), IFileStream::kCreate), S_OK);
  ASSERT_EQ(WriteWithTable(stream.Get()), S_OK);
  char read[7] = {};
  uint32_t got = 0;
  // The patch ended at 15, so this goes to 8: two zeros of the table, then the patch.
  EXPECT_EQ(stream->Seek(-7, IStream::kCurrent, nullptr), S_OK);
  EXPECT_EQ(stream->Read(read, 7, &got), S_OK);
  EXPECT_EQ(std::string(read, got), std::string("\0\0patch", 7));
  // More than the buffer holds, behind what it holds.
  std::string large(100'000, 'L');
  // Reading left the position at 15; 127 is the end, after 123 bytes of table and 4 of text.
  ASSERT_EQ(stream->Seek(127, IStream::kBegin, nullptr), S_OK);
  ASSERT_EQ(stream->Write("+", 1, nullptr), S_OK);
  ASSERT_EQ(stream->Write(large.data(), 100'000, nullptr), S_OK);
  ASSERT_EQ(stream->Write("end", 3, nullptr), S_OK);
  uint64_t size = 0;
  EXPECT_EQ(stream->GetSize(&size), S_OK);
  EXPECT_EQ(size, 100'131u);
  // Both references must go before Content() reads the file, since written data may still be held
  // back until then.
  stream.Reset();
  file.Reset();

  std::string expected = "HEADER" + std::string(117, '\0') + "text+" + large + "end";
  expected.replace(10, 5, "patch");
  EXPECT_EQ(Content(), expected);
}

TEST_F(FileStream, ReportsAFullDiskBeforeItsLastRelease) {
  ComPtr<IFileStream> file;
  ASSERT_EQ(CreateInstance(kFileStreamClass, file.Out()), S_OK);
  ASSERT_EQ(file->Open(u"/dev/full", IFileStream::kCreate), S_OK);
  ComPtr<IStream> stream = file.As<IStream>();
  const HRESULT full = HResultFromSystemError(112);
  EXPECT_EQ(WriteWithTable(stream.Get()), full);
  // The error sticks: even a small later write reports it again.
  EXPECT_EQ(stream->Write("more", 4, nullptr), full);
}

TEST_F(FileStream, TellsWhyItCannotOpen) {
  ComPtr<IFileStream> file;
  ASSERT_EQ(CreateInstance(kFileStreamClass, file.Out()), S_OK);
  EXPECT_EQ(file->Open((folder_ / u"missing/file").c_str(), IFileStream::kCreate),
            HResultFromSystemError(3));
  EXPECT_EQ(file->Open(u"C:\\x", IFileStream::kCreate), HResultFromSystemError(3));
}

}  // namespace

}  // namespace Vrel
