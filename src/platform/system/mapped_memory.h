// An open file as read-only memory.
//
//   HmMemoryMappedFile mapping(file);              // a CFile, open for reading
//   const void* bytes = mapping.MapView(mapping.Size());
//
// Keep the CFile open as long: its lock keeps writers from cutting the file underneath.
#ifndef PLATFORM_SYSTEM_MAPPED_MEMORY_H_
#define PLATFORM_SYSTEM_MAPPED_MEMORY_H_

#include "platform/system/files.h"

namespace Vrel {

class HmMemoryMappedFile {
 public:
  explicit HmMemoryMappedFile(const CFile& file);  // a failure leaves its reason in LastError
  ~HmMemoryMappedFile();
  HmMemoryMappedFile(const HmMemoryMappedFile&) = delete;
  HmMemoryMappedFile& operator=(const HmMemoryMappedFile&) = delete;

  uint64_t Size() const { return size_; }  // of the file; 0 when it is empty or cannot be mapped
  // The first `size` bytes in one piece, valid until the object goes; null when nothing is mapped
  // or the file is smaller.
  const void* MapView(uint64_t size) const;

 private:
  void* address_ = nullptr;
  uint64_t size_ = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_MAPPED_MEMORY_H_
