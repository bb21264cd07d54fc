// The values of one field in record order, kept in a file while an index is built: written once,
// then read in the same order as often as needed.
//
//   auto values = MakeEngineObject<CRLEStringStorage>();
//   if (!values->Open(JoinPath(folder, u"3.rle"), false)) …       // LastError tells why
//   for (…) values->Add(text);
//   values->BeginRead();
//   for (const char16_t* value = nullptr; values->Next(&value);) …
//
// A value that repeats itself, and two that take turns, are stored once with their number. All
// numbers are little-endian, and nothing lies between them:
//
//   uint32 number of values      0 until all are written
//   uint32 number of texts       likewise
//   runs                         up to the end of the file
//     uint32 n, text a                   a, a, …         n times, n from 1 on
//     uint32 n + 2^31, text a, text b    a, b, a, b, …   n times both
//   text: uint32 length in units, units
//
// One thread at a time. But for Open, a failure throws: CFileException for the file,
// CArchiveException for one that is damaged or was never finished.
#ifndef INDEX_STRUCTURES_BUILDCACHE_RLE_STRING_STORAGE_H_
#define INDEX_STRUCTURES_BUILDCACHE_RLE_STRING_STORAGE_H_

#include <string_view>

#include "interfaces/index/structures/buildcache/rle_string_storage.h"
#include "platform/core/text.h"
#include "storage/streams/cached_file.h"

namespace Vrel {

class CRLEStringStorage final : public EngineObject<CRLEStringStorageI> {
 public:
  ~CRLEStringStorage() override;  // the file stays

  // Once: a new file, which replaces the one at the path, or an existing one to read from its start
  // on. Nobody else can use it meanwhile.
  bool Open(std::u16string_view path, bool read_only);
  // Throws CNotSupportedException when the storage is not being written.
  void Add(const char16_t* value);
  // Ends writing. BeginRead does it too; call it to learn what failed when nobody reads here.
  void Close();

  void BeginRead() override;
  bool Next(const char16_t** value) override;
  bool NextRunValue(const char16_t** value) override;
  uint32_t GetCount() override { return count_; }
  uint32_t GetStoredCount() override { return texts_; }
  bool GetStats(Stats* out) override;  // of the values that were added to this object

 private:
  static constexpr uint32_t kPair = 0x80000000;

  bool Extend(std::u16string_view value);  // false when the gathered run cannot go on with it
  void WriteRun();
  void WriteText(const String& text);

  bool FindValue();  // false at the end; else a_ or b_ is next
  bool ReadRun();
  void ReadText(String* text);
  uint32_t ReadNumber();

  CHndl<QBIndex::CCachedFile> file_;
  bool is_writing_ = false;
  uint64_t size_ = 0;        // of the file that is read
  uint32_t count_ = 0;       // values
  uint32_t texts_ = 0;       // in the runs
  uint64_t read_count_ = 0;  // values in the runs read so far

  // The current run: what is gathered of it while writing, what is left of it while reading. Its
  // values a and b take turns, so their counts differ by one at most. Without a b only a repeats.
  String a_;
  String b_;
  uint32_t a_count_ = 0;
  uint32_t b_count_ = 0;

  uint32_t shortest_ = ~0u;
  uint32_t longest_ = 0;
  bool all_numbers_ = true;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_BUILDCACHE_RLE_STRING_STORAGE_H_
