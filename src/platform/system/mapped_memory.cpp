/*
 * Gives one view of bytes from two sources: a file mapped here, or a NamedArea that owns its
 * mapping.
 */
#include "platform/system/mapped_memory.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>

namespace Vrel {

HmMemoryMappedFile::HmMemoryMappedFile(const CFile& file) {
  struct stat status;
  if (fstat(file.Descriptor(), &status) == 0) {
    // mmap refuses a length of 0 with EINVAL, so an empty file ends at SetLastError, unmapped.
    void* address = mmap(nullptr, status.st_size, PROT_READ, MAP_SHARED, file.Descriptor(), 0);
    if (address != MAP_FAILED) {
      address_ = address;
      size_ = status.st_size;
      return;
    }
  }
  SetLastError(SystemErrorFromErrno(errno, SystemCall::kOther));
}

HmMemoryMappedFile::HmMemoryMappedFile(const char16_t* name, uint64_t size) {
  NamedArea::RemoveLeftOvers();
  area_ = std::make_unique<NamedArea>(ViewOf(name), kMemoryArea, size, [](void*) {});
  address_ = area_->Memory();
  size_ = area_->Size();
}

HmMemoryMappedFile::HmMemoryMappedFile(const char16_t* name)
    : area_(std::make_unique<NamedArea>(ViewOf(name), kMemoryArea, 0)),
      address_(area_->Memory()),
      size_(area_->Size()) {}

HmMemoryMappedFile::~HmMemoryMappedFile() {
  // An area unmaps itself; its address_ lies behind a header, not at the mapping's start.
  if (address_ && !area_) munmap(address_, size_);
}

const void* HmMemoryMappedFile::MapView(uint64_t size) const {
  // With nothing mapped size_ is 0: asking for 0 bytes gives null and sets no error.
  if (size > size_) SetLastError(kErrorInvalidParameter);
  return size <= size_ ? address_ : nullptr;
}

void* HmMemoryMappedFile::MapSharedView(uint64_t size) {
  return area_ ? const_cast<void*>(MapView(size)) : nullptr;
}

}  // namespace Vrel
