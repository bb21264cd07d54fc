#include "storage/streams/comp_file_stream.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "storage/locator/storage_files.h"

namespace Vrel {

namespace {

[[noreturn]] void ThrowFileError(HRESULT hr, const String& name) {
  if (hr == E_OUTOFMEMORY) ThrowStatus(hr);
  constexpr HRESULT kSystem = HResultFromSystemError(0x10000);
  uint32_t error = kErrorOther;
  if ((hr & ~0xFFFF) == kSystem) error = hr & 0xFFFF;
  throw CFileException(error, name);
}

}  // namespace

// Buffers the words of a file. Turns what the file answers into exceptions.
class CZWordFileStream final : public CZWordStream {
 public:
  CZWordFileStream(Mode mode, uint32_t words, ComPtr<LE::ISequentialFile> file, const String& name)
      : CZWordStream(mode, std::min(words, kMostWords)), file_(std::move(file)), name_(name) {
    if (mode == kWriting) return;
    CheckFile(file_->GetSize(&size_));
    count_ = 0;
  }

  void Close() {
    if (mode_ == kWriting && position_ > 0) WriteBuffer();
    CheckFile(file_->Close());
  }

  // Of the next word, in bytes.
  uint64_t GetPosition() const { return base_ + uint64_t{position_} * 4; }
  void Seek(uint64_t position) {
    if (position == GetPosition()) return;
    if (mode_ == kWriting) {
      if (position_ > 0) WriteBuffer();
    } else if (position >= base_ && position - base_ <= uint64_t{count_} * 4) {
      position_ = static_cast<uint32_t>((position - base_) / 4);
      return;
    }
    Restart(position);
  }
  // From any thread. Returns how many words; 0 when that cannot be done, or at the end.
  uint32_t CopyAt(uint64_t position, uint32_t* words, uint32_t count) const {
    const uint32_t bytes = CountBytes(position, count);
    const HRESULT hr = bytes > 0 ? file_->ReadAt(position, bytes, words) : E_NOTIMPL;
    if (hr == E_NOTIMPL) return 0;
    CheckFile(hr);
    return PadLastWord(words, bytes);
  }
  uint64_t GetSize() const { return size_; }  // in bytes, of a file that is read

 private:
  static constexpr uint32_t kMostWords = 0x3FFFFFFF;  // whose bytes fit in 32 bits

  // Returns the number of words.
  static uint32_t PadLastWord(uint32_t* words, uint32_t bytes) {
    const uint32_t count = bytes / 4 + (bytes % 4 > 0);
    std::memset(reinterpret_cast<uint8_t*>(words) + bytes, 0, uint64_t{count} * 4 - bytes);
    return count;
  }
  // Of so many words from there on.
  uint32_t CountBytes(uint64_t position, uint32_t words) const {
    return static_cast<uint32_t>(
        std::min<uint64_t>(uint64_t{words} * 4, size_ - std::min(position, size_)));
  }
  void CheckFile(HRESULT hr) const {
    if (Failed(hr)) ThrowFileError(hr, name_);
  }
  // The file itself is positioned only when it is read or written next.
  void Restart(uint64_t base) {
    base_ = base;
    placed_ = false;
    position_ = 0;
    if (mode_ == kReading) count_ = 0;
  }
  // Prepares a transfer at `position`. Only a successful one sets placed_ again.
  void Place(uint64_t position) {
    if (!placed_) CheckFile(file_->Seek(position));
    placed_ = false;
  }

  void Refill() override {
    const uint64_t next = base_ + uint64_t{count_} * 4;
    const uint32_t bytes = CountBytes(next, capacity_);
    if (bytes == 0) throw CArchiveException();
    Place(next);
    CheckFile(file_->Read(buffer_.get(), bytes));
    placed_ = true;
    base_ = next;
    count_ = PadLastWord(buffer_.get(), bytes);
    position_ = 0;
  }
  void WriteBuffer() override {
    Place(base_);
    CheckFile(file_->Write(buffer_.get(), position_ * 4));
    placed_ = true;
    base_ += uint64_t{position_} * 4;
    position_ = 0;
  }

  ComPtr<LE::ISequentialFile> file_;
  String name_;
  uint64_t size_ = 0;
  uint64_t base_ = 0;   // where the buffer's first word lies in the file
  bool placed_ = true;  // the file stands where the next transfer goes
};

// ---- The bit stream ----------------------------------------------------------------------------

CCompFileStream::CCompFileStream(Mode mode) : CCompStream(mode) {}

CCompFileStream::~CCompFileStream() {
  try {
    Close();
  } catch (...) {  // whoever wants to know has called Close
  }
}

void CCompFileStream::Open(const String& name, uint32_t words, CSimpleFileFactoryI* factory) {
  Close();
  ComPtr<LE::ISequentialFile> file;
  const bool reads = mode_ == kReading;
  HRESULT hr;
  if (factory) {
    hr = factory->OpenFile(name.c_str(), reads, file.Out());
  } else {
    const auto plain = MakeObject<LE::PlainFile>();
    hr = plain->Open(name.c_str(), reads ? "rb" : "wb");
    file = plain;
  }
  if (Failed(hr)) ThrowFileError(hr, name);
  // Most components of a small index are shorter than a buffer.
  if (uint64_t size; reads && Succeeded(file->GetSize(&size))) {
    words = static_cast<uint32_t>(std::min<uint64_t>(words, size / 4 + 1));
  }
  file_ = std::make_unique<CZWordFileStream>(mode_, words, std::move(file), name);
  Start(file_.get());
}

CZWordFileStream& CCompFileStream::File() const {
  if (!file_) throw CNotSupportedException();
  return *file_;
}

void CCompFileStream::Close() {
  if (!file_) return;
  CCompStream::Close();
  const std::unique_ptr<CZWordFileStream> file = std::move(file_);
  file->Close();
}

void CCompFileStream::Seek(uint64_t position) {
  const uint32_t beyond = position % 4;
  if (mode_ == kWriting) {
    if (beyond != 0) throw CArchiveException();
    AlignToWord();
  }
  File().Seek(position - beyond);
  Start(file_.get());
  if (beyond != 0) SkipBits(beyond * 8);
}

uint64_t CCompFileStream::AlignToWord() {
  if (mode_ != kWriting) throw CNotSupportedException();
  if (HasPendingBits()) FlushWord();
  Start(&File());
  return file_->GetPosition();
}

uint64_t CCompFileStream::Tell() {
  const uint64_t word = File().GetPosition();  // the next one to be read or stored
  return mode_ == kReading ? word - (32 - GetBitCount()) / 8 : word + GetBitCount() / 8;
}

uint64_t CCompFileStream::GetSize() { return File().GetSize(); }

uint32_t CCompFileStream::CopyWords(uint64_t position, uint32_t* words, uint32_t count) {
  if (const uint32_t copied = File().CopyAt(position, words, count)) return copied;
  HmAutoLock guard(lock_);
  File().Seek(position);
  return File().Take(words, count);
}

}  // namespace Vrel
