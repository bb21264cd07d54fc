// The library as any program sees it: made and asked through vrelplatform alone.
//
//   vrelhost --library libvrellocation.so vrelLocation.LocatorManager
//   vrelhost --library libvrellocation.so --register           from now on the name suffices
//   vrelhost vrelLocation.LocatorManager
#include <dlfcn.h>

#include <cstdio>
#include <cstring>
#include <string>

#include "platform/core/values.h"

using namespace Vrel;

namespace {

constexpr char kUsage[] =
    "usage: vrelhost [--library FILE] NAME...                  makes one object of each class\n"
    "       vrelhost --library FILE --register | --unregister  enters its classes, or takes them "
    "out\n";

int Fail(const std::string& what, HRESULT hr) {
  ComPtr<IErrorInfo> info;
  BString description;
  if (GetErrorInfo(info.Out()) == S_OK) info->GetDescription(description.Out());
  std::fflush(stdout);
  std::fprintf(stderr, "%s: error 0x%08X %s\n", what.c_str(), static_cast<uint32_t>(hr),
               ToUtf8(description).c_str());
  return 1;
}

int Show(const char* name) {
  GUID clsid;
  ComPtr<IUnknown> object;
  HRESULT hr = CLSIDFromProgID(ToWide(name).c_str(), &clsid);
  if (Succeeded(hr)) hr = CreateInstance(clsid, object.Out());
  if (Failed(hr)) return Fail(name, hr);

  // What the object says of itself.
  GUID answered;
  BString registered;
  if (ComPtr<IClassID> id = object.As<IClassID>()) {
    id->GetClassID(&answered);
    id->GetProgID(registered.Out());
  }
  std::printf("%s\n  class       %s\n  registered  %s\n  errors      %s\n", name,
              answered.IsZero() ? "not told" : ToUtf8(GuidToText(answered)).c_str(),
              registered.IsEmpty() ? "no" : ToUtf8(registered).c_str(),
              object.As<ISupportErrorInfo>() ? "explained" : "codes only");
  return 0;
}

}  // namespace

int main(int count, char** arguments) {
  void* library = nullptr;
  int at = 1;
  if (count > 2 && std::strcmp(arguments[1], "--library") == 0) {
    library = dlopen(arguments[2], RTLD_NOW | RTLD_LOCAL);
    if (!library) {
      std::fprintf(stderr, "%s\n", dlerror());
      return 1;
    }
    at = 3;
  }
  if (at == count) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  int result = 0;
  for (; at < count; ++at) {
    const std::string argument = arguments[at];
    if (!argument.starts_with("--")) {
      result |= Show(arguments[at]);
      continue;
    }
    const char* entry = argument == "--register"     ? "vrelDllRegisterServer"
                        : argument == "--unregister" ? "vrelDllUnregisterServer"
                                                     : nullptr;
    void* function = library && entry ? dlsym(library, entry) : nullptr;
    if (!function) {
      std::fputs(kUsage, stderr);
      return 2;
    }
    HRESULT hr = reinterpret_cast<HRESULT (*)()>(function)();
    if (Failed(hr)) result = Fail(argument, hr);
  }
  return result;
}
