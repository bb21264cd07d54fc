// Texts in a scratch file, one after the other: a 32-bit count of units, then the units.
//
//   for (const String& word : words) QBIndex::CStrSerializer::Write(word, *file);
//   file->Seek(0, CFileBase::kBegin);
//   auto texts = MakeEngineObject<QBIndex::CFileEnumerator>(file);
//   texts->Reset();
//   for (String text; texts->Next(&text);) …
#ifndef STORAGE_INDEX_FILES_FILE_ENUMERATOR_H_
#define STORAGE_INDEX_FILES_FILE_ENUMERATOR_H_

#include "interfaces/module/core/counting.h"
#include "platform/system/files.h"

namespace Vrel {

namespace QBIndex {

struct CStrSerializer {
  static void Write(std::u16string_view text, CFileBase& file);
  // Throws when the file ends before the text does.
  static void Read(String* text, CFileBase& file);
};

// The texts from the file's position to its present end. Uses the file's own position, which stands
// at the end until Reset.
class CFileEnumerator final : public EngineObject<> {
 public:
  explicit CFileEnumerator(CHndl<CFileBase> file);
  void Reset();  // to the first text
  bool IsEnd() const { return file_->GetPosition() >= end_; }
  bool Next(String* text);  // false at the end; a file that cannot be read throws

 private:
  CHndl<CFileBase> file_;
  uint64_t start_;
  uint64_t end_;
};

}  // namespace QBIndex

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_FILE_ENUMERATOR_H_
