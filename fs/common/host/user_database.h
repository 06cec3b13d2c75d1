#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

namespace vorl::fs {

// The users and groups that this host knows. Answers 0, ENOENT for one that it doesn't
// know, or another error code.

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

// The number in digits if nobody has it.
std::string GetUserName(uid_t uid);
std::string GetGroupName(gid_t gid);

}  // namespace vorl::fs
