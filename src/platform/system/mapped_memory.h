// Memory over a file, read-only, or shared by name between processes.
#ifndef PLATFORM_SYSTEM_MAPPED_MEMORY_H_
#define PLATFORM_SYSTEM_MAPPED_MEMORY_H_

#include <memory>

#include "platform/system/files.h"
#include "platform/system/waits.h"

class HmMemoryMappedFile {
 public:
  // Over an open file: keep the CFile open as long, its lock keeps writers from cutting the file.
  // An empty file cannot be mapped.
  explicit HmMemoryMappedFile(const CFile& file);
  // A named area: Status 0 new and all zero, 183 it was there and keeps its content. The room is
  // taken at once: a full system fails here, not at a later write.
  HmMemoryMappedFile(const char16_t* name, uint64_t size);
  HmMemoryMappedFile(OpenExisting, const char16_t* name);  // Status 2 when no process holds it
  ~HmMemoryMappedFile();
  HmMemoryMappedFile(const HmMemoryMappedFile&) = delete;
  HmMemoryMappedFile& operator=(const HmMemoryMappedFile&) = delete;

  uint32_t Status() const { return status_; }
  uint64_t Size() const { return size_; }
  // The first `size` bytes in one piece, coherent between processes, valid until the object goes;
  // null when the area is smaller than asked. `writable` only for named areas.
  void* MapView(uint64_t size, bool writable = false);

 private:
  struct Area;
  std::unique_ptr<Area> area_;
  uint64_t size_ = 0;
  uint32_t status_ = 0;
};

#endif  // PLATFORM_SYSTEM_MAPPED_MEMORY_H_
