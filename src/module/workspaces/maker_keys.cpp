#include "module/workspaces/maker_keys.h"

#include "platform/core/installation.h"

namespace Vrel {

namespace {

bool BeginsWithKey(std::u16string_view path, std::u16string_view key) {
  return CompareNoCase(path.substr(0, key.size()), key) == 0 &&
         (path.size() == key.size() || path[key.size()] == u'\\');
}

// What `call` answers for the mapped path below the parent or, when that fails, below the user's
// root. 0 is success.
template <class Call>
uint32_t WithMappedPath(HKEY parent, std::u16string_view path, Call&& call) {
  String mapped;
  const bool is_other = MapMakerRegistryPath(path, &mapped);
  const uint32_t error = call(parent, mapped.c_str());
  if (error == 0 || !is_other || parent != HKEY_LOCAL_MACHINE) return error;
  return call(HKEY_CURRENT_USER, mapped.c_str());
}

uint32_t DeleteTree(HKEY parent, const char16_t* path) {
  HKEY key;
  if (uint32_t error = RegOpenKeyEx(parent, path, &key)) return error;
  uint32_t error = 0;
  for (String child; error == 0 && RegEnumKeyEx(key, 0, &child) == 0;) {
    error = DeleteTree(key, child.c_str());
  }
  return error ? error : RegDeleteKey(parent, path);
}

}  // namespace

bool MapMakerRegistryPath(std::u16string_view path, String* out) {
  *out = path;
  for (std::u16string_view maker : {u"SOFTWARE\\Vrel", u"\\SOFTWARE\\Vrel"}) {
    if (!BeginsWithKey(path, maker)) continue;
    String first, second;
    VrelSxS::GetCurrentInstallation(&first, &second);
    const String installation = first + second;
    String candidate(path.substr(0, maker.size()));
    if (!installation.empty()) candidate += u'\\' + installation;
    if (BeginsWithKey(path, candidate)) return false;
    *out = candidate.append(path.substr(maker.size()));
    return true;
  }
  return false;
}

uint32_t RegCreateMappedKey(HKEY parent, std::u16string_view path, HKEY* out) {
  return WithMappedPath(parent, path, [&](HKEY root, const char16_t* mapped) {
    return RegCreateKeyEx(root, mapped, out);
  });
}

uint32_t RegOpenMakerKey(HKEY parent, std::u16string_view path, HKEY* out) {
  return WithMappedPath(parent, path, [&](HKEY root, const char16_t* mapped) {
    return RegOpenKeyEx(root, mapped, out);
  });
}

bool RegDeleteKeyTree(HKEY parent, std::u16string_view path) {
  return WithMappedPath(parent, path, DeleteTree) == 0;
}

}  // namespace Vrel
