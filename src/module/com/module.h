// What the loaded library knows of itself: who still needs it, and its texts.
#ifndef MODULE_COM_MODULE_H_
#define MODULE_COM_MODULE_H_

#include "platform/core/text.h"

namespace Vrel {

// Live component objects and the locks that hosts have put on the library. It may be unloaded while
// there are none.
int32_t ModuleLockCount();
void LockModule();
void UnlockModule();

// Keeps the library loaded as long as the object lives that it is a member of.
class ModuleHold {
 public:
  ModuleHold() { LockModule(); }
  ModuleHold(const ModuleHold&) : ModuleHold() {}
  ModuleHold& operator=(const ModuleHold&) { return *this; }
  ~ModuleHold() { UnlockModule(); }
};

// Drops the unused objects of a process-wide cache when a host asks whether the library may be
// unloaded.
//
//   const UnusedObjects unused([] { … });     // a static object of the cache's file
class UnusedObjects {
 public:
  explicit UnusedObjects(void (*release)()) : release_(release), next_(first_) { first_ = this; }
  UnusedObjects(const UnusedObjects&) = delete;
  UnusedObjects& operator=(const UnusedObjects&) = delete;
  static void ReleaseAll() {
    for (const UnusedObjects* each = first_; each; each = each->next_) each->release_();
  }

 private:
  void (*const release_)();
  const UnusedObjects* const next_;
  static const UnusedObjects* first_;
};

// A static object that is never destroyed, for a cache that threads may use until the process ends.
// The cache has to be empty when the library is unloaded.
template <class T>
union Lasting {
  constexpr Lasting() : value() {}
  ~Lasting() {}
  T* operator->() { return &value; }
  T value;
};

// A text of the library by its number (platform/core/messages.h), translated when a translation
// lies beside the library; empty for a number without a text.
//
//   Format(ModuleMessage(1001), path)
String ModuleMessage(uint32_t number);

}  // namespace Vrel

#endif  // MODULE_COM_MODULE_H_
