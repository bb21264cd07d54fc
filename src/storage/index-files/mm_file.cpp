#include "storage/index-files/mm_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "platform/com/failure.h"
#include "platform/core/installation.h"

namespace Vrel {

namespace {

// Whoever owns a file can cut it whatever lock it has, and a process ends when it looks at a mapped
// page that is gone.
bool CanBeCutByOthers(const CFile& file) {
  struct stat status;
  return fstat(file.Descriptor(), &status) != 0 ||
         (status.st_uid != geteuid() && status.st_uid != 0);
}

// In a file without a name, which the system can drop from memory like a mapped one. All room is
// taken at once: a page without any would end the process, too.
CFile CopyOf(const CFile& file, uint64_t size) {
  constexpr uint64_t kPiece = 1 << 20;
  const auto buffer = std::make_unique_for_overwrite<uint8_t[]>(kPiece);
  const String folder = VrelOSDir::GetTempPathW();
  CFile copy;
  if (!copy.CreateScratch(ScratchHold::NewPath(folder)) ||
      posix_fallocate(copy.Descriptor(), 0, size) != 0) {
    ExplainFailure(
        E_FAIL,
        u"%s has no room for a copy of %s, which is made because the file belongs to another user.",
        folder, file.Path());
    throw CFileException(kErrorDiskFull, folder);
  }
  // Holes stay zero: a file can claim any length.
  for (off_t at = 0; (at = lseek(file.Descriptor(), at, SEEK_DATA)) >= 0;) {
    const uint64_t end = std::min<uint64_t>(lseek(file.Descriptor(), at, SEEK_HOLE), size);
    const uint32_t count = end > static_cast<uint64_t>(at)
                               ? file.ReadAt(at, buffer.get(), std::min(end - at, kPiece))
                               : 0;
    if (count == 0) break;  // longer or shorter meanwhile
    copy.Seek(at);
    copy.Write(buffer.get(), count);
    at += count;
  }
  return copy;
}

}  // namespace

CMMFile::CMMFile(const String& path) {
  const auto check = [&](bool done) {
    if (!done) throw CFileException(LastError(), path);
  };
  check(file_.Open(path, FileMode::kRead));
  size_ = file_.GetLength();
  if (size_ == 0) return;
  if (CanBeCutByOthers(file_)) file_ = CopyOf(file_, size_);
  void* const memory = mmap(nullptr, size_, PROT_READ, MAP_SHARED, file_.Descriptor(), 0);
  if (memory == MAP_FAILED && errno == ENOMEM) throw std::bad_alloc();
  if (memory == MAP_FAILED) SetLastError(SystemErrorFromErrno(errno, SystemCall::kOther));
  check(memory != MAP_FAILED);
  mapping_ = {static_cast<uint8_t*>(memory), ReturnPages{size_}};
}

CMMFStream::CMMFStream(CHndl<CMMFile> file, uint64_t begin, uint64_t end) : file_(std::move(file)) {
  if (begin > end || end > file_->GetSize()) throw CArchiveException();
  data_ = file_->GetData() + begin;
  size_ = end - begin;
}

void CMMFStream::ReadBytes(uint32_t bytes, void* buffer) {
  const uint8_t* source = GetView(position_, bytes);
  if (bytes > 0) std::memcpy(buffer, source, bytes);
  position_ += bytes;
}

void CMMFStream::ReadBitsAt(uint64_t offset, uint32_t first_bit, uint64_t bits,
                            void* buffer) const {
  if (first_bit > 7 || bits / 8 > size_) throw CNotSupportedException();
  const uint8_t* source = GetView(offset, (first_bit + bits + 7) / 8);
  uint8_t* out = static_cast<uint8_t*>(buffer);
  // The bits of one result lie in two bytes unless they begin at the lowest of the first.
  const auto byte = [&](uint32_t wanted) {
    const uint32_t next = first_bit + wanted > 8 ? source[1] : 0;
    ++source;
    return static_cast<uint8_t>((source[-1] | next << 8) >> first_bit & (0xFF >> (8 - wanted)));
  };
  for (; bits >= 8; bits -= 8) *out++ = byte(8);
  if (bits > 0) *out = byte(static_cast<uint32_t>(bits));
}

uint64_t CMMFStream::ReadNumberAt(uint64_t offset, uint32_t first_bit, uint32_t bits) const {
  if (first_bit > 7 || bits > 64) throw CNotSupportedException();
  const uint32_t bytes = (first_bit + bits + 7) / 8;
  const uint8_t* source = GetView(offset, bytes);
  uint64_t number = 0;
  if (size_ - offset >= sizeof(number)) {
    std::memcpy(&number, source, sizeof(number));
  } else {
    std::memcpy(&number, source, bytes);
  }
  number >>= first_bit;
  if (bytes > 8) number |= uint64_t{source[8]} << (64 - first_bit);
  return bits == 64 ? number : number & ~(~uint64_t{0} << bits);
}

}  // namespace Vrel
