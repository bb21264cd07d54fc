/*
 * Counts what keeps the library loaded and looks up its message texts.
 */
#include "module/com/module.h"

#include <atomic>

#include "platform/core/messages.h"

namespace Vrel {

namespace {
constinit std::atomic<int32_t> lock_count{0};
}  // namespace

// Constant initialization matters: static objects of other files link themselves in during
// startup, and a later reset would lose them.
constinit const UnusedObjects* UnusedObjects::first_ = nullptr;

int32_t ModuleLockCount() { return lock_count.load(); }
void LockModule() { lock_count.fetch_add(1); }
void UnlockModule() { lock_count.fetch_sub(1); }

String ModuleMessage(uint32_t number) {
  static const std::unique_ptr<MessageTable> translation =
      VrelLocale::LoadLocalizedRes(&lock_count);
  return LoadMessage(translation.get(), number);
}

}  // namespace Vrel
