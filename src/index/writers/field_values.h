// The values of one field in the order of the records, in a scratch file while an index is built:
// written once, then read as often as needed.
//
//   FieldValues values(JoinPath(folder, u"3.values"));
//   for (…) values.Add(text);
//   values.BeginRead();
//   for (…) … values.Next() …                             // as many as there are records
//
// A value that repeats itself is stored once. One thread at a time; failures throw.
#ifndef INDEX_WRITERS_FIELD_VALUES_H_
#define INDEX_WRITERS_FIELD_VALUES_H_

#include "storage/streams/cached_file.h"

namespace Vrel {

class FieldValues {
 public:
  explicit FieldValues(std::u16string_view path) : file_(QBIndex::OpenCachedFile(path)) {}

  void Add(std::u16string_view value);
  void BeginRead();  // no value can be added any more
  // Valid until the next call. Throws behind the last one.
  const String& Next();

  // How many digits the longest value has; 0 unless all are plain numbers.
  size_t GetDigits() const { return are_numbers_ ? longest_ : 0; }

 private:
  void StoreLast();

  CHndl<QBIndex::CCachedFile> file_;  // for each run: uint32 number of repeats, the text
  String value_;                      // the last one added, or read
  uint32_t repeats_ = 0;              // not stored yet, or not read yet
  bool is_written_ = false;
  size_t longest_ = 0;
  bool are_numbers_ = true;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_FIELD_VALUES_H_
