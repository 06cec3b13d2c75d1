/*
 * Joins paths and wraps dlopen and dlsym, so that a failure becomes null and a line on standard
 * error.
 */
#include "fs/common/host/plugin.h"

#include <dlfcn.h>

#include "fs/common/host/standard_streams.h"

namespace vorl::fs::utils {

std::string AppendPath(std::string_view parent, std::string_view child) {
  std::string path(parent);
  if (!parent.empty() && !parent.ends_with('/') && !child.starts_with('/')) path += '/';
  return path.append(child);
}

void* LoadSO(const char* path) {
  void* library = dlopen(path, RTLD_LAZY);
  if (!library) TellHost("Cannot open library, error: %s\n", dlerror());
  return library;
}

void* ResolveAddress(void* library, const char* name) {
  // Clears any older error. Null can be a symbol's real value, so the dlerror() after dlsym
  // decides, not the address.
  dlerror();
  void* address = dlsym(library, name);
  const char* error = dlerror();
  if (!error) return address;
  TellHost("Cannot resolve function '%s()': %s, ignoring.\n", name, error);
  return nullptr;
}

}  // namespace vorl::fs::utils
