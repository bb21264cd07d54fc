/*
 * Keeps texts end to end in one file and their byte offsets in a second one, so a text is found
 * from two neighbouring offsets. Appending and reading may alternate.
 */
#include "index/writers/file_string_storage.h"

#include "platform/system/errors.h"

namespace Vrel {

void CFileStringStorage::Create(std::u16string_view path) {
  Close();
  file_ = QBIndex::OpenCachedFile(path);
  offsets_.Create(String(path) + u"rp", 9, 64);  // small blocks: a jump reads one
}

void CFileStringStorage::Close() {
  file_.Reset();
  offsets_.Close();
  size_ = next_ = 0;
}

void CFileStringStorage::Append(std::u16string_view text) {
  if (!file_ || text.size() > kLongest) throw CNotSupportedException();
  // Get may have moved the position of the file.
  file_->Seek(size_);
  file_->Write(text.data(), static_cast<uint32_t>(text.size() * 2));
  offsets_.Append(size_);
  size_ += text.size() * 2;
}

const String& CFileStringStorage::Get(uint64_t number) {
  const uint64_t start = offsets_.At(number);
  // The last text has no next offset and ends where all texts end.
  const uint64_t end = number + 1 < GetCount() ? offsets_.At(number + 1) : size_;
  text_.resize((end - start) / 2);
  const uint32_t bytes = static_cast<uint32_t>(end - start);
  uint32_t read;
  // Only reading along the list uses the position of the file; a jump reads at its own offset.
  if (number == next_) {
    file_->Seek(start);
    read = file_->Read(text_.data(), bytes);
  } else {
    read = file_->ReadAt(start, text_.data(), bytes);
  }
  if (read != bytes) throw CArchiveException();
  next_ = number + 1;
  return text_;
}

}  // namespace Vrel
