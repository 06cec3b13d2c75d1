#pragma once

#include <string>
#include <string_view>

namespace vorl::fs::utils {

// `parent` and `child` with a "/" between them, unless one has it already.
std::string AppendPath(std::string_view parent, std::string_view child);

// Loads a shared library. If that fails, answers null and writes the reason to standard error.
void* LoadSO(const char* path);
inline void* LoadSO(std::string_view folder, std::string_view file) {
  return LoadSO(AppendPath(folder, file).c_str());
}

// Answers the address of a function in a loaded library. If there is none, answers null and writes
// the reason to standard error.
void* ResolveAddress(void* library, const char* name);

//   auto* check = ResolveFunction<int(const char*)>(library, "check");
template <class Function>
Function* ResolveFunction(void* library, const char* name) {
  return reinterpret_cast<Function*>(ResolveAddress(library, name));
}

}  // namespace vorl::fs::utils
