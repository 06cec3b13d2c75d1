#pragma once

#include <cstdint>

namespace vorl::fs {

// Tells which users hold which roles. The site's plug-in knows them. If there is no plug-in, no
// role exists, and nobody holds any.
//
// The plug-in is a shared library with these functions; it may lack the last two:
//
//   void getSecurityMembership(uint32_t uid, const char** roles, int count, bool* holds);
//   bool validateRolePresence(const char* role);
//   void cleanup();
//
// Only one thread may use a RoleResolver at a time.
class RoleResolver {
 public:
  // Loads the plug-in at `libraryPath`. If that is null or can't be loaded, loads the platform's
  // own.
  explicit RoleResolver(const char* libraryPath);
  ~RoleResolver();
  RoleResolver(const RoleResolver&) = delete;
  RoleResolver& operator=(const RoleResolver&) = delete;

  void GetSecurityMembership(uint32_t uid, const char** roles, int count, bool* holds) const;
  bool ValidateRolePresence(const char* role) const;

 private:
  int LoadRolesParser(const char* libraryPath);  // 0 or EINVAL
  void LoadDefaultLib();

  void* soHandle_ = nullptr;
  void (*getSecurityMembershipFn_)(uint32_t, const char**, int, bool*) = nullptr;
  bool (*validateRolePresenceFn_)(const char*) = nullptr;
  void (*cleanupFn_)() = nullptr;
};

}  // namespace vorl::fs
