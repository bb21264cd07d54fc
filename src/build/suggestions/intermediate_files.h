// The files by which the steps of a suggestions' build hand their results on. Each locator has its
// own; the merge then reads those of all locators side by side.
//
//   CLinesFile labels(path);                                 // throws when it cannot be made
//   labels.WriteLine(u"Main St");
//   labels.Finish();
//   for (CLinkedItemsReader lines(path, false); lines.Next();) … lines.GetKey() …
//
// All numbers are little-endian, one behind the other, with zeros up to a multiple of 4 bytes at
// the end. Most files begin with counts, which are 0 until the writer has finished: a file that was
// cut off is refused by its readers. Everything here throws: a StatusError for a file that is
// missing or damaged, CFileException when the system fails.
//
//   lines          u64 count, u64 bytes of text, the lines as UTF-16, each with a line feed
//   text dump      u16 byte-order mark, then such lines up to the end
//   linked items   lines, ascending; beside them "<path>_links": u64 count, then for each line its
//                  u32 numbers, ascending, the last one with bit 31 set
//   search items   u32 flags, u64 count, then the items (SearchItemFlags)
//   search keys    u64 count, then u64 key, u32 count, and so many u64 values, ascending
//   records        u64 count, then u32 number of a label, u32 record that has it
#ifndef BUILD_SUGGESTIONS_INTERMEDIATE_FILES_H_
#define BUILD_SUGGESTIONS_INTERMEDIATE_FILES_H_

#include <initializer_list>
#include <span>
#include <vector>

#include "storage/sort/record_orders.h"
#include "storage/sort/tmp_file_array.h"
#include "storage/streams/cached_file.h"

namespace Vrel {

// ---- Writing and reading numbers and texts -----------------------------------------------------

class CIntermediateWriter {
 public:
  // Begins with as many u64 counts as Finish will be given. A missing folder is made.
  CIntermediateWriter(const String& path, size_t counts);

  void WriteUInt16(uint16_t value) { Write(&value, 2); }
  void WriteUInt32(uint32_t value) { Write(&value, 4); }
  void WriteUInt64(uint64_t value) { Write(&value, 8); }
  void WriteText(std::u16string_view text) { Write(text.data(), 2 * text.size()); }
  void Write(const void* bytes, size_t size);
  void Finish(std::initializer_list<uint64_t> counts = {});
  void Close();  // a text dump, without zeros at its end

 private:
  CHndl<QBIndex::CCachedFile> file_;
  size_t counts_;
};

class CIntermediateReader {
 public:
  explicit CIntermediateReader(const String& path);

  uint16_t ReadUInt16() { return Read<uint16_t>(); }
  uint32_t ReadUInt32() { return Read<uint32_t>(); }
  uint64_t ReadUInt64() { return Read<uint64_t>(); }
  void ReadLine(String* out);  // without its line feed
  uint32_t ReadSome(void* buffer, uint32_t size) { return file_->Read(buffer, size); }
  // Throws unless `count` items of at least `size` bytes each can still follow.
  void CheckRoom(uint64_t count, uint64_t size) const;
  [[noreturn]] void Refuse() const;

 private:
  template <class T>
  T Read() {
    T value;
    if (file_->Read(&value, sizeof(T)) != sizeof(T)) Refuse();
    return value;
  }
  CHndl<QBIndex::CCachedFile> file_;
};

// ---- Lines -------------------------------------------------------------------------------------

class CLinesFile {
 public:
  explicit CLinesFile(const String& path) : file_(path, 2) {}
  void WriteLine(std::u16string_view line);  // line feeds in it become blanks
  void Finish() { file_.Finish({count_, size_}); }

 private:
  CIntermediateWriter file_;
  uint64_t count_ = 0, size_ = 0;
  String line_;
};

// ---- Linked items ------------------------------------------------------------------------------

// A link has the place of its text among the texts, which are all different and come in any order,
// and a number. Sorts the links; repeated ones are written once.
void WriteLinkedItemsFile(const String& path, std::span<const String> texts,
                          CTmpFileArray<UIntPair>* links);

// The readers of the merges have Next, false behind the last item, GetKey and GetValues.
class CLinkedItemsReader {
 public:
  // Without links the value of an item is its number in the file.
  CLinkedItemsReader(const String& path, bool has_links);
  uint64_t GetCount() const { return count_; }
  bool Next();
  const String& GetKey() const { return text_; }
  const std::vector<uint32_t>& GetValues() const { return numbers_; }

 private:
  CIntermediateReader items_;
  std::vector<CIntermediateReader> links_;  // one or none
  uint64_t count_ = 0, next_ = 0;
  String text_;
  std::vector<uint32_t> numbers_;
};

// ---- Search items ------------------------------------------------------------------------------

// What the labels of an item carry, in this order. An item is
//   u16 tag of the locator (kTag), u32 count, and for each label that is shown:
//     u32 its number
//     u32 count, u32 numbers of labels of the same feature (kRelated), bit 31: a mark
//     u32 rank (kRank), u32 type (kType), u16 place of the house number (kHouseNumber)
//     u16 place and u16 length of the postal code (kPostalCode)
//     u32 count, pairs of u32 record and u32 shape (kShapes)
enum SearchItemFlags : uint32_t {
  kItemRank = 1 << 0,
  kItemType = 1 << 1,
  kItemShapes = 1 << 2 | 1 << 3,
  kItemTag = 1 << 4,
  kItemHouseNumber = 1 << 5,
  kItemPostalCode = 1 << 6 | 1 << 7 | 1 << 9,
  kItemRelated = 1 << 8,
};

class CSearchItemsReader {
 public:
  // `base` is added to the numbers of labels.
  CSearchItemsReader(const String& path, uint32_t base);
  uint32_t GetFlags() const { return flags_; }
  bool Next();
  const std::vector<uint8_t>& GetBytes() const { return bytes_; }  // the item as it is stored

 private:
  uint16_t Copy16();
  uint32_t Copy32(uint32_t add = 0);

  CIntermediateReader file_;
  uint32_t base_, flags_;
  uint64_t count_, next_ = 0;
  std::vector<uint8_t> bytes_;
};

// ---- Search keys -------------------------------------------------------------------------------

class CSearchKeysReader {
 public:
  explicit CSearchKeysReader(const String& path) : file_(path), count_(file_.ReadUInt64()) {}
  bool Next();
  uint64_t GetKey() const { return key_; }
  const std::vector<uint64_t>& GetValues() const { return values_; }

 private:
  CIntermediateReader file_;
  uint64_t count_, next_ = 0;
  uint64_t key_ = 0;
  std::vector<uint64_t> values_;
};

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_INTERMEDIATE_FILES_H_
