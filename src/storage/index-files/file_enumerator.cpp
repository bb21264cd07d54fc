#include "storage/index-files/file_enumerator.h"

#include <algorithm>
#include <utility>

#include "storage/streams/im_exception.h"

namespace Vrel {

namespace QBIndex {

void CStrSerializer::Write(std::u16string_view text, CFileBase& file) {
  const uint32_t count = static_cast<uint32_t>(text.size());
  file.Write(&count, sizeof(count));
  file.Write(text.data(), count * 2);
}

void CStrSerializer::Read(String* text, CFileBase& file) {
  const auto read = [&](void* buffer, uint32_t bytes) {
    if (file.Read(buffer, bytes) != bytes) ThrowIMException(CIMExceptionEx::kEndOfData);
  };
  uint32_t count;
  read(&count, sizeof(count));
  text->clear();
  // A damaged count takes no more memory than the file has texts.
  constexpr uint32_t kAtOnce = 1 << 20;
  for (uint32_t done = 0; done < count; done = static_cast<uint32_t>(text->size())) {
    text->resize(done + std::min(count - done, kAtOnce));
    read(text->data() + done, static_cast<uint32_t>(text->size() - done) * 2);
  }
}

CFileEnumerator::CFileEnumerator(CHndl<CFileBase> file)
    : file_(std::move(file)), start_(file_->GetPosition()), end_(file_->Seek(0, CFileBase::kEnd)) {}

void CFileEnumerator::Reset() { file_->Seek(static_cast<int64_t>(start_), CFileBase::kBegin); }

bool CFileEnumerator::Next(String* text) {
  if (IsEnd()) return false;
  CStrSerializer::Read(text, *file_);
  return true;
}

}  // namespace QBIndex

}  // namespace Vrel
