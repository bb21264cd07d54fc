// Memory that the processes of one user share under a name.
//
//   NamedArea area(u"Timer", kind, sizeof(Shared), [](void* memory) { … });
//   if (area.Status() is 0 or kErrorAlreadyExists) area.Memory() …
//
// Each area is one file in a folder of the user in the system's shared memory. Every holder keeps a
// shared lock on its file; who makes, opens or leaves an area does so under the folder's lock. A
// file that nobody else holds is a left-over and counts as missing, so an area lives exactly as
// long as a process that holds it, also when one is killed.
#ifndef PLATFORM_SYSTEM_NAMED_AREA_H_
#define PLATFORM_SYSTEM_NAMED_AREA_H_

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/core/text.h"
#include "platform/system/descriptors.h"

namespace Vrel {

// What an area holds. All kinds share one name space.
enum AreaKind : uint32_t { kMutexArea = 2, kEventArea, kSemaphoreArea, kMemoryArea };

class NamedArea {
 public:
  // Opens the area, or makes it. `build` gets the memory of a new area, all zero, before anybody
  // else can open it.
  NamedArea(std::u16string_view name, uint32_t kind, size_t size,
            const std::function<void(void* memory)>& build);
  // Only opens an area of at least this size.
  NamedArea(std::u16string_view name, uint32_t kind, size_t size);
  ~NamedArea();
  NamedArea(const NamedArea&) = delete;
  NamedArea& operator=(const NamedArea&) = delete;

  // Removes the files of holders that were killed; their names may never be used again.
  static void RemoveLeftOvers();

  // Why no area can be made or opened when the user's folder is somebody else's, or empty.
  static String OwnerTrouble();

  // 0: made, or opened by the constructor that only opens; 183: it was there and keeps its content;
  // 2: nobody holds it; 6: it is of another kind, or smaller; others: a failure.
  uint32_t Status() const { return status_; }
  void* Memory() const;                                // null after a failure
  size_t Size() const;                                 // of the memory; 0 after a failure
  void Abandon() { map_ = nullptr, file_.Release(); }  // held and mapped until the process ends

 private:
  uint32_t Open(uint32_t kind, const std::function<void(void* memory)>* build);

  std::string name_;
  size_t size_;  // of the file
  OwnedFile file_;
  void* map_ = nullptr;
  uint32_t status_;
};

struct SharedMemory : NamedArea {
  // Made, all zero, or opened with its content. Left-overs may have taken the room.
  SharedMemory(std::u16string_view name, size_t size)
      : NamedArea((RemoveLeftOvers(), name), kMemoryArea, size, [](void*) {}) {}
  explicit SharedMemory(std::u16string_view name) : NamedArea(name, kMemoryArea, 0) {}
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_NAMED_AREA_H_
