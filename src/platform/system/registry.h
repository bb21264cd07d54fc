// Keys and values of registration and settings, in one SQLite file of the user. Names compare
// without letter case and keep it. The result of each call is 0 or a number of errors.h.
#ifndef PLATFORM_SYSTEM_REGISTRY_H_
#define PLATFORM_SYSTEM_REGISTRY_H_

#include <cstdint>

#include "platform/core/text.h"

namespace Vrel {

using HKEY = uint64_t;  // a key, which needs no closing; 0 is none
inline constexpr HKEY HKEY_CLASSES_ROOT = 0x80000000;
inline constexpr HKEY HKEY_CURRENT_USER = 0x80000001;
inline constexpr HKEY HKEY_LOCAL_MACHINE = 0x80000002;

uint32_t RegCreateKeyEx(HKEY parent, const char16_t* path, HKEY* out);  // with missing parents
uint32_t RegOpenKeyEx(HKEY parent, const char16_t* path, HKEY* out);    // 2 when missing
uint32_t RegEnumKeyEx(HKEY key, uint32_t index, String* name);  // sorted by name; 18 at the end
uint32_t RegDeleteKey(HKEY parent, const char16_t* path);       // 5 when it has subkeys
// All values are texts; a null name is the default one. False when missing.
bool RegReadText(HKEY parent, const char16_t* path, const char16_t* name, String* out);
uint32_t RegWriteText(HKEY key, const char16_t* name, std::u16string_view text);

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_REGISTRY_H_
