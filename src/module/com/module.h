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

// A text of the library by its number (platform/core/messages.h), translated when a translation
// lies beside the library; empty for a number without a text.
//
//   Format(ModuleMessage(1001), path)
String ModuleMessage(uint32_t number);

}  // namespace Vrel

#endif  // MODULE_COM_MODULE_H_
