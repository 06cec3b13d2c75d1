#pragma once

#include <cstdint>

namespace vorl::fs {

// Tells who holds which roles, as far as the site's plug-in knows. Without one
// nobody holds any, and no role exists.
//
// The plug-in is a shared library with these functions; it may lack the last two:
//
//   void getSecurityMembership(uint32_t uid, const char** roles, int count, bool* holds);
//   bool validateRolePresence(const char* role);
//   void cleanup();
//
// Serves one thread at a time.
class RoleResolver {
 public:
  // Takes the platform's own plug-in if there is none at `libraryPath`, which may
  // be null.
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
