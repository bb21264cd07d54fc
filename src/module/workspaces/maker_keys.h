// Registry keys below the maker's own key, "SOFTWARE\Vrel". Installations side by side keep theirs
// apart: with the installation key "Second2" a path "SOFTWARE\Vrel\Geocoding" means
// "SOFTWARE\Vrel\Second2\Geocoding". All other paths stay as they are.
//
//   HKEY key;
//   if (RegOpenMakerKey(HKEY_LOCAL_MACHINE, u"SOFTWARE\\Vrel\\Geocoding", &key) == 0) …
#ifndef MODULE_WORKSPACES_MAKER_KEYS_H_
#define MODULE_WORKSPACES_MAKER_KEYS_H_

#include "platform/system/registry.h"

namespace Vrel {

// Gives the path to use, and whether it is another one. Letter case does not count.
bool MapMakerRegistryPath(std::u16string_view path, String* out);

// As the functions of registry.h, with the mapped path. Where a mapped key of the machine cannot be
// had, the user's own of the same path serves.
uint32_t RegCreateMappedKey(HKEY parent, std::u16string_view path, HKEY* out);
uint32_t RegOpenMakerKey(HKEY parent, std::u16string_view path, HKEY* out);
// Deletes the key with all below it. False when it is missing or something of it stays.
bool RegDeleteKeyTree(HKEY parent, std::u16string_view path);

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_MAKER_KEYS_H_
