#include "fs/common/host/credentials.h"

#include <unistd.h>

#include <algorithm>

namespace vorl::fs {

CredentialsMsg ProcessCredentials(uint32_t adminGid) {
  std::vector<uint32_t> groups(std::max(0, getgroups(0, nullptr)));
  groups.resize(std::max(0, getgroups(groups.size(), groups.data())));
  return MakeCredentials(getuid(), adminGid, getegid(), groups);
}

// The list of groups always begins with `adminGid` and `gid`, even if they are
// the same.
CredentialsMsg MakeCredentials(uint32_t uid, uint32_t adminGid, uint32_t gid,
                               const std::vector<uint32_t>& groups) {
  CredentialsMsg creds;
  creds.set_uid(uid);
  creds.add_gids(adminGid);
  creds.add_gids(gid);
  for (uint32_t group : groups) {
    if (group != adminGid && group != gid) creds.add_gids(group);
  }
  return creds;
}

}  // namespace vorl::fs
