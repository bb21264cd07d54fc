// Scratch files of an index build: written in small pieces, read back, gone when closed.
//
//   CHndl<QBIndex::CCachedFile> file = QBIndex::OpenCachedFile();
//   file->Write(&record, sizeof(record));
//   …
//   file->Seek(0);
//   while (file->Read(&record, sizeof(record)) == sizeof(record)) …
#ifndef STORAGE_STREAMS_CACHED_FILE_H_
#define STORAGE_STREAMS_CACHED_FILE_H_

#include <memory>

#include "interfaces/module/core/counting.h"
#include "platform/system/files.h"

namespace Vrel {

namespace QBIndex {

// Keeps one window of the file in memory, which larger reads and writes bypass. The last handle
// closes the file.
class CCachedFile final : public EngineObject<> {
 public:
  static constexpr uint32_t kWindow = 0x10000;

  // An open file that is read and written by nobody else.
  explicit CCachedFile(CFile file) : file_(std::move(file)) {}

  const String& Path() const { return file_.Path(); }

  uint32_t Read(void* buffer, uint32_t count);  // fewer only at the end
  // For a single read at another place: leaves the window and the position alone.
  uint32_t ReadAt(uint64_t offset, void* buffer, uint32_t count) {
    WriteBack();
    return file_.ReadAt(offset, buffer, count);
  }
  void Write(const void* bytes, uint32_t count);
  void Seek(uint64_t position) { position_ = position; }  // beyond the end is allowed
  uint64_t GetPosition() const { return position_; }
  uint64_t GetLength() const;
  // To the file, without waiting for the disk. What is not written back goes with the last handle.
  void WriteBack();

 private:
  static constexpr uint64_t kNowhere = ~uint64_t{0};  // behind every position

  void LoadWindow();  // at the position
  void DropWindow();

  CFile file_;
  uint64_t position_ = 0;
  std::unique_ptr<uint8_t[]> window_;  // kWindow bytes, made at the first use
  uint64_t start_ = kNowhere;          // the window holds the file's bytes from start_ to end_
  uint64_t end_ = kNowhere;
  bool dirty_ = false;  // and the file does not have them yet
};

// A new file for its owner only, which goes with the last handle and with the process. It replaces
// the one at the path, but keeps no name; without a path it lies in the folder for temporary files.
// Throws CFileException.
CHndl<CCachedFile> OpenCachedFile(std::u16string_view path = {});

// A text in a scratch file: a 32-bit count of units, then the units.
void WriteText(std::u16string_view text, CCachedFile& file);
// Throws when the file ends before the text does.
void ReadText(String* text, CCachedFile& file);

}  // namespace QBIndex

}  // namespace Vrel

#endif  // STORAGE_STREAMS_CACHED_FILE_H_
