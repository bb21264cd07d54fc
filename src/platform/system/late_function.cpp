/*
 * Looks up one function through dlopen and dlsym and turns a failure into an exception.
 */
#include "platform/system/late_function.h"

#include <dlfcn.h>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

void* FindLateFunction(const char* library, const char* name) {
  void* const module = dlopen(library, RTLD_LAZY | RTLD_LOCAL);
  void* const function = module ? dlsym(module, name) : nullptr;
  if (function) return function;
  // Tells of dlopen or dlsym, whichever failed; the name stands in without a text.
  const char* const reason = dlerror();
  throw StatusError{FailWith(kLibraryMissing, Sentence(ToWide(reason ? reason : name)))};
}

}  // namespace Vrel
