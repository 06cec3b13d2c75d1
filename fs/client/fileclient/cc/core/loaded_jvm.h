#pragma once

#include <dlfcn.h>

namespace vorl::fs {

// Finds a function of the Java virtual machine that the process has loaded. Answers null if there
// is none. The machine is never unloaded, so the function stays good.
template <class Function>
Function* OfLoadedJvm(const char* name) {
  void* const library = dlopen("libjvm.so", RTLD_LAZY | RTLD_NOLOAD);
  if (!library) return nullptr;
  void* const function = dlsym(library, name);
  dlclose(library);
  return reinterpret_cast<Function*>(function);
}

}  // namespace vorl::fs
