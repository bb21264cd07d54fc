// A library as a host has it: opened by its file, used through its exports.
#ifndef TESTS_LIBRARY_LOADED_LIBRARY_H_
#define TESTS_LIBRARY_LOADED_LIBRARY_H_

#include <dlfcn.h>
#include <gtest/gtest.h>

#include "platform/com/com.h"

namespace Vrel {

class LoadedLibrary {
 public:
  explicit LoadedLibrary(const char* file) : handle_(dlopen(file, RTLD_NOW | RTLD_LOCAL)) {
    if (!handle_) ADD_FAILURE() << dlerror();
  }
  ~LoadedLibrary() { dlclose(handle_); }
  LoadedLibrary(const LoadedLibrary&) = delete;
  LoadedLibrary& operator=(const LoadedLibrary&) = delete;

  HRESULT GetClassObject(const GUID& clsid, const GUID& iid, void** out) const {
    return reinterpret_cast<GetClassObjectFunction>(dlsym(handle_, "DllGetClassObject"))(clsid, iid,
                                                                                         out);
  }
  // The exports without arguments.
  HRESULT Call(const char* name) const {
    return reinterpret_cast<HRESULT (*)()>(dlsym(handle_, name))();
  }
  HRESULT CanUnloadNow() const { return Call("DllCanUnloadNow"); }

 private:
  void* handle_;
};

}  // namespace Vrel

#endif  // TESTS_LIBRARY_LOADED_LIBRARY_H_
