// Memory over an open file, read-only, or shared by name between the processes of one user.
//
//   HmMemoryMappedFile mapping(file);              // a CFile, open for reading
//   const void* bytes = mapping.MapView(mapping.Size());
//
// Keep the CFile open as long: its lock keeps writers from cutting the file underneath.
//
//   HmMemoryMappedFile table(u"Global\\Table", 4096);
//   if (table.Status() is 0 or kErrorAlreadyExists) table.MapSharedView(4096) …
//
// Shared memory lives as long as a process that holds it.
#ifndef PLATFORM_SYSTEM_MAPPED_MEMORY_H_
#define PLATFORM_SYSTEM_MAPPED_MEMORY_H_

#include <memory>

#include "platform/system/files.h"
#include "platform/system/named_area.h"

namespace Vrel {

class HmMemoryMappedFile {
 public:
  explicit HmMemoryMappedFile(const CFile& file);  // a failure leaves its reason in LastError
  // Made, all zero and with its room taken at once, or opened with its content.
  HmMemoryMappedFile(const char16_t* name, uint64_t size);
  explicit HmMemoryMappedFile(const char16_t* name);  // only opens
  ~HmMemoryMappedFile();
  HmMemoryMappedFile(const HmMemoryMappedFile&) = delete;
  HmMemoryMappedFile& operator=(const HmMemoryMappedFile&) = delete;

  // Of shared memory: 0 made, or opened by the constructor that only opens; 183 it existed already
  // (a success); 2 no process holds it; any other is a failure.
  uint32_t Status() const { return area_ ? area_->Status() : 0; }
  uint64_t Size() const { return size_; }  // 0 when the file is empty or nothing is mapped
  // The first `size` bytes in one piece, valid until the object goes; null when nothing is mapped
  // or it is smaller.
  const void* MapView(uint64_t size) const;
  void* MapSharedView(uint64_t size);  // the same for reading and writing; null over a file

 private:
  std::unique_ptr<NamedArea> area_;  // null over a file
  void* address_ = nullptr;
  uint64_t size_ = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_MAPPED_MEMORY_H_
