// A long list of texts in a scratch file: appended one by one, read back by number.
//
//   CFileStringStorage keys;
//   keys.Create(JoinPath(folder, u"3.uktmp"));
//   for (…) keys.Append(text);
//   for (uint64_t i = 0; i < keys.GetCount(); ++i) … keys.Get(i) …
//
// Reading along the list is fast; each jump costs two small file accesses. The files go with the
// object. One thread at a time; failures throw.
#ifndef INDEX_WRITERS_FILE_STRING_STORAGE_H_
#define INDEX_WRITERS_FILE_STRING_STORAGE_H_

#include <cstdint>
#include <string_view>

#include "platform/core/text.h"
#include "storage/sort/tmp_file_array.h"
#include "storage/streams/cached_file.h"

namespace Vrel {

class CFileStringStorage {
 public:
  static constexpr uint32_t kLongest = 0x7FFFFFFF;  // units of a text

  // Empty. What the storage held before is gone, and the file replaces what has the path.
  void Create(std::u16string_view path);
  void Close();

  void Append(std::u16string_view text);
  // Valid until the next call. Throws CNotSupportedException for a number beyond the count.
  const String& Get(uint64_t number);
  uint64_t GetCount() const { return offsets_.GetCount(); }

 private:
  CHndl<QBIndex::CCachedFile> file_;  // the texts one after the other
  CTmpFileArray<uint64_t> offsets_;   // where each begins, in bytes
  uint64_t size_ = 0;                 // of all texts, in bytes
  uint64_t next_ = 0;                 // number of the text behind the last one read
  String text_;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_FILE_STRING_STORAGE_H_
