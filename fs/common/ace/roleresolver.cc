/*
 * Binds the functions of a shared library to the resolver's pointers and forwards role questions
 * through them. The constructor tries the given path first and then the default one. If both fail,
 * the pointers stay null and the answer to each question is false. The destructor runs the
 * plug-in's cleanup while its code is still loaded.
 */
#include "fs/common/ace/roleresolver.h"

#include <dlfcn.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>

#include "fs/common/host/plugin.h"
#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

constexpr char DefaultLib[] = "/opt/vorl/server/permissions/libvorl_roles_refimpl.so";

}  // namespace

RoleResolver::RoleResolver(const char* libraryPath) {
  // An empty path counts as null: it goes straight to the default library without an error message
  // about the path.
  if (libraryPath && *libraryPath) {
    if (LoadRolesParser(libraryPath) == 0) return;
    TellHost("Error loading roles library: %s, Will try to load default role library instead\n",
             libraryPath);
  }
  LoadDefaultLib();
}

RoleResolver::~RoleResolver() {
  if (cleanupFn_) cleanupFn_();
  if (soHandle_) dlclose(soHandle_);
}

void RoleResolver::LoadDefaultLib() {
  if (LoadRolesParser(DefaultLib) == 0) return;
  TellHost(
      "Error loading roles from default library from %s, All roles in permission expressions "
      "will evaluate as false\n",
      DefaultLib);
}

int RoleResolver::LoadRolesParser(const char* libraryPath) {
  soHandle_ = utils::LoadSO(libraryPath);
  if (!soHandle_) {
    TellHost("Library '%s' failed to load\n", libraryPath);
    return EINVAL;
  }
  // Function is deduced from the field that gets the address, so each symbol takes the signature
  // declared in the class.
  const auto resolve = [&]<class Function>(const char* name, Function** function) {
    *function = utils::ResolveFunction<Function>(soHandle_, name);
    return *function != nullptr;
  };
  constexpr char Missing[] = "Library '%s' does not export '%s' function.\n";
  // This comes first because it alone can reject the library. A rejected one leaves no pointer
  // into unloaded code behind when the default is tried next.
  if (!resolve("getSecurityMembership", &getSecurityMembershipFn_)) {
    TellHost(Missing, libraryPath, "getSecurityMembership");
    // Clearing the handle keeps the destructor from closing the library a second time.
    dlclose(std::exchange(soHandle_, nullptr));
    return EINVAL;
  }
  if (!resolve("validateRolePresence", &validateRolePresenceFn_)) {
    TellHost(Missing, libraryPath, "validateRolePresence");
  }
  if (!resolve("cleanup", &cleanupFn_)) {
    printf("Library '%s' does not export '%s' function, Variables will not be cleaned.\n",
           libraryPath, "cleanup");
  }
  // A plug-in reads its roles when it is first asked for some. This question
  // makes it do so now.
  const char* role = "admin";
  bool holds = false;
  getSecurityMembershipFn_(0, &role, 1, &holds);
  return 0;
}

void RoleResolver::GetSecurityMembership(uint32_t uid, const char** roles, int count,
                                         bool* holds) const {
  // Gives each role an answer even when no plug-in was loaded.
  std::fill_n(holds, count, false);
  if (getSecurityMembershipFn_) getSecurityMembershipFn_(uid, roles, count, holds);
}

bool RoleResolver::ValidateRolePresence(const char* role) const {
  return validateRolePresenceFn_ && validateRolePresenceFn_(role);
}

}  // namespace vorl::fs
