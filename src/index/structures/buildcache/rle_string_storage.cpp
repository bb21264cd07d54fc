/*
 * Shrinks a sequence of texts to runs and plays it back. Add gathers one run in a_, b_ and their
 * counts; when Extend refuses a value, WriteRun appends the run to the file and gathering goes on.
 * Close flushes what is left and only then puts the counts into the header. Reading refills the
 * same four fields from ReadRun, so BeginRead ends the writing first.
 */
#include "index/structures/buildcache/rle_string_storage.h"

#include <algorithm>
#include <utility>

namespace Vrel {

// Close can throw, and no exception may leave a destructor.
CRLEStringStorage::~CRLEStringStorage() {
  GuardBool([&] {
    Close();
    return true;
  });
}

bool CRLEStringStorage::Open(std::u16string_view path, bool read_only) {
  return GuardBool([&] {
    CFile opened;
    if (file_ || !opened.Open(path, read_only ? FileMode::kReadAlone : FileMode::kCreate)) {
      return false;
    }
    // file_ is set last, so that a failed Open leaves the object unopened.
    auto file = MakeEngineObject<QBIndex::CCachedFile>(std::move(opened));
    uint32_t header[2] = {};
    if (read_only) {
      if (file->Read(header, sizeof(header)) != sizeof(header)) return false;
    } else {
      // Zeros hold the place of the counts until Close. A file left unfinished thus fails in
      // ReadRun at its first run, which exceeds a count of 0.
      file->Write(header, sizeof(header));
      file->WriteBack();
    }
    size_ = file->GetLength();
    count_ = header[0];
    texts_ = header[1];
    is_writing_ = !read_only;
    file_ = std::move(file);
    return true;
  });
}

// ---- Writing -----------------------------------------------------------------------------------

void CRLEStringStorage::Add(const char16_t* value) {
  // Not more values than there can be records: the longest run then still fits.
  if (!is_writing_ || count_ >= kPair - 1) throw CNotSupportedException();
  size_t length = 0;
  bool digits = true;
  for (; value[length] != 0; ++length) digits &= value[length] >= u'0' && value[length] <= u'9';
  if (length >= kPair) throw CNotSupportedException();
  // "0" still counts as a number, "007" does not. An empty text passes here; GetStats asks for a
  // longest_ above 0.
  all_numbers_ &= digits && !(length > 1 && value[0] == u'0');
  shortest_ = std::min(shortest_, static_cast<uint32_t>(length));
  longest_ = std::max(longest_, static_cast<uint32_t>(length));
  ++count_;

  while (!Extend({value, length})) WriteRun();
}

// After a refusal one WriteRun is enough: at most a single a is left, which any value can join.
// With a, b, a gathered, c is refused; the pair goes out, and a, c begin the next run.
bool CRLEStringStorage::Extend(std::u16string_view value) {
  if (b_count_ > 0 && a_count_ > b_count_) {  // a, b, a
    if (value != b_) return false;
    ++b_count_;
  } else if (a_count_ == 0) {
    a_ = value;
    a_count_ = 1;
  } else if (value == a_) {
    ++a_count_;
  } else if (a_count_ == 1 && b_count_ == 0) {
    b_ = value;
    b_count_ = 1;
  } else {
    return false;
  }
  return true;
}

// An a that has no b yet stays: it begins the next run.
void CRLEStringStorage::WriteRun() {
  const uint32_t pairs = std::exchange(b_count_, 0);
  const uint32_t number = pairs > 0 ? pairs | kPair : a_count_;
  file_->Write(&number, sizeof(number));
  WriteText(a_);
  if (pairs > 0) WriteText(b_);
  a_count_ = pairs > 0 ? a_count_ - pairs : 0;
}

void CRLEStringStorage::WriteText(const String& text) {
  const uint32_t length = static_cast<uint32_t>(text.size());
  file_->Write(&length, sizeof(length));
  file_->Write(text.data(), length * 2);
  ++texts_;
}

void CRLEStringStorage::Close() {
  // The flag falls before anything is written, so later calls, the destructor's too, do nothing.
  if (!std::exchange(is_writing_, false)) return;
  while (a_count_ > 0) WriteRun();
  size_ = file_->GetLength();
  file_->Seek(0, CFileBase::kBegin);
  const uint32_t header[] = {count_, texts_};
  file_->Write(header, sizeof(header));
  file_->WriteBack();
}

bool CRLEStringStorage::GetStats(Stats* out) {
  if (!out) return false;
  *out = {shortest_, longest_, all_numbers_ && longest_ > 0};
  return true;
}

// ---- Reading -----------------------------------------------------------------------------------

void CRLEStringStorage::BeginRead() {
  if (!file_) throw CNotSupportedException();
  Close();
  file_->Seek(2 * sizeof(uint32_t), CFileBase::kBegin);
  read_count_ = a_count_ = b_count_ = 0;
}

bool CRLEStringStorage::Next(const char16_t** value) {
  *value = nullptr;
  if (!FindValue()) return false;
  // Equal counts mean that a is next: 2/2, 1/2, 1/1, 0/1 give a, b, a, b.
  const bool is_b = b_count_ > a_count_;
  --(is_b ? b_count_ : a_count_);
  *value = (is_b ? b_ : a_).c_str();
  return true;
}

bool CRLEStringStorage::NextRunValue(const char16_t** value) {
  *value = nullptr;
  if (!FindValue()) return false;
  const bool is_b = b_count_ > a_count_;
  *value = (is_b ? b_ : a_).c_str();
  // A pair leaves one b for the next call; further turns of the run are skipped.
  b_count_ = !is_b && b_count_ > 0;
  a_count_ = 0;
  return true;
}

bool CRLEStringStorage::FindValue() {
  if (!file_ || is_writing_) throw CNotSupportedException();
  return a_count_ > 0 || b_count_ > 0 || ReadRun();
}

bool CRLEStringStorage::ReadRun() {
  if (file_->GetPosition() == size_) {
    if (read_count_ != count_) throw CArchiveException();
    return false;
  }
  const uint32_t number = ReadNumber(), times = number & ~kPair;
  const bool is_pair = number != times;
  // Summed in 64 bits, as a damaged number could wrap 32 and pass the comparison with count_.
  read_count_ += is_pair ? uint64_t{times} * 2 : times;
  // A run of none would leave both counts 0, and Next would then count below zero.
  if (times == 0 || read_count_ > count_) throw CArchiveException();
  ReadText(&a_);
  if (is_pair) ReadText(&b_);
  a_count_ = times;
  b_count_ = is_pair ? times : 0;
  return true;
}

void CRLEStringStorage::ReadText(String* text) {
  const uint32_t length = ReadNumber();
  // Checked before resize, so a damaged length takes no more memory than the file could fill.
  // Below 2^31, length * 2 also fits 32 bits.
  if (length > (size_ - file_->GetPosition()) / 2 || length >= kPair) throw CArchiveException();
  text->resize(length);
  if (file_->Read(text->data(), length * 2) != length * 2) throw CArchiveException();
}

uint32_t CRLEStringStorage::ReadNumber() {
  uint32_t number;
  if (file_->Read(&number, sizeof(number)) != sizeof(number)) throw CArchiveException();
  return number;
}

}  // namespace Vrel
