/*
 * Stores counts, numbers and texts through a cached file and reads them back with checks. A writer
 * reserves its counts as zeros and appends its data, then Finish goes back to put in the real
 * values. A reader turns a short read or an impossible count into an exception.
 */
#include "storage/streams/label_files.h"

#include <algorithm>
#include <cstring>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"

namespace Vrel {

namespace {

CHndl<QBIndex::CCachedFile> OpenFile(const String& path, FileMode mode) {
  CFile file;
  if (!file.Open(path, mode)) {
    const auto reason = CFileException(LastError(), path);
    throw StatusError{ExplainFailure(E_FAIL, reason.Message())};
  }
  return MakeEngineObject<QBIndex::CCachedFile>(std::move(file));
}

}  // namespace

CNumberFile::CNumberFile(const String& path, size_t counts) : counts_(counts) {
  CreateFolder(FileSystemPath(path).GetPath(false));
  file_ = OpenFile(path, FileMode::kCreate);
  for (size_t i = 0; i < counts; ++i) WriteUInt64(0);
}

void CNumberFile::Align() {
  constexpr uint32_t kZero = 0;
  // The unsigned negation wraps, so at position 10 the mask leaves 2 zeros to write, at 12 none.
  Write(&kZero, -file_->GetPosition() & 3);
}

void CNumberFile::Finish(std::initializer_list<uint64_t> counts) {
  // More counts than were reserved would overwrite the first data.
  if (counts.size() != counts_) throw StatusError{E_UNEXPECTED};
  file_->Seek(0, CFileBase::kBegin);
  for (const uint64_t count : counts) WriteUInt64(count);
  file_->WriteBack();
  file_->Close();
}

CNumberReader::CNumberReader(const String& path) : file_(OpenFile(path, FileMode::kRead)) {}

void CNumberReader::CheckRoom(uint64_t count, uint64_t size) const {
  // Dividing avoids an overflow of count * size; `size` must not be 0.
  if (count > (file_->GetLength() - file_->GetPosition()) / size) Refuse();
}

void CNumberReader::Refuse() const {
  throw StatusError{FailWith(E_FAIL, u"The file " + file_->Path() + u" is damaged or not whole.")};
}

void CLinesFile::WriteLine(std::u16string_view line) {
  line_ = line;
  // A line feed inside would end the line early for CLinesReader and upset its count.
  std::replace(line_.begin(), line_.end(), u'\n', u' ');
  line_ += u'\n';
  file_.WriteText(line_);
  ++count_;
  size_ += 2 * line_.size();
}

// No text begins so: each line takes two bytes at least, and no file is that large.
bool CLinesFile::BeginsAsLines(std::string_view start) {
  uint64_t counts[2];
  if (start.size() < sizeof counts) return false;
  memcpy(counts, start.data(), sizeof counts);
  return counts[0] <= counts[1] / 2 && counts[1] < uint64_t{1} << 48;
}

CLinesReader::CLinesReader(const String& path) : file_(path), count_(file_.Read<uint64_t>()) {
  // The byte total is read only to get past it.
  file_.Read<uint64_t>();
  file_.CheckRoom(count_, 2);
}

bool CLinesReader::Next() {
  if (next_ == count_) return false;
  line_.clear();
  // Without a closing line feed, Read refuses at the end of the file.
  for (char16_t unit; (unit = file_.Read<char16_t>()) != u'\n';) line_.push_back(unit);
  ++next_;
  return true;
}

}  // namespace Vrel
