// Files of numbers and texts: what a locator or a gazetteer says of its records, and parts of the
// suggestions index that are made of it.
//
//   CLinesFile labels(path);                                 // throws when it cannot be made
//   labels.WriteLine(u"Main St");
//   labels.Finish();
//   for (CLinesReader lines(path); lines.Next();) … lines.GetLine() …
//
// All numbers are little-endian, one behind the other. Counts at the beginning are 0 until the writer
// has finished: a file that was cut off is refused by its readers. Everything here throws: E_FAIL for
// a file that is missing or damaged, CFileException when the system fails.
//
//   lines    u64 count, u64 bytes of text, the lines as UTF-16, each with a line feed
#ifndef STORAGE_STREAMS_LABEL_FILES_H_
#define STORAGE_STREAMS_LABEL_FILES_H_

#include <initializer_list>
#include <string_view>

#include "storage/streams/cached_file.h"

namespace Vrel {

class CNumberFile {
 public:
  // Begins with as many u64 counts as Finish will be given. A missing folder is made.
  CNumberFile(const String& path, size_t counts);

  void WriteUInt16(uint16_t value) { Write(&value, 2); }
  void WriteUInt32(uint32_t value) { Write(&value, 4); }
  void WriteUInt64(uint64_t value) { Write(&value, 8); }
  void WriteText(std::u16string_view text) { Write(text.data(), 2 * text.size()); }
  uint64_t GetPosition() const { return file_->GetPosition(); }
  void Align();  // zeros up to a multiple of 4 bytes
  void Finish(std::initializer_list<uint64_t> counts = {});

 private:
  void Write(const void* bytes, size_t size) { file_->Write(bytes, static_cast<uint32_t>(size)); }
  CHndl<QBIndex::CCachedFile> file_;
  size_t counts_;
};

class CNumberReader {
 public:
  explicit CNumberReader(const String& path);

  template <class T>
  T Read() {
    T value;
    if (file_->Read(&value, sizeof(T)) != sizeof(T)) Refuse();
    return value;
  }
  // Throws unless `count` items of at least `size` bytes each can still follow.
  void CheckRoom(uint64_t count, uint64_t size) const;
  [[noreturn]] void Refuse() const;

 private:
  CHndl<QBIndex::CCachedFile> file_;
};

class CLinesFile {
 public:
  explicit CLinesFile(const String& path) : file_(path, 2) {}
  void WriteLine(std::u16string_view line);  // line feeds in it become blanks
  void Finish() { file_.Finish({count_, size_}); }
  static bool BeginsAsLines(std::string_view start);  // for IsFreeOrOurs

 private:
  CNumberFile file_;
  uint64_t count_ = 0, size_ = 0;
  String line_;
};

class CLinesReader {
 public:
  explicit CLinesReader(const String& path);
  uint64_t GetCount() const { return count_; }
  bool Next();  // false behind the last line
  const String& GetLine() const { return line_; }

 private:
  CNumberReader file_;
  uint64_t count_, next_ = 0;
  String line_;
};

}  // namespace Vrel

#endif  // STORAGE_STREAMS_LABEL_FILES_H_
