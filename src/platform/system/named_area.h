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
#include <string>
#include <string_view>

namespace Vrel {

class NamedArea {
 public:
  // `build` gets the memory of a new area, all zero, before anybody else can open it. `kind` tells
  // the areas of different classes apart: all share one name space.
  NamedArea(std::u16string_view name, uint32_t kind, size_t size, void (*build)(void* memory));
  ~NamedArea();
  NamedArea(const NamedArea&) = delete;
  NamedArea& operator=(const NamedArea&) = delete;

  // 0: made; 183: it was there and keeps its content; 6: it is of another kind; others: a failure.
  uint32_t Status() const { return status_; }
  void* Memory() const;                           // null after a failure
  void Abandon() { map_ = nullptr, file_ = -1; }  // held and mapped until the process ends

 private:
  uint32_t Open(uint32_t kind, void (*build)(void* memory));

  std::string name_;
  size_t size_;  // of the file
  int file_ = -1;
  void* map_ = nullptr;
  uint32_t status_;
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_NAMED_AREA_H_
