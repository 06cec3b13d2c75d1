#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

namespace vorl::fs {

// Finds users and groups that this host knows. The functions answer 0, ENOENT if the host doesn't
// know the user or group, or another error code.

struct HostUser {
  std::string name;
  uid_t uid = 0;
  gid_t gid = 0;  // of the primary group
};
int FindUser(const char* name, HostUser* user);
int FindUser(uid_t uid, HostUser* user);
// All groups of the user, the primary one first.
int FindGroupsOf(const HostUser& user, std::vector<gid_t>* gids);

struct HostGroup {
  std::string name;
  gid_t gid = 0;
};
int FindGroup(const char* name, HostGroup* group);
int FindGroup(gid_t gid, HostGroup* group);

// These answer the number in digits if no user or group has it.
std::string GetUserName(uid_t uid);
std::string GetGroupName(gid_t gid);

}  // namespace vorl::fs
