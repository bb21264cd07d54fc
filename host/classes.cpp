// Classes as any program makes them: by their name, through vrelplatform alone.
#include <dlfcn.h>

#include <cstdio>

#include "commands.h"
#include "library.h"

namespace Host {

namespace {

void Show(const std::string& name) {
  GUID clsid;
  ComPtr<IUnknown> object;
  Must(CLSIDFromProgID(ToWide(name).c_str(), &clsid), "There is no class " + name);
  Must(CreateInstance(clsid, object.Out()), "No object of the class " + name + " can be made");

  // The object's own class and registered name.
  GUID answered;
  BString registered;
  if (ComPtr<IClassID> id = object.As<IClassID>()) {
    id->GetClassID(&answered);
    id->GetProgID(registered.Out());
  }
  Print(name);
  PrintBelow("class: " + (answered.IsZero() ? "not told" : ToUtf8(GuidToText(answered))));
  PrintBelow("registered: " + (registered.IsEmpty() ? "no" : ToUtf8(registered)));
  PrintBelow(std::string("errors: ") +
             (object.As<ISupportErrorInfo>() ? "explained" : "codes only"));
}

}  // namespace

Status ShowClasses(const std::vector<std::string>& names) {
  Status status = kFound;
  for (const std::string& name : names) {
    try {
      Show(name);
    } catch (const Trouble& trouble) {
      std::fflush(stdout);
      Warn(std::string(trouble.what()) + '.');
      status = kTrouble;
    }
  }
  return status;
}

Status RegisterClasses(void* library, bool enter) {
  void* function = dlsym(library, enter ? "vrelDllRegisterServer" : "vrelDllUnregisterServer");
  if (!function) throw Trouble("This file is no library of ours");
  Must(reinterpret_cast<HRESULT (*)()>(function)(),
       "The registry cannot be written. The folder ~/.local/share/Vrel, or Vrel in $XDG_DATA_HOME, "
       "and registry.sqlite in it have to belong to the user who runs this program");
  return kFound;
}

}  // namespace Host
